/*
 * Shows the account of one customer or supplier and starts what can be done with it: payments,
 * advances, adjustments, messages and printing. `partyLedgerPage` checks the party, reads its
 * profile and statement, and then hands both to `detailModal`, which draws the statement and lets
 * the documents, the payments and the change history load on their own. Actions that move money
 * are given the inner `reload`, which reads the figures again without rebuilding the page. The
 * statement lines last drawn are shared state, because the reverse action looks its line up there.
 * `SIDES`, `CFG` and `documentTables` supply what depends on the kind.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { actionButton, rowAction, rowActions, serveActions } from '../../components/actions.ts';
import { leaveRecord } from '../../components/leave-record.ts';
import { messageReviewMarkup, type Prepared, serveMessageReview } from '../../components/message-review.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Page, Place } from '../../components/page.ts';
import { mayReadJournal } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { sayNote } from '../../core/entry-note.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { fmt, html, icons, isAway, isOffline, safeHtml, ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf, isCount, isIdentityText, isOneOf, isText, refuse } from '../../services/answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../../services/merchant-document-actions.ts';
import { customerLanguage, wordsIn } from '../../services/messages/customer-language.ts';
import { manualMessages } from '../../services/messages/manual-message.ts';
import { buildMessage } from '../../services/messages/reminder-template.ts';
import { partyStatementContent } from '../../services/papers/party-statement.ts';
import { readAdvance } from '../../services/parties/advance-contract.ts';
import {
  type PartyDocument,
  type PartyKind,
  type PartyStatement,
  readPartyDocuments,
  readPartyStatement,
} from '../../services/party-contract.ts';
import { historyHtml } from '../../services/record-history.ts';
import { reportSources } from '../../services/report-document-access.ts';
import { heldRecord } from '../../services/reviews/held-form.ts';
import { documentAddress } from '../../services/search-destination.ts';
import { pageMoney } from '../../shared/money.ts';
import { type PaymentSettings, payBlockOf } from '../../shared/pay-block.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { type AdjustmentLine, moneyActionModal, reverseAdjustment } from './party-adjustment.ts';
import { formModal } from './party-form.ts';
import { balanceMeaning, CFG, type PartyProfile, partyPath, readProfile } from './party-kind.ts';
import { type PartyPaymentRow, readPayments } from './party-payments.ts';
import { viewCertificates } from './withholding-certificates.ts';

/** What differs on the ledger of a customer and of a supplier. */
const SIDES = {
  customers: {
    next: { href: (id: string) => `#/sales/new?customer=${id}`, text: 'New sale', needs: '/sales' },
    pay: 'Receive payment',
    /** Needs the right that taking money from a customer does. */
    paysBy: '/sales/:id/pay',
    documents: 'Sales',
    payments: 'Collections',
    report: 'cstmt',
    path: '/sales',
    messages: [
      ['ledger-statement', 'Statement'],
      ['payment-reminder', 'Reminder'],
      ['pending-bills', 'Pending bills'],
    ],
  },
  suppliers: {
    next: { href: () => '#/purchases', text: 'Purchases', needs: '/purchases' },
    pay: 'Pay supplier',
    paysBy: '/payments',
    documents: 'Purchases',
    payments: 'Supplier payments',
    report: 'vstmt',
    path: '/purchases',
    messages: [
      ['outstanding-balance', 'Balance'],
      ['pending-bills', 'Pending bills'],
    ],
  },
} as const;

const OFFLINE = 'This account needs the internet. Connect and try again.';

