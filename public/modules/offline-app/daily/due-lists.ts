/*
 * Draws two lists with the same code: customers who owe, and suppliers who are to be paid. A side
 * object holds all in which they differ. Rendering a side redraws the last report at once if its
 * frame still stands, then asks the server, and the answer replaces that report and is drawn in
 * turn. Filter, order, search and ticks live in the shared daily state and not in the page, so a
 * redraw loses none of them. One function filters and sorts for the list and for the reminders
 * alike, which keeps the two in step.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { type CollectionReport, everyBalance, type OwingParty } from '../../../services/parties/collection-report.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { DueFilter } from '../../../shared/daily-state.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Shell } from '../context.ts';
import type { DailyParty } from './party-balances.ts';
import { amountMarkup, knownByMarkup, namesakeMarkup, writeDues } from './party-markup.ts';
import { writePeople } from './people-list.ts';

/** Who is late, and whom the business has to pay: the open documents of everybody by their due dates. */
export interface DueListFunctions {
  renderDailyCollections(): void;
  renderDailyPayables(): void;
  /** The customers that are ticked in the list as it is shown, in its order: the server's ids. */
  pickedForReminders(): string[];
}

declare module '../context.ts' {
  interface ShellFunctions extends DueListFunctions {}
}

const FILTERS: readonly (readonly [DueFilter, string])[] = [
  ['overdue', 'Overdue'],
  ['due_today', 'Due today'],
  ['upcoming', 'Upcoming'],
  ['no_due_date', 'No due date'],
  ['all', 'All'],
];

/**
 * In `filter` and `sort` the first word is the action that the chips carry, the second the key in
 * the daily state. An action's third word names what it creates, and the role must be allowed to
 * create that.
 */
const CUSTOMERS = {
  isSupplier: false,
  place: '#dailyCollections',
  filter: ['filter', 'dailyCollectionFilter'],
  sort: ['sort', 'dailyCollectionSort'],
  byName: ['customer', 'Sort by customer'],
  search: 'dailyCollectionQuery',
  offline:
    'The dates on which customers are to pay need the internet. What they owe stands under Parties, offline, too.',
  instead: ['Open parties', 'kind', 'customers'],
  signedOut: 'Sign in to load collections for this business.',
  loading: 'Loading current receivables from the server…',
  failed: 'Could not load receivables',
  total: 'Total receivable',
  none: 'No receivables in this view.',
  unknown: 'Not uploaded yet',
  actions: [
    ['View', 'party'],
    [['Receive', { meaning: 'money' }], 'receive', 'rcpt'],
    ['Remind', 'remind'],
    ['Statement', 'statement'],
  ],
} as const;

/**
 * Has the same fields as the customers' side, but state keys of its own: a filter chosen in one
 * list leaves the other as it was.
 */
const SUPPLIERS = {
  isSupplier: true,
  place: '#dailyPayables',
  filter: ['pay-filter', 'dailyPayableFilter'],
  sort: ['pay-sort', 'dailyPayableSort'],
  byName: ['supplier', 'Sort by supplier'],
  search: 'dailyPayableQuery',
  offline: 'The dates on which you are to pay need the internet. What you owe stands under Parties, offline, too.',
  instead: ['Open suppliers', 'kind', 'suppliers'],
  signedOut: 'Sign in to load payables for this business.',
  loading: 'Loading current payables from the server…',
  failed: 'Could not load payables',
  total: 'Total payable',
  none: 'No supplier payables in this view.',
  unknown: 'Not uploaded yet',
  actions: [
    ['View', 'party'],
    ['Pay', 'pay-supplier', 'pay'],
    ['View bills', 'supplier-bills'],
    ['Statement', 'statement'],
  ],
} as const;

type Side = typeof CUSTOMERS | typeof SUPPLIERS;

