import { actionButton, moreRowActions, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { dateRange, filterBar, filterChoice, moreFilters, searchField, watchFilters } from '../components/filters.ts';
import { anyPlace, definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register } from '../components/register.ts';
import { setHidden } from '../core/attributes.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { sayNote } from '../core/entry-note.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say, tell } from '../core/phrases.ts';
import { fmt, html, safeHtml, ui } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { typedNumber } from '../services/exact-input.ts';
import { type JournalRow, readJournalList } from '../services/journal-values.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { validators } from '../services/response-validators.ts';
import { inWords } from '../services/uk/fields.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { TYPES } from './accounts/account-row.ts';
import { correctModal, type EntryDraft, entryKind, jeFormModal, jeModal } from './journal/entry-form.ts';
import { blankLine } from './journal/entry-lines.ts';
import {
  correctionButtons,
  entryMarkup,
  entryName,
  isManual,
  mayCorrect,
  mayReverse,
  readEntry,
  reverseEntry,
  viewJE,
} from './journal/entry-view.ts';

/** Every entry of the books, also those that documents posted. An `id` in the address shows that entry alone. */
export const journalPage = definePage((page) => {
  const id = page.params.get('id');
  return id ? journalDetailPage(page, id) : registerPage(page);
}, fromServer);

async function journalDetailPage(page: Page, id: string): Promise<void> {
  const entry = await readEntry(page, id);
  const buttons = actionButton('all', 'General Journal', { icon: 'book' }) + correctionButtons(entry);
  const about = safeHtml(html`${ownText(entryName(entry))} ${entry.is_reversed === true ? badge('Reversed') : ''}`);
  page.root.innerHTML = html`${safeHtml(pageHead({ title: 'Posted journal', about, buttons }))}
    <section class="card">${safeHtml(entryMarkup(entry))}</section>`;
  const changed = page.redraw;
  serveActions(page, page.root, {
    all: () => location.assign('#/journal'),
    reverse: () => reverseEntry(page, entry, { changed }),
    correct: () => correctModal(page, entry, { changed }),
  });
}

interface Anomaly {
  readonly id: unknown;
  readonly reason: string;
}

interface Entry extends JournalRow {
  /** What it is suspected of. */
  readonly suspicion?: string | undefined;
}

async function registerPage(page: Page): Promise<void> {
  const { root } = page;
  root.innerHTML = pageMarkup();
  const summary = part(root, '[data-summary]');
  const entries: Register = openRegister<Listed<Entry>>(page, part(root, '[data-list]'), {
    async read(number) {
      const asked = new URLSearchParams({ ...wanted(), page: String(number), pageSize: '100' });
      const [anomalies, answer] = await Promise.all([checkAnomalies(page), page.get(`/journal?${asked}`)]);
      const { rows, ...list } = validators.paginated(answer, 'GET /journal');
      const suspicions = new Map(anomalies.map(({ id, reason }) => [id, reason]));
      return { ...list, rows: readJournalList(rows).map((row) => ({ ...row, suspicion: suspicions.get(row.id) })) };
    },
    draw: table.draw,
    empty: () => ({
      icon: 'book',
      title: 'No matching journal entries',
      hint: isFiltered() ? 'Try clearing or adjusting your search filters' : '',
    }),
    failure: renderReportFailure,
    about(list) {
      setHidden(summary, !list || !isFiltered());
      const count = list?.total ?? 0;
      tell(summary, ['Found {count} journal entry records matching active filters.', { count: fmt.num(count) }]);
    },
    actions: {
      view: ({ id }) => viewJE(page, id, { changed: entries.reload }),
      correct: async ({ id }) => correctModal(page, await readEntry(page.dialog(), id), { changed: entries.reload }),
      reverse: (entry) => reverseEntry(page, entry, { changed: entries.reload }),
    },
  });
  const toolbar = part<HTMLFormElement>(root, 'form');
  const filters = watchFilters(toolbar, entries.load);
  /** Those that have a value. */
  const wanted = () => {
    const { min_amount = '', max_amount = '', ...others } = filters();
    const all = { ...others, min_amount: typedNumber(min_amount), max_amount: typedNumber(max_amount) };
    return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== ''));
  };
  const isFiltered = () => Object.keys(wanted()).length > 0;
  serveActions(page, root, {
    new: () => jeModal(page, entries.reload),
    view: (id) => viewJE(page, id, { changed: entries.reload }),
    clear() {
      for (const field of toolbar.querySelectorAll<HTMLInputElement | HTMLSelectElement>('[name]')) field.value = '';
      toolbar.requestSubmit();
    },
  });
  await entries.load();
}

const table = recordTable<Entry>('General Journal', [
  {
    title: 'Reference',
    cell: ({ reference, suspicion, is_reversed: isReversed }) => {
      const marks = [suspicion && badge(suspicion, 'warn'), isReversed === true && badge('Reversed')];
      return safeHtml(html`<b>${ownText(sayNote(reference) || '—')}</b> ${marks[0] || ''} ${marks[1] || ''}`);
    },
    below: { title: 'Memo', cell: ({ memo }) => sayNote(memo) },
  },
  {
    title: 'Date',
    cell: ({ date }) => dateMarkup(date),
    below: {
      title: 'Source',
      cell: (entry) =>
        isManual(entry)
          ? inMarkup('manual')
          : inMarkup(['auto · {source}', { source: say(inWords(entry.source_type)) }]),
    },
  },
  { title: 'Amount', cell: ({ total, currency, date }) => fmt.money(total, currency, date), isFigure: true },
  {
    title: 'Actions',
    isCode: true,
    cell: (entry) => {
      const number = entryName(entry);
      const correct = rowAction('correct', 'Correct', {
        hint: ['Correct journal entry {number}', { number }],
        posts: '/journal/:id/correct',
      });
      const reverse = rowAction('reverse', 'Reverse', {
        hint: ['Reverse journal entry {number}', { number }],
        posts: '/journal/:id/reverse',
      });
      return rowActions(
        rowAction('view', 'View', { hint: ['View journal entry {number}', { number }] }),
        mayCorrect(entry) ? moreRowActions(correct, reverse) : mayReverse(entry) ? moreRowActions(reverse) : '',
      );
    },
  },
]);