/** Everything that passed between the business and one customer or supplier, and what can be done about it. */
export async function partyLedgerPage(page: Page, kind: PartyKind, id: string): Promise<void> {
  const { root } = page;
  root.dataset.partyId = id;
  // Registered before the first load because the failure card offers both actions. The back button
  // of the finished ledger relies on this too, since `detailModal` registers no `back` of its own.
  serveActions(page, root, {
    back: () => leaveRecord(`#/${kind}`),
    'read-again': load,
  });

  // The reads run one after the other, so no statement is asked for when the party itself is
  // refused. The page may have been left during either of them, hence the question whether it is
  // still active before drawing a result or a failure. An error thrown while `detailModal` draws
  // also ends in the failure card.
  async function load(): Promise<void> {
    root.innerHTML = html`<p role="status">${inMarkup('Loading selected ledger…')}</p>${safeHtml(ui.skeleton())}`;
    try {
      const party = await readSelected(page, kind, id);
      const statement = await readStatement(page, kind, id);
      if (page.active()) detailModal(page, kind, party, statement);
    } catch (error) {
      if (page.active()) root.innerHTML = failureMarkup(reasonOf(error));
    }
  }

  await load();
}

/**
 * The id and the connection are checked before anything is sent. The general party record is then
 * compared with the page's address, so the id of a supplier opened under customers is refused
 * here. An archived party is turned away with its own words at this point; left to `readProfile`,
 * it would get the general message that the details couldn't be loaded.
 */
async function readSelected(page: Page, kind: PartyKind, id: string): Promise<PartyProfile> {
  if (!isUuid(id)) refuse('This customer or supplier could not be found.');
  if (isOffline()) refuse(OFFLINE);
  const party = fieldsOf(await page.get(`/parties/${encodeURIComponent(id)}`));
  if (party.id !== id || party.partyType !== CFG[kind].type || !isIdentityText(party.displayName)) {
    refuse('Selected party is unavailable or has changed type.');
  }
  if (party.archived === true) refuse('Selected party is missing or archived.');
  return readProfile(page, kind, id);
}

/**
 * Asks the server at each call and keeps nothing. Opening the page, reloading, printing and the
 * translated reminder go through here, so each works with figures read at that moment.
 */
const readStatement = async ({ get }: Place, kind: PartyKind, id: string): Promise<PartyStatement> =>
  readPartyStatement(await get(partyPath(kind, id, '/history')), id, summaryCurrency() ?? '');

const failureMarkup = (reason: string) => html`<section class="card">
    <h2>${safeHtml(icons.alert)} ${inMarkup('Selected ledger unavailable')}</h2>
    <p role="alert">${inMarkup(reason)}</p>
    ${safeHtml(actionButton('read-again', 'Retry current ledger', { icon: 'refresh' }) + actionButton('back', 'Back'))}
  </section>`;

