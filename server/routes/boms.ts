/*
 * Checks the BOMs that pages send, fills in what they leave out and hands them to the ledger.
 * Creating, revising and editing all go through termsOf, so the same defaults hold for the three.
 * Every route that writes answers with the BOM as read back afterwards. Quantities, factors and
 * percentages travel inside as scaled numbers, with the decimals that DECIMALS sets for each kind.
 */
import { writeShortDecimal } from '../../packages/shared/decimal.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, emptyOr, id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import {
  activateBom,
  addBom,
  BOMS,
  type BomTerms,
  DECIMALS,
  editBom,
  readBom,
  reviseBom,
} from '../ledger/production/boms.ts';
import { exact, exactAboveZero, minor } from '../ledger/read-amounts.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What the products are made of. */

const content = {
  batch_size: exactAboveZero(DECIMALS.batch),
  yield_factor: emptyOr(exactAboveZero(DECIMALS.yield)),
  scrap_percent: emptyOr(exact(DECIMALS.percent)),
  effective_from: emptyOr(day),
  effective_to: emptyOr(day),
  lines: list(
    record({
      component_product_id: id,
      quantity: exactAboveZero(DECIMALS.material),
      scrap_percent: emptyOr(exact(DECIMALS.percent)),
      issue_method: optional(oneOf('manual', 'backflush')),
      operation_no: optional(whole({ min: 1, max: 99_999 })),
    }),
    { min: 1, max: 500 },
  ),
  operations: optional(
    list(
      record({
        operation_no: whole({ min: 1, max: 99_999 }),
        work_center_id: id,
        setup_minutes: emptyOr(exact(DECIMALS.minutes)),
        run_minutes_per_unit: emptyOr(exact(DECIMALS.minutes)),
        labor_rate_minor: optional(minor),
        machine_rate_minor: optional(minor),
        overhead_rate_minor: optional(minor),
      }),
      { max: 100 },
    ),
  ),
};

/**
 * Optional, so a page may change a BOM without saying which revision it saw. Revising, editing and
 * activating all hand it to the ledger.
 */
const expected_revision = optional(text(64));
/**
 * The product, code and status aren't among these fields, so neither a revision nor an edit can
 * change them through its body.
 */
const revision = record({ ...content, expected_revision });

const newBom = record({
  ...content,
  id: optional(id),
  product_id: id,
  code: text(40, { min: 1 }),
  status: optional(oneOf('draft', 'active')),
});

/**
 * The list shows current versions unless the query asks for others.
 */
export default defineRoutes(
  get('/boms', { query: BOMS.query }, (call) =>
    BOMS.list(call, { ...call.query, versions: call.query.versions ?? 'current' }),
  ),
  get('/boms/:id', (call) => readBom(call, call.params.id)),

  post('/boms', { body: newBom }, (call) => {
    // Only an explicit draft starts inactive: a BOM sent without a status is active at once.
    const { id: bomId = uuidv7(), product_id: productId, code, status } = call.body;
    // A repeat under the same id adds nothing and gets the stored BOM as its answer. This works
    // only if the sender chose the id, because otherwise each request gets a new one.
    if (!askedBefore(call, bomId, call.body)) {
      addBom(call, bomId, {
        productId,
        code: code.trim(),
        isActive: status !== 'draft',
        terms: termsOf(call, call.body),
      });
    }
    return { id: bomId, ...readBom(call, bomId) };
  }),

  post('/boms/:id/revisions', { body: revision }, (call) =>
    readBom(call, reviseBom(call, call.params.id, termsOf(call, call.body), call.body.expected_revision)),
  ),

  put('/boms/:id', { body: revision }, (call) => {
    // An edit keeps the id in the path. The revisions route differs: it reads the BOM whose id
    // reviseBom returns.
    editBom(call, call.params.id, termsOf(call, call.body), call.body.expected_revision);
    return readBom(call, call.params.id);
  }),

  post('/boms/:id/activate', { body: record({ expected_revision }) }, (call) => {
    activateBom(call, call.params.id, call.body.expected_revision);
    return readBom(call, call.params.id);
  }),
);

/**
 * What a reader made by record gives back for these shared fields. The bodies of both newBom and
 * revision fit it, so termsOf can take either.
 */
type Content = ReturnType<ReturnType<typeof record<typeof content>>>;

/**
 * Turns a body into terms without gaps. The default yield is a factor of one in scaled form: with
 * 4 decimals it would be 10000. Without dates the terms hold from the business's today and have no
 * end. The defaults replace null and undefined but not 0, so a scrap of 0 stays as sent.
 * Operations get new ids on every call, so an id from before an edit can't be relied on
 * afterwards.
 */
function termsOf({ today }: Call, body: Content): BomTerms {
  return {
    batchSize: body.batch_size,
    yieldFactor: body.yield_factor ?? 10 ** DECIMALS.yield,
    scrapPercent: body.scrap_percent ?? 0,
    from: body.effective_from ?? today,
    until: body.effective_to ?? null,
    lines: body.lines.map((line) => ({
      productId: line.component_product_id,
      quantity: line.quantity,
      scrapPercent: line.scrap_percent ?? 0,
      issueMethod: line.issue_method ?? 'manual',
      operationNo: line.operation_no ?? null,
    })),
    operations: (body.operations ?? []).map((operation) => ({
      id: uuidv7(),
      operation_no: operation.operation_no,
      work_center_id: operation.work_center_id,
      setup_minutes: minutesText(operation.setup_minutes),
      run_minutes_per_unit: minutesText(operation.run_minutes_per_unit),
      labor_rate_minor: String(operation.labor_rate_minor ?? 0),
      machine_rate_minor: String(operation.machine_rate_minor ?? 0),
      overhead_rate_minor: String(operation.overhead_rate_minor ?? 0),
    })),
  };
}

/**
 * Minutes go to the ledger as decimal text, not as scaled numbers. Nothing sent counts as 0.
 * BigInt throws on a fraction, so the value must be a whole number already scaled by
 * DECIMALS.minutes.
 */
const minutesText = (scaled: number | null | undefined) => writeShortDecimal(BigInt(scaled ?? 0), DECIMALS.minutes);
