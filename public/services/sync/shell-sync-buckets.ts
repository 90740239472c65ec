import type { Reason } from '../../shared/fill-message.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { BlockedEntry, OpeningStockLine, ReadyEntry, StockReason, SyncBuckets } from '../../shared/shell-queue.ts';
import type {
  BookDocument,
  BookPayment,
  DispatchNote,
  DocumentLine,
  FiscalPeriod,
  Party,
  ShellBook,
  StockItem,
  StoredDecimal,
  SyncMarks,
} from '../../shared/shell-records.ts';
import { unsentDocuments } from '../../shared/unsent-documents.ts';

interface BucketNeeds {
  readonly D: ShellBook;
  closedPeriodFor(day: string | undefined): FiscalPeriod | null;
  item(code: string | undefined): StockItem | undefined;
  openingStockFor(item: StockItem): { qty: string; cost: StoredDecimal } | { blocked: StockReason } | null;
  partyByCode(list: readonly Party[], code: string | undefined, name?: string): Party | null;
  partyForPayment(payment: BookPayment): Party | null;
  toMinor(value: unknown): number | null;
  unreadableQty(lines: readonly Partial<DocumentLine>[] | undefined): Partial<DocumentLine> | undefined;
}

declare global {
  /**
   * Sorts what the server doesn't hold yet into what can go and what must wait, with the reason. It is derived from the
   * records each time, so no count can drift from the book.
   */
  var DodevaVhellSyncBuckets: ShellFunctionModule<BucketNeeds, () => SyncBuckets> | undefined;
}

type RecordEntry = Exclude<ReadyEntry, { kind: 'opening' }>;
type Lines = BookDocument & { ln?: DocumentLine[] };

const IN_CLOSED_PERIOD =
  'dated {date}, which falls in {period} — the books were closed for that period on the server. Reopen it there, or re-date this document, then upload again.';
const BAD_LINE =
  '{number} has a quantity that is not a number ({quantity} on {code}) — correct the line and sync again';

/** What stands in place of a party where there is none. */
const NOBODY: ReadonlySet<string | undefined> = new Set([undefined, '', '—', 'Walk-in', 'Walk-in customer']);

const bucketModule = shellFunctionModule(
  {
    D: true,
    closedPeriodFor: true,
    item: true,
    openingStockFor: true,
    partyByCode: true,
    partyForPayment: true,
    toMinor: true,
    unreadableQty: true,
  },
  (needs: BucketNeeds) =>
    function syncBuckets() {
      return sortBook(needs);
    },
);

export const installSyncBuckets = () => publish('DodevaVhellSyncBuckets', bucketModule);

function sortBook(needs: BucketNeeds): SyncBuckets {
  const { D, closedPeriodFor, item, partyByCode } = needs;
  const reasons = reasonsFrom(needs);
  const ready: ReadyEntry[] = [];
  const blocked: BlockedEntry[] = [];
  const hold = (e: object, why: Reason) => void blocked.push({ e, why });

  function sort(entry: RecordEntry, problem?: Reason | false): void {
    const why = problem || reasons.badAmount(entry);
    if (why) hold(entry.e, why);
    else ready.push(entry);
  }

  function isInOpenPeriod(entry: ReadyEntry): boolean {
    // Who was hired, or what was bought, in a closed month posts nothing there. Nobody could give it another day.
    if (entry.kind === 'asset' || entry.kind === 'employee') return true;
    if (!('e' in entry) || !('dt' in entry.e)) return true;
    const { dt } = entry.e;
    const period = closedPeriodFor(dt);
    if (period) {
      hold(entry.e, [IN_CLOSED_PERIOD, { date: dt ?? '', period: period.n }]);
    }
    return !period;
  }

  for (const e of unsent(D.accounts)) sort({ kind: 'account', e });
  for (const e of unsent(D.acctTombs)) sort({ kind: 'acctdel', e });
  for (const e of unsent(D.customers)) sort({ kind: 'party', sub: 'customer', e });
  for (const e of unsent(D.suppliers)) sort({ kind: 'party', sub: 'supplier', e });

  const opening: OpeningStockLine[] = [];
  for (const e of D.items) {
    if (!e.sy) sort({ kind: 'product', e });
    // The server has it, as of nearly all goods.
    if (e.so) continue;
    const stock = needs.openingStockFor(e);
    if (stock && 'blocked' in stock) {
      reasons.stuck.set(e.c, stock.blocked);
      hold(e, stock.blocked);
    } else if (stock) {
      opening.push({ e, ...stock });
    }
  }
  if (opening.length > 0) ready.push({ kind: 'opening', lines: opening });

  for (const e of unsentDocuments(D.invoices)) {
    if (e.v6) continue;
    const party = partyByCode(D.customers, e.cust, e.party);
    const problem = e.ln?.length ? reasons.badLine(e) : 'this invoice records a total, not the goods sold';
    sort({ kind: 'sale', e, party }, problem || reasons.waits(e, e.ln) || lostParty(e, e.cust, party));
  }
  for (const e of unsentDocuments(D.returns)) {
    const empty = '{number} records no returned goods — add the lines and sync again';
    sort({ kind: 'return', e }, e.ln?.length ? reasons.badLine(e) : [empty, { number: e.no }]);
  }
  for (const e of unsentDocuments(D.bills)) {
    if (e.v6) continue;
    const party = partyByCode(D.suppliers, e.sup, e.party);
    const problem = e.ln?.length ? reasons.badLine(e) : 'this bill records a total, not the goods received';
    sort({ kind: 'purchase', e, party }, problem || lostParty(e, e.sup, party));
  }
  for (const e of unsentDocuments(D.payments)) {
    if (e.v6) continue;
    const party = needs.partyForPayment(e);
    if (party) sort({ kind: 'payment', e, party });
    else hold(e, noSingleParty(e.party));
  }
  for (const e of unsentDocuments(D.gdns)) {
    const goods = item(e.ic);
    const party = partyByCode(D.customers, e.cust, e.party);
    if (goods) sort({ kind: 'challan', e, item: goods, party }, reasons.badDispatch(e) || lostParty(e, e.cust, party));
    else hold(e, ['{number} names an item that is no longer in the item list', { number: e.no }]);
  }
  for (const e of unsent(D.assets)) {
    const endless = '{name} has no useful life yet — open it and set one, then sync again';
    sort({ kind: 'asset', e }, !(Number(e.life) > 0) && [endless, { name: e.n }]);
  }
  for (const e of unsent(D.employees)) sort({ kind: 'employee', e });
  return { ready: ready.filter(isInOpenPeriod), blocked, unsupported: 0 };
}

