/*
 * Sums the live bills by supplier and sets the balance still owed beside each sum. Every bill goes
 * into the grand total and into exactly one group: a supplier of the list, a supplier named on the
 * bill but not found, or purchases without a supplier. Bill values come from the device's
 * documents and balances from the book, so the balance column can be unavailable while the rest is
 * still shown.
 */
import { say } from '../../core/phrases.ts';
import type { Party } from '../../shared/shell-records.ts';
import {
  documentAmounts,
  isLive,
  partyFinder,
  partyNames,
  UNSYNCED_BILLS,
  unsyncedWarning,
  withAhead,
} from './device-documents.ts';
import {
  allDates,
  amountsIn,
  columns,
  lateRow,
  NONE,
  type ReportMaker,
  type ReportNeeds,
  row,
  total,
} from './report.ts';

/**
 * Added to in place, so each group needs an object of its own.
 */
interface Bought {
  count: number;
  value: bigint;
}

/** From whom the business buys, and what it still owes them. */
export const purchaseSummary: ReportMaker = (needs) => {
  const { D, currency } = needs;
  const { plain, orNone } = amountsIn(currency);
  const read = documentAmounts(currency);
  const supplierOf = partyFinder(D.suppliers);
  const nameOf = partyNames(D.suppliers);
  const bills = D.bills.filter(isLive);
  const all: Bought = { count: 0, value: 0n };
  const bySupplier = new Map<Party, Bought>();
  /** What was bought of suppliers whom this device hasn't heard of yet. */
  const others = new Map<string, Bought>();
  const forCash: Bought = { count: 0, value: 0n };
  for (const bill of bills) {
    const supplier = supplierOf(bill.sup, bill.party);
    const value = read.total(bill);
    const name = bill.sup || (bill.party === NONE ? '' : bill.party);
    // The order decides: a supplier found in the list wins, then any name on the bill, and only a
    // bill with neither counts as bought without a supplier. A bill whose `sup` is empty and whose
    // `party` is `NONE` ends up in `forCash`.
    const sums = supplier ? sumsIn(bySupplier, supplier) : name ? sumsIn(others, name) : forCash;
    for (const one of [all, sums]) {
      one.count += 1;
      one.value += value;
    }
  }

  const owed = balancesIn(needs);
  // Keeps "unknown" apart from "nothing owed": undefined without a `uid` or a readable book, but
  // 0n where the book was read and has no entry for the supplier.
  const owedTo = ({ uid }: Party) => (uid && owed ? (owed.get(uid) ?? 0n) : undefined);
  const balances = D.suppliers.map(owedTo);
  // One unknown balance makes the whole sum unknown: 500n and 0n give 500n, while 500n and
  // undefined give undefined, shown as `NONE`. Bills of suppliers not in the list start the sum as
  // undefined, since what is owed to them isn't known either.
  const outstanding = balances.reduce<bigint | undefined>(
    (sum, balance) => (sum === undefined || balance === undefined ? undefined : sum + balance),
    others.size > 0 ? undefined : 0n,
  );
  const unavailable = say('Outstanding unavailable');
  return {
    sub: [allDates(needs), say('before returns'), say('with tax')].join(' · '),
    cols: columns('Supplier', 'Bills*', 'Value*', 'Outstanding*'),
    rows: [
      ...unsyncedWarning(bills, UNSYNCED_BILLS, { currency, cells: 4 }),
      ...D.suppliers.map((supplier, at) =>
        lateRow(() => {
          const { count, value } = bySupplier.get(supplier) ?? { count: 0, value: 0n };
          const balance = balances[at];
          return [
            withAhead(nameOf(supplier), 'supplier', balance ?? 0n),
            String(count),
            orNone(value),
            balance === undefined ? unavailable : plain(balance),
          ];
        }, `su:${supplier.c}`),
      ),
      ...[...others.values()].map(({ count, value }) =>
        row(say('Supplier pending sync'), String(count), plain(value), unavailable),
      ),
      ...(forCash.count > 0 ? [row(say('No supplier'), String(forCash.count), plain(forCash.value), NONE)] : []),
      ...(D.suppliers.length + bills.length === 0 ? [row(say('No suppliers yet'), '0', NONE, NONE)] : []),
      total(say('Total'), String(all.count), plain(all.value), outstanding === undefined ? NONE : plain(outstanding)),
    ],
  };
};

/**
 * Stores the new sums before returning them, so that what the caller adds to the object also
 * counts in the map.
 */
function sumsIn<Key>(groups: Map<Key, Bought>, key: Key): Bought {
  const sums = groups.get(key) ?? { count: 0, value: 0n };
  groups.set(key, sums);
  return sums;
}

/** Undefined while the book can't say it: only this column needs it. */
function balancesIn({ read }: ReportNeeds): Map<string, bigint> | undefined {
  try {
    return read().owedToSuppliers();
  } catch {
    return undefined;
  }
}
