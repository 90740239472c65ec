import { refuse } from '../../http/refusal.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { countLater } from '../tax/late-tax.ts';
import { readTaxReport } from '../tax/tax-report.ts';
import { sha256Of } from '../uk/digest.ts';
import { type CaseData, COUNTS_LATER } from './workflows.ts';

interface Prepared {
  /** The last entry that the return could have. */
  readonly last_entry: string;
}

/** Remembers up to where the books went when a return was prepared. */
export function notePrepared(call: LedgerCall, versionId: string): void {
  const last = call.book.get('SELECT id FROM journal_entries ORDER BY rowid DESC LIMIT 1');
  if (last) keepDetails(call, versionId, { last_entry: String(last.id) } satisfies Prepared);
}

/**
 * A return that was filed by the working paper with which it was prepared lacks what was entered for its days since. That counts in
 * the next open return, once the person has said so: they may have filed it after all, by another paper.
 */
export function leaveOutLater(
  call: LedgerCall,
  prepared: { readonly id: unknown; readonly payload: CaseData },
  filed: CaseData,
): void {
  const { last_entry: last } = readDetails<Prepared>(call, String(prepared.id));
  if (!last || filed.working_digest !== prepared.payload.working_digest) return;
  const days = { from: String(filed.period_start), to: String(filed.period_end) };
  const digest = () => sha256Of(readTaxReport(call, days));
  const now = digest();
  if (now === filed.working_digest || !countLater(call.book, days, last)) return;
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
