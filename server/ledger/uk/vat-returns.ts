/*
 * Takes goods back from a sale whose VAT evidence was reviewed, and gives the credit the same VAT
 * treatment as the sold line. Both entry points rest on readSold, which finds the sale, insists on
 * reviewed evidence and merges the sale's lines by product. The context reader turns that into the
 * list of what can be picked; the posting step checks the picked lines against it, posts the
 * return, and then writes evidence from the posted rows that points back to the evidence of the
 * sale. Items and posted lines are paired by position, so their order has to stay the same
 * throughout.
 */
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { recordChange } from '../../business/audit.ts';
import { day, flag, id, list, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { confirmDate } from '../accounts/periods.ts';
import { entriesOf, findDocument } from '../documents.ts';
import { moneyAccounts } from '../money/bank-accounts.ts';
import { moneySource } from '../money/money-source.ts';
import { findOwn, followersOf } from '../own-documents.ts';
import { paidLine, soldLines } from '../sales/returnable.ts';
import { postReturn, returnedGoods } from '../sales/returns.ts';
import { latestEvidence } from './evidence.ts';
import { vatProof } from './vat-facts.ts';
import { postWithEvidence, withSent } from './vat-posted.ts';
import { linesOf, sourceStream, type VatLine } from './vat-sources.ts';

/** Goods that come back from a sale whose VAT is reviewed: the credit takes everything but the quantities from there. */

export const vatReturnBody = record({
  id,
  document: withSent(
    record({
      id,
      sale_id: id,
      return_date: day,
      items: list(record({ original_line_id: id, quantity: text(20, { min: 1 }) }), { min: 1, max: 2000 }),
      cash_account_id: optional(id),
      is_spoilt: optional(flag),
    }),
  ),
  data: withSent(record({ tax_point: day, reason: text(2000, { min: 1 }), ...vatProof })),
});

/** What can come back of a sale, in whole pence. */
export function readReturnContext(call: ReadCall, saleId: string) {
  // Void returns are dropped, so their goods count as not yet returned and can be offered again.
  const returned = followersOf(call, 'return', saleId)
    .filter(({ status }) => status !== 'void')
    .flatMap((document) => returnedGoods(call, document.id));
  // This is also true when the sale isn't found, but readSold refuses that case below, before
  // anything is returned.
  const isWalkIn = !findDocument(call, 'sale', saleId)?.customer_id;
  const sources = moneyAccounts(call).filter(({ currency }) => currency === call.tenant.currency);
  return {
    sale_id: saleId,
    /** Who isn't known gets the money at once: from one of these. */
    refund_from: isWalkIn ? sources.map(({ id, name, bank }) => ({ id, name: bank?.name ?? name })) : [],
    paid_into: isWalkIn ? (paidLine(call, { kind: 'sale', id: saleId })?.account_id ?? null) : null,
    lines: readSold(call, saleId).goods.map(({ id, productId, name, qty, lines }) => {
      // These totals cover the whole quantity sold of the product. They don't shrink when part of
      // it has come back; only already_returned_quantity tells that.
      const total = (field: 'net_minor' | 'tax_minor') => String(sum(lines.map((line) => BigInt(line[field]))));
      // Earlier returns are matched by product and not by line, because several sale lines of one
      // product are shown as a single line here.
      const back = returned.filter((one) => one.productId === productId);
      return {
        original_line_id: id,
        name,
        quantity: quantityText(qty),
        already_returned_quantity: quantityText(sum(back.map((one) => one.qty))),
        treatment: [...new Set(lines.map(({ treatment }) => treatment))].join(', '),
        net_minor: total('net_minor'),
        tax_minor: total('tax_minor'),
      };
    }),
  };
}

/** Takes goods back with the VAT that they were sold with. */
export function postVatReturn(call: Call, body: ReturnType<typeof vatReturnBody>) {
  return postWithEvidence(call, body, () => {
    const { sent: intent, id: documentId, sale_id: saleId, return_date: date, items } = body.document;
    const { cash_account_id, is_spoilt: isSpoilt } = body.document;
    // Both dates arrive separately, one in the document and one in the VAT data, so they are
    // compared before anything is looked up or posted.
    if (body.data.tax_point !== date) {
      refuse(422, 'UK_VAT_TAX_POINT', 'The tax point of goods that come back is the day of their credit.');
    }
    if (findOwn(call, 'return', documentId)) {
      refuse(409, 'DOCUMENT_POSTED', 'This return was posted before. Nothing was posted again.');
    }
    confirmDate(call, date);
    const { evidenceId, goods } = readSold(call, saleId);
    // Each asked line must carry the id that readSold gave the product, which is that of its first
    // line; the id of a second line of the same product is refused. The treatment is settled here
    // too, so a mixed product stops the return before postReturn runs.
    const back = items.map(({ original_line_id, quantity }) => {
      const sold = goods.find((one) => one.id === original_line_id);
      if (!sold) refuse(422, 'NOT_ON_DOCUMENT', 'One of these lines is not among the goods of this sale.');
      return { ...sold, quantity, line: oneTreatment(sold) };
    });

    postReturn(call, {
      id: documentId,
      source: { kind: 'sale', id: saleId },
      date,
      reason: body.data.reason,
      paidFrom: cash_account_id ? moneySource(call, { cash_account_id }) : undefined,
      isSpoilt,
      items: back.map(({ productId, quantity: qty }) => ({ productId, qty })),
    });
    recordChange(call, { entity: 'return', id: documentId, action: 'post' });
    return {
      family: 'return',
      documentId,
      // This needs the finished posting: the entry id and the amounts come from the posted rows,
      // while the ids of the sale's evidence and entry link the credit to what was reviewed then.
      evidence: (source) => ({
        ...body.data.sent,
        source_kind: 'partial_return',
        status: 'reviewed',
        invoice_date: date,
        source_snapshot: { entry: { id: source.entryId } },
        original_evidence_id: evidenceId,
        original_entry_id: entriesOf(call, 'sale', saleId)[0],
        lines: source.lines.map(({ line_key, row }, at) => {
          // The posted line at a position belongs to the item asked for at that position. A posted
          // line beyond the items throws, so no evidence is made up for it.
          const sold = back[at];
          if (!sold) throw new Error(`Line ${at + 1} of the return ${documentId} was not asked for`);
          const { id, quantity, line } = sold;
          // The basis states the amounts with the sign turned: a posted net of -2500 is recorded
          // as 2500, next to the unchanged -2500 in net_minor.
          const opposite = (minor: string) => String(-BigInt(minor));
          return {
            ...line,
            line_key,
            posted_row: row,
            net_minor: row.line_net,
            tax_minor: row.line_tax,
            original_line_key: line.line_key,
            return_basis: {
              original_line_id: id,
              original_line_key: line.line_key,
              quantity,
              net_minor: opposite(row.line_net),
              tax_minor: opposite(row.line_tax),
            },
          };
        }),
        posting: { original_sale_id: saleId, document_intent: intent },
      }),
    };
  });
}

/** A product of the sale: what stands on several of its lines comes back as one. */
interface SoldGoods {
  /** The id of its first line. */
  readonly id: string;
  readonly productId: string;
  readonly name: string;
  readonly qty: bigint;
  /** What was reviewed of its lines. */
  readonly lines: readonly VatLine[];
}

function readSold(
  call: ReadCall,
  saleId: string,
): { readonly evidenceId: string; readonly goods: readonly SoldGoods[] } {
  const sale = findDocument(call, 'sale', saleId);
  if (!sale) refuse(404, 'SALE_NOT_FOUND', 'There is no such sale.');
  const evidence = latestEvidence(call, sourceStream(entriesOf(call, 'sale', saleId)[0] ?? ''));
  // A sale without any evidence fails here as well, since its status is then undefined.
  if (evidence?.payload.status !== 'reviewed') {
    refuse(409, 'UK_VAT_UNREVIEWED', 'Review the VAT evidence of this sale before its goods come back.');
  }
  const reviewed = linesOf(evidence);
  const goods = new Map<string, SoldGoods>();
  for (const { id, productId, name, qty } of soldLines(call, sale)) {
    const line = reviewed.find(({ posted_row }) => posted_row.original_line_id === id);
    // Lines without a product, and lines that the evidence doesn't cover, are left out. They are
    // neither offered for return nor accepted in one.
    if (!productId || !line) continue;
    // Lines of one product add up under the id of the first: 3 on one line and 2 on another give
    // one entry with quantity 5 and both reviewed lines. The map keeps the order in which products
    // first appear.
    const first = goods.get(productId) ?? { id, productId, name, qty: 0n, lines: [] };
    goods.set(productId, { ...first, qty: first.qty + qty, lines: [...first.lines, line] });
  }
  return { evidenceId: evidence.id, goods: [...goods.values()] };
}

/** Refuses a product that was sold under two treatments: nobody knows which of them came back. */
function oneTreatment({ name, lines: [first, ...others] }: SoldGoods): VatLine {
  // Three things must agree with the first line: treatment, base policy and rate review. If they
  // do, the first line can stand for all of them, and its key becomes the original_line_key of the
  // evidence.
  const isSame = (line: VatLine) =>
    line.treatment === first?.treatment &&
    line.base_policy === first.base_policy &&
    line.rate_review_id === first.rate_review_id;
  if (first && others.every(isSame)) return first;
  refuse(
    422,
    'UK_VAT_TREATMENTS_DIFFER',
    `${name} stands on this sale under different VAT treatments. Take it back among the other returns.`,
  );
}