/** The page of one party. A payment or an adjustment reads the figures again, and leaves a message that is being written. */
function detailModal(page: Page, kind: PartyKind, party: PartyProfile, first: PartyStatement): void {
  const { root, signal } = page;
  const { id } = party;
  const { path, report } = SIDES[kind];
  const currency = summaryCurrency() ?? '';
  // Has to come first: the lookups with `part` below find their places in this markup.
  root.innerHTML = ledgerMarkup(kind, party);
  // Replaced at each drawing of the statement. A line's id contains its position, so an id is only
  // good for the lines of the same drawing.
  let rows: readonly StatementLine[] = [];

  function drawStatement(statement: PartyStatement): void {
    const { closing_balance: closing, opening_balance: opening } = statement;
    part(root, '[data-balance]').innerHTML = html`<p>${inMarkup(balanceMeaning(closing, kind, currency))}</p>
      <p class="big-figure"><b class="num" data-no-i18n>${fmt.money(closing, currency)}</b></p>`;
    const host = part(root, '[data-statement]');
    host.innerHTML = html`<p class="muted">${inMarkup(['Starting balance: {amount}', { amount: fmt.money(opening, currency) }])}</p>`;
    // Set before the choice between table and message, so that after an empty statement no line of
    // an earlier one can still be found by `reverse`.
    rows = linesOf(statement);
    if (rows.length > 0) statementTable.draw(host, { rows });
    else statementTable.drawMessage(host, html`${inMarkup('No postings yet.')}`);
  }

  const trade = openRegister(page, part(root, '[data-documents]'), {
    async read(number) {
      // The kind appears twice, as the party's path and as the list below it: the second page for
      // a customer ends in `/sales?page=2`, for a supplier in `/purchases?page=2`.
      const answer = fieldsOf(await page.get(partyPath(kind, id, `${path}?page=${number}`)));
      // A total or page size that isn't a count is left out altogether, since spreading `false`
      // adds no property.
      return {
        rows: readPartyDocuments(answer.rows, id, kind),
        ...(isCount(answer.total) && { total: answer.total }),
        ...(isCount(answer.pageSize) && { pageSize: answer.pageSize }),
      };
    },
    draw: documentTables[kind].draw,
    empty: () => ({ icon: 'receipt', title: 'No transactions recorded yet.' }),
    failure: unavailable('receipt', 'Transactions unavailable'),
  });
  const paid = openRegister(page, part(root, '[data-payments]'), {
    read: async (number) => readPayments(await page.get(partyPath(kind, id, `/payments?page=${number}`))),
    draw: paymentTable.draw,
    empty: () => ({ icon: 'wallet', title: 'No recorded payments.' }),
    failure: unavailable('wallet', 'Payment history unavailable'),
    actions: {
      'view-payment': (payment) => viewPayment(page, id, payment),
      'apply-advance': (payment) => usePayment(page, kind, party, payment, { as: 'apply', reload }),
      release: (payment) => usePayment(page, kind, party, payment, { as: 'release', reload }),
      // The reversal is dated today by the fiscal calendar, not with the date of the payment. The
      // connection is checked before the import, so someone offline reads why it can't be done
      // instead of meeting a failed module load.
      async 'reverse-payment'({ id: source_id, payment_number: source_reference }) {
        if (await isAway()) refuse('Connect to the internet to reverse a posted document');
        const { openPaymentReversalReview } = await import('../../services/reviews/payment-reversal-review.ts');
        const terms = { action: 'reverse', date: fiscalToday(), currency };
        await openPaymentReversalReview({ source_id, source_reference, ...terms }, { after: reload });
      },
      // The certificates belong to the payment named in `withheldFrom`, not to the row pressed.
      // `paymentTable` offers this action just on rows that have that value, so the conversion to
      // text has something to convert.
      certificate: ({ withheldFrom }) => viewCertificates(page, String(withheldFrom), reload),
    },
  });

  // The lists start before the statement is awaited, so the three reads overlap. A failed
  // statement is caught here and shown in place of the balance, and the lists are still waited
  // for. Callers that await this, such as `onDone` after a payment, go on once the lists have
  // settled.
  async function reload(): Promise<void> {
    const lists = Promise.all([trade.reload(), paid.reload()]);
    try {
      drawStatement(await readStatement(page, kind, id));
    } catch (error) {
      // The old balance isn't true any more.
      if (page.active())
        part(root, '[data-balance]').innerHTML =
          html`<p role="alert">${inMarkup('Statement unavailable')}: ${inMarkup(reasonOf(error))}</p>`;
    }
    await lists;
  }

  const review = serveMessageReview(page, part(root, '[data-messages]'), { title: 'Account reminder' });
  const prepare = (message: string) => review.prepare(() => readMessage(page, kind, party, message));
  // The outer call fixes which adjustment it is and returns the handler; the form opens when that
  // handler runs.
  const adjust = (act: 'writeoff' | 'refund') => () => moneyActionModal(page, { act, kind, party }, reload);
  // The first word of each message pair in `SIDES` is the button's action and also the segment of
  // the path that `readMessage` asks for. A new pair there gets its button and its handler without
  // a change here, but the server must know the word.
  serveActions(page, root, {
    ...Object.fromEntries(SIDES[kind].messages.map(([message]) => [message, () => prepare(message)])),
    // An edit redraws the page instead of calling `reload`: name, contacts and credit limit were
    // written into the markup once, and `reload` touches none of them.
    edit: () => formModal(page, kind, { id }, page.redraw),
    writeoff: adjust('writeoff'),
    refund: adjust('refund'),
    // The button sends back just the line's id, and the adjustment is taken from the lines last
    // drawn. If the id isn't among them, or the line can't be taken back, nothing happens.
    reverse(lineId) {
      const { adjustment } = rows.find((line) => line.id === lineId) ?? {};
      if (adjustment) reverseAdjustment(page, adjustment, reload);
    },
    async pay() {
      if (await isAway()) refuse('Connect to record this payment.');
      const { openPartyPaymentReview } = await import('./party-payment-review.ts');
      await openPartyPaymentReview({
        partyId: id,
        kind,
        parentActive: page.active,
        // The figures are read again first, so the ledger behind is up to date when the
        // certificates open. They open only for a payment with tax withheld, and get `reload`
        // because they may change the account in turn.
        async onDone(payment) {
          await reload();
          if (payment.is_withheld) await viewCertificates(page, String(payment.id), reload);
        },
      });
    },
  });
  bindReviewedDocumentActions(root, {
    isCurrent: page.active,
    // The paper is made from a statement read for it, not from the lines on the screen, which may
    // be older. The name on it comes from the profile read when the page opened.
    getSource: () => readStatement(page, kind, id),
    getContent: (statement) => paperOf(kind, party, statement, currency),
    getSettings: () => page.get('/settings'),
    reportPaths: reportSources(report),
  });

  // Blocks just the buttons of the adjustments while offline. Paying, preparing a message, using
  // an advance and reversing a payment stay pressable and refuse by themselves when the connection
  // is missing.
  const showConnection = () => {
    const line = part(root, '[data-connection]');
    tell(
      line,
      isOffline() ? 'Offline: displayed information is the last loaded server statement.' : 'Server statement',
    );
    for (const button of root.querySelectorAll<HTMLButtonElement>('[data-adjustments] button')) {
      button.disabled = isOffline();
    }
  };
  // The signal ties these listeners to the page. They sit on the window, so without it they would
  // outlive the page and go on writing into its markup.
  for (const event of ['online', 'offline'] as const) window.addEventListener(event, showConnection, { signal });

  // The events report changes only, so the state at opening has to be shown once by hand.
  showConnection();
  // Uses the statement read before the page was drawn, which saves a second request. The three
  // loads after it aren't awaited: the balance and the actions are there while the lists still
  // come in.
  drawStatement(first);
  void trade.load();
  void paid.load();
  void showChanges(page, id);
}

