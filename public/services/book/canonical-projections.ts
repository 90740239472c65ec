import { magnitude } from '../../../packages/shared/decimal.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { pageMoney } from '../../shared/money.ts';
import { publish } from '../../shared/publish.ts';
import { makerOf } from '../../shared/put-off.ts';
import type { BankRegister, Party, ShellBook } from '../../shared/shell-records.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { whenParsed } from '../frame/forest-ledger-page.ts';
import { bankHeadCode } from '../ledger/cash-codes.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { bookFigures } from './whole-book.ts';

/**
 * What a party owes by age (`a`) and what an account at a bank holds (`b`) are no fields of the shell's records: they are read
 * from the device book when somebody asks, or refused. They are hidden, so whatever saves, copies or sends a record leaves them
 * out and needs no book. Many parties are quicker read together, by `agingOfParties`.
 */
export interface CanonicalProjections {
  /** Gives the figures to the records that have come since. Reads none; false while there is no book to read. */
  refresh(): boolean;
  /** The same for records that are just being read. */
  giveTo(read: Partial<ShellBook>): void;
  /** As `refresh`, for thousands of records that nobody waits for: the page answers whoever taps. */
  refreshInTurns(): Promise<void>;
}

declare global {
  var ZarlenCanonicalProjections: CanonicalProjections | undefined;
}

interface Projected {
  /** The names of its figures. */
  readonly __canonicalProjection?: readonly string[];
}

const SWEEP_MS = 15_000;
const AT_ONCE = 200;

export function createCanonicalProjections({ clock }: Pick<Platform, 'clock'>): CanonicalProjections {
  const projectParties = (isCustomer: boolean) =>
    defineProjection<Party>({ a: ({ uid }) => partyAgingMajor(uid, isCustomer) });
  const projectCustomer = projectParties(true);
  const projectSupplier = projectParties(false);
  const projectBank = defineProjection<BankRegister>({ b: bankBalance, balanceShared: sharesBankHead });

  function partyAgingMajor(id: string | undefined, isCustomer: boolean): number[] {
    const reader = bookFigures();
    if (!id) throw new Error('Canonical party identity is unavailable');
    const key = `${isCustomer ? 'c' : 's'}:${id}`;
    const known = globalThis.__ZarlenReadCache?.()?.aging?.get(key);
    if (known) return [...known];
    const bands = reader.partyAging(id, isCustomer, fiscalToday(clock.now()));
    if (bands.length !== 4) throw new Error('Canonical ageing buckets are unavailable');
    const aging = bands.map(toMajor);
    // Not asked for before the reading, which may have put a new cache in place.
    const cache = globalThis.__ZarlenReadCache?.();
    if (cache) cache.aging = (cache.aging ?? new Map()).set(key, aging);
    return [...aging];
  }

  function project(book: Partial<ShellBook>): void {
    const { customers, suppliers, banks = [] } = peopleIn(book);
    for (const customer of customers) if (isKnownToBook(customer)) projectCustomer(customer);
    for (const supplier of suppliers) if (isKnownToBook(supplier)) projectSupplier(supplier);
    for (const bank of banks) projectBank(bank);
  }

  return {
    giveTo: project,
    refresh() {
      project(globalThis.D ?? {});
      return isOpen();
    },
    async refreshInTurns() {
      const { customers, suppliers, banks = [] } = peopleIn(globalThis.D ?? {});
      project({ banks });
      for (let at = 0; at < Math.max(customers.length, suppliers.length); at += AT_ONCE) {
        if (at > 0) await nextTurn();
        const part = [at, at + AT_ONCE] as const;
        project({ customers: customers.slice(...part), suppliers: suppliers.slice(...part) });
      }
    },
  };
}

export function installCanonicalProjections(platform: Platform): void {
  const { refresh, refreshInTurns } = publish('ZarlenCanonicalProjections', createCanonicalProjections(platform));
  whenParsed(() => {
    refresh();
    listen(platform.page, 'visibilitychange', refresh);
    listen(platform.page, 'online', refresh);
    platform.timers.every(SWEEP_MS, () => void refreshInTurns());
  });
}

/** People whom nobody has read yet get their figures as they are read. */
function peopleIn(book: Partial<ShellBook>) {
  const there = (name: 'customers' | 'suppliers') => (makerOf(book, name) ? [] : (book[name] ?? []));
  return { customers: there('customers'), suppliers: there('suppliers'), banks: book.banks };
}

/** One that was entered here has its opening balance in `a`, and so has one of an older book that has it nowhere else. */
const isKnownToBook = ({ uid, sy, obm }: Party): boolean => Boolean(uid && sy) && obm != null;

/** All records share the same getters: with some of its own, each would take as long as a hundred. */
function defineProjection<Row extends object>(figures: Readonly<Record<string, (row: Row) => unknown>>) {
  const hidden = { configurable: true, enumerable: false };
  const fields: PropertyDescriptorMap = { __canonicalProjection: { ...hidden, value: Object.keys(figures) } };
  for (const [name, read] of Object.entries(figures)) {
    fields[name] = {
      ...hidden,
      get(this: Row) {
        return read(this);
      },
      // The figure always comes from the book: whatever is assigned is ignored.
      set() {},
    };
  }
  const all = Object.entries(fields);
  return (row: Row & Projected): void => {
    if (row.__canonicalProjection || !Object.isExtensible(row)) return;
    // Twice as quick as all in one.
    for (const [name, field] of all) Object.defineProperty(row, name, field);
  };
}

/** Null where it can't be told: two accounts at a bank may stand for one account of the ledger. */
function bankBalance(bank: BankRegister): number | null {
  const reader = bookFigures();
  const balance = sharesBankHead(bank) ? null : reader.accountBalanceByCode(headOf(bank));
  return balance === null ? null : toMajor(balance);
}

function sharesBankHead(bank: BankRegister): boolean {
  const head = headOf(bank);
  return (globalThis.D?.banks ?? []).filter((other) => headOf(other) === head).length > 1;
}

const headOf = (bank: BankRegister): string => bankHeadCode(bank, globalThis.D?.accounts ?? []);

const isOpen = () => globalThis.__ZarlenCanonicalRead?.available() === true;

/** As a plain number of the currency, or not at all: nothing is rounded. */
function toMajor(amount: unknown): number {
  const money = pageMoney('Exact currency authority is unavailable');
  const minor = documentMoney.whole(amount);
  if (magnitude(minor) > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error('Unsafe canonical minor-unit value');
  const major = Number(money.format(minor));
  if (money.toMinorExact(String(major)) === minor) return major;
  throw new Error('Canonical amount cannot be represented exactly by this legacy view');
}
