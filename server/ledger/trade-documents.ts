import { calculatePurchaseLine, type PriceMode } from '../../packages/accounting-core/calculators/purchase-line.ts';
import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { exactToNumber, qtyToScaled } from '../../packages/database/posting/exact-amounts.ts';
import { sum, writeShortDecimal } from '../../packages/shared/decimal.ts';
import { percentUnits } from '../../packages/shared/exact-text.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { BillLine } from '../../public/services/bill-values.ts';
import type { InvoiceLine } from '../../public/services/invoice-values.ts';
import type { Buyer } from '../../public/services/papers/buyer-lines.ts';
import { worksAtCounter } from '../../public/shared/roles.ts';
import { id, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { liveAccount } from './accounts/accounts.ts';
import { accountByCode, type NewLine, postJournalEntry } from './accounts/journal.ts';
import { moneyWriter } from './amounts.ts';
import { nextNumber } from './document-numbers.ts';
import { entriesOf } from './documents.ts';
import type { LedgerCall } from './feed.ts';
import { findMaster } from './masters.ts';
import { warnOfDouble } from './money/double-recordings.ts';
import { needBookCurrency } from './money/money-source.ts';
import { findPayable } from './money/settlements.ts';
import { writeOffsOf } from './money/write-offs.ts';
import {
  keepDocument,
  type OwnDocument,
  ownList,
  readOwn,
  repeatedOwn,
  updateDocument,
  voidOwn,
} from './own-documents.ts';
import { readParty } from './parties.ts';
import type { Reversal } from './reversals.ts';
import { checkCounterCredit, checkCounterDiscount } from './sales/counter-limits.ts';
import { worthOf } from './stock/stock-moves.ts';
import { needCheckedRate } from './tax/checked-rates.ts';
import { claimedTax, needTaxed } from './tax/claimed-tax.ts';
import { checkRegistration, newRateOn } from './tax/tax-rates.ts';
import { needLatest } from './versions.ts';

/** Invoices and bills: written as drafts, line by line against accounts, and posted once they are right. */
export type TradeKind = 'invoice' | 'bill';

export interface TradeDraft {
  readonly partyId: string;
  readonly date: string;
  readonly dueDate: string | null;
  readonly notes: string | null;
  /** The order or the supplier's number that a bill answers. */
  readonly poReference: string | null;
  readonly lines: readonly TradeLine[];
}

export interface TradeLine {
  readonly description: string;
  readonly quantity: string;
  readonly unitPriceMinor: number;
  /** Hundredths of a per cent. */
  readonly discountBps: bigint;
  readonly taxPpm: bigint;
  readonly taxCode: string;
  readonly priceMode: PriceMode;
  readonly accountId: string;
}

/** What a document says. Amounts are minor units. */
export interface TradeContent {
  readonly due_date: string | null;
  readonly notes: string | null;
  readonly po_reference: string | null;
  readonly tax_minor: number;
  readonly lines: readonly StoredLine[];
}

interface StoredLine {
  readonly id: string;
  readonly description: string;
  readonly quantity: string;
  readonly unit_price_minor: number;
  readonly discount_percent: string;
  readonly tax_percent: string;
  readonly tax_code: string;
  readonly price_mode: PriceMode;
  readonly account_id: string;
  /** The line's amount as it is quoted, after the discount. */
  readonly amount_minor: number;
  readonly net_minor: number;
  readonly tax_minor: number;
  /** What of the tax the business claims back: on a bill, once it is posted. */
  readonly claimed_minor?: number;
}

/** What differs between what customers owe and what the business owes. */
const SIDES = {
  invoice: {
    party: 'customer',
    prefix: 'SINV',
    posted: 'sent',
    control: AccountCode.AccountsReceivable,
    account: 'Income',
  },
  bill: {
    party: 'supplier',
    prefix: 'SBILL',
    posted: 'received',
    control: AccountCode.AccountsPayable,
    account: 'Expense',
  },
} as const;

/** Saves a draft, under the next number unless it brings its own. Nothing is posted yet. */
export function addDraft(
  call: LedgerCall,
  kind: TradeKind,
  id: string,
  draft: TradeDraft,
  number?: string,
): { replayed: boolean } {
  const asked = JSON.parse(JSON.stringify(draft, (_, value) => (typeof value === 'bigint' ? String(value) : value)));
  if (repeatedOwn(call, kind, id, asked)) return { replayed: true };
  const { content, totalMinor } = priceDraft(call, kind, draft);
  keepDocument<TradeContent>(call, {
    id,
    kind,
    number: number ?? nextNumber(call, SIDES[kind].prefix),
    date: draft.date,
    partyId: draft.partyId,
    totalMinor,
    status: 'draft',
    asked,
    content,
  });
  return { replayed: false };
}

/** Begins an invoice today with lines that were priced before, such as those of an accepted offer. */
export function draftInvoiceFrom(
  call: LedgerCall,
  source: Pick<OwnDocument<TradeContent>, 'id' | 'sourceId' | 'partyId' | 'totalMinor' | 'content'>,
): void {
  keepDocument<TradeContent>(call, {
    ...source,
    kind: 'invoice',
    number: nextNumber(call, SIDES.invoice.prefix),
    date: call.today,
    status: 'draft',
    asked: { source: source.sourceId },
  });
}

/** Changes a draft that nobody else has changed meanwhile. */
export function changeDraft(
  call: LedgerCall,
  kind: TradeKind,
  id: string,
  draft: TradeDraft,
  revision: number | undefined,
): void {
  const document = readOwn<TradeContent>(call, kind, id);
  if (document.status !== 'draft')
    refuse(409, 'DOCUMENT_POSTED', ['{number} is posted. Reverse it instead.', { number: document.number }]);
  needLatest(document.number, document.revision, revision, 'STALE_DRAFT');
  const { content, totalMinor } = priceDraft(call, kind, draft);
  updateDocument(call, document, { content, totalMinor, date: draft.date, partyId: draft.partyId });
}

/** What the lines come to. With `isAgreed` their prices were written down before, and only their tax is new. */
export function priceDraft(call: LedgerCall, kind: TradeKind, draft: TradeDraft, { isAgreed = false } = {}) {
  readParty(call, draft.partyId, SIDES[kind].party);
  if (kind === 'invoice' && !isAgreed) checkDiscounts(call, draft);
  if (draft.dueDate && draft.dueDate < draft.date) refuse(422, 'DUE_DATE', "The due date can't be before the date.");
  const lines = draft.lines.map((line): StoredLine => {
    const { type, active, name, is_control, currency } = liveAccount(call, line.accountId);
    // What customers owe and what the stock is worth move only together with their own records.
    const fits = type === SIDES[kind].account || (kind === 'bill' && type === 'Asset' && is_control !== 1);
    if (!fits || active !== 1)
      refuse(422, 'BAD_LINE_ACCOUNT', ["{name} can't be used on this {kind}.", { name: String(name), kind: [kind] }]);
    needBookCurrency(call, { name, currency });
    if (line.taxPpm > 0n) needTaxed(call, line.taxCode, draft.date);
    if (line.taxPpm > 0n && kind === 'invoice') checkRegistration(call, draft.date);
    const { taxableMinor, taxMinor, grossAfterDiscountMinor } = calculatePurchaseLine({
      quantity: line.quantity,
      unitPriceMinor: BigInt(line.unitPriceMinor),
      discountBps: line.discountBps,
      taxRatePpm: line.taxPpm,
      priceMode: line.priceMode,
    });
    return {
      id: uuidv7(),
      description: line.description,
      quantity: line.quantity,
      unit_price_minor: line.unitPriceMinor,
      discount_percent: writeShortDecimal(line.discountBps, 2),
      tax_percent: writeShortDecimal(line.taxPpm, 4),
      tax_code: line.taxCode,
      price_mode: line.priceMode,
      account_id: line.accountId,
      amount_minor: exactToNumber(grossAfterDiscountMinor ?? taxableMinor, 'A line'),
      net_minor: exactToNumber(taxableMinor, 'A line'),
      tax_minor: exactToNumber(taxMinor, 'The tax of a line'),
    };
  });
  const total = (field: 'net_minor' | 'tax_minor') =>
    exactToNumber(sum(lines.map((line) => BigInt(line[field]))), 'A document');
  const { dueDate: due_date, notes, poReference: po_reference } = draft;
  return {
    totalMinor: total('net_minor') + total('tax_minor'),
    content: { due_date, notes, po_reference, tax_minor: total('tax_minor'), lines } satisfies TradeContent,
  };
}

function checkDiscounts(call: LedgerCall, { lines }: TradeDraft): void {
  if (!worksAtCounter(call.session?.role)) return;
  const quoted = lines.map(({ unitPriceMinor, quantity }) => BigInt(worthOf(unitPriceMinor, qtyToScaled(quantity))));
  checkCounterDiscount(call, {
    discount: sum(lines.map(({ discountBps }, at) => (quoted[at] ?? 0n) * discountBps)),
    atPrices: sum(quoted) * 10_000n,
  });
}

/** Posts a draft, as long as it is still the one that was reviewed: from now on it is owed. */
export function postDraft(call: LedgerCall, kind: TradeKind, id: string, reviewed?: number): { replayed: boolean } {
  const document = readOwn<TradeContent>(call, kind, id);
  const { number, date, partyId, totalMinor, status, content } = document;
  if (status === 'void') refuse(409, 'DOCUMENT_VOID', ['{number} was taken back.', { number }]);
  if (status !== 'draft') return { replayed: true };
  needLatest(number, document.revision, reviewed, 'STALE_DRAFT');
  if (totalMinor === 0)
    refuse(422, 'NOTHING_TO_POST', [
      '{number} comes to 0, so there is nothing to post. Change its prices or its discount.',
      { number },
    ]);
  if (kind === 'invoice') checkCounterCredit(call, partyId, totalMinor);
  // An accepted offer, or a draft that lay for long, may still have the tax of then.
  if (kind === 'invoice' && content.tax_minor > 0) checkRegistration(call, date);
  if (kind === 'invoice') checkRates(call, document);
  const { control, posted } = SIDES[kind];
  const lines =
    kind === 'bill'
      ? content.lines.map((line) => ({ ...line, claimed_minor: claimedTax(call, line.tax_code, date, line.tax_minor) }))
      : content.lines;
  updateDocument(call, document, { status: posted, content: { ...content, lines } });
  const owed = { account: control, party: partyId };
  postJournalEntry(call, {
    date,
    reference: number,
    // In the journal it says what the entry is about.
    memo: content.notes?.trim() || lines[0]?.description,
    source: { type: kind, id },
    dueDate: content.due_date,
    lines:
      kind === 'invoice'
        ? [
            { ...owed, debit: totalMinor },
            ...lines.map((line) => ({ account: line.account_id, credit: line.net_minor })),
            ...lines.map((line) => ({ account: taxAccount(call, line.tax_code), credit: line.tax_minor })),
          ]
        : [...lines.flatMap(costOf), { ...owed, credit: totalMinor }],
  });
  warnOfDouble(call, kind, id);
  return { replayed: false };
}

/** A draft that was written ahead of its day may have a rate that holds no more then. */
function checkRates(call: LedgerCall, { number, date, content }: OwnDocument<TradeContent>): void {
  for (const { tax_code: code, tax_percent } of content.lines) {
    const ppm = percentUnits(tax_percent, 4) ?? 0n;
    if (ppm > 0n) needCheckedRate(call, code, date);
    const rate = ppm > 0n ? newRateOn(call, code, date, (one) => one === ppm) : undefined;
    if (rate === undefined) continue;
    refuse(409, 'TAX_RATE_CHANGED', [
      'The tax on {number} is {former}%, but on {date} it is {rate}%. Correct the draft, then post it.',
      { number, date, former: tax_percent, rate: writeShortDecimal(rate, 4) },
    ]);
  }
}

/** Tax that can't be claimed back is part of what the thing cost. */
const costOf = ({ account_id, net_minor, tax_minor, claimed_minor = 0 }: StoredLine): NewLine[] => [
  { account: account_id, debit: net_minor + tax_minor - claimed_minor },
  { account: AccountCode.TaxReceivable, debit: claimed_minor },
];

function taxAccount(call: LedgerCall, code: string): string {
  const row = call.book.get('SELECT payable_account_id AS id FROM tax_codes WHERE tenant_id = ? AND code = ?', [
    call.tenant.id,
    code,
  ]);
  return row?.id ? String(row.id) : accountByCode(call, AccountCode.TaxPayable);
}

/** Takes a posted document back, while nothing is paid on it. */
export function reverseTradeDocument(call: LedgerCall, kind: TradeKind, id: string, reversal: Reversal) {
  const document = readOwn<TradeContent>(call, kind, id);
  if (document.status === 'draft')
    refuse(409, 'NOT_POSTED', ['{number} is a draft. Change it instead.', { number: document.number }]);
  const [writeOff] = document.status === 'void' ? [] : writeOffsOf(call, id);
  if (writeOff) {
    refuse(409, 'DOCUMENT_IN_USE', [
      '{number} belongs to this {kind}. Take it back first.',
      { number: writeOff.number, kind: [kind] },
    ]);
  }
  if (document.status !== 'void' && findPayable(call, kind, id).paidMinor > 0) {
    refuse(409, 'DOCUMENT_PAID', [
      'Something is paid on {document}. On the page of its customer or supplier, take that payment back or off this document first.',
      { document: document.number },
    ]);
  }
  return voidOwn(call, document, reversal);
}

/** The lists of invoices and of bills. */
export const TRADE = { invoice: tradeList('invoice'), bill: tradeList('bill') } as const;

function tradeList(kind: TradeKind) {
  const ofParty = 'r.party_id = ?';
  return ownList(kind, (call) => (document: OwnDocument<TradeContent>) => tellSummary(call, kind, document), {
    search: ['r.number', 'p.display_name', "r.content ->> 'po_reference'", "r.content ->> 'notes'"],
    filters: { status: [text(20), 'r.status = ?'], party_id: [id, ofParty], partyId: [id, ofParty] },
  });
}

const LATEST = 100;

/** The latest documents of one party. Only one that stands in the books has an entry. */
export function tradeOfParty(call: Call, kind: TradeKind, partyId: string) {
  readParty(call, partyId, SIDES[kind].party);
  const { rows, ...page } = TRADE[kind].page(call, { party_id: partyId, limit: LATEST });
  return {
    ...page,
    rows: rows.map((row) => ({
      ...row,
      amount_paid_exact: row.amount_paid,
      amount_due_exact: row.amount_due,
      posted_entry_id: row.status === 'void' ? null : (entriesOf(call, kind, row.id)[0] ?? null),
    })),
  };
}

/** The document with its lines. Both kinds are told under the names that their own screens read. */
export function readTradeDocument(call: LedgerCall, kind: TradeKind, id: string) {
  const document = readOwn<TradeContent>(call, kind, id);
  const money = moneyWriter(call);
  const buyer = kind === 'invoice' && document.partyId ? findMaster(call, 'party', document.partyId) : undefined;
  return {
    ...tellSummary(call, kind, document),
    ...(buyer && ({ customer_address: buyer.address, customer_tax_number: buyer.tax_number } satisfies ReadAs<Buyer>)),
    revision: document.revision,
    posted_entry_id: entriesOf(call, kind, id)[0] ?? null,
    lines: document.content.lines.map(
      (line): ReadAs<BillLine & InvoiceLine> => ({
        id: line.id,
        description: line.description,
        quantity: line.quantity,
        unit_price_exact: money(line.unit_price_minor),
        amount_exact: money(line.amount_minor),
        account_id: line.account_id,
        account_name: calledOf(call, line.account_id),
        tax_code: line.tax_code,
        price_mode: line.price_mode,
        discountPercent: line.discount_percent,
        taxPercent: line.tax_percent,
        tax_amount: money(line.tax_minor),
      }),
    ),
  };
}

/** How people know an account: "6000 · Rent". */
function calledOf({ book }: LedgerCall, id: string): unknown {
  return book.get("SELECT code || ' · ' || name AS called FROM accounts WHERE id = ?", [id])?.called;
}

function tellSummary(call: LedgerCall, kind: TradeKind, document: OwnDocument<TradeContent>) {
  const { id, number, date, partyId, partyName, totalMinor, status, content } = document;
  const money = moneyWriter(call);
  const { paidMinor } = findPayable(call, kind, id);
  const [amount_paid, amount_due] = [paidMinor, totalMinor - paidMinor].map(money);
  return {
    id,
    [`${kind}_number`]: number,
    issue_date: date,
    // Earlier releases kept invoices without one, which are due at once.
    due_date: content.due_date ?? (kind === 'invoice' ? date : null),
    currency: call.tenant.currency,
    status,
    party_id: partyId,
    [kind === 'invoice' ? 'customer_name' : 'supplier_name']: partyName,
    ...(kind === 'invoice' ? { notes: content.notes } : { po_reference: content.po_reference }),
    total: money(totalMinor),
    total_exact: money(totalMinor),
    tax_amount: money(content.tax_minor),
    amount_paid,
    amount_due,
    // Nobody owes a draft, nor what was taken back.
    ...(status !== 'draft' && status !== 'void' && { amount_paid_exact: amount_paid, amount_due_exact: amount_due }),
  };
}
