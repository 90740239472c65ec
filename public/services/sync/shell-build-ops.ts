import { TAX_CLASSES } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { SyncOperation } from '../../../packages/sync/wire.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { OpeningStockLine, ReadyEntry } from '../../shared/shell-queue.ts';
import type {
  AccountClass,
  DispatchNote,
  DocumentLine,
  FixedAsset,
  Party,
  SalesInvoice,
  SharedItem,
  SharedParty,
  StockItem,
  SyncMarks,
} from '../../shared/shell-records.ts';
import type { Uploader } from '../../shared/uploader.ts';

/** An operation with the record from which it was built. That one stays here. */
export interface BuiltOperation extends SyncOperation {
  _ref: ReadyEntry;
}

/** A line of a sale or purchase as it is sent. */
export interface UploadLine {
  id: string;
  product_id: string | null;
  qty: string;
  unit_price_minor?: number | null;
  unit_cost_minor?: number | null;
  tax_rate_ppm?: number;
}

interface BuildNeeds {
  /** The order in which kinds of records are sent: a sale needs its customer, for instance. */
  readonly OP_ORDER: Readonly<Record<ReadyEntry['kind'], number>>;
  ensureUid(record: SyncMarks): string;
  isoToday(): string;
  item(code: string | undefined): StockItem | undefined;
  lineOps(document: { ln?: DocumentLine[] }, priceKey: 'unit_price_minor' | 'unit_cost_minor'): UploadLine[];
  lineQuantity(line: Pick<DispatchNote, 'q' | 'qText'>): string;
  newUid(): string;
  rateFor(item: object): unknown;
  ratePpm(percent: unknown): number | null;
  stableOpId(record: SyncMarks): string;
  sum(list: readonly number[]): number;
  toMinor(value: unknown): number | null;
  wireMethod(mode: string | undefined): string;
}

type BuildOps = (ready: readonly ReadyEntry[]) => BuiltOperation[];

declare global {
  /**
   * Turns records into the operations that send them, each after those that it needs. It gives records their ids, which
   * must be stored before anything is sent, and refuses all of them when an amount can't be read.
   */
  var DodevaVhellBuildOps: ShellFunctionModule<BuildNeeds, BuildOps> | undefined;
}

type Draft = Pick<SyncOperation, 'op_id' | 'entity_type' | 'entity_id' | 'payload'> &
  Partial<Pick<SyncOperation, 'operation_type'>>;

const ACCOUNT_TYPES: Readonly<Record<AccountClass, string>> = {
  asset: 'Asset',
  liability: 'Liability',
  equity: 'Equity',
  revenue: 'Income',
  expense: 'Expense',
};

const buildModule = shellFunctionModule(
  {
    OP_ORDER: true,
    ensureUid: true,
    isoToday: true,
    item: true,
    lineOps: true,
    lineQuantity: true,
    newUid: true,
    rateFor: true,
    ratePpm: true,
    stableOpId: true,
    sum: true,
    toMinor: true,
    wireMethod: true,
  },
  (needs: BuildNeeds) =>
    function buildOps(ready: readonly ReadyEntry[]) {
      return ready
        .flatMap(onePerUpload)
        .sort((one, other) => needs.OP_ORDER[one.kind] - needs.OP_ORDER[other.kind])
        .map((entry) => build(needs, entry));
    },
);

export const installBuildOps = () => publish('DodevaVhellBuildOps', buildModule);

/**
 * The opening stock of each item goes by itself: were several one operation, its repeat after a lost answer could name other
 * items than the server took. Those that an earlier release has sent together stay together.
 */
function onePerUpload(entry: ReadyEntry): ReadyEntry[] {
  if (entry.kind !== 'opening') return [entry];
  const uploads = new Map<unknown, OpeningStockLine[]>();
  for (const line of entry.lines) {
    const key = line.e.oso_id ?? line;
    uploads.set(key, [...(uploads.get(key) ?? []), line]);
  }
  return [...uploads.values()].map((lines) => ({ kind: 'opening', lines }));
}

function build(needs: BuildNeeds, entry: ReadyEntry): BuiltOperation {
  const stamp = uploader().nextHlc();
  const draft = entry.kind === 'opening' ? openingStock(needs, entry.lines) : recordOperation(needs, entry, stamp);
  checkAmounts(draft);
  // Later than the stamps of its fields and than every operation before it: the server goes by this order.
  return { operation_type: 'CREATE', ...draft, hlc: uploader().nextHlc(), _ref: entry };
}

function recordOperation(needs: BuildNeeds, entry: Exclude<ReadyEntry, { kind: 'opening' }>, stamp: string): Draft {
  const id = needs.ensureUid(entry.e);
  const [entity_type, content] = contentOf(needs, entry, stamp);
  return {
    op_id: needs.stableOpId(entry.e),
    entity_type,
    entity_id: id,
    payload: { id, ...content },
    ...(entry.kind === 'acctdel' && { operation_type: 'DELETE' }),
  };
}

