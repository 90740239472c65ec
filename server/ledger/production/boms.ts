/*
 * Keeps bills of materials as numbered versions under a code, and works out what materials a
 * quantity of goods takes. New, revised and edited versions all pass through writeBom, which
 * checks the terms and stores a draft; activate then puts a draft in force and supersedes the
 * version before it. Header and lines are rows of their own, while the operations lie in the
 * document details under the same id. Changes to a kept version first compare the caller's
 * revision with the one that readBom gives now. materialsFor serves planning and order costs
 * alike.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Bom } from '../../../public/modules/manufacturing/bom.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { needLatest, withRevision } from '../versions.ts';

/** The decimals in which the book counts. */
export const DECIMALS = { batch: 4, yield: 8, percent: 4, material: 6, minutes: 2 } as const;

/** What one batch of a product is made of. Quantities are whole numbers at the decimals above. */
export interface BomTerms {
  /**
   * Four decimals, so a batch of 1 is 10000. The quantities of the lines hold for this many goods.
   */
  readonly batchSize: number;
  /**
   * Eight decimals. It divides the need: at 0.5, kept as 50000000, twice the material is taken.
   */
  readonly yieldFactor: number;
  /**
   * Four decimals, so 5 percent is 50000. It comes on top of the scrap of the single lines.
   */
  readonly scrapPercent: number;
  /**
   * The first and the last day both count, so the same day in both makes a version that holds for
   * one day.
   */
  readonly from: string;
  /**
   * Null leaves the end open.
   */
  readonly until: string | null;
  readonly lines: readonly BomLine[];
  readonly operations: readonly BomOperation[];
}

export interface BomLine {
  readonly productId: string;
  /**
   * Six decimals, and for a whole batch rather than for one piece: 2 is 2000000.
   */
  readonly quantity: number;
  readonly scrapPercent: number;
  /** Taken by hand, or by itself when the goods are finished. */
  readonly issueMethod: 'manual' | 'backflush';
  /**
   * Must be the number of an operation in the same terms, or null for a line that belongs to none.
   */
  readonly operationNo: number | null;
}

/** One step of the work, as it is kept and told. */
export interface BomOperation {
  readonly id: string;
  /**
   * Unique within a version, because the lines point to their operation by this number and not by
   * its id.
   */
  readonly operation_no: number;
  readonly work_center_id: string;
  readonly setup_minutes: string;
  readonly run_minutes_per_unit: string;
  readonly labor_rate_minor: string;
  readonly machine_rate_minor: string;
  readonly overhead_rate_minor: string;
}

/** Every version is a draft until it becomes the active one, and superseded by the next. */
export const BOMS = listOf(
  'boms',
  {
    columns: 'r.*, p.name AS product_name',
    join: 'JOIN products p ON p.id = r.product_id',
    search: ['r.code', 'p.name'],
    codes: ['r.code'],
    order: 'r.code, r.version DESC',
    filters: { versions: [oneOf('all', 'current'), "? = 'all' OR r.status <> 'superseded'"] },
  },
  () => tellBom,
);

/**
 * BOMS reaches this through a function, since the constant gets its value only after BOMS has been
 * built.
 */
const tellBom = (row: SqlRow) =>
  ({
    id: String(row.id),
    code: String(row.code),
    product_id: String(row.product_id),
    product_name: row.product_name,
    version: Number(row.version),
    status: String(row.status),
    batch_size: short(row.batch_size_scaled, DECIMALS.batch),
    yield_factor: short(row.yield_factor_scaled, DECIMALS.yield),
    scrap_percent: short(row.scrap_percent_scaled, DECIMALS.percent),
    effective_from: String(row.effective_from),
    effective_to: row.effective_to === null ? null : String(row.effective_to),
  }) satisfies ReadAs<Bom>;

