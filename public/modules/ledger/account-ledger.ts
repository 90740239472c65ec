/*
 * Draws the general ledger of one account: four cards of totals, then the opening balance, the
 * postings and a closing row. The account and the range live in variables of drawGL; a changed
 * field updates them and calls load again, which asks the server anew. An answer is checked and
 * turned into markup first, and only then are the postings put into the empty table body left for
 * them. Last of all the report is handed over for export. The listeners sit on the host, so they
 * outlast each redrawing of its content.
 */
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { drawRows } from '../../components/draw-rows.ts';
import { phoneFilters } from '../../components/filters.ts';
import { NONE } from '../../components/record-table.ts';
import { statementHeader } from '../../components/statements/statement-header.ts';
import { sayNote } from '../../core/entry-note.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { validators } from '../../services/response-validators.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { deviceBook } from '../journal/entry-form.ts';
import { viewJE } from '../journal/entry-view.ts';
import { type CellFigure, reportMoney } from './report-money.ts';
import { queryOf, rangeText, type StatementScope, statementRange } from './statement-scope.ts';
import { type StatementRequest, type StatementTab, showStatement } from './statement-tab.ts';
import { dateField, onChoice, readStatement, rowsIn } from './statement-table.ts';

/** All that was posted to one account, with its balance after each posting. */
export async function drawGL({ page, host, params, open, report }: StatementTab): Promise<void> {
  let accounts: readonly Choice[] = [];
  // Stays empty when the address names no account, until the list of accounts has been read and
  // the first one is taken.
  let accountId = params.get('acc') ?? '';
  let range: StatementScope = { from: params.get('from') ?? '', to: params.get('to') ?? '' };

  const load = open(async (request) => {
    // One that is no longer in use keeps what was posted to it.
    accounts = (await choicesOf(page, 'accounts')).map((account) => ({ ...account, active: true }));
    // Fills in a default only while nothing is chosen, so a renewal keeps the account the person
    // picked. With no accounts at all the id stays empty, and the message below is shown without
    // asking for a ledger.
    accountId ||= accounts[0]?.id ?? '';
    if (accountId) return drawAccountGl(request);
    host.innerHTML = ui.empty({ icon: 'book', title: 'No accounts in Chart of Accounts' });
  });

  async function drawAccountGl({ get, active }: StatementRequest): Promise<void> {
    // Reading the accounts took time, and another request may have replaced this one meanwhile.
    // Stopping here saves a call whose answer nobody waits for.
    if (!active()) return;
    // Stands before the address is built, so a range that it throws on doesn't reach the server.
    // It is given the names of the two date fields along with the range.
    statementRange(range, 'glFrom', 'glTo');
    const path = `/ledger/gl/${encodeURIComponent(accountId)}`;
    const name = `GET ${path}`;
    const answer = await get(path + queryOf({ ...range }));
    const ledger = readStatement(answer, name, 'General Ledger', 'rows', 'opening_balance', 'totals');
    const rows = validators.requiredArray(ledger.rows, `${name}.rows`).map(fieldsOf);
    const totals = validators.object(ledger.totals, `${name}.totals`, { debit: '', credit: '', closing_balance: '' });
    // One formatter, bound to this answer, range and account, writes the figures of the cards, the
    // postings and the total rows, so they all follow the same rules.
    const figure = reportMoney(ledger, 'gl', range, accountId);
    // Has to come before the two lookups below: the account field and the empty body for the
    // postings exist only once this markup is in place.
    showStatement(host, ledgerMarkup({ ledger, totals, accounts, accountId, range }, figure));
    part(host, '[name="account"]').ariaLabel = say('Ledger account');
    // The rows are drawn apart from the rest of the table. textOf gives the words by which a row
    // can be found: reference, memo and date.
    drawRows(part(host, '[data-postings]'), rows, (row) => postingMarkup(row, figure), {
      textOf: ({ reference, memo, date }) => `${reference} ${memo} ${date}`,
    });
    // The range is spread last, so the days that were asked for win over fields of the same name
    // in the answer.
    report({ data: { ...ledger, ...range }, range: rangeText(range) });
  }

  // The form has three fields, so whatever isn't one of the two dates is the account. A new range
  // object is made each time, and the one already handed to a drawing stays as it was.
  onChoice(host, (field, value) => {
    if (field === 'glFrom') range = { ...range, from: value };
    else if (field === 'glTo') range = { ...range, to: value };
    else accountId = value;
    return load();
  });
  // Who looks at an entry goes on reading here.
  host.addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-posting]') : null;
    // With one of these keys held the browser follows the link itself, for instance into a new
    // tab. A plain click is taken over and opens the entry from here.
    if (!link || event.ctrlKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    const id = link.dataset.posting ?? '';
    const device = deviceBook();
    // The book of the device opens the entry when it can. Otherwise viewJE does, and since nothing
    // awaits it, its failure has to be caught here and told as a toast.
    if (device?.openEntry) device.openEntry(id);
    else viewJE(page, id).catch((error) => page.toast(reasonOf(error), 'error'));
  });
  await load();
}

interface Shown {
  readonly ledger: Fields;
  readonly totals: Fields;
  readonly accounts: readonly Choice[];
  readonly accountId: string;
  readonly range: StatementScope;
}

const nameOf = (account: Choice) => accountTitle(account);

