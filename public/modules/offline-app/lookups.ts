import { documentMoney } from '../../services/values/shell-document-money.ts';
import { periodsOf } from '../../shared/fiscal-periods.ts';
import { frontOf, makerOf } from '../../shared/put-off.ts';
import { shellForwarder } from '../../shared/shell-function-module.ts';
import type {
  AccountHead,
  FiscalPeriod,
  Party,
  SalesInvoice,
  ShellBook,
  StockItem,
} from '../../shared/shell-records.ts';
import { remapAccountCodes } from './book/chart.ts';
import type { Shell } from './context.ts';

/** Finding records of the book. */
export interface LookupFunctions {
  item(code: string | undefined): StockItem | undefined;
  acctOf(code: string): AccountHead | null;
  /** Its balance grows on the debit side. An unknown code does. */
  isDebitNatured(code: string): boolean;
  /** The head carries a balance or an opening amount. */
  headHasActivity(code: string): boolean;
  /** The heads without duplicate codes. */
  uniqueAccounts(): AccountHead[];
  invByUid(uid: string): SalesInvoice | undefined;
  invByNo(no: string): SalesInvoice | undefined;
  /** The closed period in which the day falls. */
  closedPeriodFor(day: string | undefined): FiscalPeriod | null;
  /** The party's name, with something to tell it by where another has the same name. */
  partyLabel(list: readonly Party[], party: Party): string;
  /** Another party of the list that isn't archived has its name. */
  hasNamesake(list: readonly Party[], party: Party): boolean;
  /** Moves a book of the older chart to the codes of today; gives the number of heads that moved. */
  remapAccountCodes(book: ShellBook, chartVersion: number | undefined): number;
  sum(list: readonly number[]): number;
  /** A stored amount in minor units, rounded; null when it can't be read. For typed text see `exactMoneyText`. */
  toMinor(value: unknown): number | null;
}

declare module './context.ts' {
  interface ShellFunctions extends LookupFunctions {}
}

const byCode = new Intl.Collator('en', { numeric: true });

export function installLookups(shell: Shell): LookupFunctions {
  const { D } = shell;
  const acctOf = (code: string) => D.accounts.find(({ c }) => c === code) ?? null;
  /** Where an item was found last. A drawing of the bill asks for each of its items several times. */
  const places = new Map<string, number>();

  function item(code: string | undefined): StockItem | undefined {
    if (code === undefined) return undefined;
    // Right behind the PIN, those that the till shows are found before the others are read.
    const shown = makerOf(D, 'items') && frontOf(D, 'items').find(({ c }) => c === code);
    if (shown) return shown;
    const known = D.items[places.get(code) ?? -1];
    if (known?.c === code) return known;
    const place = D.items.findIndex(({ c }) => c === code);
    if (place >= 0) places.set(code, place);
    return D.items[place];
  }

  /** Looked through once for all labels of a drawing: until it has run, nobody can change a name. */
  const checked = new Set<readonly Party[]>();
  const holders = new WeakMap<readonly Party[], Holders>();

  function holdersOf(list: readonly Party[]): Holders {
    let known = holders.get(list);
    if (!known || (!checked.has(list) && !isStillSo(known, list))) known = holdersOfNames(list);
    holders.set(list, known);
    if (checked.size === 0) queueMicrotask(() => checked.clear());
    checked.add(list);
    return known;
  }

  function hasNamesake(list: readonly Party[], party: Party): boolean {
    const holder = holdersOf(list).byName.get(normName(party.n));
    return holder !== undefined && holder !== party;
  }

  function owedBy({ uid }: Party): string {
    try {
      return documentMoney.amount(shell.majorOf(Math.abs(shell.canonicalRead().partyBalance(uid ?? ''))));
    } catch {
      // The book isn't open yet.
      return '';
    }
  }

  return {
    item,
    acctOf,
    isDebitNatured(code) {
      const kind = acctOf(code)?.k ?? 'asset';
      return kind === 'asset' || kind === 'expense';
    },

    headHasActivity(code) {
      const head = acctOf(code);
      if ([head?.b, head?.op].some((opening) => shell.toMinor(opening) !== 0)) return true;
      try {
        return (shell.bookRecords().accountPostings(code)?.length ?? 0) > 0;
      } catch {
        // The book can't be asked now. The account may have entries, so it must not be deleted.
        return true;
      }
    },

    uniqueAccounts() {
      const seen = new Set<string>();
      const heads = D.accounts.filter(({ c }) => !seen.has(c) && seen.add(c));
      // A chart is read by its codes; what the server added later stands at the end of the book.
      return heads.sort((one, other) => byCode.compare(one.c, other.c));
    },

    invByUid: (uid) => D.invoices.findLast((invoice) => invoice.uid === uid),

    invByNo(no) {
      const found = D.invoices.filter((invoice) => invoice.no === no);
      return found.find(({ ln }) => ln?.length) ?? found[0];
    },

    closedPeriodFor(date) {
      const day = date?.slice(0, 10);
      if (!day) return null;
      const periods = (D.periods ?? []).map((period) => ({
        start: period.from.slice(0, 10),
        end: period.to.slice(0, 10),
        period,
      }));
      return periodsOf(day, periods).find(({ period }) => period.st !== 'open')?.period ?? null;
    },

    partyLabel(list, party) {
      if (!hasNamesake(list, party)) return party.n;
      // One that came from elsewhere may have no code but its id, which says nothing to anybody.
      const code = party.c === party.uid ? owedBy(party) : party.c;
      const mark = party.p && party.p !== '—' ? party.p : code;
      return mark ? `${party.n} · ${mark}` : party.n;
    },

    hasNamesake,

    remapAccountCodes,
    sum: (list) => list.reduce((total, value) => total + value, 0),
    toMinor: shellForwarder(() => globalThis.DodevaVhellToMinor, shell),
  };
}

interface Holders {
  readonly parties: readonly Party[];
  /** As they were written; none of who is archived. */
  readonly names: readonly string[];
  /** Who has each name; null where several have it. */
  readonly byName: ReadonlyMap<string, Party | null>;
}

const nameOf = ({ n: name, arch }: Party): string => (arch ? '' : name);

function holdersOfNames(list: readonly Party[]): Holders {
  const byName = new Map<string, Party | null>();
  for (const party of list) {
    if (party.arch) continue;
    const name = normName(party.n);
    byName.set(name, byName.has(name) ? null : party);
  }
  return { parties: [...list], names: list.map(nameOf), byName };
}

/** Names seldom change, and folding those of thousands takes a phone longer than drawing them. */
function isStillSo({ parties, names }: Holders, list: readonly Party[]): boolean {
  if (parties.length !== list.length) return false;
  for (let at = 0; at < list.length; at += 1) {
    const party = list[at] as Party;
    if (party !== parties[at] || (party.arch ? '' : party.n) !== names[at]) return false;
  }
  return true;
}

/** For telling whether two people or things have the same name. */
export function normName(name: string): string {
  const text = name.trim().toLowerCase();
  return /\s\s|[^\S ]/.test(text) ? text.replace(/\s+/g, ' ') : text;
}
