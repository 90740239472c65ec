/*
 * Asks a business filled with records for each GET address that needs a signed-in user, and passes
 * the answers through the same reading code that the pages use. The test takes the addresses from
 * the server's route families, fills in record ids from the prepared shop, adds a query where one
 * is listed, and checks the status. Where a reader is listed for the address, it must neither
 * throw nor give an empty result. Along the way the SQL texts being prepared are recorded, and at
 * the end each distinct one is checked against the business's own database.
 */
import { Window } from 'happy-dom';
import Database from 'libsql';
import { expect, vi } from 'vitest';
import {
  isAccountCurrency,
  isProductTaxClass,
  isServiceRow,
  isTaxLocation,
  readFiscalPeriod,
} from '../../packages/accounting-core/offline-sales-context.ts';
import { cachedPurchaseTaxRule } from '../../packages/database/posting/purchase-tax-rules.ts';
import { cachePurchaseTaxRules } from '../../packages/database/posting/tax-catalogue.ts';
import { readActivity, readBudgets, readPlans } from '../../public/modules/budgeting/budget-rows.ts';
import { readCalendar, readStaff } from '../../public/modules/calendar/booking-row.ts';
import { readExpenseList } from '../../public/modules/expenses/expense-list.ts';
import { readJobs } from '../../public/modules/jobs/job-row.ts';
import { readAging } from '../../public/modules/ledger/aging-rows.ts';
import { readAssets } from '../../public/modules/ledger/asset-rows.ts';
import { readBom } from '../../public/modules/manufacturing/bom.ts';
import { readBomRows } from '../../public/modules/manufacturing/bom-row.ts';
import { readOrderDetail, readOrderRow } from '../../public/modules/manufacturing/order-row.ts';
import { readWorkCentres } from '../../public/modules/manufacturing/work-centres.ts';
import { readProfile } from '../../public/modules/parties/party-kind.ts';
import { readPayments } from '../../public/modules/parties/party-payments.ts';
import { readProject, readProjects } from '../../public/modules/projects/rows.ts';
import {
  postingsOf,
  readStatementLines,
  readStatements,
  readSuggestions,
} from '../../public/modules/reconciliation/statement-rows.ts';
import { readExpenseSchedule, readExpenseSchedules } from '../../public/modules/recurring-expenses/schedule-row.ts';
import {
  readAgreement,
  readAgreements,
  readAvailability,
  readAssets as readRentalAssets,
} from '../../public/modules/rental/rows.ts';
import {
  readCustomers,
  readExpenseTotals,
  readProducts,
  readSummary,
  readTrend,
  readValuation,
} from '../../public/modules/reports/report-answers.ts';
import { readStockHistory } from '../../public/modules/reports/stock-history-answer.ts';
import { readMenu, readOrder, readOrders, readTables } from '../../public/modules/restaurant/rows.ts';
import { listAmounts } from '../../public/modules/returns/list-amounts.ts';
import { readServices } from '../../public/modules/services/service-row.ts';
import { readChecklist, readDesignations, readHistory } from '../../public/modules/statement-notes/checklist.ts';
import { readAccounts } from '../../public/modules/users/accounts.ts';
import {
  readWorkOrder,
  readWorkOrders,
  readAsset as readWorkshopAsset,
  readAssets as readWorkshopAssets,
} from '../../public/modules/workshop/rows.ts';
import { readReturnDocument, readReturnSource } from '../../public/services/answers/return-values.ts';
import {
  readTaxAccounts,
  readTaxCodes,
  readTaxCountries,
  readTaxLocations,
  readTaxRates,
  readTaxRuleReviews,
} from '../../public/services/answers/tax-settings-contract.ts';
import { linkableLedgerAccounts, readBanks, readRegister } from '../../public/services/bank-account-contract.ts';
import { readBillDetail, readBillList } from '../../public/services/bill-values.ts';
import { journalExportCsvRows, journalExportXeroRows } from '../../public/services/files/journal-export.ts';
import {
  balanceSheetCsvRows,
  generalLedgerCsvRows,
  profitLossCsvRows,
  trialBalanceCsvRows,
} from '../../public/services/files/statement-rows.ts';
import { amountMinor } from '../../public/services/financial-summary.ts';
import { inventoryAmount, movementQuantity } from '../../public/services/inventory-values.ts';
import { readInvoiceDetail, readInvoiceList } from '../../public/services/invoice-values.ts';
import { readJournalDetail, readJournalList } from '../../public/services/journal-values.ts';
import { ledgerSummary } from '../../public/services/ledger-summary-contract.ts';
import { locationFieldRows } from '../../public/services/location-field.ts';
import { reminderContract } from '../../public/services/messages/reminder-contract.ts';
import { isPeriodPolicy } from '../../public/services/offline/offline-sales-caches.ts';
import { renderAccountingPdf } from '../../public/services/papers/accounting-pdf.ts';
import {
  customerPurchaseOrderContent,
  purchaseOrderContent,
  salesOrderContent,
} from '../../public/services/papers/commitment-document.ts';
import { creditNoteContent } from '../../public/services/papers/credit-note-document.ts';
import { readGoodsDispatchedNote } from '../../public/services/papers/goods-dispatched-note.ts';
import { paymentHistoryContent } from '../../public/services/papers/payment-history-document.ts';
import { purchaseDocumentContent } from '../../public/services/papers/purchase-document.ts';
import { quotationContent } from '../../public/services/papers/quotation-document.ts';
import { saleDocument } from '../../public/services/papers/sale-document.ts';
import { buildStatementDocument } from '../../public/services/papers/statement-document.ts';
import { readPartyBalances } from '../../public/services/parties/party-balance-contract.ts';
import { partyContext } from '../../public/services/parties/party-context.ts';
import { readPaymentRequests, readReceiptSources } from '../../public/services/parties/payment-request-contract.ts';
import { readQuotations } from '../../public/services/parties/quotation-contract.ts';
import { readParties, readPartyDocuments, readPartyStatement } from '../../public/services/party-contract.ts';
import { readGoodsReceivedNote } from '../../public/services/purchase-values.ts';
import { receivablePaymentOptions } from '../../public/services/receivable-payment-options.ts';
import { readSchedules, recurringCommitments } from '../../public/services/recurring-values.ts';
import { readBankAttention } from '../../public/services/reports/business-checks.ts';
import { readDailyBriefing } from '../../public/services/reports/daily-briefing.ts';
import { dashboardExpenses } from '../../public/services/reports/dashboard-expenses.ts';
import { readConfiguration } from '../../public/services/rights/business-features/selections.ts';
import { savedSaleCustomer } from '../../public/services/sale-customer.ts';
import { readSearchResults } from '../../public/services/search/header-search-records.ts';
import { readServiceRecord } from '../../public/services/service-record-contract.ts';
import { readTaxCashFlow, readTaxCashTax } from '../../public/services/tax-cash-contract.ts';
import { pageMoney } from '../../public/shared/money.ts';
import { readFamilies } from '../../server/families.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { openBook } from '../database/book.ts';
import { readsWhole } from '../growing-book.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type FullShop, openFullShop } from './full-shop.ts';
import { type Answer, type Client, test } from './harness.ts';

