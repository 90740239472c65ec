/*
 * Checks the shape of server answers before the screens use them. The strict validators pass
 * through `readList`, `readRecord` or `readRows`, and a wrong shape ends in `refuse`, which logs
 * it and throws an `ApiError`. The lenient ones call `warn` instead and carry on with an empty or
 * failed result. Composite answers hand their parts to the same readers under a longer name such
 * as `endpoint.rows`, so the failure tells which part was wrong. `pagedList` builds on
 * `validators.paginated` and also turns each row into a record.
 */
import { isRecord } from '../../packages/shared/record.ts';
import { ApiError } from '../shared/api-error.ts';

type Fields = Record<string, unknown>;

const ENDPOINT = 'endpoint';

/**
 * `zeros('open', 'low')` gives `{ open: 0, low: 0 }`. The `const` type parameter keeps the names
 * as literals, so the result is typed by its exact keys.
 */
const zeros = <const Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, 0])) as Record<Name, 0>;

/**
 * Must be present in the totals of an inventory report. Only their presence is checked, not that
 * they are numbers.
 */
const STOCK_TOTALS = ['skus', 'units', 'cost_value', 'retail_value'];

/** The parts of the dashboard, and what stands for one that the server has nothing to say about. */
const DASHBOARD = {
  today: zeros('count', 'revenue', 'received', 'due', 'profit', 'expenses'),
  counts: zeros('products', 'customers', 'suppliers', 'low', 'out', 'pendingPO'),
  gl: zeros('cashInHand', 'bank', 'receivable', 'payable'),
  bank_summary: zeros(
    'totalBankBalance',
    'pendingChequesAmount',
    'pendingChequesCount',
    'outstandingDepositsAmount',
    'outstandingDepositsCount',
  ),
  cpo_summary: zeros('open', 'partiallyDelivered', 'pendingDeliveries', 'pendingInvoices', 'fullyDelivered'),
};

const DASHBOARD_LISTS = ['lowItems', 'recentSales', 'activity', 'trend'] as const;

/**
 * The shape of a server answer, checked before anything is drawn from it: a malformed answer must never look like an
 * empty book. `name` names the endpoint in the failure. Only `search`, `backup` and `health` answer with an empty shape.
 */
export const validators = {
  requiredArray: readList,
  array: readList,
  requiredObject: readRecord,

  /** Every field of the defaults must be there; none is ever filled in. */
  object: (answer: unknown, name = ENDPOINT, defaults: object = {}) => readRecord(answer, name, Object.keys(defaults)),

  // Null and undefined both come out as null. Other empty values, such as `''` or `false`, are
  // refused.
  objectOrNull(answer: unknown, name = ENDPOINT): Fields | null {
    if (answer === undefined || answer === null) return null;
    return isRecord(answer) ? answer : refuse(answer, name, 'an object or nothing');
  },

  // Gives back the answer itself with its other fields. The rows are known to be an array, but
  // what is in them is unchecked.
  wrappedArray: (answer: unknown, name = ENDPOINT) => readRows(answer, name, '{ rows: [...] }'),

  // Only `rows` is strict. The numbers may come as text, so `'3'` becomes 3, while a missing,
  // unreadable or zero value falls back to total 0, page 1 or page size 25.
  paginated(answer: unknown, name = ENDPOINT) {
    const { rows, total, page, pageSize } = readRows(answer, name, '{ rows, total, page, pageSize }');
    return { rows, total: Number(total) || 0, page: Number(page) || 1, pageSize: Number(pageSize) || 25 };
  },

  settings: (answer: unknown, name = ENDPOINT) =>
    isRecord(answer) ? answer : refuse(answer, name, 'a settings object'),

  // The copy is shallow: the array of children is still the one in the answer.
  itemWithChildren(answer: unknown, name = ENDPOINT, childKey = 'items'): Fields {
    if (!isRecord(answer)) return refuse(answer, name, `an object with ${childKey}`);
    if (!Array.isArray(answer[childKey])) return refuse(answer, name, `${childKey} as an array`);
    return { ...answer };
  },

  requiredInventoryReport: readInventoryReport,

  // Checked like `requiredInventoryReport`, but other fields of the report are dropped here and
  // kept there.
  inventoryReport(answer: unknown, name = ENDPOINT) {
    const { totals, byCategory } = readInventoryReport(answer, name);
    return { totals, byCategory };
  },

  dashboard(answer: unknown, name = ENDPOINT) {
    // A part that is absent is refused here, so the zeros below stand in only for one that is
    // present but empty, such as null.
    const fields = readRecord(answer, name, [...Object.keys(DASHBOARD), ...DASHBOARD_LISTS]);
    const lists = DASHBOARD_LISTS.map((part) => [part, readList(fields[part], `${name}.${part}`)]);
    // The zeros are copied because `DASHBOARD` is shared by all calls; a caller that changed them
    // would otherwise change later answers too.
    const totals = Object.entries(DASHBOARD).map(([part, empty]) => [part, fields[part] || { ...empty }]);
    return Object.fromEntries([...totals, ...lists]) as Record<keyof typeof DASHBOARD, unknown> &
      Record<(typeof DASHBOARD_LISTS)[number], unknown[]>;
  },

  // All four fields must be present. A null summary becomes `{}`, but a null list is refused.
  customerHistory(answer: unknown, name = ENDPOINT) {
    const { rows, pos, challans, summary } = readRecord(answer, name, ['rows', 'pos', 'challans', 'summary']);
    return {
      rows: readList(rows, `${name}.rows`),
      pos: readList(pos, `${name}.pos`),
      challans: readList(challans, `${name}.challans`),
      summary: summary || {},
    };
  },

  search(answer: unknown, name = ENDPOINT) {
    const found = isObject(answer) ? answer : warn(answer, name, 'search');
    // Each kind is judged alone, so one malformed list comes out empty without losing the others.
    const listOf = (kind: string): unknown[] => (Array.isArray(found[kind]) ? found[kind] : []);
    return {
      products: listOf('products'),
      customers: listOf('customers'),
      suppliers: listOf('suppliers'),
      invoices: listOf('invoices'),
    };
  },

  /** Never save its answer: a malformed backup comes out as an empty one. */
  backup(answer: unknown, name = ENDPOINT): Fields {
    if (isRecord(answer)) return answer;
    warn(answer, name, 'backup');
    return { meta: { app: 'RiridaRez', version: 4 } };
  },

  health(answer: unknown, name = ENDPOINT) {
    if (!isObject(answer)) {
      warn(answer, name, 'health');
      return { ok: false, reason: 'Invalid health response', missing: [] };
    }
    const { ok, reason, missing } = answer;
    // Only a literal `true` counts as healthy; `1` or `'true'` gives false.
    return { ok: ok === true, reason: reason || 'Unknown', missing: Array.isArray(missing) ? missing : [] };
  },
};

