import { linkableLedgerAccounts, readBanks, readRegister } from '../../../public/services/bank-account-contract.ts';
import {
  billDraftSourceBody,
  confirmBillCreated,
  confirmBillPayment,
  confirmBillPosted,
  confirmBillReversed,
  confirmBillUpdated,
  readBillDetail,
  readBillList,
  readBillSummary,
} from '../../../public/services/bill-values.ts';
import {
  readCredentials,
  readDeliveries,
  readEndpoints,
  readIntegrationHealth,
} from '../../../public/services/integration-management-contract.ts';
import {
  confirmInvoicePayment,
  confirmInvoicePosted,
  confirmInvoiceReversed,
  readInvoiceDetail,
  readInvoiceList,
  readInvoiceSummary,
} from '../../../public/services/invoice-values.ts';
import { readJournalDetail, readJournalList } from '../../../public/services/journal-values.ts';
import { readParties, readPartyDocuments, readPartyStatement } from '../../../public/services/party-contract.ts';
import { purchaseConfirmation, readGoodsReceivedNote } from '../../../public/services/purchase-values.ts';
import { receivablePaymentOptions } from '../../../public/services/receivable-payment-options.ts';
import { recurringDetail, recurringList } from '../../../public/services/recurring-billing-values.ts';
import { recurringCommitments, recurringPostingResult } from '../../../public/services/recurring-values.ts';
import { readServiceRecord } from '../../../public/services/service-record-contract.ts';
import { readTaxCashFlow, readTaxCashTax } from '../../../public/services/tax-cash-contract.ts';
import { moneyIn } from '../../shared/money/fixture.ts';
import { digest, id } from '../recovery/submission-results/answers.ts';

export interface AnswerReader {
  name: string;
  read(answer: unknown): unknown;
  answer: unknown;
  /** Fields that the reader hands on or drops unread, so that they may hold anything. */
  unread?: string[];
  /** Of a reader that proves a write: fields whose value is the server's to decide. */
  free?: string[];
}

const DAY = '2026-03-02';
const TIME = '2026-03-02T10:00:00.000Z';
const PERIOD = { from: '2026-03-01', to: '2026-03-31' };
const [A, B, C] = [id('1'), id('2'), id('3')];

const paid = { total: '120.00', amount_paid: '20.00', amount_due: '100.00' };
const reversed = { status: 'void', replayed: false, reversalId: C, already_reversed: false };

const line = {
  description: 'Flour',
  quantity: '2.000',
  unit_price_exact: '60.0',
  amount_exact: '120.00',
  account_id: C,
  discountPercent: '5',
  taxPercent: 17,
};

export const bill = {
  id: A,
  bill_number: 'B-1',
  issue_date: DAY,
  currency: 'PKR',
  status: 'partial',
  ...paid,
  party_id: B,
  supplier_name: 'Mill',
  due_date: '2026-04-02',
  po_reference: 'PO-1',
};
export const billDraft = {
  ...bill,
  status: 'draft',
  lines: [{ ...line, tax_code: 'STD', price_mode: 'exclusive' }],
};

export const invoice = {
  id: A,
  invoice_number: 'INV-1',
  issue_date: DAY,
  currency: 'PKR',
  status: 'partial',
  ...paid,
  party_id: B,
  customer_name: 'Ayesha',
  due_date: '2026-04-02',
  notes: 'Thanks',
};
export const invoiceDraft = { ...invoice, status: 'draft', lines: [{ ...line, tax_code: 'SVC' }] };

const billRead = () => readBillSummary(bill);
const invoiceRead = () => readInvoiceSummary(invoice);
const invoiceFields = ['invoice_number', 'issue_date', 'party_id', 'customer_name', 'due_date', 'notes'];

