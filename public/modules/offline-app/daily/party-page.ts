import { keyFigure } from '../../../components/key-figures.ts';
import { withCode } from '../../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../../core/phrases.ts';
import { write, writeList } from '../../../core/write-list.ts';
import { listen } from '../../../shared/events.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { fillPartyFromServer, recentEntries } from './party-activity.ts';
import type { DailyParty } from './party-balances.ts';
import { bookNoteMarkup, noteMarkup } from './party-markup.ts';
import { phoneOf } from './reminder-review.ts';

/**
 * The page of one customer or supplier: what is owed, what can be done, and a place for everything that is kept about them.
 * A section that has something of a party adds its part, under the id that its place gets on the page:
 *
 *   shell.PARTY_PARTS_STATE.dailyQuotations = {
 *     title: 'Quotations',
 *     only: 'customers',
 *     actions: () => [shell.dailyButton('View quotations', 'quote-list')],
 *     redraw: () => listAgain(),
 *   };
 *
 * Its actions draw into `shell.$('#dailyQuotations')`. That element stays for as long as the same party is on the page, however
 * often the rest is drawn anew: half-typed forms, held requests and open lists are safe in it. Another party gets a new one.
 * What takes the place of the whole page, such as a statement, is opened by `openPartyView`.
 */
export interface PartyPageFunctions {
  renderDailyParty(): void;
  /** Opens the page of the party with that key. */
  openParty(key: string): void;
  /**
   * Shows something else of the party in place of its page, until the page itself is opened: the button "Back" has the action
   * `party`. `draw` runs again when the book changes, with the same element.
   */
  openPartyView(key: string, draw: (host: HTMLElement, open: DailyParty) => void): void;
  /**
   * For what only the server keeps of a customer: whose page is open, and the place of a part. Waits for a customer who was saved
   * a moment ago. Null after the person was told why not, which is `offline` without a connection, or has left the page or
   * pressed again meanwhile.
   */
  dailyRequestContext(place: string, offline: Phrase): Promise<PartyPlace | null>;
}

export interface PartyPart {
  readonly title: string;
  /** Whose pages have this part, where the others have nothing of the kind. */
  readonly only?: 'customers' | 'suppliers';
  /** Buttons below the title. */
  actions(open: DailyParty): readonly (TrustedMarkup | false)[];
  /** The page was drawn anew while something stands in the place. Whatever may have changed is read again here. */
  redraw?(place: HTMLElement, open: DailyParty): void;
}

export interface PartyPlace extends DailyParty {
  /** The server's id of the party. */
  readonly uid: string;
  readonly host: HTMLElement;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyPageFunctions {}
  interface ShellStates {
    readonly PARTY_PARTS_STATE: Record<string, PartyPart>;
  }
}

/** What stands in place of the page. */
interface PartyView {
  readonly key: string;
  readonly draw: (host: HTMLElement, open: DailyParty) => void;
  /** What was pressed to open the view, and has the focus again afterwards. */
  readonly opener: HTMLElement | undefined;
  /** It was opened from the page itself, to which Back leads. From anywhere else, Back leads there. */
  readonly isOverPage: boolean;
}