/** Who may not read them is shown no place for them. */
async function showChanges({ root, active }: Page, id: string): Promise<void> {
  const changes = await historyHtml('party', id);
  // Without history the section keeps the `hidden` it has in the markup. The page is asked again
  // because it may have been left during the read.
  if (!changes || !active()) return;
  const section = part(root, '[data-changes]');
  part(section, 'div').innerHTML = changes;
  section.hidden = false;
}

async function readMessage(place: Place, kind: PartyKind, party: PartyProfile, message: string): Promise<Prepared> {
  if (await isAway()) refuse('Connect to prepare a current message.');
  const { id, phone, email } = party;
  const language = customerLanguage(browserPlatform());
  // For a customer's reminder this gives `/whatsapp/customer/payment-reminder/` and the id. The
  // language is added as a query only when it isn't English.
  const path = `/whatsapp/${CFG[kind].type}/${message}/${encodeURIComponent(id)}`;
  const answer = await place.get(language === 'en' ? path : `${path}?language=${language}`);
  const { message: text, url } = fieldsOf(answer);
  if (!isText(text) || !isText(url)) return refuse('The message draft is incomplete');
  // The result isn't used, so this call matters only through what it refuses: if it throws, no
  // draft is shown.
  manualMessages.whatsAppUrl(url, text);
  // `payment-reminder` is offered to customers alone, which is why `reminderOf` can read the
  // statement as that of a customer. It returns undefined for English, and then the server's text
  // stays.
  const own = message === 'payment-reminder' ? await reminderOf(place, party) : undefined;
  return { text: own ?? text, destination: url, phone: phone ?? undefined, email: email ?? undefined };
}