export const bank = {
  id: A,
  account_id: B,
  name: 'Current account',
  institution: 'City Bank',
  currency: 'PKR',
  account_code: '1010',
  is_main: 1,
};
export const register = {
  ba: { id: A, currency: 'PKR', account_code: '1010', opening_balance: '-5.00' },
  closing_balance: '7.50',
  rows: [
    {
      line_id: B,
      entry_id: C,
      entry_date: DAY,
      ref: 'R-1',
      memo: 'Deposit',
      in: '12.50',
      out: '0',
      balance: '7.50',
      cleared: 0,
    },
  ],
};
export const cashHead = {
  id: C,
  code: '1000',
  name: 'Cash',
  currency: 'PKR',
  type: 'Asset',
  active: true,
  role: 'cash',
  parent_id: null,
};

export const journalRow = {
  id: A,
  date: DAY,
  entry_date: `${DAY}T10:00:00Z`,
  currency: 'PKR',
  total: '10.00',
  reference: 'J-1',
  ref: 'J-1',
  memo: 'Rent',
  source_type: 'manual',
};
export const journalEntry = {
  id: A,
  date: DAY,
  currency: 'PKR',
  lines: [
    { account_id: B, code: '5000', name: 'Rent', debit: '10.00', credit: '0' },
    { account_id: C, code: '1000', name: 'Cash', debit: '0', credit: '10' },
  ],
};

export const note = {
  id: A,
  dn_no: 'GRN-1',
  purchase_id: B,
  order_no: 'PO-1',
  purchase_date: DAY,
  delivery_date: '2026-03-05',
  currency: 'PKR',
  supplier_name: 'Mill',
  carrier_name: 'Rail',
  tracking_no: 'T-1',
  notes: 'Dry',
  items: [{ id: B, product_name: 'Flour', currency: 'PKR', qty_received: '2.500', unit_cost_minor: '1250' }],
};

export const party = {
  id: A,
  name: 'Ayesha',
  currency: 'PKR',
  opening_balance: '0.00',
  balance: '-5.00',
  credit_limit: '1000',
};
export const statement = {
  party_id: A,
  currency: 'PKR',
  opening_balance: '0.00',
  closing_balance: '-500.00',
  rows: [{ entry_id: B, date: DAY, debit: '0', credit: '500.00', balance: '-500.00' }],
};
export const sale = {
  id: A,
  status: 'posted',
  currency: 'PKR',
  sale_date: DAY,
  invoice_no: 'INV-1',
  customer_id: B,
  customer_name: 'Ayesha',
  total_exact: '120.00',
  paid_exact: '20.00',
  balance: '100.00',
};

export const schedule = {
  id: A,
  invoice_number_template: 'R-{n}',
  status: 'active',
  recurrence_type: 'monthly',
  next_generation_date: '2026-04-01',
  generation_count: 1,
};
export const scheduleDetail = {
  ...schedule,
  party_id: B,
  currency: 'PKR',
  revision: digest('a'),
  start_date: '2026-03-01',
  end_date: null,
  due_days_offset: 30,
  notes: null,
  items: [
    {
      id: B,
      account_id: C,
      description: 'Cleaning',
      account_name: 'Services',
      account_code: '4000',
      quantity: '2.0000',
      unit_price_minor: '150000',
      tax_percent: '17.0000',
      discount_percent: '0.00',
    },
  ],
};
export const commitment = { currency: 'PKR', amount: '100.00', frequency: 'Monthly', status: 'active' };

const served = { id: A, revision: digest('b'), sale_id: B };
export const job = {
  ...served,
  status: 'scheduled',
  job_no: 'J-1',
  allowed_actions: ['complete'],
  title: 'Repair',
  currency: 'PKR',
  lines: [{ service_id: B, service_name: 'Labour', quantity_exact: '1.5', unit_price: '500.00' }],
};
export const booking = {
  ...served,
  status: 'booked',
  reference: 'BK-1',
  allowed_actions: ['cancel'],
  starts_at: TIME,
  ends_at: '2026-03-02T10:30:00.000Z',
};