export function installPartyPage(shell: Shell): PartyPageFunctions {
  const { $, S, DAILY_STATE, DAILY_ACTIONS_STATE: ACTIONS, PARTY_PARTS_STATE: PARTS } = shell;
  let view: PartyView | undefined;
  let presses = 0;
  const named = new WeakMap<Element, string>();

  // What was opened from the page has an entry of its own in the browser's history: Back leads to the page.
  const isViewEntry = () => Boolean(history.state?.zarlenPartyView);
  listen(shell.platform.page, 'popstate', () => {
    if (view?.isOverPage && !isViewEntry() && shell.shownPage() === 'party') openParty(view.key);
  });

  function openParty(key: string): void {
    const opener = view?.key === key ? view.opener : undefined;
    view = undefined;
    DAILY_STATE.dailySelectedParty = key;
    shell.go('party');
    opener?.focus();
  }

  function leaveView(key: string): void {
    const isShown = view?.key === key && shell.shownPage() === 'party';
    openParty(key);
    if (isShown && isViewEntry()) globalThis.ZarlenDismissal?.traverseBack();
  }

  function renderDailyParty(): void {
    const host = $('#dailyParty');
    const open = shell.dailyParty();
    if (!host) return;
    if (!open) {
      host.replaceChildren();
      nameScreen(inMarkup('Party'), inMarkup('Transactions and statement'));
      queueMicrotask(leave);
      return;
    }
    const page = frameOf(host, open);
    const other = $('[data-party-view]', host);
    const shown = view?.key === open.key ? view : undefined;
    page.hidden = shown !== undefined;
    if (other) other.hidden = !shown;
    if (shown && other) shown.draw(other, open);
    else other?.replaceChildren();
    drawPage(open);
  }

  function nameScreen(...texts: readonly [title: TrustedMarkup, below: TrustedMarkup]): void {
    for (const [at, place] of [$('#p-party h1'), $('#p-party .phead .sub')].entries()) {
      const markup = texts[at]?.markup ?? '';
      if (place && named.get(place) !== markup) place.innerHTML = markup;
      if (place) named.set(place, markup);
    }
  }

  /** Leads to the list where the party was removed, or nobody has chosen one. */
  function leave(): void {
    const isIn = S.authed || S.offlineSession;
    if (isIn && shell.shownPage() === 'party' && !shell.dailyParty()) shell.go('parties', false);
  }

  const partsOf = ({ isSupplier }: DailyParty) =>
    Object.entries(PARTS).filter(([, { only }]) => !only || (only === 'suppliers') === isSupplier);

  /** What stays while the same party is on the page. */
  function frameOf(host: HTMLElement, open: DailyParty): HTMLElement {
    const known = $('[data-party-page]', host);
    if (known?.dataset.partyPage === open.key) return known;
    const parts = partsOf(open).map(
      ([id, { title }]) => html`<div class="sec"><h2>${inMarkup(title)}</h2></div>
        <div class="daily-actions" data-party-actions="${id}"></div>
        <div class="daily-page" id="${id}" aria-live="polite"></div>`,
    );
    host.innerHTML = html`<div class="daily-page" data-party-page="${open.key}">
        <div class="kpis party-figures" data-party-balances></div>
        <div data-party-source></div>
        <div class="daily-actions" data-party-actions></div>
        <div class="sec"><h2>${inMarkup('Recent activity')}</h2></div>
        <div class="card" data-party-activity></div>
        <div class="kpis party-figures" id="dailyPartyDues"></div>
        <div class="card" id="dailyPartyLatest"></div>
        ${safeHtml(parts.join(''))}
      </div>
      <div class="daily-page" data-party-view hidden></div>`;
    return $('[data-party-page]', host) ?? host;
  }

  function drawPage(open: DailyParty): void {
    const { party } = open;
    nameScreen(ownText(party.n), ownText(phoneOf(party) || party.c));
    drawBalances(open);
    write($('[data-party-source]'), bookNoteMarkup(shell));
    writeList($('[data-party-actions=""]'), actionsOf(shell, open));
    writeList($('[data-party-activity]'), recentEntries(shell, open));
    for (const [id, part] of partsOf(open)) {
      const buttons = part.actions(open).flatMap((button) => (button ? button.markup : []));
      writeList($(`[data-party-actions="${id}"]`), buttons);
      const place = $(`#${id}`);
      if (place?.hasChildNodes()) part.redraw?.(place, open);
    }
    void fillPartyFromServer(shell, open, () => drawBalances(open));
  }

  function drawBalances(open: DailyParty): void {
    const { isSupplier, party } = open;
    const { amount, word } = shell.dailyBalance(open);
    const title = isSupplier ? 'Payable balance' : 'Receivable balance';
    const balance = keyFigure(title, amount === undefined ? '—' : withCode(S.cur, amount), { detail: word });
    writeList(
      $('[data-party-balances]'),
      isSupplier ? [balance] : [balance, keyFigure('Credit limit', limitOf(party))],
    );
  }

  function limitOf({ clm }: DailyParty['party']): string | TrustedMarkup {
    if (clm === null) return inMarkup('Not set');
    return clm === undefined ? inMarkup('Unavailable') : withCode(S.cur, shell.dailyMinorDisplay(clm));
  }

  Object.assign(ACTIONS, { party: leaveView } satisfies DailyActions);

  return {
    renderDailyParty,
    openParty,

    openPartyView(key, draw) {
      // A form that was closed just before still steps back through the history, and would take the view along.
      const openAgain = () => shell.openPartyView(key, draw);
      if (globalThis.ZarlenDismissal?.guardRoute(openAgain, { isView: true })) return;
      const { activeElement: opener } = document;
      const isHere = shell.shownPage() === 'party' && DAILY_STATE.dailySelectedParty === key;
      const isOverPage = isHere && view?.isOverPage !== false;
      openParty(key);
      view = { key, draw, opener: opener instanceof HTMLElement ? opener : undefined, isOverPage };
      if (isOverPage && !isViewEntry()) history.pushState({ ...history.state, zarlenPartyView: true }, '');
      renderDailyParty();
      // It was asked for from further down.
      $('[data-party-view]')?.scrollIntoView({ block: 'start' });
    },

    async dailyRequestContext(place, offline) {
      const isHere = shell.captureWriteView();
      const open = shell.dailyParty();
      presses += 1;
      const press = presses;
      if (open && !isOnServer(open.party)) await shell.sendFirst(open.party);
      // People press again while they wait. Only the last press opens a form.
      if (press !== presses || !isHere()) return null;
      const host = $(`#${place}`);
      if (!host || !open || open.isSupplier || !isOnServer(open.party)) {
        shell.toast('This customer isn’t uploaded yet');
        return null;
      }
      if (S.online && globalThis.ZarlenUploader?.isAuthenticated()) return { ...open, uid: open.party.uid, host };
      // What is being typed there stays.
      if (host.hasChildNodes()) shell.toast(offline);
      else host.innerHTML = noteMarkup(offline);
      return null;
    },
  };
}