/** Whoever doesn't read English is reminded in the words of the shell's reminders, which know more languages. */
async function reminderOf(place: Place, { id, name }: PartyProfile): Promise<string | undefined> {
  const language = customerLanguage(browserPlatform());
  if (language === 'en') return undefined;
  const currency = summaryCurrency() ?? '';
  // The reads run together. If the statement or the account can't be read, the reminder fails as a
  // whole, because amount and sender come from them; the settings fall back to null.
  const [{ closing_balance: amount }, me, settings] = await Promise.all([
    readStatement(place, 'customers', id),
    place.get('/auth/me'),
    // Without the settings, the message only lacks how to pay.
    place.get('/settings').catch(() => null),
  ]);
  const { shop_name: business } = fieldsOf(me);
  const model = {
    name,
    amount,
    currency,
    asOf: fiscalToday(),
    business: isText(business) ? business : null,
    paymentDetails: (asked: string, translate: (phrase: string) => string) =>
      payBlockOf(settings as PaymentSettings | null, asked, currency, '', translate),
  };
  return buildMessage(model, 'friendly', wordsIn(language), language);
}

async function viewPayment(page: Page, partyId: string, { id }: PartyPaymentRow): Promise<void> {
  const payment = fieldsOf(await page.get(`/payments/${encodeURIComponent(id)}`));
  // The row may have been on the screen for a while, so the payment just read must still have the
  // same id and belong to this party before its journal is opened.
  if (payment.id !== id || payment.party_id !== partyId) refuse('This isn’t the same payment any more. Open it again.');
  const { status, posted_entry_id: entry } = payment;
  // Both conditions are needed for the jump: a posted payment without a usable entry id has
  // nothing to open, and it gets the message with its status like an unposted one.
  if (status === 'posted' && isUuid(entry)) location.assign(`#/journal?id=${entry}`);
  else page.toast(['Payment status: {status}. No posted payment journal is available.', { status: String(status) }]);
}

/** Settles a document with money that was paid ahead, or takes money off one again; then it stays with the party. */
async function usePayment(
  page: Page,
  kind: PartyKind,
  party: PartyProfile,
  { id: paymentId, payment_number: number, currency }: PartyPaymentRow,
  { as, reload }: { readonly as: 'apply' | 'release'; readonly reload: () => unknown },
): Promise<void> {
  if (await isAway()) refuse('Connect and sign in to review this advance.');
  const forms = await import('../../components/advance-forms.ts');
  const owner = { paymentId, partyId: party.id, currency, isSupplier: kind === 'suppliers' };
  const advance = readAdvance(await page.get(`/payments/${encodeURIComponent(paymentId)}/advance`), owner);
  // Filed under the payment alone, so applying and releasing the same advance share one record. An
  // intent still held there outweighs the button pressed: if its path ends in `/release`, the
  // release form opens even when `apply` was asked for.
  const record = heldRecord(`payment-advance:${paymentId}`);
  const amountOf = (minor: bigint) => minorMoney(minor, currency);
  const seen = { owner, advance, record, payment: `${number} · ${party.name}`, amountOf };
  // What has no answer yet is only sent again.
  const isRelease = record.intent ? record.intent.path.endsWith('/release') : as === 'release';
  if (isRelease) return forms.openRelease({ ...seen, review: () => void reload() });
  // With nothing available or no document to settle there is no form to show. A held intent skips
  // this test, because it has to be sent again whatever the figures say now.
  if (!record.intent && (advance.available === 0n || advance.documents.length === 0)) {
    return page.toast('No available advance or unpaid documents.');
  }
  // Here `reload` goes in as an argument of its own and `review` does nothing; the release form
  // above takes its reload through `review`.
  forms.openApplication({ ...seen, review: () => {} }, reload);
}