/** One version with all that it says, and the revision that a change of it names. */
export function readBom(call: LedgerCall, id: string) {
  const row = findBom(call, id);
  // Read once, so that no operation needs a query of its own. Where a centre isn't found, its code
  // and name stay undefined and the operation is still told.
  const centres = new Map(
    call.book.all('SELECT id, code, name FROM work_centers').map((centre) => [centre.id, centre]),
  );
  // The revision is taken over header, lines and operations together, so a change in any of them
  // can be noticed by needSeen.
  return withRevision({
    bom: tellBom(row),
    lines: linesOf(call, id).map((line) => ({
      id: line.id,
      component_product_id: line.component_product_id,
      component_name: line.name,
      quantity: short(line.quantity_scaled, DECIMALS.material),
      scrap_percent: short(line.scrap_percent_scaled, DECIMALS.percent),
      issue_method: line.issue_method,
      operation_no: line.operation_no,
    })),
    operations: operationsOf(call, id).map((operation) => ({
      ...operation,
      work_center_code: centres.get(operation.work_center_id)?.code,
      work_center_name: centres.get(operation.work_center_id)?.name,
    })),
  });
}

interface NewBom {
  readonly productId: string;
  readonly code: string;
  readonly isActive: boolean;
  readonly terms: BomTerms;
}

export function addBom(call: Call, id: string, { productId, code, isActive, terms }: NewBom): void {
  const { book, tenant } = call;
  // A code belongs to one bill of materials with all its versions, so a superseded version or a
  // draft keeps it taken too.
  if (book.get('SELECT 1 FROM boms WHERE tenant_id = ? AND code = ?', [tenant.id, code])) {
    refuse(409, 'BOM_EXISTS', ['There is a bill of materials with the code {code} already.', { code }]);
  }
  writeBom(call, id, { product_id: productId, code, version: 1 }, terms);
  recordChange(call, { entity: 'bom', id, action: 'create' });
  // The draft has to be written first: activate takes the stored row and looks for loops from the
  // lines in the book.
  if (isActive) activate(call, findBom(call, id));
}

/** Adds another version of a bill of materials. Orders keep the one that they were made from. */
export function reviseBom(call: Call, id: string, terms: BomTerms, seen: string | undefined): string {
  const bom = findBom(call, id);
  needSeen(call, bom, seen);
  // The highest version under the code counts, not the one being revised. Revising version 1 while
  // there is a version 3 gives version 4.
  const latest = call.book.get('SELECT MAX(version) AS version FROM boms WHERE tenant_id = ? AND code = ?', [
    call.tenant.id,
    String(bom.code),
  ]);
  const revisionId = uuidv7();
  const { product_id, code } = bom;
  // The copy gets an id of its own and starts as a draft, so the revised version keeps its status
  // and stays in force if it was active.
  writeBom(
    call,
    revisionId,
    { product_id: String(product_id), code: String(code), version: Number(latest?.version) + 1 },
    terms,
  );
  recordChange(call, { entity: 'bom', id: revisionId, action: 'create' });
  return revisionId;
}

/**
 * Replaces a draft as a whole under the same id, code and version, so that references to it still
 * hold. The lines get new ids. Both checks come before the deletes, because needSeen reads the
 * stored version again.
 */
export function editBom(call: Call, id: string, terms: BomTerms, seen: string | undefined): void {
  const bom = needDraft(findBom(call, id));
  needSeen(call, bom, seen);
  call.book.run('DELETE FROM bom_lines WHERE bom_id = ?', [id]);
  call.book.run('DELETE FROM boms WHERE id = ?', [id]);
  writeBom(
    call,
    id,
    { product_id: String(bom.product_id), code: String(bom.code), version: Number(bom.version) },
    terms,
  );
  recordChange(call, { entity: 'bom', id, action: 'update' });
}

/** Puts a draft in force. The version before steps back at once. */
export function activateBom(call: Call, id: string, seen: string | undefined): void {
  const bom = needDraft(findBom(call, id));
  needSeen(call, bom, seen);
  activate(call, bom);
  recordChange(call, { entity: 'bom', id, action: 'update', after: { status: 'active' } });
}

