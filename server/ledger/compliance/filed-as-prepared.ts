import type { FiledReturn } from '../../../public/shared/filed-returns.ts';
import { refuse } from '../../http/refusal.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { countLater } from '../tax/late-tax.ts';
import { readTaxReport } from '../tax/tax-report.ts';
import { sha256Of } from '../uk/digest.ts';
import { type CaseData, COUNTS_LATER } from './workflows.ts';

interface Known {
  /** The last entry that a working paper could have. */
  readonly last_entry: string;
}

/** The figures of a tax return, and up to where the books went then. */
export function readWorkingPaper(call: LedgerCall, days: FiledReturn) {
  const report = readTaxReport(call, days);
  const last = call.book.get('SELECT id FROM journal_entries ORDER BY rowid DESC LIMIT 1');
  return { working_digest: sha256Of(report), report, ...(last && { last_entry: String(last.id) }) };
}

/** Keeps it by the paper's digest: whenever that is recorded, and wherever it was printed, it says what was in it. */
export const keepPaper = (call: LedgerCall, digest: string, lastEntry: string): void =>
  keepDetails(call, digest, { last_entry: lastEntry } satisfies Known);

/** Of the papers of earlier releases it is only known when somebody recorded them. */
function lastBefore({ book }: LedgerCall, digest: string): string | undefined {
  const last = book.get(
    `SELECT id FROM journal_entries WHERE created_at <= (
       SELECT created_at FROM server_compliance_versions WHERE data ->> '$.working_digest' = ? ORDER BY seq LIMIT 1)
     ORDER BY rowid DESC LIMIT 1`,
    [digest],
  );
  return last && String(last.id);
}

/**
 * A return that was filed by a working paper lacks what was entered for its days since that was made. It counts in the next open
 * return, once the person has said so: they may have filed it after all, by another paper.
 */
export function leaveOutLater(call: LedgerCall, filed: CaseData): void {
  const digestThen = String(filed.working_digest);
  const { last_entry: last = lastBefore(call, digestThen) } = readDetails<Known>(call, digestThen);
  if (!last) return;
  const days = { from: String(filed.period_start), to: String(filed.period_end) };
  const digest = () => sha256Of(readTaxReport(call, days));
  const now = digest();
  if (now === digestThen || !countLater(call.book, days, last)) return;
  if (filed.counts_later === true || digest() === now) return;
  refuse(
    422,
    'FILED_OTHERWISE',
    [
      'Something was entered for these days since the return was prepared. If what you filed lacks it, tick “{field}”. If what you filed has it, enter the digest of its own working paper.',
      { field: [COUNTS_LATER] },
    ],
    { field: 'counts_later' },
  );
}