/** The server has what is owed; the paper's writer takes debits less credits. */
function paperOf(kind: PartyKind, { name }: PartyProfile, { rows }: PartyStatement, currency: string) {
  const isSupplier = kind === 'suppliers';
  const minor = (amount: string) => Number(amountMinor(amount, currency));
  // Amounts become whole minor units as plain numbers. For a supplier only the balance changes its
  // sign: a first bill with a credit of 500 has a server balance of 500 owed, and the paper
  // expects 0 less 500, so -500. Debit and credit keep their columns. A blank receipt number falls
  // through to the reference.
  const lines = rows.map(({ date, receipt_no, reference, memo, debit, credit, balance }) => ({
    date,
    reference: String(receipt_no || reference || ''),
    memo,
    debitMinor: minor(debit),
    creditMinor: minor(credit),
    balanceMinor: isSupplier ? -minor(balance) : minor(balance),
  }));
  return partyStatementContent(lines, {
    party: name,
    currency,
    date: fiscalToday(),
    isSupplier,
    amount: (value) => pageMoney().format(String(value), currency),
    notes: 'Everything up to this day.',
  });
}

type StatementLine = PartyStatement['rows'][number] & {
  readonly id: string;
  /** Where the sale or purchase is shown that the line comes from or takes back. */
  readonly href: string | undefined;
  /** It can still be taken back. */
  readonly adjustment: AdjustmentLine | undefined;
};

function linesOf({ rows }: PartyStatement): StatementLine[] {
  // A reversal names the entry it takes back in `source_id`, so this set holds entry ids and is
  // compared with `entry_id` further down, not with the ids of refunds or write-offs.
  const reversed = new Set(rows.flatMap((row) => (row.source_type === 'reversal' ? [row.source_id] : [])));
  const entries = new Map(rows.map((row) => [row.entry_id, row]));
  return rows.map((row, at) => {
    const { source_type, source_id, reference, date } = row;
    // A reversal links to what it took back. If entry E1 came from sale S1 and a later row is the
    // reversal of E1, both rows lead to S1. When E1 isn't in the statement, the reversal's own
    // source is used.
    const source = (source_type === 'reversal' && entries.get(String(source_id))) || row;
    // What was paid after all goes with its payment.
    const isOwn = source_type === 'refund' || Number(row.credit) > 0;
    // A refund qualifies on either side of the account, a write-off only on a line with a credit
    // above zero. A refund with entry E2 can be taken back until the statement has a reversal
    // whose source is E2; from then on its line has no adjustment and so no button.
    const isOpen = isAdjustment(source_type) && isOwn && isUuid(source_id) && !reversed.has(row.entry_id);
    return {
      ...row,
      // Two lines may come from one entry.
      id: `${row.entry_id} ${at}`,
      href: documentAddress(source.source_type, source.source_id),
      adjustment: isOpen ? { source_type, source_id, reference: String(reference), date } : undefined,
    };
  });
}

const isAdjustment = isOneOf('refund', 'write_off');

const statementTable = recordTable<StatementLine>('Statement table', [
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  {
    title: 'Reference',
    // The receipt number wins over the reference, and a dash stands where neither gives any text,
    // so a linked line still has something to press.
    cell: ({ reference, receipt_no: receipt, href }) => linked(String(receipt || sayNote(reference) || '—'), href),
    isCode: true,
  },
  {
    title: 'Details',
    cell({ memo, adjustment }) {
      if (!adjustment) return sayNote(memo);
      // Refunds and write-offs are reversed under different routes, and the button has to carry
      // the one that fits its line.
      const path = adjustment.source_type === 'refund' ? '/refunds/:id/reverse' : '/write-offs/:id/reverse';
      return safeHtml(
        html`${ownText(String(memo ?? ''))} ${safeHtml(rowAction('reverse', 'Reverse', { posts: path }))}`,
      );
    },
  },
  { title: 'Debit', cell: ({ debit }) => figure(debit), isFigure: true },
  { title: 'Credit', cell: ({ credit }) => figure(credit), isFigure: true },
  { title: 'Balance', cell: ({ balance }) => fmt.amount(balance, summaryCurrency()), isFigure: true },
]);