export function installDueLists(shell: Shell): DueListFunctions {
  const { $, D, DAILY_STATE: STATE, DAILY_ACTIONS_STATE: ACTIONS, dailyButton } = shell;
  // The side object itself is the key, so it has to be one of the two constants and not a copy.
  const reports = new Map<Side, CollectionReport>();

  function renderSide(side: Side): void {
    const host = $(side.place);
    // What is on the screen is shown in its new order at once, and then asked for again.
    const shown = host && $('[data-dues]', host) && reports.get(side);
    // A notice from fillFromServer takes the place of the frame. Asking for the frame keeps an old
    // report from being drawn where such a notice stands.
    if (shown) drawList(side, shown);
    void shell.fillFromServer(host, {
      offline: side.offline,
      instead: dailyButton(side.instead[0], side.instead[1], side.instead[2]),
      signedOut: side.signedOut,
      loading: side.loading,
      failed: side.failed,
      read: (server) => shell.readDues(server, side.isSupplier),
      draw(report, place) {
        // Has to be read before the report is stored, or no answer would ever count as the first.
        // Later answers leave the chosen filter alone, even if it shows nobody.
        const isFirst = !reports.has(side);
        reports.set(side, report);
        // Nobody is late: what is owed without a day shows at once, instead of an empty list.
        if (isFirst && rowsOf(side, report).length === 0) STATE[side.filter[1]] = 'all';
        // The frame is built once and then kept, so a later answer fills the same elements. Both
        // calls below look for their places in it.
        if (!$('[data-dues]', place)) place.innerHTML = frameMarkup(side);
        writeDues($('[data-dues]', place), shell, report, side);
        drawList(side, report);
      },
    });
  }

  // The outer row of chips comes first, and drawList relies on that when it scrolls the first
  // '.chips' it finds. The reminder buttons are left out for suppliers, and wherever the action
  // isn't installed.
  const frameMarkup = ({ isSupplier }: Side) => html`<div data-dues></div>
    <div class="chips">
      <div class="chips" data-due-filter role="group" aria-label="${say('Due date')}"></div>
      <div class="chips" data-due-sort role="group" aria-label="${say('Sort')}"></div>
    </div>
    <div class="card"><div data-due-list></div></div>
    ${safeHtml(isSupplier || !('bulk-reminders' in ACTIONS) ? '' : html`<div class="daily-actions due-reminders">${dailyButton('Review selected reminders', 'bulk-reminders')} ${dailyButton('Review scheduled drafts', 'reminder-queue')}<span class="daily-note" data-picked role="status"></span></div>`)}`;

  function drawList(side: Side, report: CollectionReport): void {
    const host = $(side.place);
    if (!host) return;
    const { filter, sort } = settingsOf(side);
    const orders = [
      ['amount', 'Sort by amount'],
      side.byName,
      ['oldest', 'Oldest due'],
      ['newest', 'Newest due'],
    ] as const;
    writeChips($('[data-due-filter]', host), side.filter[0], FILTERS, filter);
    writeChips($('[data-due-sort]', host), side.sort[0], orders, sort);
    // Comes after the chips are written, because it measures the one that is on. In this row that
    // is the chosen filter, which stands before the orders.
    showChosen($('.chips', host));

    // Joins the server's rows to the parties on this device by uid. A row without a match is still
    // listed, but has no buttons.
    const parties = new Map(shell.dailyParties(side.isSupplier).map((one) => [one.party.uid, one]));
    writePeople($('[data-due-list]', host), rowsOf(side, report), {
      markupOf: (row) => rowMarkup(side, row, parties.get(row.id)),
      textOf: ({ id, name }) => `${name ?? ''} ${phoneText(parties.get(id)?.party.p)}`,
      none: side.none,
      view: STATE[side.search],
    });
    // The filter decides which ticks count, so the number is taken again after each draw.
    countPicked();
  }

  // Read anew at each call: an answer may switch the filter to 'all' between two of them.
  const settingsOf = ({ filter, sort }: Side) => ({ filter: STATE[filter[1]], sort: STATE[sort[1]] });

  /** Whom the filter lets through, in the order that was chosen. */
  function rowsOf(side: Side, report: CollectionReport): OwingParty[] {
    const { filter, sort } = settingsOf(side);
    const rows = everyBalance(report, side.isSupplier ? D.suppliers : D.customers);
    // The filter's name is also the name of the amount it looks at. With a balance of 500.0000 and
    // 120.0000 overdue, 'overdue' gives 1200000n and 'all' gives 5000000n. A text that isn't an
    // exact amount throws, which ends an answer's draw in the failure notice.
    const due = new Map(rows.map((row) => [row, shell.dailySortMinor(filter === 'all' ? row.balance : row[filter])]));
    // Nothing due and a credit both drop out. This also makes a new array, so the sorting below
    // leaves `rows` as it was.
    const shown = rows.filter((row) => (due.get(row) ?? 0n) > 0n);
    const byName = (one: OwingParty, other: OwingParty) => names.compare(one.name ?? '', other.name ?? '');
    if (sort === 'oldest' || sort === 'newest') {
      // Each order reads its own field: 'oldest' goes up by oldest_due_date, 'newest' goes down by
      // newest_due_date. The name settles equal days.
      const day = `${sort}_due_date` as const;
      return shown.sort((one, other) => compareDays(one[day], other[day], sort === 'newest') || byName(one, other));
    }
    if (sort !== 'amount') return shown.sort(byName);
    // Largest first. Sorting needs just the sign, and that survives the step from bigint to number
    // even where digits are lost.
    return shown.sort((one, other) => Number((due.get(other) ?? 0n) - (due.get(one) ?? 0n)));
  }

  function rowMarkup(side: Side, row: OwingParty, one: DailyParty | undefined): string {
    const { key, party } = one ?? {};
    const list = side.isSupplier ? D.suppliers : D.customers;
    const called = party && shell.partyLabel(list, party);
    const { id, oldest_due_date: first } = row;
    const name = row.name ?? say(side.isSupplier ? 'Supplier' : 'Customer');
    // Looks at the whole balance, whatever the filter, and needs a party that this device knows.
    const mayRemind = !side.isSupplier && key && shell.dailySortMinor(row.balance) > 0n && 'bulk-reminders' in ACTIONS;
    const tick = html`<label class="daily-tick"><input type="checkbox" data-reminder-customer="${id}"
      ${safeHtml(STATE.dailyPicked.has(id) ? 'checked' : '')} aria-label="${say(['Select {name} for reminder', { name: called ?? name }])}"></label>`;
    // An action that isn't installed, or that the role may not create with, becomes an empty list,
    // and flatMap leaves it out.
    const buttons = side.actions.flatMap(([label, action, creates]) =>
      action in ACTIONS && (!creates || shell.dailyMayCreate(creates)) ? dailyButton(label, action, key).markup : [],
    );
    // The amount at the end is the whole balance under every filter, while the order by amount
    // follows the filtered part.
    return html`<div class="daily-row">
      ${safeHtml(mayRemind ? tick : '')}
      <span class="daily-grow"><b>${ownText(name)} ${party && shell.hasNamesake(list, party) ? namesakeMarkup(side.isSupplier) : ''}</b>
        ${party ? knownByMarkup(party) : ''}
        <small>${inMarkup('Overdue')} ${ownText(documentMoney.amount(row.overdue))} · ${inMarkup('Due today')} ${ownText(documentMoney.amount(row.due_today))} · ${first ? safeHtml(html`${inMarkup('First due')} ${shell.dailyDate(first)}`) : inMarkup('No dated open document')}</small>
      </span>
      ${amountMarkup(documentMoney.amount(row.balance))}
      <div class="daily-row-actions">${key ? safeHtml(buttons.join('')) : inMarkup(side.unknown)}</div>
    </div>`;
  }

  // Whom to remind

  function pickedForReminders(): string[] {
    // Until a first report has come, nobody counts as picked. A ticked customer whom the filter
    // hides is left out here, but the tick stays in the state.
    const report = reports.get(CUSTOMERS);
    return report ? rowsOf(CUSTOMERS, report).flatMap(({ id }) => (STATE.dailyPicked.has(id) ? id : [])) : [];
  }

  function countPicked(): void {
    const count = pickedForReminders().length;
    $('.due-reminders')?.toggleAttribute('data-any', count > 0);
    tell($('[data-picked]'), count > 0 ? ['{count} selected', { count }] : '');
  }

  // Listens on the container, because the rows inside are written anew with each draw. Changes of
  // other fields carry no customer id and are passed over.
  $('#dailyCollections')?.addEventListener('change', ({ target }) => {
    const id = target instanceof HTMLInputElement && target.dataset.reminderCustomer;
    if (!id) return;
    // The id is taken out first and put back at the end if ticked, so it stands there once at
    // most.
    const others = [...STATE.dailyPicked].filter((one) => one !== id);
    STATE.dailyPicked = new Set(target.checked ? [...others, id] : others);
    countPicked();
  });

  return {
    renderDailyCollections: () => renderSide(CUSTOMERS),
    renderDailyPayables: () => renderSide(SUPPLIERS),
    pickedForReminders,
  };
}