const rate = { rate: '17%', rate_bps: '1700', key: 'STD', taxable: '100.00', tax: '17.00', documents: 2 };
export const taxSummary = {
  ...PERIOD,
  currency: 'PKR',
  output: { rates: [rate], taxable: '100.00', tax: '17.00' },
  input: { rates: [rate], taxable: '100.00', tax: '17.00' },
  net_tax: '0.00',
  output_difference: '0.00',
  input_difference: '0.00',
  reconciled: true,
  tax_country: 'PK',
  ledger: { output_tax: '17.00', input_tax: '17.00', paid_and_adjusted: '0.00' },
};
const band = { inflow: '20.00', outflow: '50.00', net: '-30.00' };
export const cashFlow = {
  ...PERIOD,
  currency: 'PKR',
  opening_cash: '100.00',
  operating: band,
  investing: band,
  financing: band,
  net_change: '-30.00',
  closing_cash: '70.00',
  reconciled: true,
};

export const credential = {
  id: A,
  name: 'Web shop',
  scopes: ['sales.view'],
  created_at: TIME,
  expires_at: TIME,
  revoked_at: null,
};
export const endpoint = {
  id: A,
  url: 'https://owner:pass@shop.example:8443/hooks?key=1#top',
  description: 'Shop',
  event_types: ['sale.posted'],
  active: true,
  payload_mode: 'identity',
  created_at: TIME,
};
export const delivery = {
  id: A,
  endpoint_id: B,
  event_type: 'sale.posted',
  status: 'delivered',
  attempts: 1,
  created_at: TIME,
  delivered_at: TIME,
  next_attempt_at: null,
  last_status_code: 200,
  last_error: '',
};
export const health = {
  schema_version: 1,
  webhooks: {
    active_endpoints: 1,
    active_full_payload_endpoints: 0,
    pending: 0,
    due: 0,
    processing: 0,
    expired_leases: 0,
    failed: null,
    delivered: 5,
  },
  credentials: { unrevoked_unexpired: 1, expires_within_7_days: 0, expired: 0, revoked: 0 },
};