/** What can hold a record back, each with the sentence that says what to mend. */
function reasonsFrom({ item, toMinor, unreadableQty }: BucketNeeds) {
  /** Items whose opening stock is held back, by code: the server would have no stock for their sales. */
  const stuck = new Map<string | undefined, StockReason>();

  function waits({ no }: BookDocument, lines: readonly Pick<DocumentLine, 'c'>[] = []): Reason | undefined {
    const line = lines.find(({ c }) => stuck.has(c));
    const reason = line && stuck.get(line.c);
    return reason && ['{number} waits on {name} — {reason}', { number: no, name: item(line.c)?.n ?? '', reason }];
  }

  return {
    stuck,
    waits,

    badLine({ no: number, ln = [] }: Lines): Reason | undefined {
      const bad = unreadableQty(ln);
      if (bad) return [BAD_LINE, { number, quantity: json(bad.q), code: bad.c ?? '' }];
      return ln.every(({ c }) => item(c))
        ? undefined
        : ['an item on {number} is no longer in the item list', { number }];
    },

    badDispatch(note: DispatchNote): Reason | undefined {
      const { no, ic = '', q, qText } = note;
      if (!unreadableQty([{ q: qText ?? q ?? '' }])) return waits(note, [{ c: ic }]);
      const message = '{number} has a quantity that is not a number ({quantity}) — correct it before syncing';
      return [message, { number: no, quantity: json(q) }];
    },

    /** Finds an amount that can't be read, so that only this record waits. Otherwise it would stop all of them. */
    badAmount(entry: RecordEntry): Reason | undefined {
      const bad = amountsOf(entry).find((amount) => toMinor(amount) === null);
      if (bad === undefined) return undefined;
      const name = 'no' in entry.e ? entry.e.no : entry.e.n;
      const message = '{name} has an amount that is not a number ({amount}) — correct it and sync again';
      return [message, { name: name ?? '', amount: json(bad) }];
    },
  };
}

/** The stored amounts that go up with a record. */
function amountsOf(entry: RecordEntry): readonly unknown[] {
  switch (entry.kind) {
    case 'account':
      return [entry.e.b || 0];
    case 'party':
      return entry.e.obm == null ? (entry.e.a ?? []) : [];
    case 'product':
      return [entry.e.p, entry.e.k];
    case 'sale':
      return [...pricesOf(entry.e), entry.e.rate ?? entry.e.tax];
    case 'purchase':
      return pricesOf(entry.e);
    case 'payment':
      return [entry.e.amt];
    case 'asset':
      return [entry.e.cost, entry.e.salv];
    case 'employee':
      return [entry.e.b, entry.e.al, entry.e.de];
    default:
      return [];
  }
}

const pricesOf = ({ ln = [] }: Lines) => ln.map(({ r }) => r);

/** Each count of what waits asks it of every list: with a function for each row it would take ten times as long. */
function unsent<Entry extends SyncMarks>(list: readonly Entry[] = []): Entry[] {
  const found: Entry[] = [];
  for (const entry of list) if (!entry.sy) found.push(entry);
  return found;
}

/** Without its customer a credit sale would go up as a cash sale, and the debt would be gone. */
function lostParty({ party }: BookDocument, code: string | undefined, found: Party | null): Reason | false {
  return !found && Boolean(code || !NOBODY.has(party)) && noSingleParty(party ?? code);
}

const noSingleParty = (name = ''): Reason => [
  'no single party matches "{name}" (missing, or more than one has that name)',
  { name },
];

/** As the record has it: an empty text is told from a missing figure. */
const json = (value: unknown) => JSON.stringify(value ?? null);
