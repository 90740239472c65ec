/*
 * Turns one sentence about production into a manufacturing command, or a delivery against a
 * purchase order into a receipt of goods. For production, order numbers are taken out first. What
 * is left goes to the planning, bill-of-materials and cost readers and then to the table of
 * production steps, and the first that knows the sentence decides. An answer is a command, a
 * string that asks the user for what is missing, or null when the sentence isn't understood here.
 */
import { asGiven, clauseOf } from './clause.ts';
import { blankCommand, type Command } from './command.ts';
import { goodsIn } from './goods-lines.ts';
import { type Answer, documentsIn, type Sentence } from './sentence.ts';
import { UNIT_WORDS } from './words.ts';
import { withCounts, workedTime } from './worked-time.ts';
import type { Operation } from './workflows.ts';

/**
 * A unit word counts as part of the quantity only if a space or the end follows. Without that
 * lookahead a short unit could match the beginning of the item's name and cut it in two.
 */
const WHAT = String.raw`(?<count>\d[\d,]*(?:\.\d+)?(?: (?:${UNIT_WORDS})(?=$|\s))?)(?: units(?=$|\s))?`;
const ITEM = String.raw`(?: of)? (?<item>\p{L}.*)`;

/** The steps of a production order. With `needsOrder` the sentence must name it: jobs and payments have the same words. */
const STEPS: readonly (readonly [Operation, needsOrder: boolean, words: RegExp])[] = [
  [
    'manufacturing.produce',
    false,
    new RegExp(`^(?:please )?(?:produce|manufacture|start (?:the )?production of) ${WHAT}${ITEM}$`, 'u'),
  ],
  ['manufacturing.complete', false, new RegExp(`^(?:(?:we|i) )?(?:produced|manufactured) ${WHAT}(?:${ITEM})?$`, 'u')],
  [
    'manufacturing.complete',
    true,
    new RegExp(`^(?:(?:we|i) )?(?:finish|complete)(?:ed|d)? (?:order )?${WHAT}(?:${ITEM})?$`, 'u'),
  ],
  ['manufacturing.issue', true, new RegExp(`^(?:(?:we|i) )?issued? ${WHAT}${ITEM}$`, 'u')],
];

