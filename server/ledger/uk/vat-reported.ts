import { insert } from '../../../packages/database/insert.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { shift } from '../accounts/periods.ts';
import { ledgerSource } from './accounts-books.ts';
import { sha256Of } from './digest.ts';
import { ukToday } from './evidence.ts';
import type { Counted } from './vat-boxes.ts';
import type { VatDays } from './vat-entries.ts';
import type { VatException } from './vat-period.ts';
import type { Side } from './vat-posted-source.ts';

/**
 * A period that was over when it was reviewed is reported: it stays as it was. What is entered for its days later, or found out about
 * them, counts in the next one. So nothing is reported twice, and nothing is lost.
 */
export const vatReportedMigration: Migration = {
  id: '2026-12-29 uk vat reported',
  sql: `
    CREATE TABLE server_uk_vat_reported (
      from_day TEXT NOT NULL,
      to_day TEXT NOT NULL,
      working TEXT NOT NULL,
      -- What of these days has been reported by now, here or in a later period, and what that rested on.
      lines TEXT NOT NULL,
      seen TEXT NOT NULL,
      PRIMARY KEY (to_day, from_day)
    ) WITHOUT ROWID`,
};

/** What the books give for some days by themselves. */
export interface OwnWorking {
  readonly lines: readonly Counted[];
  readonly exceptions: readonly VatException[];
}

/** What has changed in reported periods, and has to be reported now. */
export interface LateWorking extends OwnWorking {
  readonly periods: readonly (VatDays & { readonly lines: readonly Counted[] })[];
}

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>;

export function reportedWorking({ book }: Reading, { from, to }: VatDays): unknown {
  const row = book.get('SELECT working FROM server_uk_vat_reported WHERE from_day = ? AND to_day = ?', [from, to]);
  return row && JSON.parse(String(row.working));
}

/** What the returns before a day gave back of the VAT on one side. */
export function reportedBelowZero({ book }: Pick<Reading, 'book'>, side: Side, day: string): bigint {
  const box = side === 'output' ? 'box1' : 'box4';
  const rows = book.all(
    `SELECT working ->> '$.boxes_minor.${box}' AS amount FROM server_uk_vat_reported WHERE to_day < ?`,
    [day],
  );
  return sum(
    rows
      .map(({ amount }) => BigInt(String(amount)))
      .filter((amount) => amount < 0n)
      .map((amount) => -amount),
  );
}

/** Goes back from a period through the reported ones that follow each other up to it. */
export function lateWorking(call: Reading, { from }: VatDays, workOut: (days: VatDays) => OwnWorking): LateWorking {
  const late = { lines: [] as Counted[], exceptions: [] as VatException[], periods: [] as LateWorking['periods'][0][] };
  const last = (start: string) =>
    call.book.get(
      'SELECT from_day, to_day, seen, lines FROM server_uk_vat_reported WHERE to_day = ? ORDER BY from_day LIMIT 1',
      [shift(start, { days: -1 })],
    );
  for (let row = last(from); row; row = last(String(row.from_day))) {
    const days = { from: String(row.from_day), to: String(row.to_day) };
    if (row.seen === seenOf(call, days)) continue;
    const { lines, exceptions } = workOut(days);
    late.lines.push(...changed(JSON.parse(String(row.lines)) as Tally, tallyOf(lines)));
    // Exceptions without an entry are about journals of the whole period, which were settled with it.
    late.exceptions.push(...exceptions.filter(({ entry_id }) => entry_id));
    late.periods.push({ ...days, lines });
  }
  return late;
}

export function keepReported(
  call: Call,
  days: VatDays,
  { working, own, late }: { readonly working: object; readonly own: OwnWorking; readonly late: LateWorking },
): void {
  if (days.to >= ukToday(call)) return;
  insert(call.book, 'server_uk_vat_reported', {
    from_day: days.from,
    to_day: days.to,
    working: JSON.stringify(working),
    lines: JSON.stringify(tallyOf(own.lines)),
    seen: seenOf(call, days),
  });
  for (const { from, to, lines } of late.periods) {
    call.book.run('UPDATE server_uk_vat_reported SET lines = ?, seen = ? WHERE from_day = ? AND to_day = ?', [
      JSON.stringify(tallyOf(lines)),
      seenOf(call, { from, to }),
      from,
      to,
    ]);
  }
}

/** A short text that changes once anything is entered, reviewed or taken back for these days. */
function seenOf(call: Reading, { from, to }: VatDays): string {
  const { book, tenant } = call;
  const said = book.get(
    "SELECT COUNT(*) AS number, MAX(seq) AS last FROM server_uk_evidence WHERE kind = 'source' AND payload ->> 'tax_point' <= ?",
    [to],
  );
  const takenBack = book.get(
    `SELECT COUNT(*) AS number FROM journal_entries e JOIN journal_entries r ON r.source_type = 'reversal' AND r.source_id = e.id
     WHERE e.tenant_id = ? AND e.entry_date BETWEEN ? AND ?`,
    [tenant.id, from, to],
  );
  const entries = ledgerSource(call, { start: from, end: to }).sha256;
  return sha256Of([entries, Number(said?.number), Number(said?.last), Number(takenBack?.number)]);
}

/** The sums of those lines that differ in nothing but their amounts. */
type Tally = Readonly<Record<string, readonly [net: string, tax: string]>>;

function tallyOf(lines: readonly Counted[]): Tally {
  const sums = new Map<string, [bigint, bigint]>();
  for (const { net, tax, ...line } of lines) {
    const key = JSON.stringify(line);
    const [netBefore, taxBefore] = sums.get(key) ?? [0n, 0n];
    sums.set(key, [netBefore + net, taxBefore + tax]);
  }
  return Object.fromEntries([...sums].map(([key, [net, tax]]) => [key, [String(net), String(tax)] as const]));
}

function changed(before: Tally, now: Tally): Counted[] {
  return Object.keys({ ...before, ...now }).flatMap((key) => {
    const [change, taxChange] = [0, 1].map((at) => BigInt(now[key]?.[at] ?? 0) - BigInt(before[key]?.[at] ?? 0)) as [
      bigint,
      bigint,
    ];
    if (change === 0n && taxChange === 0n) return [];
    return { ...(JSON.parse(key) as Omit<Counted, 'net' | 'tax'>), net: change, tax: taxChange };
  });
}