export default validators;

/** The records of a list that comes in pages, or whole. */
export function pagedList<Row>(answer: unknown, name: string, read: (row: unknown) => Row) {
  // A bare array counts as one full page. Its page size is at least 1 even when it is empty, so
  // dividing by it stays possible.
  const { rows, total, page, pageSize } = Array.isArray(answer)
    ? { rows: answer as unknown[], total: answer.length, page: 1, pageSize: Math.max(1, answer.length) }
    : validators.paginated(answer, name);
  // `map` also passes the index and the array, so a reader with an optional second parameter would
  // receive the index there.
  return { rows: rows.map(read), total, page, pageSize };
}

function readList(answer: unknown, name = ENDPOINT): unknown[] {
  return Array.isArray(answer) ? answer : refuse(answer, name, 'an array');
}

function readRecord(answer: unknown, name = ENDPOINT, required: readonly string[] = []): Fields {
  if (!isRecord(answer)) return refuse(answer, name, 'an object');
  // Asks whether the field exists, not what it holds: null passes, an inherited property doesn't.
  const missing = required.filter((field) => !Object.hasOwn(answer, field));
  return missing.length > 0 ? refuse(answer, name, `fields: ${missing.join(', ')}`) : answer;
}

function readRows(answer: unknown, name: string, expected: string): Fields & { rows: unknown[] } {
  if (!isObject(answer) || !Array.isArray(answer.rows)) return refuse(answer, name, expected);
  return answer as Fields & { rows: unknown[] };
}

function readInventoryReport(answer: unknown, name = ENDPOINT) {
  const report = readRecord(answer, name, ['totals', 'byCategory']);
  return {
    ...report,
    totals: readRecord(report.totals, `${name}.totals`, STOCK_TOTALS),
    byCategory: readList(report.byCategory, `${name}.byCategory`),
  };
}

/**
 * Arrays pass too, so callers still have to check the fields they read.
 */
const isObject = (answer: unknown): answer is Fields => typeof answer === 'object' && answer !== null;

/**
 * Its return type `never` lets callers write `return refuse(...)` and have the answer narrowed
 * afterwards.
 */
function refuse(answer: unknown, name: string, expected: string): never {
  console.error(`[response-validator] ${name}: expected ${expected}`, answer);
  const error = new ApiError(`${name} returned an invalid response`, { code: 'INVALID_RESPONSE' });
  throw Object.assign(error, { endpoint: name });
}

/**
 * Returns a new empty object, so the caller can read fields from it as from a real answer.
 */
function warn(answer: unknown, name: string, kind: string): Fields {
  console.warn(`[response-validator] ${name}: expected ${kind} object, got ${typeof answer}`);
  return {};
}