/** One good answer for each reader. */
export const READERS: AnswerReader[] = [
  { name: 'bill', read: (answer) => readBillSummary(answer, A), answer: bill },
  { name: 'bills', read: readBillList, answer: { bills: [bill, { ...bill, id: B }] } },
  { name: 'bill with lines', read: (answer) => readBillDetail(answer, A), answer: billDraft },
  {
    name: 'posted bill',
    read: (answer) => confirmBillPosted(answer, billRead()),
    answer: { id: A, status: 'received', currency: 'PKR', transactionId: C, total: '120' },
    free: ['transactionId'],
  },
  {
    name: 'paid bill',
    read: (answer) => confirmBillPayment(answer, billRead(), C),
    answer: { id: A, paymentId: C, currency: 'PKR', status: 'partial', ...paid },
  },
  {
    name: 'created bill',
    read: (answer) => confirmBillCreated(answer, A, 'PKR', DAY, 12000n),
    answer: { id: A, bill_number: 'B-1', currency: 'PKR', status: 'draft', ...paid },
    free: ['bill_number'],
  },
  {
    name: 'changed bill',
    read: (answer) => confirmBillUpdated(answer, billRead(), billDraftSourceBody(readBillDetail(billDraft, A)), 12000n),
    answer: billDraft,
    free: ['supplier_name'],
  },
  {
    name: 'reversed bill',
    read: (answer) => confirmBillReversed(answer, billRead(), C),
    answer: { ...bill, ...reversed },
    free: ['issue_date', 'party_id', 'supplier_name', 'due_date', 'po_reference', 'replayed', 'already_reversed'],
  },
  { name: 'invoice', read: (answer) => readInvoiceSummary(answer, A), answer: invoice },
  { name: 'invoices', read: readInvoiceList, answer: { rows: [invoice, { ...invoice, id: B }] } },
  {
    name: 'invoice with lines',
    read: (answer) => readInvoiceDetail(answer, A),
    answer: invoiceDraft,
    unread: ['lines.tax_code'],
  },
  {
    name: 'posted invoice',
    read: (answer) => confirmInvoicePosted(answer, invoiceRead()),
    answer: { id: A, status: 'sent', currency: 'PKR', transactionId: C, total: '120.00' },
    free: ['transactionId'],
  },
  {
    name: 'paid invoice',
    read: (answer) => confirmInvoicePayment(answer, invoiceRead(), C),
    answer: { id: A, paymentId: C, currency: 'PKR', status: 'partial', pendingApproval: false, ...paid },
    free: ['pendingApproval'],
  },
  {
    name: 'reversed invoice',
    read: (answer) => confirmInvoiceReversed(answer, invoiceRead(), C),
    answer: { ...invoice, ...reversed },
    free: [...invoiceFields.slice(1), 'replayed', 'already_reversed'],
  },
  { name: 'banks', read: readBanks, answer: [bank] },
  { name: 'bank register', read: (answer) => readRegister(answer, bank), answer: register },
  {
    name: 'ledger heads',
    read: (answer) => linkableLedgerAccounts(answer, []),
    answer: [cashHead],
    unread: ['type', 'active', 'role', 'parent_id'],
  },
  { name: 'journal', read: readJournalList, answer: [journalRow] },
  { name: 'journal entry', read: (answer) => readJournalDetail(answer, A, 'PKR'), answer: journalEntry },
  {
    name: 'saved purchase',
    read: (answer) => purchaseConfirmation(answer, A, 'PKR', DAY),
    answer: { id: A, bill_no: 'B-1', currency: 'PKR', total: '10.00' },
    free: ['bill_no'],
  },
  { name: 'goods received note', read: readGoodsReceivedNote, answer: note },
  { name: 'parties', read: (answer) => readParties(answer, 'PKR'), answer: [party] },
  { name: 'party statement', read: (answer) => readPartyStatement(answer, A, 'PKR'), answer: statement },
  {
    name: 'sales of a customer',
    read: (answer) => readPartyDocuments(answer, B, 'customers'),
    answer: [sale],
    unread: ['status', 'customer_id', 'customer_name', 'paid_exact'],
  },
  { name: 'open invoices', read: receivablePaymentOptions, answer: { rows: [sale] }, unread: ['rows.customer_id'] },
  { name: 'schedules', read: (answer) => recurringList(answer, 'invoices'), answer: [schedule] },
  {
    name: 'schedule',
    read: (answer) => recurringDetail(answer, 'invoices', A),
    answer: scheduleDetail,
    unread: ['end_date', 'notes'],
  },
  {
    name: 'monthly commitments',
    read: (answer) => recurringCommitments(answer, moneyIn('PKR')),
    answer: [commitment],
  },
  { name: 'posted recurring entry', read: recurringPostingResult, answer: { entry_id: A }, free: ['entry_id'] },
  { name: 'service job', read: (answer) => readServiceRecord(answer, A, false), answer: job },
  { name: 'booking', read: (answer) => readServiceRecord(answer, A, true), answer: booking },
  {
    name: 'tax summary',
    read: (answer) => readTaxCashTax(answer, 'PKR', PERIOD),
    answer: taxSummary,
    unread: ['tax_country'],
  },
  { name: 'cash flow', read: (answer) => readTaxCashFlow(answer, 'PKR', PERIOD), answer: cashFlow },
  { name: 'service credentials', read: readCredentials, answer: [credential] },
  { name: 'webhooks', read: readEndpoints, answer: [endpoint] },
  {
    name: 'webhook deliveries',
    read: readDeliveries,
    answer: [delivery],
    unread: ['last_status_code', 'last_error'],
  },
  { name: 'integration health', read: readIntegrationHealth, answer: health },
];