function activate({ book, tenant, today }: Call, bom: SqlRow): void {
  const [id, code] = [String(bom.id), String(bom.code)];
  // Days are compared as text, which works for year-month-day. A version that starts or ends today
  // still holds.
  if (String(bom.effective_from) > today || (bom.effective_to !== null && String(bom.effective_to) < today)) {
    refuse(409, 'BOM_NOT_EFFECTIVE', [
      'Version {version} of {code} does not hold for today. Correct its dates first.',
      { version: String(bom.version), code },
    ]);
  }
  // Starts from the lines of this draft, which isn't active yet, and goes down through the active
  // versions of its parts. UNION drops products already found, so the search ends even in a loop.
  // If a bag takes a sack and the active version of the sack takes a bag, the parts are sack and
  // bag, and the bag is refused.
  const loop = book.get(
    `WITH RECURSIVE parts (id) AS (
       SELECT component_product_id FROM bom_lines WHERE bom_id = ?1
       UNION SELECT l.component_product_id FROM parts
         JOIN boms b ON b.product_id = parts.id AND b.status = 'active' JOIN bom_lines l ON l.bom_id = b.id)
     SELECT 1 FROM parts WHERE id = ?2`,
    [id, String(bom.product_id)],
  );
  if (loop) refuse(409, 'BOM_CIRCULAR', 'One of the components is itself made from this product.');
  // Has to run before the next update; the other way round it would supersede the version just put
  // in force. It goes by code, so a version of the same product under another code stays active.
  book.run("UPDATE boms SET status = 'superseded' WHERE tenant_id = ? AND code = ? AND status = 'active'", [
    tenant.id,
    code,
  ]);
  book.run("UPDATE boms SET status = 'active' WHERE id = ?", [id]);
}

/**
 * Stores a version with its lines and operations, and leaves it a draft whoever calls. Loops over
 * several products are not looked for here but in activate, as they depend on what is active then.
 */
function writeBom(
  call: LedgerCall,
  id: string,
  known: { readonly product_id: string; readonly code: string; readonly version: number },
  terms: BomTerms,
): void {
  const { book, tenant } = call;
  const { lines, operations, from, until } = terms;
  needCounted(call, known.product_id);
  if (until !== null && until < from) refuse(422, 'BOM_DATES', 'The last day lies before the first.');
  const numbers = operations.map(({ operation_no }) => operation_no);
  // The set drops repeats: 10, 20, 20 leaves two numbers out of three and is refused.
  if (new Set(numbers).size < numbers.length) refuse(422, 'OPERATION_REPEATED', 'Number each operation once.');
  for (const { work_center_id: centre } of operations) {
    if (book.get('SELECT 1 FROM work_centers WHERE id = ?', [centre])) continue;
    refuse(422, 'WORK_CENTER_NOT_FOUND', 'There is no such work centre.');
  }
  insert(book, 'boms', {
    id,
    tenant_id: tenant.id,
    ...known,
    batch_size_scaled: terms.batchSize,
    yield_factor_scaled: terms.yieldFactor,
    scrap_percent_scaled: terms.scrapPercent,
    status: 'draft',
    effective_from: from,
    effective_to: until,
  });
  for (const [at, { productId, quantity, scrapPercent, issueMethod, operationNo }] of lines.entries()) {
    // Catches the shortest loop at once, before any activation.
    if (productId === known.product_id) refuse(422, 'BOM_CIRCULAR', 'A product cannot be made from itself.');
    if (operationNo !== null && !numbers.includes(operationNo)) {
      refuse(422, 'OPERATION_UNKNOWN', [
        'There is no operation {number} in this bill of materials.',
        { number: operationNo },
      ]);
    }
    needCounted(call, productId);
    insert(book, 'bom_lines', {
      id: uuidv7(),
      tenant_id: tenant.id,
      bom_id: id,
      component_product_id: productId,
      quantity_scaled: quantity,
      scrap_percent_scaled: scrapPercent,
      issue_method: issueMethod,
      operation_no: operationNo,
      line_no: at + 1,
    });
  }
  // Kept under the id of the version, so writing an edited draft again replaces the operations
  // that operationsOf reads.
  keepDetails(call, id, { operations });
}

