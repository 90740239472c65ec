/*
 * Lists expenses by filter and page, with sums and a chart drawn from the same answer, and takes
 * an expense back by a reversal. The filters feed the register's reading, and the register hands
 * its list to the table, the figures and the chart. A reversal reloads the register and then opens
 * the entry form with the old expense filled in. An instruction from elsewhere opens that same
 * form without this page being shown.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { dateRange, filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { keyFigure } from '../components/key-figures.ts';
import { anyPlace, definePage, fromServer, type Place } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { factList } from '../components/record-view.ts';
import { openRegister, type Register } from '../components/register.ts';
import { addStyle } from '../core/add-style.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, isOffline, safeHtml, ui } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { isDocumentId, newDocumentId } from '../services/document-identity.ts';
import { averageAmount, summaryCurrency } from '../services/financial-summary.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { heldRecord, openHeldForm } from '../services/reviews/held-form.ts';
import { reversalDay } from '../services/reviews/reversal-day.ts';
import { codeOf } from '../shared/reason-of.ts';
import look from '../styles/money-pages.css';
import { expModal } from './expenses/expense-form.ts';
import { CATEGORY_NAMES, categoryOf, settlementOf } from './expenses/expense-kinds.ts';
import { type Expense, type ExpenseList, readExpenseList } from './expenses/expense-list.ts';
import { categoryDot, spendingChart } from './expenses/spending-chart.ts';

/** What the business spends on other things than goods, and on what. */
export const expensesPage = definePage(async (page) => {
  addStyle(look);
  const { root, params } = page;
  // The markup has to stand before the filters and the register look for their places in it.
  root.innerHTML = pageMarkup();
  // This callback names `expenses` before it is declared. That holds as long as it doesn't run
  // until the register exists; an earlier call would throw.
  const filters = watchFilters(part(root, 'form'), () => expenses.load());
  const add = () => expModal(page, expenses.reload);
  const expenses: Register = openRegister<ExpenseList>(page, part(root, '[data-list]'), {
    async read(number) {
      const { q = '', from = '', to = '', category = '' } = filters();
      // A filter that isn't set goes out as an empty parameter, and one page asks for 100 rows.
      const asked = new URLSearchParams({ q, from, to, category, page: String(number), pageSize: '100' });
      return readExpenseList(await page.get(`/expenses?${asked}`));
    },
    draw: table.draw,
    empty: () => ({ icon: 'file', title: 'No expenses yet', hint: 'Record rent, bills, salaries…' }),
    failure(host, error, retry) {
      // Without a connection, any failure is told as a missing copy, whatever its code. With one,
      // only the code OFFLINE_COPY_MISSING is; the rest goes to the failure view, which gets the
      // retry.
      if (codeOf(error) !== 'OFFLINE_COPY_MISSING' && !isOffline()) return renderReportFailure(host, error, retry);
      host.innerHTML = ui.empty({ icon: 'file', title: 'Expenses are not available offline', hint: NO_COPY });
    },
    about(list) {
      // Without a list the figures keep their tiles but have no amounts, while the chart is
      // emptied.
      part(root, '[data-figures]').innerHTML = figuresMarkup(list);
      part(root, '[data-chart]').innerHTML = list ? spendingChart(list.categories, list.spent, currencyOf()) : '';
    },
    actions: { correct: (expense) => reverse(page, expense, expenses.reload) },
  });
  serveActions(page, root, { add });
  await expenses.load();

  // The wish is read once and taken out of the params, so that reading them again doesn't open the
  // form a second time.
  const isAsked = params.get('action') === 'new';
  params.delete('action');
  // The person may have left while the list was loading: the form opens only if this page is still
  // active and on show.
  if (isAsked && page.active() && root.closest('#zarlenRoot .page.on')) await add();
});

/** Opens the expense that an instruction came to, over whatever page is shown. */
export async function openExpenseCommandDraft(instruction: CommandDraft): Promise<void> {
  // The form writes its amounts in the currency of the books, so an instruction in another one is
  // turned away before anything opens, as is one without a proper account id.
  const { currency, account_id } = instruction;
  if (currency !== summaryCurrency() || !isDocumentId(account_id)) {
    throw new Error('Look at this expense again.');
  }
  await expModal(anyPlace(fromServer()), () => location.assign('#/expenses'), { instruction });
}

const NO_COPY =
  'Open this page once while you are connected: from then on you can read it offline, too. What you enter offline is kept.';

const currencyOf = () => summaryCurrency() ?? '';