// Has to run before the readers do, because the one for /recurring calls pageMoney() without
// saying which currency it wants.
installPageMoney('PKR');

/** Reads an answer as the page does, which fails over one that it can't read. What it gives must not be empty. */
type Reader = (answer: Answer, id: string, shop: FullShop, owner: Client) => unknown;

/** Whether the page takes every row of a list for what it is. */
const each = (rows: Answer[], isReadable: (row: Answer) => unknown) =>
  rows.length > 0 && rows.every((row) => isReadable(row));

/**
 * Serves both the product list, row by row, and the single product. The checks are chained, so a
 * falsy result from an earlier one becomes the result and fails the item just as the last one
 * would.
 */
const readItem = (item: Answer) =>
  inventoryAmount(item.selling_price, 'PKR') && movementQuantity(item.stock_qty_exact) && isProductTaxClass(item);

/**
 * Customers and suppliers answer in one shape, so both lists share this reader, as both history
 * addresses share the next one.
 */
const partyRows: Reader = (answer) => readParties(answer, 'PKR');
/**
 * Gives only the rows, so a statement that can be read but has no lines counts as empty and fails.
 */
const statement: Reader = (answer, id) => readPartyStatement(answer, id, 'PKR').rows;

/**
 * Builds the reader for one side of the balances. The name of the total differs between
 * receivables and payables, and the rest of the answer is read alike.
 */