/**
 * Holds for the finished product and for its components, since both have to move through the
 * stock.
 */
function needCounted(call: LedgerCall, productId: string): void {
  const { name, isCounted } = readGoods(call, productId);
  if (!isCounted) refuse(422, 'STOCK_NOT_KEPT', ['No stock is kept of {name}.', { name }]);
}

/**
 * Hands the row back, so that callers can check and use it in one expression. Superseded versions
 * are refused as well as the active one.
 */
function needDraft(bom: SqlRow): SqlRow {
  if (bom.status === 'draft') return bom;
  refuse(409, 'BOM_NOT_DRAFT', [
    'Version {version} of {code} is in use. Make a new revision of it.',
    { version: String(bom.version), code: String(bom.code) },
  ]);
}

/**
 * Builds the whole answer again, as a revision of the header alone would miss changed lines and
 * operations.
 */
const needSeen = (call: LedgerCall, bom: SqlRow, seen: string | undefined) =>
  needLatest(bom.code, readBom(call, String(bom.id)).revision, seen);

/**
 * Refuses instead of returning nothing, so callers can use the row without a check.
 */
export const findBom = (call: LedgerCall, id: string): SqlRow =>
  BOMS.find(call, id) ?? refuse(404, 'BOM_NOT_FOUND', 'There is no such bill of materials.');

/**
 * Details without operations give an empty list.
 */
const operationsOf = (call: LedgerCall, id: string): readonly BomOperation[] =>
  readDetails<{ operations: readonly BomOperation[] }>(call, id).operations ?? [];

const linesOf = ({ book }: LedgerCall, id: string): SqlRow[] =>
  book.all(
    `SELECT l.*, p.name FROM bom_lines l JOIN products p ON p.id = l.component_product_id
     WHERE l.bom_id = ? ORDER BY l.line_no`,
    [id],
  );

/** Whether a component is taken by itself when the goods are finished. */
export const isBackflushed = ({ issue_method }: SqlRow): boolean => issue_method === 'backflush';

/** What so much of the product takes, in ten-thousandths, by component. */
export function materialsFor(
  call: LedgerCall,
  bom: SqlRow,
  made: bigint,
  isWanted: (line: SqlRow) => boolean = () => true,
): ReadonlyMap<string, bigint> {
  // One hundred percent at four decimals, which is 1000000.
  const whole = 100n * 10n ** BigInt(DECIMALS.percent);
  // Scrap as a factor: 5 percent is 50000, which makes 1050000 out of 1000000, or 1.05.
  const more = (row: SqlRow) => whole + BigInt(Number(row.scrap_percent_scaled));
  const materials = new Map<string, bigint>();
  for (const line of linesOf(call, String(bom.id)).filter(isWanted)) {
    const id = String(line.component_product_id);
    // Multiplies everything before the one division, so each line is rounded once. With 2 per
    // batch of 1, a yield of 1 and no scrap, 10 goods (100000) take 200000, which is 20. The scrap
    // of line and product multiply: 5 and 10 percent make 1.155.
    const needed = divRound(
      BigInt(Number(line.quantity_scaled)) * made * more(line) * more(bom) * 10n ** BigInt(DECIMALS.yield),
      // Materials are measured to six decimals, and goods leave the stock in four.
      100n * BigInt(Number(bom.batch_size_scaled)) * BigInt(Number(bom.yield_factor_scaled)) * whole * whole,
    );
    // A component may stand on several lines, for instance for different operations. Its amounts
    // add up.
    materials.set(id, (materials.get(id) ?? 0n) + needed);
  }
  return materials;
}

/**
 * Null reads as zero, but a column that the row doesn't have throws, since BigInt takes no NaN.
 */
const short = (scaled: unknown, decimals: number) => writeShortDecimal(BigInt(Number(scaled)), decimals);