/** What can be done for a customer or supplier. */
function actionsOf(shell: Shell, open: DailyParty): string[] {
  const { DAILY_ACTIONS_STATE: ACTIONS, dailyButton } = shell;
  const { key, isSupplier, party } = open;
  const may = shell.dailyMayCreate;
  const purchase = shell.moduleIsEnabled('purchasing')
    ? (['New purchase', 'supplier-order', key] as const)
    : (['New purchase', 'go', 'billsserver'] as const);
  const buttons = isSupplier
    ? [may('pay') && (['Pay supplier', 'form', 'pay'] as const), may('purchase') && purchase]
    : [
        may('rcpt') && (['Receive money', 'form', 'rcpt'] as const),
        may('sale') && (['New sale', 'sale-party', key] as const),
        ['Remind', 'remind', key] as const,
      ];
  const kind = isSupplier ? 'supplier' : 'customer';
  const edit = html`<button type="button" class="btn" data-edit="${kind}" data-code="${party.c}">${inMarkup('Edit')}</button>`;
  const others = [
    ...buttons,
    shell.dailyDialable(party.p) && (['Call', 'call', key] as const),
    isOnServer(party) && (['Notes', 'party-notes', key] as const),
    ['Share balance', 'share', key] as const,
    ['Statement', 'statement', key] as const,
  ].flatMap((button) => (button && button[1] in ACTIONS ? dailyButton(button[0], button[1], button[2]).markup : []));
  return [...others, edit];
}