/** What is posted stays in the books: it is taken back by the opposite entry, and the right expense is entered anew. */
function reverse(place: Place, { id, date, text, amount, entered }: Expense, changed: () => unknown): void {
  const facts = [
    ['Date', dateMarkup(date)],
    ['What', text],
    ['Amount', fmt.money(amount)],
  ] as const;
  // The record is named after the expense, so a reversal still waiting for its answer is found
  // again for this expense and not for another.
  openHeldForm(place.dialog(), heldRecord(`expense-reversal:${id}`), {
    title: 'Reverse this expense',
    terms: html`<p>${inMarkup(REVERSAL)}</p>${safeHtml(factList(facts))}`,
    danger: true,
    takesBack: { day: date, id },
    texts: {
      send: 'Reverse',
      retry: 'Retry same reversal',
      offline: 'This needs a connection. What you entered is kept: connect, then save again.',
      unconfirmed: 'It isn’t known whether this was taken back. Look under Pending submissions before you try again.',
    },
    // The reversal gets its own new id here, which `accepts` looks for in the answer.
    request: () => ({ path: `/expenses/${encodeURIComponent(id)}/reverse`, body: { id: newDocumentId() } }),
    accepts(answer, { body }) {
      // The answer must name this expense. If id R2 was sent and R1 comes back, that counts only
      // with `already_reversed` true: an earlier request had done it under its own id.
      const { id: reversal, expense_id, already_reversed } = fieldsOf(answer);
      return expense_id === id && (reversal === body.id || already_reversed === true);
    },
    saved: (answer) => ({
      notice: fieldsOf(answer).already_reversed
        ? 'This was already reversed. Nothing more was changed.'
        : 'Expense reversed. Enter the replacement.',
      // This runs for an expense that was already reversed, too. The list is read again first,
      // then the form opens with the old entries.
      async after() {
        await changed();
        // Its own month may be closed or reported: then both count today.
        await expModal(place, changed, { day: await reversalDay(place, { day: date, id }), again: entered });
      },
    }),
  });
}

const REVERSAL = 'An expense that is saved can’t be changed. Take it back now, then enter it anew?';

const table = recordTable<Expense>('Transactions', [
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  {
    title: 'What',
    // Without a vendor the lower line names the category instead, so something stands before the
    // settlement.
    cell({ text, category, isVoid, vendor, method }) {
      const below = vendor ? ownText(vendor) : inMarkup(categoryOf(category).label);
      return safeHtml(html`${safeHtml(categoryDot(category))}<b>${ownText(text)}</b>
        ${isVoid ? safeHtml(html`<small class="muted">${inMarkup('void')}</small>`) : ''}
        <div class="cell-below">${below} · ${inMarkup(settlementOf(method))}</div>`);
    },
  },
  { title: 'Amount', cell: ({ amount, date }) => fmt.money(amount, undefined, date), isFigure: true },
  {
    title: 'Actions',
    cell({ isVoid }) {
      // A void expense offers no reversal, so it can't be taken back a second time from here.
      return isVoid ? '' : rowActions(rowAction('correct', 'Reverse', { posts: '/expenses/:id/reverse' }));
    },
  },
]);

/** They have their place before the list comes. */
function figuresMarkup(list?: ExpenseList): string {
  // Before the list comes each figure is undefined, but its label is there already.
  const figures = [
    ['Total spent', list && fmt.money(list.spent)],
    ['Entries', list && fmt.num(list.count)],
    ['Average', list && fmt.money(averageAmount(list.spent, list.count, currencyOf()))],
  ] as const;
  return sumsLine(figures.map(([label, figure]) => keyFigure(label, figure))).markup;
}

function pageMarkup(): string {
  const head = pageHead({
    title: 'Expenses',
    about: 'Every cost that leaves the business, tracked and categorised',
    buttons: actionButton('add', 'Add Expense', { icon: 'plus', isMain: true, posts: '/expenses' }),
  });
  // The empty value of "All categories" is the same one that `read` falls back to, so it asks for
  // no category.
  const filters = filterBar(
    searchField('Search expenses', 'Search description or vendor…'),
    dateRange(),
    filterChoice('category', 'Filter by expense category', [['', 'All categories'], ...CATEGORY_NAMES]),
  );
  // The page finds the places for figures, chart and list by these data attributes; renaming one
  // here means renaming it there.
  return html`${safeHtml(head)}${safeHtml(filters)}
    <div data-figures></div>
    <div class="money-panels">
      <section class="card"><h2>${inMarkup('By Category')}</h2><div data-chart></div></section>
      <section class="card"><h2>${inMarkup('Transactions')}</h2><div data-list></div>
        <p class="note">${inMarkup(ELSEWHERE)} <a href="#/journal">${inMarkup('Journal Entries')}</a></p></section>
    </div>`;
}

/** Without a connection the shell's own form takes an expense. Who looks for it here must not enter it twice. */
const ELSEWHERE =
  'What was entered as “Paid money” is not on this list. It counts all the same, so don’t enter it again: it stands in the journal.';