/** What is sent of a record, and the server's name for its kind. */
function contentOf(
  needs: BuildNeeds,
  entry: Exclude<ReadyEntry, { kind: 'opening' }>,
  stamp: string,
): [entityType: string, content: object] {
  const { ensureUid, isoToday, lineOps, lineQuantity, toMinor } = needs;
  const idOf = (record: SyncMarks | null | undefined) => (record ? ensureUid(record) : null);
  switch (entry.kind) {
    case 'account': {
      const { c: code, n: name, k, s, b, srv, ed } = entry.e;
      // The server has posted the balance of an account that it knows.
      const opening = srv ? 0 : toMinor(b || 0);
      const field_hlc = {
        ...stampsOf(entry.e, stamp, { n: 'name', s: Boolean(s) && 'sub_classification' }),
        // The server may have given it another code than this device did. Only a person changes that one.
        ...(ed?.c && { code: ed.c }),
        ...(ed?.k && { type: ed.k }),
      };
      const terms = { code, name, type: ACCOUNT_TYPES[k] ?? 'Asset', sub_classification: s || null, field_hlc };
      return ['account', opening === 0 ? terms : { ...terms, opening_balance_minor: opening }];
    }
    case 'acctdel':
      return ['account', { code: entry.e.c }];
    case 'party':
      return ['party', { party_type: entry.sub, ...partyContent(needs, entry.e, stamp) }];
    case 'product':
      return ['product', productContent(needs, entry.e, stamp)];
    case 'sale': {
      const { e, party } = entry;
      const terms = { customer_id: idOf(party), sale_date: e.dt || isoToday(), discount_minor: 0 };
      return ['sale', { ...terms, ...taxedItems(needs, e) }];
    }
    case 'return': {
      const { saleUid, dt, reason, ln = [] } = entry.e;
      const items = ln.map((line) => ({ product_id: idOf(needs.item(line.c)), qty: lineQuantity(line) }));
      return ['return', { sale_id: saleUid, return_date: dt || isoToday(), reason: reason || null, items }];
    }
    case 'purchase': {
      const { e, party } = entry;
      const terms = { supplier_id: idOf(party), purchase_date: e.dt || isoToday(), tax_minor: 0 };
      return ['purchase', { ...terms, items: lineOps(e, 'unit_cost_minor') }];
    }
    case 'challan': {
      const { e, item, party } = entry;
      const reason = e.reason || `Goods dispatched to ${e.party || 'customer'}`;
      const terms = { reason, dispatch_date: e.dt || isoToday(), customer_id: idOf(party) };
      return ['delivery_challan', { ...terms, items: [{ product_id: idOf(item), qty: lineQuantity(e) }] }];
    }
    case 'asset':
      return ['fixed_asset', assetContent(needs, entry.e)];
    case 'employee': {
      const { c: employee_no, n: name, d, dt, b, al, de } = entry.e;
      const pay = { base_salary_minor: toMinor(b), allowance_minor: toMinor(al), deduction_minor: toMinor(de) };
      const terms = { employee_no, name, job_title: d || null, hire_date: dt || isoToday(), status: 'active' };
      return ['employee', { ...terms, ...pay }];
    }
    case 'payment': {
      const { e, party } = entry;
      const terms = {
        direction: e.dir >= 0 ? 'receipt' : 'disbursement',
        party_id: idOf(party),
        payment_date: e.dt || isoToday(),
        amount_minor: toMinor(e.amt),
        method: needs.wireMethod(e.mode),
      };
      return ['payment', { ...terms, allocation_policy: 'oldest-first', allocations: [] }];
    }
  }
}

/**
 * When each field was edited, by the server's names. Of a record that the server has, only what was edited here counts, as of
 * then: others may have changed the rest since.
 */
function stampsOf<Field extends string>(
  { srv, ed }: SyncMarks,
  now: string,
  names: Readonly<Record<Field, string | false>>,
): object {
  const stamps = Object.entries(names).map(([field, name]) => [name, srv && ed ? ed[field] : now] as const);
  return Object.fromEntries(stamps.filter(([name, at]) => name && at));
}