function balancesIn(total: 'total_receivable' | 'total_payable'): Reader {
  return (answer) => {
    const { balances, rows } = readPartyBalances(answer, 'PKR', (amount) => amountMinor(amount, 'PKR'), total);
    // With no balances this gives 0, which the test drops as empty; otherwise the rows are the
    // result, and they must not be empty either.
    return Object.keys(balances).length && rows;
  };
}

/** A family whose answers a page reads by a reader of its own adds its line. */
const READERS: Readonly<Record<string, Reader>> = {
  '/accounts': (answer) =>
    each(answer, ({ currency }) => isAccountCurrency(currency)) &&
    readTaxAccounts(answer).length &&
    linkableLedgerAccounts(answer, []),
  '/appointments/:id': (answer, id) => readServiceRecord(answer, id, true),
  '/bank/reconciliation-summary': (answer, _id, shop) => [
    readBankAttention(answer, { id: shop['/bank-accounts'] ?? '' }, '2026-03-31'),
  ],
  '/bank/statements': readStatements,
  '/bank/statements/:id/lines': readStatementLines,
  '/bank/statements/:id/suggestions': readSuggestions,
  '/bank-accounts': readBanks,
  '/bank-accounts/:id/register': async (answer, id, _shop, owner) => {
    // The register can only be read together with its bank account, so the list of banks is
    // fetched as well and the account picked by the id in the address.
    const bank = readBanks(await owner.get('/bank-accounts')).find((one) => one.id === id);
    // If the list lacks the account, the result is undefined, which the test counts as nothing
    // read.
    return bank && postingsOf(readRegister(answer, bank).rows);
  },
  '/bills': readBillList,
  '/bills/:id': readBillDetail,
  '/boms': readBomRows,
  '/boms/:id': (answer) => readBom(answer).lines,
  '/budget-plans': (answer) => readPlans(answer),
  '/budgets': (answer) => readBudgets(answer, 'PKR').rules,
  '/budgets/:id/drilldown': (answer) => readActivity(answer, 'PKR'),
  '/calendar': readCalendar,
  '/capabilities': readConfiguration,
  '/credit-notes': ({ rows }) => listAmounts(rows, 'balance'),
  '/credit-notes/:id': (answer, id) =>
    creditNoteContent(answer, { id, reference: answer.credit_no, currency: 'PKR' }).rows,
  '/customer-pos/:id': (answer, id) =>
    customerPurchaseOrderContent(answer, { id, reference: answer.order_no, currency: 'PKR' }).rows,
  '/customers': partyRows,
  '/customers/:id/history': statement,
  '/contracts': readAgreements,
  '/contracts/:id': (answer) => readAgreement(answer).billings,
  '/customers/:id/payments': async (answer, partyId, _shop, owner) => {
    // The results of this call and the next are dropped: they are here to fail by throwing when
    // the answer can't be read.
    partyContext.latest(answer, partyId, 'payment');
    readPayments(answer);
    // The printed payment names its party, whose details aren't taken from the payments answer, so
    // they are fetched separately.
    const party = await owner.get(`/parties/${partyId}`);
    // Goes through the payments one by one, building the paper for each, and fails when there are
    // none. Each row supplies its own reference and currency for that.
    return each(answer.rows, ({ id, payment_number, currency, method }) => {
      // A settlement between documents is known only by the text of its method, and the paper has
      // to be told of it.
      const settlement = method === 'document settlement';
      const selection = { id, reference: payment_number, currency, partyId, supplier: false, settlement };
      return paymentHistoryContent(answer, selection, party).rows;
    });
  },
  '/customers/:id/profile': (answer, id) => readProfile({ get: async () => answer }, 'customers', id),
  '/customers/:id/sales': (answer, id) => partyContext.latest(answer, id, 'sale'),
  '/dashboard': async (answer, _id, _shop, owner) => {
    // Has to cover the same days as the question listed for /dashboard; with other dates the two
    // sets of figures would describe different periods.
    const summary = await owner.get('/reports/ledger-summary?from=2026-03-01&to=2026-03-31');
    // The summary gives decimal amounts and the dashboard minor units as text, so the former are
    // converted before they are compared.
    const minor = (amount: string) => String(amountMinor(amount, 'PKR'));
    // Compares sales with revenue, and net profit with net profit, so the dashboard can't drift
    // from the ledger. A mismatch throws here, inside the reader, and so fails the whole test.
    expect([answer.sales_minor, answer.net_profit_minor]).toEqual([summary.revenue, summary.net_profit].map(minor));
    // Zeros are dropped by the test, so at least one of the two counts must be above nothing.
    return [answer.sales_count, answer.product_count];
  },
  '/delivery-challans/:id': (answer, id) => readGoodsDispatchedNote(answer, id).lines,
  '/delivery-notes/:id': readGoodsReceivedNote,
  '/fiscal-periods': (answer) => each(answer, readFiscalPeriod),
  '/fiscal-periods/policy': isPeriodPolicy,
  '/expense-schedules': readExpenseSchedules,
  '/expense-schedules/:id': (answer) => readExpenseSchedule(answer).runs,
  '/expenses': async (_answer, _id, _shop, owner) => readExpenseList(await owner.get('/expenses?page=1')).rows,
  '/fixed-assets': readAssets,
  '/invoices': readInvoiceList,
  '/invoices/:id': readInvoiceDetail,
  '/job-cards': readWorkOrders,
  '/job-cards/:id': (answer) => readWorkOrder(answer).terms.parts,
  '/jobs': (answer) => readJobs(answer).rows,
  '/jobs/:id': (answer, id) => readServiceRecord(answer, id, false),
  '/journal': readJournalList,
  '/journal/:id': (answer, id) => readJournalDetail(answer, id, 'PKR'),
  '/locations': (answer) => locationFieldRows('place', 'Place', answer),
  '/ledger/balance-sheet': balanceSheetCsvRows,
  '/ledger/gl/:id': generalLedgerCsvRows,
  // The page adds how it chose the earlier period.
  '/ledger/pl': ({ comparison, ...answer }) =>
    profitLossCsvRows({ ...answer, comparison: { ...comparison, mode: 'previous-year' } }),
  '/ledger/trial-balance': trialBalanceCsvRows,
  '/menu': readMenu,
  '/orders': readOrders,
  '/orders/:id': (answer) => readOrder(answer).terms,
  '/parties/:id': (_answer, customer_id, _shop, owner) => savedSaleCustomer({ customer_id }, owner),
  '/payment-requests': (answer, _id, shop) =>
    readPaymentRequests(answer, { partyId: shop['/customers'] ?? '', currency: 'PKR' }),
  '/payment-sources': readReceiptSources,
  '/production-orders': (answer) => each(answer, readOrderRow),
  '/production-orders/:id': (answer, id) => readOrderDetail(answer, id).materials,
  '/products': (answer) => each(answer, readItem),
  '/products/:id': readItem,
  '/products/:id/history': (answer) => each(answer, ({ qty_exact }) => movementQuantity(qty_exact)),
  '/projects': readProjects,
  '/projects/:id': (answer) => {
    const { tasks, time, billings, expenses } = readProject(answer);
    // Returning the four lists themselves would not do: the test flattens one level only, and an
    // empty array inside is still truthy. Reducing them to one boolean makes a single empty list
    // fail.
    return [tasks, time, billings, expenses].every(({ length }) => length > 0);
  },
  '/purchase-orders/:id': (answer, id) =>
    purchaseOrderContent(answer, { id, reference: answer.order_no, currency: 'PKR' }).rows,
  '/purchases': (answer, _id, shop) => readPartyDocuments(answer, shop['/suppliers'] ?? '', 'suppliers'),
  '/purchases/:id': (answer, id, shop) =>
    readReturnSource(answer, { id, type: 'supplier', partyId: shop['/suppliers'] ?? '' }).items &&
    purchaseDocumentContent(answer, id).rows,
  '/quotations': (answer, _id, shop) => readQuotations(answer, shop['/customers'] ?? ''),
  '/quotations/:id': (answer, id, shop) =>
    renderAccountingPdf({
      ...quotationContent(answer, { id, partyId: shop['/customers'] ?? '', party: 'Ayesha' }),
      business: 'Corner shop',
    }),
  '/recurring': (answer) => [...recurringCommitments(readSchedules(answer).rows, pageMoney())],
  '/reminders': (answer) => reminderContract.queue(answer, 'PKR'),
  '/rentals': readRentalAssets,
  '/rentals/:id': (answer) => readAvailability(answer).identity,
  '/reports/customer-aging': (answer) => readAging(answer, { kind: 'customer', day: answer.as_of, currency: 'PKR' }),
  '/reports/supplier-aging': (answer) => readAging(answer, { kind: 'supplier', day: answer.as_of, currency: 'PKR' }),
  '/reports/collections': balancesIn('total_receivable'),
  '/reports/supplier-collections': balancesIn('total_payable'),
  '/reports/daily-briefing': (answer) => readDailyBriefing(answer, 'PKR').facts,
  '/reports/expense-breakdown': (answer) => dashboardExpenses.read(answer, 'PKR').accounts,
  '/reports/ledger-summary': (answer) => ledgerSummary.readable(answer, 'PKR'),
  '/reports/summary': (answer) => readSummary(answer, DAYS).revenue,
  '/reports/trend': (answer) => readTrend(answer, DAYS),
  '/reports/products': (answer) => readProducts(answer, DAYS),
  '/reports/customers': (answer) => readCustomers(answer, DAYS),
  '/reports/expenses': (answer) => readExpenseTotals(answer, DAYS),
  '/reports/inventory': (answer) => readValuation(answer, DAYS).units,
  '/reports/journal-lines': (answer) => journalExportCsvRows(answer) && journalExportXeroRows(answer),
  '/reports/stock-history': (answer) => readStockHistory(answer, { ...DAYS, as_of: '2026-03-31' }).items,
  '/reports/statement-notes': async (notes, _id, _shop, owner) => {
    const { document } = new Window();
    // Code that reaches for the global document then finds the same one that is passed in below,
    // as there is no browser page here.
    vi.stubGlobal('document', document);
    // Uses the period and comparison that the notes were asked for with, so the statements and the
    // notes on one paper belong together.
    const statements = await owner.get(`/reports/financial-statements${MARCH}`);
    // The cast is for the type checker: happy-dom declares a Document type of its own, which
    // doesn't match the one from TypeScript's DOM library.
    const paper = buildStatementDocument(document as unknown as Document, { statements, notes: readChecklist(notes) });
    // Spread into an array so that the test sees the elements themselves. A node list left as it
    // is would count as one truthy value even with no totals in it.
    return [...paper.querySelectorAll('.statement-document__total')];
  },
  '/reports/statement-notes/history': (answer) => readHistory(answer).title,
  '/reports/statement-designations': (answer) => readDesignations(answer).roles,
  '/reports/cash-flow': (answer) => readTaxCashFlow(answer, 'PKR', DAYS).reconciled,
  '/reports/tax': (answer) =>
    readTaxCashTax(answer, 'PKR', { from: '2026-03-01', to: '2026-03-31' }).reconciled && [answer],
  '/returns': ({ rows }) => listAmounts(rows, 'total'),
  '/returns/:id': (answer, id) => readReturnDocument(answer, id).items,
  '/sales': (answer, _id, shop) =>
    readPartyDocuments(answer, shop['/customers'] ?? '', 'customers').length && receivablePaymentOptions(answer),
  '/sales/:id': (answer, id, shop) =>
    readReturnSource(answer, { id, type: 'customer', partyId: shop['/customers'] ?? '' }).items,
  '/sales/:id/print': async (answer, _id, _shop, owner) =>
    saleDocument(answer, await owner.get('/settings'), 'invoice').lines,
  '/sales-orders/:id': (answer, id) =>
    salesOrderContent(answer, { id, reference: answer.order_no, currency: 'PKR' }).rows,
  '/search': ({ results }) => readSearchResults(results),
  '/services': (answer) => each(answer, isServiceRow) && readServices(answer),
  '/staff': readStaff,
  '/suppliers': partyRows,
  '/suppliers/:id/history': statement,
  '/suppliers/:id/purchases': (answer, id) => partyContext.latest(answer, id, 'purchase'),
  '/tables': readTables,
  '/tax/codes': readTaxCodes,
  '/tax/countries': readTaxCountries,
  '/tax/location': (answer) => each(answer.history, isTaxLocation) && readTaxLocations(answer),
  '/tax/rate-reviews': (answer) => readTaxRuleReviews(answer, '2026-03-10').rules,
  '/tax/rates': async (rates, _id, _shop, owner) => {
    const book = openBook();
    // Takes the rates through the second place that reads them: they are cached in a separate book
    // together with the tax codes, and a rule is then looked up from there.
    cachePurchaseTaxRules(book, await owner.get('/tax/codes'), rates);
    // Both readings have to succeed. An empty list of rates gives 0, and a lookup that finds no
    // rule gives nothing, so either one fails the test.
    return readTaxRates(rates).length && cachedPurchaseTaxRule(book, 'STDP', '2026-03-10');
  },
  '/users': readAccounts,
  '/work-centers': readWorkCentres,
  '/vehicles': readWorkshopAssets,
  '/vehicles/:id': (answer) => readWorkshopAsset(answer).history,
};