/** "What did I take for that?" is answered by the document. */
const linked = (text: string, href: string | undefined) =>
  href ? safeHtml(html`<a href="${href}">${ownText(text)}</a>`) : text;

/**
 * Looks for a digit other than zero in the text itself, without turning it into a number: "0.00"
 * leaves the cell empty, "0.05" is shown. That keeps the unused side of a posting blank.
 */
const figure = (amount: string) => (/[1-9]/.test(amount) ? fmt.amount(amount, summaryCurrency()) : '');

/**
 * Takes the currency of the document and its date, whereas the statement table writes its amounts
 * in the summary currency.
 */
const money = ({ currency }: PartyDocument, amount: unknown, day: unknown) =>
  fmt.money(String(amount), currency, String(day));

/**
 * Keyed by kind so that `detailModal` can pick the table directly. The two sides name their number
 * and date fields differently, and suppliers get a status where customers see what is due.
 */
const documentTables = {
  customers: recordTable<PartyDocument>('Party transactions', [
    {
      title: 'Document',
      cell: ({ id, invoice_no, notes }) => linked(calledSale(String(invoice_no), notes), documentAddress('sale', id)),
      isCode: true,
    },
    { title: 'Date', cell: ({ sale_date: day }) => dateMarkup(day) },
    { title: 'Total', cell: (sale) => money(sale, sale.total_exact, sale.sale_date), isFigure: true },
    {
      title: 'Due',
      // A void sale shows the badge in place of its balance, so that no amount appears as due on
      // it.
      cell: (sale) => (sale.status === 'void' ? badge('Void', 'danger') : money(sale, sale.balance, sale.sale_date)),
      isFigure: true,
    },
  ]),
  suppliers: recordTable<PartyDocument>('Party transactions', [
    {
      title: 'Document',
      cell: ({ id, bill_no: number }) => linked(String(number), documentAddress('purchase', id)),
      isCode: true,
    },
    { title: 'Date', cell: ({ purchase_date: day }) => dateMarkup(day) },
    { title: 'Total', cell: (bill) => money(bill, bill.total_exact, bill.purchase_date), isFigure: true },
    { title: 'Status', cell: ({ status }) => (status ? badge(String(status)) : '—') },
  ]),
};

const paymentTable = recordTable<PartyPaymentRow>('Payment history', [
  { title: 'Date', cell: ({ payment_date: day }) => dateMarkup(day) },
  { title: 'Reference', cell: ({ payment_number: number }) => number, isCode: true },
  {
    title: 'Status',
    cell: ({ status }) => badge(status.replace('_', ' '), status === 'posted' ? 'ok' : 'plain'),
    below: { title: '', cell: ({ isAdvance }) => (isAdvance ? inMarkup('Dedicated advance') : '') },
  },
  {
    title: 'Amount',
    cell: ({ amount, currency, payment_date: day }) => fmt.money(amount, currency, day),
    isFigure: true,
  },
  {
    title: 'Details',
    cell({ isSettlement, isPaidAhead, isApplied, status, withheldFrom }) {
      // The order decides what a row offers. A row of withheld tax returns first and has just its
      // certificate. A settlement may apply or release an advance, but offers neither the journal
      // nor a reversal. Other payments can have all of these, with release and reversal tied to
      // the status `posted`.
      if (withheldFrom) return safeHtml(rowAction('certificate', 'Withholding certificate'));
      const posts = '/payments/:id/allocations/:id/release';
      const uses = [
        isPaidAhead ? rowAction('apply-advance', 'Apply advance', { posts: '/payments/:id/apply-advance' }) : '',
        isApplied && status === 'posted' ? rowAction('release', 'Take it off a bill', { posts }) : '',
      ];
      if (isSettlement) return safeHtml(html`${inMarkup('Document settlement')} ${rowActions(...uses)}`);
      return rowActions(
        ...uses,
        mayReadJournal() ? rowAction('view-payment', 'View recorded payment') : '',
        status === 'posted' ? rowAction('reverse-payment', 'Reverse payment', { posts: '/payments/:id/reverse' }) : '',
      );
    },
  },
]);