function partyContent({ sum, toMinor }: BuildNeeds, party: Party, stamp: string): object {
  const { n, p, ad, tn, em, dd, obm, clm, ed } = party;
  const opening = () => {
    const bands = (party.a ?? []).map(toMinor);
    return bands.includes(null) ? null : sum(bands.map(Number));
  };
  return {
    display_name: n,
    phone: p && p !== '—' ? p : null,
    ...(ad !== undefined && { address: ad || null }),
    ...(tn !== undefined && { tax_number: tn || null }),
    ...(em !== undefined && { email: em || null }),
    ...(dd !== undefined && { payment_terms_days: dd }),
    opening_balance_minor: obm == null ? opening() : Number(obm),
    credit_limit_minor: clm == null ? null : Number(clm),
    field_hlc: stampsOf<Exclude<keyof SharedParty, 'c' | 'lim'>>(party, stamp, {
      n: 'display_name',
      p: 'phone',
      ad: ad !== undefined && 'address',
      tn: tn !== undefined && 'tax_number',
      em: em !== undefined && 'email',
      dd: dd !== undefined && 'payment_terms_days',
      clm: clm !== undefined && 'credit_limit_minor',
      // The server may have posted what was entered first, and its answer got lost.
      obm: Boolean(ed?.obm) && 'opening_balance_minor',
    }),
  };
}

function productContent({ toMinor }: BuildNeeds, item: StockItem, stamp: string): object {
  const { c, n, g, bc, p, k, t, srv } = item;
  // An item that stands under General may only not have learned its category yet.
  const category = g && g !== 'General' ? g : null;
  return {
    sku: c,
    name: n,
    selling_price_minor: toMinor(p),
    cost_price_minor: toMinor(k),
    tax_class: TAX_CLASSES[t ?? 1],
    ...(category && { category_name: category }),
    ...(bc && { barcode: bc }),
    field_hlc: stampsOf<Exclude<keyof SharedItem, 'c' | 'neg'>>(item, stamp, {
      n: 'name',
      bc: Boolean(bc) && 'barcode',
      p: 'selling_price_minor',
      t: 'tax_class',
      g: category !== null && 'category_id',
      // Only sent with a new product. After that the server works out the cost by itself.
      k: !srv && 'cost_price_minor',
    }),
  };
}

function assetContent({ isoToday, toMinor }: BuildNeeds, { n, k, dt, cost, salv, life, accm }: FixedAsset): object {
  return {
    name: n,
    category: k || null,
    acquisition_date: dt || isoToday(),
    cost_minor: toMinor(cost),
    residual_minor: toMinor(salv),
    useful_life_months: Math.round(Number(life) * 12),
    ...(Number(accm) > 0 && { written_down_minor: Number(accm) }),
  };
}

/** The lines of a sale with its tax: as a rate where there is one, for the server works it out. */
function taxedItems({ item, lineOps, rateFor, ratePpm, toMinor }: BuildNeeds, sale: SalesInvoice): object {
  const items = lineOps(sale, 'unit_price_minor');
  const { rate, mixed, tax, ln = [] } = sale;
  if (rate == null) return { items, tax_minor: toMinor(tax) };
  // A rate that can't be read is left out. It is never 0.
  const stated = (percent: unknown) => {
    const ppm = ratePpm(percent);
    return ppm === null ? {} : { tax_rate_ppm: ppm };
  };
  if (!mixed) return { items, ...stated(rate) };
  const charged = ({ c, rate: own }: DocumentLine) => {
    const sold = item(c);
    return own ?? (sold ? rateFor(sold) : rate);
  };
  return { items: items.map((line, at) => ({ ...line, ...(ln[at] && stated(charged(ln[at]))) })) };
}

function openingStock({ ensureUid, isoToday, newUid, toMinor }: BuildNeeds, lines: readonly OpeningStockLine[]): Draft {
  const op_id = lines[0]?.e.oso_id ?? uploader().newOpId();
  const id = lines[0]?.e.oso_doc ?? newUid();
  for (const { e } of lines) Object.assign(e, { oso_id: op_id, oso_doc: id });
  const items = lines.map(({ e, qty, cost }) => ({ product_id: ensureUid(e), qty, unit_cost_minor: toMinor(cost) }));
  return { op_id, entity_type: 'opening_stock', entity_id: id, payload: { id, opening_date: isoToday(), items } };
}

/** The last guard: records with such an amount are held back before. */
function checkAmounts({ entity_type, payload }: Draft): void {
  const lines: readonly object[] = Array.isArray(payload.items) ? payload.items : [];
  for (const [name, value] of [payload, ...lines].flatMap((fields) => Object.entries(fields))) {
    const isNoLimit = name === 'credit_limit_minor' && value === null;
    if (!name.endsWith('_minor') || isNoLimit || Number.isSafeInteger(value)) continue;
    throw new Error(
      `Cannot upload this ${entity_type}: the amount in "${name}" is not a number this app can read. Correct it and upload again. Nothing was sent.`,
    );
  }
}

function uploader(): Uploader {
  if (!globalThis.ZarlenUploader) throw new Error('The sync module did not load.');
  return globalThis.ZarlenUploader;
}