/**
 * March 2026 set beside the same month a year earlier. It stands below the readers that use it,
 * which works because they run later, but the questions below need its value at once, so it must
 * stay above them.
 */
const MARCH = '?from=2026-03-01&to=2026-03-31&compare_from=2025-03-01&compare_to=2025-03-31';

/**
 * The same month as the query strings, in the form that the readers take. A reader is told which
 * period to expect, so a change here has to be made in MARCH, MONTH and the written-out questions
 * too.
 */
const DAYS = { from: '2026-03-01', to: '2026-03-31', currency: 'PKR' };
const MONTH = '?from=2026-03-01&to=2026-03-31';

/** What these want to be asked. A path in braces stands for the record that was made there. */
const QUESTIONS: Readonly<Record<string, string>> = {
  '/bank/reconciliation-summary': '?bank_account_id={/bank-accounts}&as_of=2026-03-31',
  '/bank/on-their-way': '?bank_account_id={/bank-accounts}',
  '/bank/statements': '?bank_account_id={/bank-accounts}',
  '/dashboard': '?from=2026-03-01&to=2026-03-31',
  '/budget-plans': '?period=2026-03',
  '/budgets': '?period=2026-03',
  '/calendar': '?from=2026-03-10T00:00:00Z&to=2026-03-11T00:00:00Z',
  '/compliance/retention-plan': '?as_of=2026-03-31',
  '/compliance/tax-working': '?from=2026-03-01&to=2026-03-31',
  '/ledger/pl': MARCH,
  '/reports/director-controls': '?days=7&threshold=100000',
  '/reports/financial-statements': MARCH,
  '/reports/summary': MONTH,
  '/fiscal-periods/reversal-day': '?day=2026-03-10',
  '/reports/trend': `${MONTH}&g=day`,
  '/reports/products': MONTH,
  '/reports/customers': MONTH,
  '/reports/expenses': MONTH,
  '/reports/journal-lines': '?from=2026-03-01&to=2026-03-31',
  '/reports/statement-notes': MARCH,
  '/reports/statement-notes/history': '?from=2026-03-01&to=2026-03-31&note_key=basis',
  '/reports/stock-history': '?as_of=2026-03-31',
  '/reports/tax': '?month=2026-03',
  '/reports/cash-flow': '?month=2026-03',
  '/search': '?q=rice',
  '/sync/manifest': '?upto=1',
  '/tax/rate-reviews': '?date=2026-03-10',
  '/tax/withholding-reviews': '?date=2026-03-10',
};