function ledgerMarkup({ ledger, totals, accounts, accountId, range }: Shown, figure: CellFigure): string {
  // Can be undefined, when the id from the address isn't in the list. The header then has no line
  // with the account, and the choice field takes its name from the answer through saved.
  const account = accounts.find(({ id }) => id === accountId);
  const { from = '', to = '' } = range;
  const controls = html`${safeHtml(
    recordChoice('account', 'Account', accounts, {
      none: 'Choose an account',
      isRequired: true,
      saved: { id: accountId, name: String(fieldsOf(ledger.account).name ?? '—') },
      textOf: (choice) => `${nameOf(choice)} (${say(String(choice.type))})`,
    }),
  )}${safeHtml(
    phoneFilters(dateField('glFrom', 'From date', 'From date', from), dateField('glTo', 'To date', 'To date', to)),
  )}`;
  const header = statementHeader({
    title: inMarkup('General Ledger'),
    currency: String(ledger.currency),
    from,
    to,
    sub: account && ownText(nameOf(account)),
    controls: safeHtml(controls),
  });
  const facts = [
    ['Opening balance', ledger.opening_balance],
    ['Period debits', totals.debit],
    ['Period credits', totals.credit],
    ['Closing balance', totals.closing_balance],
  ] as const;
  const cards = facts.map(
    ([label, amount]) =>
      html`<div class="stmt-card"><h3>${inMarkup(label)}</h3><p class="stmt-card__figure"><span class="num" data-no-i18n>${figure(amount)}</span></p></div>`,
  );
  // Counted from 0, the columns after the third are Debit, Credit and Running Balance, and these
  // are set as numbers.
  const columns = COLUMNS.map(
    (title, at) => html`<th scope="col" class="${at > 2 ? 'num' : ''}">${inMarkup(title)}</th>`,
  );
  // A dash is drawn as the sign for nothing, an empty string as a bare cell. The row needs six
  // entries, one for each title in COLUMNS, or the balance would slip into another column.
  const opening = row([inMarkup('Opening balance'), '—', '—', '', '', figure(ledger.opening_balance)]);
  // Only the postings are replaced by this message. The opening balance and the totals stay, as an
  // account can have a balance without any movement in the range.
  const none = html`<tbody><tr><td colspan="6">${safeHtml(
    ui.empty({ icon: 'history', title: 'No journal postings for this account in date range' }),
  )}</td></tr></tbody>`;
  const totalRow = row(
    [
      inMarkup('Period totals and closing balance'),
      '',
      '',
      ...[totals.debit, totals.credit, totals.closing_balance].map(figure),
    ],
    'stmt-subtotal',
  );
  return html`${safeHtml(header)}
    <div class="stmt-cards">${safeHtml(cards.join(''))}</div>
    <div class="table-wrap" data-columns="${columns.length}" role="region" tabindex="0" aria-label="General ledger rows">
      <table class="table mobile-report-table">
        <thead><tr>${safeHtml(columns.join(''))}</tr></thead>
        <tbody>${safeHtml(opening)}</tbody>
        ${safeHtml(rowsIn(ledger.rows).length === 0 ? none : '')}
        <tbody data-postings></tbody>
<tbody>${safeHtml(totalRow)}</tbody>
      </table>
    </div>`;
}

const COLUMNS = ['Date', 'Reference', 'Memo', 'Debit', 'Credit', 'Running Balance'];

function postingMarkup(posting: Fields, figure: CellFigure): string {
  const { date, entry_id, journal_entry_id, reference, memo, debit, credit, balance } = posting;
  // The id may come under either name, and entry_id goes first. With neither it is empty, and the
  // row is drawn without a link.
  const id = String(entry_id ?? journal_entry_id ?? '');
  const name = sayNote(reference) || say('Entry');
  // Only a proper document id becomes a link. Anything else shows the name as plain text with a
  // note, so the posting itself still appears with its amounts.
  const entry = isDocumentId(id)
    ? safeHtml(
        html`<a href="#/journal?id=${encodeURIComponent(id)}" data-posting="${id}" aria-label="${say('Open journal entry')} ${name}"><b>${ownText(name)}</b></a>`,
      )
    : safeHtml(html`<b>${ownText(name)}</b> ${inMarkup('Journal identity unavailable')}`);
  // A memo that only repeats the reference would say the same thing twice in the row, so a dash
  // takes its place.
  const text = memo && memo !== reference ? sayNote(memo) : '—';
  return row([ownText(fmt.date(financialDate(date))), entry, text, figure(debit), figure(credit), figure(balance)]);
}

/** A phone shows the cells below each other, each with the title of its column. */
function row([first, ...cells]: readonly (string | TrustedMarkup)[], look = ''): string {
  // The first cell was taken off as the row header, so at lags one behind COLUMNS: at 0 is
  // Reference and at 2 is Debit. That is why the label uses at + 1 and numbers begin after 1 here,
  // but after 2 in the table head.
  const markup = cells.map((cell, at) => {
    if (cell === '') return '<td></td>';
    const label = html`<span class="report-cell-label" aria-hidden="true">${inMarkup(COLUMNS[at + 1] ?? '')}</span> `;
    // A plain string is passed through ownText, while markup that is already finished, such as the
    // link to an entry, goes in as it is.
    const text = cell === '—' ? NONE : typeof cell === 'string' ? ownText(cell) : cell;
    const isBalance = at === cells.length - 1;
    if (isBalance) return html`<td class="num sum"><b>${text}</b></td>`;
    return html`<td class="${at > 1 ? 'num' : ''}">${safeHtml(label)}${text}</td>`;
  });
  return html`<tr class="${look}"><th scope="row">${first}</th>${safeHtml(markup.join(''))}</tr>`;
}
