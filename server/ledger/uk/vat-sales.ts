/*
 * Posts a sale in which every line carries its own reviewed VAT rule, and keeps the evidence for
 * it. The body has two halves, the sale document and its VAT classification, which are joined by
 * line number. The posting step sorts and checks the classification, fetches the rules, builds
 * product and service lines from both, and posts the sale. Afterwards the evidence finds its way
 * from each posted row back to the classified line by the same number, so that numbering has to
 * hold from the request to the ledger.
 */
import { WAYS_TO_PAY } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { ProductLine, ServiceLine } from '../../../packages/database/posting/sale-terms.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { day, id, list, Misfit, oneOf, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { confirmDate } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { findDocument, postSale } from '../documents.ts';
import { needCurrency } from '../money/money-source.ts';
import { quantity } from '../read-amounts.ts';
import { receiptOf } from '../sales/sale-body.ts';
import { type KeptRule, vatLines, vatSupply } from './vat-facts.ts';
import { classifiedEvidence, postWithEvidence, rulesOf, withSent } from './vat-posted.ts';
import type { PostedLine } from './vat-posted-source.ts';

/** Sales whose VAT is reviewed line by line before they are posted. */

const pence: Reader<number> = (value) => {
  // At most 15 digits keeps the value below 2^53, so Number holds it exactly. Signs, decimals such
  // as 12.50 and empty text are refused.
  if (typeof value !== 'string' || !/^\d{1,15}$/.test(value)) throw new Misfit('must be whole pence');
  return Number(value);
};

const priced = { quantity, unit_amount_minor: pence, discount_minor: pence };
const productLine = record({ kind: oneOf('product'), product_id: id, ...priced });
const serviceLine = record({
  kind: oneOf('service'),
  service_id: id,
  description: text(500, { min: 1 }),
  ...priced,
});
/**
 * The kind is read first and picks the reader, so a line is checked only for the fields of its own
 * kind.
 */
const kindOfLine = record({ kind: oneOf('product', 'service') });
const saleLine: Reader<ReturnType<typeof productLine> | ReturnType<typeof serviceLine>> = (value) =>
  kindOfLine(value).kind === 'product' ? productLine(value) : serviceLine(value);

/**
 * One limit serves both the list of sale lines and the highest line_no, so that every line can be
 * classified.
 */
const MOST_LINES = 200;

export const vatSaleBody = record({
  id,
  document: withSent(
    record({
      id,
      sale_date: day,
      currency: oneOf('GBP'),
      customer_id: id,
      discount_minor: pence,
      amount_received_minor: pence,
      payment_id: id,
      payment_method: oneOf(...WAYS_TO_PAY),
      lines: list(saleLine, { min: 1, max: MOST_LINES }),
    }),
  ),
  data: withSent(record({ ...vatSupply, lines: vatLines({ line_no: whole({ min: 1, max: MOST_LINES }) }) })),
});

/** Sells by the rule that was reviewed for each line, with the stock that goes and the money that comes. */
export function postVatSale(call: Call, body: ReturnType<typeof vatSaleBody>) {
  return postWithEvidence(call, body, () => {
    const { sent: intent, ...sale } = body.document;
    const { sent, lines: classified, ...supply } = body.data;
    needCurrency(call, sale.currency);
    if (supply.invoice_date !== sale.sale_date || supply.tax_point !== sale.sale_date) {
      refuse(422, 'UK_VAT_TAX_POINT', 'The tax point of a sale is its own date. Write an invoice for any other one.');
    }
    // Either id being taken is enough to refuse, because the sale and its payment are posted
    // together.
    if (findDocument(call, 'sale', sale.id) || findDocument(call, 'payment', sale.payment_id)) {
      refuse(409, 'DOCUMENT_POSTED', 'This sale was posted before. Nothing was posted again.');
    }
    confirmDate(call, sale.sale_date);
    // Sorted, the numbers must run 1, 2, 3 without a gap. For three sale lines, 3, 1, 2 passes; 1,
    // 2, 2 fails at the third place, and 1, 2 fails on length. From here on, index and line number
    // differ by exactly one.
    const lines = classified.toSorted((one, other) => one.line_no - other.line_no);
    if (lines.length !== sale.lines.length || lines.some(({ line_no }, at) => line_no !== at + 1)) {
      refuse(422, 'UK_VAT_LINES', 'Classify every line of the sale once.');
    }
    const rules = rulesOf(call, supply, lines);
    // Only rates above zero are held to the sales type; a rule at zero passes whatever its type.
    const bought = rules.find(({ rate_ppm, snapshot }) => rate_ppm > 0 && snapshot.tax_type !== 'sales');
    if (bought) refuse(422, 'UK_VAT_RULE_MISMATCH', `${bought.tax_code} is no rule for what the business sells.`);

    // The arguments are built first, so a refusal from linesOf comes before postSale starts.
    postSale(call, {
      id: sale.id,
      // Each line is priced by itself, whatever the code of its rule.
      hasLineDiscounts: true,
      currency: sale.currency,
      saleDate: sale.sale_date,
      customerId: sale.customer_id,
      discountMinor: sale.discount_minor,
      ...linesOf(sale.lines, rules),
      receipt: receiptOf(call, { ...sale, amount_received: majorText(call, sale.amount_received_minor) }),
    });
    recordChange(call, { entity: 'sale', id: sale.id, action: 'post' });
    return {
      family: 'sale',
      documentId: sale.id,
      evidence(source) {
        // Posted rows count from 1 and the array from 0: with two products and one service, the
        // service is row 3 and finds lines[2].
        const lineOf = ({ row }: PostedLine) => lines[row.original_line_no - 1];
        const { kept, line_bindings } = classifiedEvidence(call, source, sent, lineOf);
        return { ...kept, posting: { document_intent: intent, line_bindings } };
      },
    };
  });
}

function linesOf(lines: readonly ReturnType<typeof saleLine>[], rules: readonly KeptRule[]) {
  const items: ProductLine[] = [];
  const serviceLines: ServiceLine[] = [];
  for (const [at, line] of lines.entries()) {
    // Rules are taken by position, so they must come in the order of the sorted classification,
    // which is that of the sale's lines.
    const rule = rules[at];
    const terms = {
      id: uuidv7(),
      qty: line.quantity,
      unitPriceMinor: line.unit_amount_minor,
      discountMinor: line.discount_minor,
      taxCode: rule?.tax_code,
      taxRatePpm: rule?.rate_ppm,
      priceMode: rule?.mode,
    };
    if (line.kind === 'service') {
      serviceLines.push({ ...terms, serviceId: line.service_id, description: line.description });
    } else {
      // A sale numbers its products first and then its services, and the evidence names lines by these numbers.
      if (serviceLines.length > 0) refuse(422, 'UK_VAT_LINES', 'Name the products of a sale before its services.');
      // Products and services go to separate lists, yet their joint numbering still equals the
      // order of the request, as no product can follow a service.
      items.push({ ...terms, productId: line.product_id });
    }
  }
  return { items, serviceLines };
}
