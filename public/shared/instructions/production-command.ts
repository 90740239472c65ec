import { asGiven, clauseOf } from './clause.ts';
import { blankCommand } from './command.ts';
import { goodsIn } from './goods-lines.ts';
import { type Answer, documentsIn, type Sentence } from './sentence.ts';
import type { Operation } from './workflows.ts';

const WHAT = String.raw`(?<count>\d[\d,]*(?:\.\d+)?)(?: (?:pcs|pieces|units))?`;
const ITEM = String.raw`(?: of)? (?<item>\p{L}.*)`;

/** With whether the sentence must name the order: jobs and payments are finished and issued too. */
const STEPS: readonly (readonly [Operation, needsOrder: boolean, words: RegExp])[] = [
  [
    'manufacturing.produce',
    false,
    new RegExp(`^(?:please )?(?:produce|manufacture|start (?:the )?production of) ${WHAT}${ITEM}$`, 'u'),
  ],
  ['manufacturing.complete', false, new RegExp(`^(?:(?:we|i) )?(?:produced|manufactured) ${WHAT}(?:${ITEM})?$`, 'u')],
  ['manufacturing.complete', true, new RegExp(`^(?:(?:we|i) )?(?:finished|completed) ${WHAT}(?:${ITEM})?$`, 'u')],
  ['manufacturing.issue', true, new RegExp(`^(?:(?:we|i) )?issued? ${WHAT}${ITEM}$`, 'u')],
];

/** "Produce 200 footballs", "finished 50 of MO-501", "issued 20 sheets to MO-501". */
export function readProduction({ original, text }: Sentence): Answer {
  const { references, rest } = documentsIn(text.replace(/ (?:to|on) (?=[a-z]+-\d)/, ' for '));
  const [order] = references;
  for (const [operation, needsOrder, words] of STEPS) {
    const said = words.exec(rest)?.groups;
    if (!said || (needsOrder && !order)) continue;
    const item = said.item ? asGiven(original, said.item) : null;
    return {
      ...blankCommand(operation),
      manufacturing: {
        quantity: said.count?.replaceAll(',', '') ?? null,
        ...(operation === 'manufacturing.produce' ? { bom_name: item } : { product_name: item }),
        ...(order && { order_name: asGiven(original, order) }),
      },
    };
  }
  return null;
}

const CAME =
  /^(?:(?:we|i) )?(?:receive|received|got)(?: (?:(?:all|the) )*(?:goods|items|everything|delivery|rest))?(?=$|\s)/;

/** "Received PO-000012", "received 50 sheets from PO-000012": all that was still to come, or what is named. */
export function readDelivery({ original, text }: Sentence): Answer {
  const { references, rest } = documentsIn(text);
  const [order = ''] = references;
  if (!/^po-/i.test(order) || !CAME.test(rest)) return null;
  const goods = goodsIn(
    clauseOf(rest.replace(CAME, '').trim()).pieces.filter((piece) => 'number' in piece || piece.role === 'of'),
    original,
  );
  if (typeof goods === 'string') return goods;
  // Money for an order is no delivery.
  if (goods.total) return null;
  return { ...blankCommand('purchase.receive'), reference: asGiven(original, order), lines: goods.lines };
}