// A new GET route is picked up without being listed here: its status is checked from the start,
// and its content as soon as a reader is added. What it needs is a record in the shop, if its path
// has an id.
test('every address answers in a business that has used everything, and the pages can read it', async ({ server }) => {
  // The country decides which tax answers can be expected: with PK, the addresses under
  // /compliance/uk- are allowed to refuse.
  const owner = await server.signUp({ currency: 'PKR', country_code: 'PK', registration_status: 'not_registered' });
  // Set before the shop is filled, so that the SQL prepared while records are made is recorded
  // along with that of the answers. The spy still calls the real method.
  const prepare = vi.spyOn(Database.prototype, 'prepare');
  const shop = await openFullShop(owner);
  const routes = (await readFamilies()).flatMap((family) => family.default).filter(({ method }) => method === 'GET');
  // Routes open to anyone are left out, and only those that ask for some kind of user remain.
  const paths = routes.filter(({ who }) => who !== 'anyone').map(({ path }) => path);
  // A listed path that no longer matches a route would never be looked up, and its reader would
  // silently stop running. This makes a renamed or removed route fail at once.
  expect(Object.keys({ ...READERS, ...QUESTIONS }).filter((path) => !paths.includes(path))).toEqual([]);

  for (const path of paths) {
    // The part before the first parameter is the key of the shop's record: /customers/:id/payments
    // gives /customers, and /bank/statements/:id/lines gives /bank/statements.
    const [root = ''] = path.split('/:');
    // Compliance documents have no record of their own in the shop, so the invoice's id is used,
    // which agrees with putting invoices in place of :kind below.
    const id = shop[root.replace('/compliance/documents', '/invoices')] ?? '';
    const record = path.replace(':kind', 'invoices').replace(':id', id);
    // The key for a payment is the path with the real id already in it, so :id has to be filled in
    // first. Paths without :paymentId pass through unchanged.
    const address = record.replace(':paymentId', shop[record.replace('/:paymentId', '')] ?? '');
    // Turns {/bank-accounts} into the id of the bank account made in the shop. The pattern is
    // greedy and runs to the last closing brace, so a question can hold only one such pair.
    const question = (QUESTIONS[path] ?? '').replace(/\{(.+)\}/, (_, made) => shop[made] ?? '');
    // Gives the response itself with its status, so that a refusal can be compared with what is
    // allowed.
    const answer = await owner.send('GET', `${address}${question}`);
    // There may be no such record here; there is never a failure.
    // This business is taxed in Pakistan; the UK workspaces have tests of their own.
    const isThere = !path.startsWith('/compliance/uk-') && (id !== '' || !path.includes('/:'));
    // Where a record is expected, only 200 or 204 will do. Elsewhere the refusals 404, 409 and 422
    // are accepted too, but a 500 fails in both cases, with the path shown in the message.
    expect(isThere ? [200, 204] : [200, 404, 409, 422], `${path}: ${answer.status}`).toContain(answer.status);
    // Without a reader the optional call skips its arguments as well, so the body isn't parsed; an
    // answer of 204, which has none, would otherwise throw here.
    const read = await READERS[path]?.(await answer.json(), id, shop, owner);
    // Wrapping and flattening lets one check serve single values and lists: true becomes [true]
    // and passes, while false, 0, undefined and an empty list all end as [] and fail.
    if (READERS[path]) expect([read].flat().filter(Boolean), path).not.toEqual([]);
  }

  const book = openSqlite(await server.bookOf(owner));
  // The same SQL is prepared many times over, so the set leaves one check for each distinct text.
  const statements = new Set(prepare.mock.calls.map(([sql]) => sql));
  // Whatever readsWhole reports for the statements is gathered into one list, so a failure shows
  // all the findings together and not just the first.
  expect([...statements].flatMap((sql) => readsWhole(book, sql))).toEqual([]);
  book.close();
});