/**
 * One collator serves all comparisons, since making one for each would be slow in a long list.
 */
const names = new Intl.Collator();

/** How much of the next choice is seen, in pixels. */
const PEEK = 56;

/** In both orders, those without a due date come last. */
function compareDays(one: string | null, other: string | null, isNewestFirst: boolean): number {
  if (one === other) return 0;
  if (one === null || other === null) return one === null ? 1 : -1;
  // Days as year-month-day text compare like dates. For 5 May against 9 May, oldest first gives -1
  // and newest first gives 1.
  return one < other === isNewestFirst ? 1 : -1;
}

function writeChips(
  host: HTMLElement | null,
  action: string,
  choices: readonly (readonly [string, string])[],
  chosen: string,
): void {
  const chips = choices.map(([value, label]) => {
    const isOn = value === chosen;
    return html`<button type="button" class="chip${isOn ? ' on' : ''}" aria-pressed="${isOn}" data-daily="${action}" data-value="${value}">${inMarkup(label)}</button>`;
  });
  writeList(host, chips);
}

/** A phone shows the first ones. What follows the chosen one shows that there is more. */
function showChosen(row: HTMLElement | null): void {
  const frame = row?.getBoundingClientRect();
  const on = row?.querySelector('.on')?.getBoundingClientRect();
  if (!frame || !on) return;
  // In a row from 0 to 360, a chip from 300 to 380 gives 380 + 56 - 360 = 76 to scroll. A chip
  // from -20 to 60 gives -76. One well inside gives 0.
  const left = Math.max(0, on.right + PEEK - frame.right) + Math.min(0, on.left - PEEK - frame.left);
  row?.scrollBy({ left });
}
