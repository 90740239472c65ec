import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { percentUnits } from '../../../packages/shared/exact-text.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { Quotation as ReadQuotation } from '../../../public/services/parties/quotation-contract.ts';
import { recordChange } from '../../business/audit.ts';
import { day, emptyOr, id, list, oneOf, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { accountByCode } from '../accounts/journal.ts';
import { amount, moneyWriter, priceOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { LedgerCall } from '../feed.ts';
import {
  followersOf,
  keepDocument,
  type OwnDocument,
  ownList,
  readOwn,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { codeOfRate, rateSince, taxRuleOn } from '../tax/tax-rates.ts';
import { percent } from '../trade-body.ts';
import { draftInvoiceFrom, priceDraft, type TradeContent } from '../trade-documents.ts';
import { dueDateOf } from './billing.ts';

/**
 * Offers to customers. They post nothing. An accepted one becomes the draft of an invoice with the very same lines and prices,
 * once; what is owed begins when somebody posts that.
 */
export const quotation = record({
  id,
  party_id: id,
  lines: list(
    record({
      description: text(500, { min: 1 }),
      quantity: text(40, { min: 1 }),
      unit_price: amount,
      discount_percent: optional(percent(2)),
      tax_percent: optional(percent(4)),
      price_mode: optional(oneOf('exclusive', 'inclusive')),
    }),
    { min: 1, max: 50 },
  ),
  valid_until: emptyOr(day),
  notes: emptyOr(text(1000)),
});

/** What may follow a status. An accepted quotation is converted by its invoice alone. */
const NEXT = {
  draft: ['sent', 'accepted', 'declined'],
  sent: ['accepted', 'declined'],
  accepted: [],
  declined: [],
  converted: [],
} as const satisfies Record<string, readonly string[]>;

export const quotationAnswer = oneOf('sent', 'accepted', 'declined');

interface Content extends TradeContent {
  readonly valid_until: string | null;
}

type Quotation = OwnDocument<Content>;

const KIND = 'quotation';

export const QUOTATIONS = ownList(KIND, (call) => (one: Quotation) => tellHead(call, one), {
  filters: { party_id: [id, 'r.party_id = ?'] },
});

export function addQuotation(call: Call, body: ReturnType<typeof quotation>) {
  const { id: quotationId, party_id, lines, valid_until = null, notes = null } = body;
  const asked = JSON.parse(JSON.stringify(body, (_, value) => (typeof value === 'bigint' ? String(value) : value)));
  if (!repeatedOwn(call, KIND, quotationId, asked)) {
    if (valid_until && valid_until < call.today) refuse(422, 'VALID_UNTIL', 'This offer would have ended already.');
    const accountId = accountByCode(call, AccountCode.SalesRevenue);
    const { content, totalMinor } = priceDraft(call, 'invoice', {
      partyId: party_id,
      date: call.today,
      dueDate: null,
      notes,
      poReference: null,
      lines: lines.map((line) => ({
        description: line.description,
        quantity: line.quantity,
        unitPriceMinor: priceOf(call, line.unit_price),
        discountBps: line.discount_percent ?? 0n,
        taxPpm: line.tax_percent ?? 0n,
        taxCode: codeOfRate(call, line.tax_percent ?? 0n),
        priceMode: line.price_mode ?? 'exclusive',
        accountId,
      })),
    });
    keepDocument<Content>(call, {
      id: quotationId,
      kind: KIND,
      number: nextNumber(call, 'QUO'),
      date: call.today,
      partyId: party_id,
      totalMinor,
      status: 'draft',
      asked,
      content: { ...content, valid_until },
    });
    recordChange(call, { entity: KIND, id: quotationId, action: 'create' });
  }
  return readQuotation(call, quotationId);
}

/** The customer has the offer, or has answered it. */
export function setQuotationStatus(call: Call, quotationId: string, status: ReturnType<typeof quotationAnswer>) {
  const document = findQuotation(call, quotationId);
  const present = statusOf(call, document);
  if (present !== status) {
    const next: readonly string[] = NEXT[present as keyof typeof NEXT];
    if (!next.includes(status)) {
      refuse(409, 'QUOTATION_CLOSED', [
        '{number} is {status} already.',
        { number: document.number, status: [present] },
      ]);
    }
    changeStatus(call, document, status);
  }
  return readQuotation(call, quotationId);
}

/** Makes the draft of its invoice; whoever asks again gets the same one. */
export function convertQuotation(call: Call, quotationId: string) {
  const document = findQuotation(call, quotationId);
  const { number, partyId, totalMinor, content } = document;
  let invoice = invoiceOf(call, quotationId);
  if (!invoice) {
    if (statusOf(call, document) !== 'accepted')
      refuse(409, 'QUOTATION_NOT_ACCEPTED', ['{number} is not accepted by the customer yet.', { number }]);
    invoice = uuidv7();
    const { valid_until: _, notes, ...lines } = content;
    const due_date = partyId && dueDateOf(call, partyId, call.today);
    draftInvoiceFrom(call, {
      id: invoice,
      sourceId: quotationId,
      partyId,
      ...taxedToday(call, document, {
        totalMinor,
        content: { ...lines, due_date, notes: notes ? `${number}: ${notes}` : number },
      }),
    });
    recordChange(call, { entity: 'invoice', id: invoice, action: 'create', after: { quotation: number } });
    changeStatus(call, document, 'converted');
  }
  return { invoice_id: invoice, quotation: readQuotation(call, quotationId) };
}

/** The invoice of an offer, unless that was taken back: then the offer can be invoiced anew. */
const invoiceOf = (call: LedgerCall, quotationId: string): string | undefined =>
  followersOf(call, 'invoice', quotationId).find(({ status }) => status !== 'void')?.id;

const statusOf = (call: LedgerCall, { id, status }: Quotation): string =>
  status === 'converted' && !invoiceOf(call, id) ? 'accepted' : status;

/** An invoice charges the tax of its own day: the figures of the offer hold as long as its rates do. */
function taxedToday(
  call: Call,
  written: Quotation,
  offered: { totalMinor: number; content: TradeContent },
): typeof offered {
  const { lines, notes, due_date, po_reference } = offered.content;
  const rates = lines.map(({ tax_code: code, tax_percent }) =>
    rateSince(call, { code, ppm: percentUnits(tax_percent, 4) ?? 0n }, { written, date: call.today }),
  );
  const { partyId } = written;
  if (!partyId || rates.every((rate) => rate === undefined)) return offered;
  const draft = {
    partyId,
    date: call.today,
    dueDate: due_date,
    notes,
    poReference: po_reference,
    lines: lines.map((line, at) => ({
      description: line.description,
      quantity: line.quantity,
      unitPriceMinor: line.unit_price_minor,
      discountBps: percentUnits(line.discount_percent, 2) ?? 0n,
      taxPpm: rates[at] ?? percentUnits(line.tax_percent, 4) ?? 0n,
      taxCode: line.tax_code,
      // An untaxed line doesn't say whether its price would include tax: that goes by the tax code's rule of today.
      priceMode: (line.tax_minor === 0 && taxRuleOn(call, line.tax_code, call.today)?.mode) || line.price_mode,
      accountId: line.account_id,
    })),
  };
  return priceDraft(call, 'invoice', draft, { isAgreed: true });
}

function changeStatus(call: Call, document: Quotation, status: string): void {
  updateDocument(call, document, { status });
  const before = { status: document.status };
  recordChange(call, { entity: KIND, id: document.id, action: 'update', before, after: { status } });
}

const findQuotation = (call: LedgerCall, quotationId: string): Quotation => readOwn<Content>(call, KIND, quotationId);

export function readQuotation(call: LedgerCall, quotationId: string) {
  const document = findQuotation(call, quotationId);
  const { lines, tax_minor, notes } = document.content;
  const money = moneyWriter(call);
  return {
    ...tellHead(call, document),
    lines: lines.map((line) => ({
      description: line.description,
      quantity: line.quantity,
      unit_price: money(line.unit_price_minor),
      discount_percent: line.discount_percent,
      tax_percent: line.tax_percent,
      amount: money(line.amount_minor),
    })),
    subtotal: money(sum(lines.map((line) => BigInt(line.net_minor)))),
    tax: money(tax_minor),
    notes,
  };
}

const tellHead = (call: LedgerCall, quotation: Quotation) => {
  const { id, partyId, number, currency, totalMinor, date, content } = quotation;
  return {
    id,
    party_id: partyId,
    quotation_no: number,
    status: statusOf(call, quotation),
    currency,
    total: moneyWriter(call)(totalMinor),
    issue_date: date,
    valid_until: content.valid_until,
  } satisfies ReadAs<ReadQuotation>;
};