/** Only what a telephone dials: an encoded plus is lost on some. */
const dialled = (phone: string) => phone.replace(/(?!^\+)\D/g, '');

/**
 * Lays out the page with empty places marked by `data-` attributes, which `detailModal` and
 * `showChanges` look up and fill; renaming one means changing it there too. The call link drops
 * all but the digits and a leading plus, so "+1 (555) 0100" is dialled as "+15550100".
 */
function ledgerMarkup(kind: PartyKind, { id, name, phone, email, address, credit_limit: limit }: PartyProfile): string {
  const { next, pay, paysBy, documents, payments, messages } = SIDES[kind];
  const currency = summaryCurrency() ?? '';
  // An empty text counts as missing, just as null does. A real value is shown as the party's own
  // text, the substitute as a phrase of the program.
  const orNone = (text: string | null | undefined, none: Phrase) => (text ? ownText(text) : inMarkup(none));
  const adjustments =
    kind === 'customers'
      ? actionButton('writeoff', 'Write off a debt', { posts: '/customers/:id/write-off' }) +
        actionButton('refund', 'Refund credit', { posts: '/customers/:id/refund' })
      : actionButton('refund', 'Record refund received', { posts: '/suppliers/:id/refund' });
  return html`<header class="page-head">
      <div>
        <button type="button" class="mini-btn" data-act="back" aria-label="Back to search or party list">${safeHtml(icons.arrowLeft)}</button>
        <h1 class="page-title">${ownText(name)}</h1>
        <p class="page-sub">${orNone(phone, 'No phone')} · ${orNone(email, 'No email')}</p>
      </div>
    </header>
    <p class="muted" role="status" data-connection></p>
    <section class="card dialog">
      <div data-balance></div>
      ${safeHtml(address && html`<p>${ownText(address)}</p>`)}
      ${safeHtml(limit && html`<p>${inMarkup(['Credit limit: {amount}', { amount: fmt.money(limit, currency) }])}</p>`)}
      <div class="toolbar">
        ${safeHtml(actionButton('pay', pay, { isMain: true, posts: paysBy }))}
        <a class="btn" href="${next.href(id)}" data-posts="${next.needs}">${inMarkup(next.text)}</a>
        ${safeHtml(phone && html`<a class="btn" href="tel:${dialled(phone)}">${inMarkup('Call')}</a>`)}
        ${safeHtml(actionButton('edit', 'Edit', { posts: `/${kind}` }))}
      </div>
    </section>
    <section class="card dialog" data-messages>
      <h2>${inMarkup('Send a message')}</h2>
      <div class="toolbar">${safeHtml(messages.map(([message, label]) => actionButton(message, label)).join(''))}</div>
      ${safeHtml(messageReviewMarkup('Review message', ['whatsapp', 'sms', 'email', 'share', 'copy']))}
    </section>
    <section class="card dialog">
      <h2>${inMarkup(['Statement · {currency}', { currency }])}</h2>
      ${safeHtml(reviewedDocumentActions('Print statement'))}
      <div data-statement></div>
    </section>
    <section class="card"><h2>${inMarkup(documents)}</h2><div data-documents></div></section>
    <section class="card"><h2>${inMarkup(payments)}</h2><div data-payments></div></section>
    <details class="card" data-adjustments data-posts="/${kind}/:id/refund">
      <summary>${inMarkup('Account adjustments')}</summary>
      <div class="toolbar">${safeHtml(adjustments)}</div>
    </details>
    <section class="card" data-changes hidden><h2>${inMarkup('Record changes')}</h2><div></div></section>`;
}
