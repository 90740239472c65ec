import { sum } from '../../../packages/shared/decimal.ts';
import { datedOpenings } from '../accounts/posted-openings.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { allParties, controls, type PartyType, partyBalances } from '../parties.ts';
import { type OpenDocument, openOfAll } from './settlements.ts';

const WORDS = {
  customer: { total: 'total_receivable', id: 'customer_id', name: 'customer_name' },
  supplier: { total: 'total_payable', id: 'supplier_id', name: 'supplier_name' },
} as const;

const BUCKETS = ['overdue', 'due_today', 'upcoming', 'no_due_date'] as const;

/**
 * Who owes the business, or whom it owes, and since when. What was paid on account settles the oldest documents, as devices
 * age it, so nobody who has paid is late; what no document explains, such as an opening balance, is `unclassified`. Together
 * they are the balances of the accounts, to the last paisa.
 */
export function readCollections(call: LedgerCall, type: PartyType) {
  const money = moneyWriter(call);
  const words = WORDS[type];
  const { balances, parties, due } = readDues(call, type);
  const total = sum([...balances.values()]);
  const inAll = (bucket: (typeof BUCKETS)[number]) => sum(due.map((party) => party[bucket]));
  const classified = sum(BUCKETS.map(inAll));
  const tellBuckets = (amountOf: typeof inAll) =>
    Object.fromEntries(BUCKETS.map((bucket) => [bucket, money(amountOf(bucket))]));
  return {
    as_of: call.today,
    currency: call.tenant.currency,
    [words.total]: money(total),
    ...tellBuckets(inAll),
    unclassified: money(total - classified),
    dated_ahead: money(datedAhead(call, type)),
    party_balances: parties.map(({ id }) => ({ id, balance: money(balances.get(String(id)) ?? 0n) })),
    rows: due.map(({ id, name, open, ...party }) => {
      const days = open.flatMap(({ dueDate }) => dueDate ?? []).sort();
      return {
        [words.id]: id,
        [words.name]: name,
        total: money(sum(open.map(({ openMinor }) => openMinor))),
        ...tellBuckets((bucket) => party[bucket]),
        oldest_due_date: days[0] ?? null,
        newest_due_date: days.at(-1) ?? null,
      };
    }),
  };
}

/** What is in the balances and not yet in the accounts: post-dated cheques, and whatever else bears a later day than today. */
function datedAhead({ book, tenant, today }: LedgerCall, type: PartyType): bigint {
  const row = book.get(
    `SELECT CAST(COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS TEXT) AS amount
     FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.tenant_id = ?1 AND e.entry_date > ?2 AND l.party_id IS NOT NULL AND +l.account_id IN (${controls(type, '?1')})`,
    [tenant.id, today],
  );
  const amount = BigInt(String(row?.amount));
  return type === 'customer' ? amount : -amount;
}

/** How many parties are late or pay today, and how much it comes to: for screens that name none of them. */
export function readDueSums(call: LedgerCall, type: PartyType) {
  const money = moneyWriter(call);
  const dues = readDues(call, type);
  const tellSum = (amounts: readonly bigint[]) => ({ parties: amounts.length, amount: money(sum(amounts)) });
  const sumOf = (bucket: 'overdue' | 'due_today') =>
    tellSum(dues.due.map((party) => party[bucket]).filter((amount) => amount > 0n));
  return {
    currency: call.tenant.currency,
    overdue: sumOf('overdue'),
    due_today: sumOf('due_today'),
    undated: tellSum(undatedDebts(dues)),
  };
}

/** What is owed and never becomes late, party by party: documents without a due date, and what the shop brought along. */
export function undatedDebts({ balances, due }: ReturnType<typeof readDues>): bigint[] {
  const dated = new Map(due.map((party) => [party.id, party.overdue + party.due_today + party.upcoming]));
  return [...balances].map(([id, balance]) => balance - (dated.get(id) ?? 0n)).filter((amount) => amount > 0n);
}

/** What each party owes in all, and what it is late with, by its open documents. */
export function readDues(call: LedgerCall, type: PartyType) {
  const balances = partyBalances(call, type);
  const parties = allParties(call, type).filter(
    ({ id, archived_at }) => archived_at === null || balances.get(String(id)),
  );
  const documents = new Map<string, OpenDocument[]>(parties.map(({ id }) => [String(id), []]));
  for (const document of openOfAll(call, type === 'customer')) documents.get(document.partyId)?.push(document);
  const openings = datedOpenings(call);
  const due = parties.flatMap(({ id, display_name }) => {
    const { date = '', net = 0 } = openings.get(String(id)) ?? {};
    const opening = { date, openMinor: BigInt(type === 'customer' ? net : -net) };
    const open = lessCredit(documents.get(String(id)) ?? [], opening, balances.get(String(id)) ?? 0n);
    return open.length > 0 ? { id, name: String(display_name), open, ...inBuckets(open, call.today) } : [];
  });
  return { balances, parties, due };
}

/**
 * The documents are the oldest first. A balance below their sum means that money came for which none was named; what was
 * brought forward takes its turn among them.
 */
function lessCredit(
  documents: readonly OpenDocument[],
  opening: Pick<OpenDocument, 'date' | 'openMinor'>,
  balance: bigint,
): OpenDocument[] {
  let forward = opening.openMinor > 0n ? opening.openMinor : 0n;
  let credit = sum(documents.map(({ openMinor }) => openMinor)) + forward - balance;
  return documents.flatMap((document) => {
    if (opening.date <= document.date) {
      credit -= forward;
      forward = 0n;
    }
    if (credit <= 0n) return document;
    const left = document.openMinor - credit;
    credit = -left;
    return left > 0n ? { ...document, openMinor: left } : [];
  });
}

function inBuckets(open: readonly OpenDocument[], today: string) {
  const of = (belongs: (dueDate: string | null) => boolean) =>
    sum(open.filter(({ dueDate }) => belongs(dueDate)).map(({ openMinor }) => openMinor));
  return {
    overdue: of((day) => day !== null && day < today),
    due_today: of((day) => day === today),
    upcoming: of((day) => day !== null && day > today),
    no_due_date: of((day) => day === null),
  };
}