/** Points out what looks as if it were posted by mistake. That this can't be read holds nothing else up. */
async function checkAnomalies(page: Page): Promise<readonly Anomaly[]> {
  const banner = part(page.root, '[data-anomalies]');
  try {
    const name = 'GET /journal/anomalies';
    const { count, anomalies } = validators.requiredObject(await page.get('/journal/anomalies'), name, [
      'count',
      'anomalies',
    ]);
    const all = validators.requiredArray(anomalies, `${name}.anomalies`).map(fieldsOf);
    // Whoever writes up the day late at night has done nothing wrong.
    const found = all.filter(({ is_error }) => is_error !== false);
    const isClean = !(Number(count) > 0);
    banner.innerHTML = isClean ? '' : anomaliesMarkup(Number(count), found);
    setHidden(banner, isClean);
    return found.map(({ id, reason }) => ({ id, reason: String(reason) }));
  } catch (error) {
    if (!page.active()) return [];
    banner.innerHTML = ui.empty({
      icon: 'alert',
      title: say('Not checked for mistakes'),
      hint: say(reasonOf(error, 'It can’t be told now whether something was entered twice. Try again.')),
    });
    setHidden(banner, false);
    return [];
  }
}

function anomaliesMarkup(count: number, found: readonly ReturnType<typeof fieldsOf>[]): string {
  const rows = found.map(({ id, entry_date: date, debit, credit, reference, reason }) => {
    const amount = (value: unknown) => fmt.money(String(value), undefined, String(date));
    return html`<div class="toolbar" data-record="${id}">
      ${safeHtml(rowAction('view', ['Entry #{number}', { number: sayNote(reference || id) }]))}
      ${dateMarkup(date)} ${inMarkup(['Dr {debit} · Cr {credit}', { debit: amount(debit), credit: amount(credit) }])}
      <span class="muted">${inMarkup(String(reason))}</span>
    </div>`;
  });
  return html`<details>
    <summary>${inMarkup(count === 1 ? 'Worth a second look: 1 entry' : ['Worth a second look: {count} entries', { count }])}</summary>
    <p class="muted">${inMarkup('Open them: if something was posted twice, reverse one of the two.')}</p>
    ${safeHtml(rows.join(''))}
  </details>`;
}

function pageMarkup(): string {
  const head = pageHead({
    title: pageName('journalvoucher'),
    about: 'Everything that is in your books. Find an entry by its date, account, words or amount',
    buttons: actionButton('new', 'New Entry', { icon: 'plus', isMain: true, posts: '/journal' }),
  });
  const amount = (name: string, label: string, hint: string) =>
    html`<input name="${name}" inputmode="decimal" autocomplete="off" dir="ltr" size="8" aria-label="${label}" title="${label}" placeholder="${hint}">`;
  const filters = filterBar(
    searchField('Search Reference / Memo', 'Filter by keyword or #ID...'),
    dateRange(),
    moreFilters(
      filterChoice('account_type', 'Account Type', [['', 'All Account Types'], ...TYPES]),
      amount('min_amount', 'Min Amount', 'Min Amount'),
      amount('max_amount', 'Max Amount', 'Max Amount'),
      actionButton('clear', 'Clear'),
    ),
    html`<span class="muted" role="status" data-summary hidden></span>`,
  );
  return html`${safeHtml(head)}
    ${safeHtml(filters)}
    <section data-anomalies hidden></section>
    <section class="card" data-list></section>`;
}

// What a reviewed instruction leads to, over whatever page is shown

const showJournal = () => location.assign('#/journal');

/** Opens the entry that an instruction came to: a journal, an opening balance or the repayment of a loan. */
export async function openJournalCommandDraft(instruction: CommandDraft): Promise<void> {
  const kind = entryKind(instruction.posting_endpoint);
  const lines = Array.isArray(instruction.lines) ? instruction.lines.map(readLine) : undefined;
  const draft = { ...(instruction as EntryDraft), ...(lines && { lines }) };
  await jeFormModal(anyPlace(fromServer()), kind, { draft, instruction, changed: showJournal });
}

const readLine = (line: unknown) => {
  const { account_id, party_id, debit, credit, memo } = fieldsOf(line);
  const text = (value: unknown) => String(value ?? '');
  return {
    ...blankLine(),
    ac: text(account_id),
    pt: text(party_id),
    dr: text(debit),
    cr: text(credit),
    memo: text(memo),
  };
};

/** Opens a posted entry that an instruction takes back or puts right, as long as it is still the one that was reviewed. */
export async function openJournalReviewDraft(instruction: CommandDraft): Promise<void> {
  const place = anyPlace(fromServer());
  const { source_id: id, source_reference: reference, action, date } = instruction;
  const entry = await readEntry(place, String(id));
  if (entry.source_type !== 'manual' || (entry.reference ?? entry.ref) !== reference) {
    throw new Error('This entry has changed meanwhile. Look at it again.');
  }
  const options = { instruction, changed: showJournal };
  if (action === 'reverse') return viewJE(place, entry.id, options);
  await correctModal(place, entry, { ...options, draft: { date: typeof date === 'string' ? date : undefined } });
}

export { viewJE };
