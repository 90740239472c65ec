/*
 * Shows customers or suppliers with their balances, under a summary of what is due.
 * `renderDailyParties` takes the kind from `DAILY_STATE`, builds the frame if it is for another
 * kind, and draws the list at once from `shell.dailyParties`. It then starts `fillDues` without
 * waiting for it, which asks the server for the summary and afterwards draws the list a second
 * time. The kind may change during that wait, so `fillDues` compares its own with the shared state
 * before it touches the list.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../../core/phrases.ts';
import { write, writeList } from '../../../core/write-list.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Shell } from '../context.ts';
import { noneOrToCome } from '../sync/download-note.ts';
import type { DailyParty } from './party-balances.ts';
import {
  aheadMarkup,
  amountMarkup,
  archivedMarkup,
  bookNoteMarkup,
  duesToCome,
  namesakeMarkup,
  writeDues,
} from './party-markup.ts';
import { writePeople } from './people-list.ts';

/** The Khata: every customer or supplier with what is owed, and what is done with them every day. */
export interface KhataFunctions {
  renderDailyParties(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends KhataFunctions {}
}

/**
 * The second entry of `add` serves twice: as the right that `dailyMayCreate` checks and as the
 * form that the button opens.
 */
const KINDS = {
  customers: {
    title: 'Customers',
    add: ['Add customer', 'customer'],
    none: 'No customers yet.',
    total: 'To receive',
    way: ['Open collections', 'collections'],
  },
  suppliers: {
    title: 'Suppliers',
    add: ['Add supplier', 'supplier'],
    none: 'No suppliers yet.',
    total: 'To pay',
    way: ['Review supplier bills', 'payables'],
  },
} as const;
/**
 * A third key would compile, but `drawPeople` and `workWith` only tell suppliers from the rest, so
 * it would get the customers' rows and buttons.
 */
type Kind = keyof typeof KINDS;
type DailyWork = readonly [label: Phrase, action: string];

const BOTH = 'Customers and suppliers';
const SOURCES = 'Balances come from the books on this device; current due amounts come from the server.';
const OFFLINE =
  'Connect and sign in to see current due amounts. Offline balances appear below once the books on this device are ready.';

export function installKhata(shell: Shell): KhataFunctions {
  const { $, D, DAILY_STATE, DAILY_ACTIONS_STATE: ACTIONS, dailyButton } = shell;

  function renderDailyParties(): void {
    const host = $('#dailyParties');
    if (!host) return;
    const kind = DAILY_STATE.dailyPartyKind;
    // The frame carries its kind in `data-khata`. Drawing the same kind again keeps the elements
    // and the summary already in them; a new frame starts with empty slots.
    if ($('[data-khata]', host)?.dataset.khata !== kind) host.innerHTML = frameMarkup(kind);
    const { add } = KINDS[kind];
    writeList(
      $('[data-khata-add]', host),
      shell.dailyMayCreate(add[1]) ? [dailyButton(add[0], 'form', add[1]).markup] : [],
    );
    write($('[data-khata-source]', host), bookNoteMarkup(shell));
    drawPeople(kind);
    void fillDues(kind);
  }

  function frameMarkup(kind: Kind): string {
    const tabs = Object.entries(KINDS).map(([name, { title }]) => {
      const isOn = name === kind;
      return html`<button type="button" class="daily-tab${isOn ? ' on' : ''}" aria-pressed="${isOn}" data-daily="kind" data-value="${name}" data-i18n="${title}">${say(title)}</button>`;
    });
    return html`<div class="daily-head" data-khata="${kind}">
        <div class="daily-tabs" role="group" aria-label="${say(BOTH)}" data-i18n-aria-label="${BOTH}">${safeHtml(tabs.join(''))}</div>
        <div data-khata-add></div>
      </div>
      <div id="dailyKhataSummary" aria-live="polite"></div>
      <div class="card"><div data-khata-list></div></div>
      <div data-khata-source></div>`;
  }

  function drawPeople(kind: Kind): void {
    const work = workWith(kind);
    // The flag picks the side: true for suppliers, false for customers.
    const all = shell.dailyParties(kind === 'suppliers');
    // Whoever was just written down is seen at once.
    const isNew = ({ party }: DailyParty) => party.fresh === true;
    // Fresh ones lead, the last of them first, and the others keep their order: A, B (fresh), C, D
    // (fresh) becomes D, B, A, C. `reverse` turns the copy that `filter` made, so `all` stays as
    // it was.
    const rows = [...all.filter(isNew).reverse(), ...all.filter((one) => !isNew(one))];
    // The phrase may come back changed. `data-first` is set only if there are no rows and the
    // kind's own phrase came back.
    const none = noneOrToCome(shell, KINDS[kind].none);
    // To add the first one is all that can be done here.
    $('[data-khata-add]')?.toggleAttribute('data-first', all.length === 0 && none === KINDS[kind].none);
    writePeople($('[data-khata-list]'), rows, {
      markupOf: (one) => rowMarkup(one, work),
      textOf: ({ party }) => `${party.n} ${phoneText(party.p)} ${party.c}`,
      none,
      view: DAILY_STATE.dailyPartyQuery[kind],
    });
  }

  function rowMarkup(one: DailyParty, work: readonly DailyWork[]): string {
    const { key, party, isSupplier } = one;
    // Without an `amount` the row shows `word` instead. The test is for `undefined`, so an amount
    // of zero is still drawn as an amount.
    const { amount, word, state } = shell.dailyBalance(one);
    const pill = shell.hasNamesake(isSupplier ? D.suppliers : D.customers, party) && namesakeMarkup(isSupplier);
    const buttons = work.map(([label, action]) => dailyButton(label, action, key).markup);
    return html`<div class="daily-row">
      <span class="daily-grow"><b>${ownText(party.n)} ${pill || ''} ${archivedMarkup(party)} ${state === 'ahead' ? aheadMarkup(isSupplier) : ''}</b><small>${ownText(party.p || party.c)}</small></span>
      <span data-party-balance="${party.uid}">${amount === undefined ? inMarkup(word) : amountMarkup(amount)}</span>
      <div class="daily-row-actions">${safeHtml(buttons.join(''))}</div>
    </div>`;
  }

  /** What the person may do with each of them. */
  function workWith(kind: Kind): DailyWork[] {
    const may = shell.dailyMayCreate;
    const work: (DailyWork | false)[] =
      kind === 'suppliers'
        ? [
            ['View', 'party'],
            may('pay') && ['Pay', 'pay-supplier'],
            may('purchase') && shell.moduleIsEnabled('purchasing') && ['Purchase', 'supplier-order'],
          ]
        : [
            ['View', 'party'],
            may('rcpt') && [['Receive', { meaning: 'money' }], 'receive'],
            may('sale') && ['Sale', 'sale-party'],
            ['Remind', 'remind'],
          ];
    // Drops what the person has no right to, and actions that nobody has put into `ACTIONS`.
    // Whoever may enter `rcpt` but not `sale` gets View, Receive and Remind for a customer, as far
    // as these are registered. The look-up happens at each draw, so actions may be installed after
    // this function.
    return work.filter((one): one is DailyWork => one !== false && one[1] in ACTIONS);
  }

  async function fillDues(kind: Kind): Promise<void> {
    const { total, way } = KINDS[kind];
    await shell.fillFromServer($('#dailyKhataSummary'), {
      offline: OFFLINE,
      signedOut: OFFLINE,
      loading: 'Loading Khata due amounts…',
      failed: 'Khata due amounts unavailable',
      shape: (note) => duesToCome(total, note),
      async read(server) {
        const report = await shell.readDues(server, kind === 'suppliers', true);
        // To read thousands of balances was enough for one moment: a tap comes before they are drawn.
        await nextTurn();
        return report;
      },
      draw(report, host) {
        // The holder is made once and then reused, so a later report is written into the same
        // element.
        if (!$('[data-dues]', host)) host.innerHTML = '<div data-dues></div>';
        writeDues($('[data-dues]', host), shell, report, { total, more: SOURCES, way });
      },
    });
    // The balances of the server stand in the list, too.
    if (DAILY_STATE.dailyPartyKind === kind) drawPeople(kind);
  }

  return { renderDailyParties };
}