/** "Produce 200 footballs", "finished 50 of MO-501", "issued 20 sheets to MO-501". */
export function readProduction({ original, text }: Sentence): Answer {
  // "to the order mo-501", "on mo-501" and "for order mo-501" all become "for mo-501" before the
  // number is taken out, so the patterns below need not allow for every wording.
  const { references, rest } = documentsIn(text.replace(/ (?:to|on|for) (?:the )?(?:order )?(?=[a-z]+-\d)/, ' for '));
  const [order] = references;
  // A question counts as an answer too and ends the search. readCost gets null when no order is
  // named, and decides itself whether one is needed.
  const other = readPlan(rest) ?? readBom(original, rest) ?? readCost(order ? asGiven(original, order) : null, rest);
  if (other) return other;
  for (const [operation, needsOrder, words] of STEPS) {
    const said = words.exec(rest)?.groups;
    // A step that lacks its order is passed over, not refused: "finished 50" alone ends as null.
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

const commandOf = (operation: Operation, manufacturing: Command['manufacturing']): Command => ({
  ...blankCommand(operation),
  ...(manufacturing && { manufacturing }),
});

// What an order has cost

const LABOUR = /(?<=^|\s)(?:labou?r|mazdoo?ri|kaam|مزدوری|لیبر|کام)(?=$|\s)/;
/**
 * Spaces are checked instead of \b, which knows only ASCII letters and would find no boundary
 * around the Urdu words.
 */
const OVERHEAD = /(?<=^|\s)(?:overheads?|اوور ہیڈ)(?=$|\s)/;
/**
 * "20 machine hours at rs 15" gives 20 and 15. Both figures and a word or sign between them are
 * required.
 */
const BASIS =
  /(?<=^|\s)(\d[\d,]*(?:\.\d+)?)(?: (?:machine|labou?r|working|units?|pieces?|pcs|hours?|of))* (?:at|@|par|by|x) (?:rs )?(\d[\d,]*(?:\.\d+)?)(?=$|\s)/;
const REVERSED =
  /^(?:please )?(?:reverse|take back)(?: (?:the|last|latest|production))* (?:completion|finished goods|completed goods)$/;
/**
 * Matches when nothing but filler is left, the empty string included. Any other word or number
 * means that part of the sentence wasn't understood.
 */
const LITTLE =
  /^(?:(?:please|booked|book|added|add|recorded|record|cost|hua|apply|post|charge|the|of|for|on|to|and|ka|ki|ke|par|hain|karo|kar|do|work|:) ?)*$/;
const ASK_LABOUR =
  'Say the time worked and what an hour costs, for example "90 minutes labour on MO-501 at 300 an hour".';
const ASK_OVERHEAD = 'Say the quantity and the rate, for example "overhead on MO-501 20 units at 15".';

/** "90 minutes labour on MO-501 at 300 an hour", "overhead on MO-501 20 units at 15". */
function readCost(order_name: string | null, rest: string): Answer {
  if (REVERSED.test(rest)) return commandOf('manufacturing.completionreverse', { order_name });
  if (order_name && OVERHEAD.test(rest)) {
    // Without a match `said` is empty and both figures end as null, so "overhead" with an order
    // but no figures still gives a command. "Overhead 500" leaves the 500 over and gets the
    // question.
    const [said = '', basis, rate] = BASIS.exec(rest) ?? [];
    const left = rest.replace(said, ' ').replace(OVERHEAD, ' ').replace(/\s+/g, ' ').trim();
    if (!LITTLE.test(left)) return ASK_OVERHEAD;
    const figures = { basis: plain(basis), rate: plain(rate) };
    return commandOf('manufacturing.overhead', { order_name, ...figures });
  }
  const { text, minutes, rate } = workedTime(withCounts(rest));
  // "Labour 5000 for MO-501" gives no time, and is read as an expense.
  if (!LABOUR.test(text) || minutes === null) return null;
  if (!order_name) return ASK_LABOUR;
  const left = text.replace(LABOUR, ' ').replace(/\s+/g, ' ').trim();
  // An hourly rate that workedTime didn't take may still stand alone, as in "at 300". The rate
  // from workedTime goes first.
  const [, hourly] = /^(?:at |@ ?)(?:rs )?(\d[\d,]*(?:\.\d+)?)$/.exec(left) ?? [];
  if (!hourly && !LITTLE.test(left)) return ASK_LABOUR;
  return commandOf('manufacturing.labor', { order_name, minutes, rate: rate ?? plain(hourly) });
}

const plain = (figure: string | undefined): string | null => figure?.replaceAll(',', '') ?? null;

// Of what something is made

const BOM = '(?:bom|bill of materials?|بی او ایم)';
const BOM_STEPS: readonly (readonly [Operation, string])[] = [
  ['manufacturing.bomactivate', '(?:activate|active|فعال)'],
  ['manufacturing.bomrevision', '(?:new (?:revision|version)|revise|revision)'],
  ['manufacturing.bomedit', '(?:edit|change|update|correct|badlo)'],
];
/**
 * Every step gets five word orders: "activate bom chair", "activate chair bom", "bom chair
 * activate", "chair ka bom activate" and "activate bom". The last has an empty name group, so that
 * it matches with '' as the name.
 */
const BOMS = BOM_STEPS.flatMap(([operation, step]) =>
  [
    `^(?:please |make |create |a |the )*${step}(?: (?:of|for|the))* ${BOM}(?: (?:of|for))? (?<name>.+)$`,
    `^(?:please |make |create |a |the )*${step}(?: (?:of|for|the))* (?<name>.+?)(?: ka| ki| ke|'s)? ${BOM}$`,
    `^${BOM} (?<name>.+?)(?: ko)? ${step}(?: (?:karo|kar|do|hain|karein|کریں))*$`,
    `^(?<name>.+?)(?: ka| ki| ke|'s)? ${BOM}(?: ko)? ${step}(?: (?:karo|kar|do|hain|karein|کریں))*$`,
    `^(?:please |make |create |a |the )*${step}(?: (?:of|for|a|an|the))* ${BOM}(?<name>)$`,
  ].map((pattern) => [operation, new RegExp(pattern)] as const),
);

/** "Activate BOM CHAIR" */
function readBom(original: string, rest: string): Answer {
  for (const [operation, words] of BOMS) {
    // Undefined means that the pattern didn't match; an empty name means that the step is known
    // but not the bill, which is passed on as null.
    const name = words.exec(rest)?.groups?.name;
    if (name !== undefined) return commandOf(operation, { bom_name: name ? asGiven(original, name) : null });
  }
  return null;
}

// What is needed next

const PLAN =
  /(?<=^|\s)(?:mrp|materials? (?:requirements? )?plan(?:ning)?|plan (?:the |our )?(?:raw )?materials?(?: requirements?)?|material ki zaroorat|مواد k[ai] (?:ضروریات|منصوبہ|پلان))(?=$|\s)/;
const SPAN =
  /(?<=^|\s)(?:for |over )?(?:the |agl[aeiy]+ )?(?:next |coming )?(\d+) (days?|din|دن|weeks?|haft[aeiy]+|ہفتے|months?|mahin[aeiy]+|مہینے)(?: (?:ka|ki|ke|keliye))?(?=$|\s)/;
const PLANNED =
  /^(?:(?:please|run|make|create|prepare|do|start|new|a|an|the|our|for|of|ka|ki|ke|banao|bana|karo|kar|hain|chalao|بنائیں|کریں) ?)*$/;
const ASK_DAYS = 'Say for how many days, for example "plan materials for 14 days".';

/** "Plan materials for 14 days" */
function readPlan(rest: string): Answer {
  if (!PLAN.test(rest)) return null;
  // "for a week" becomes "for 1 week", since SPAN needs a digit.
  const text = withCounts(rest.replace(PLAN, ' ').replace(/(?<=^|\s)an? (?=(?:day|week|month)s?(?:$|\s))/g, '1 '));
  const [said = '', count, unit = ''] = SPAN.exec(text) ?? [];
  if (!PLANNED.test(text.replace(said, ' ').replace(/\s+/g, ' ').trim())) return ASK_DAYS;
  // "2 weeks" gives 14 and a month counts as 30 days. Days, and a sentence without a span, take
  // the factor 1, but without a count the basis stays null.
  const days = /^(?:w|haf|ہفت)/.test(unit) ? 7 : /^(?:m|مہ)/.test(unit) ? 30 : 1;
  return commandOf('manufacturing.mrp', { basis: count ? String(Number(count) * days) : null });
}

const CAME =
  /^(?:(?:we|i) )?(?:receive|received|got)(?: (?:(?:all|the) )*(?:goods|items|everything|delivery|rest))?(?=$|\s)/;

/** "Received PO-000012", "received 50 sheets from PO-000012": all that was still to come, or what is named. */
export function readDelivery({ original, text }: Sentence): Answer {
  const { references, rest } = documentsIn(text);
  const [order = ''] = references;
  if (!/^po-/i.test(order) || !CAME.test(rest)) return null;
  // Keeps the numbers and the "of" pieces, so the words that merely tie the goods to the order
  // aren't read as goods.
  const goods = goodsIn(
    clauseOf(rest.replace(CAME, '').trim()).pieces.filter((piece) => 'number' in piece || piece.role === 'of'),
    original,
  );
  if (typeof goods === 'string') return goods;
  // Money for an order is no delivery.
  if (goods.total) return null;
  return { ...blankCommand('purchase.receive'), reference: asGiven(original, order), lines: goods.lines };
}
