import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import type { ReversalTerms } from './accounts/journal.ts';
import type { readEntry } from './accounts/journal-list.ts';
import { reversalDay } from './accounts/reversal-day.ts';
import { disposeAsset } from './asset-postings.ts';
import { reverseEntry } from './entry-reversals.ts';

/**
 * Takes a disposal back that was entered for the wrong asset, and enters it for the right one: the money moved once, as the bank says,
 * so that this can be done behind the lock of its account, too.
 */
export function disposeOfAnother(
  call: Call,
  disposal: NonNullable<ReturnType<typeof readEntry>>,
  assetId: string,
  terms: ReversalTerms,
): ReturnType<typeof reverseEntry> {
  const { id, source_type } = disposal;
  if (source_type !== 'asset_disposal') refuse(422, 'NO_DISPOSAL', 'This entry is no disposal of an asset.');
  const date = reversalDay(call, String(disposal.date));
  const reversal = reverseEntry(call, String(id), disposal, { ...terms, date, despite: 'statement' });
  if (reversal.replayed) return reversal;
  // Beside what it brought, a disposal debits only what was written off of the asset, and a loss.
  const received = call.book.get(
    `SELECT l.account_id, l.debit_minor FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.journal_entry_id = ? AND l.debit_minor > 0
       AND a.code NOT IN ('${AccountCode.AccumulatedDepreciation}', '${AccountCode.AssetDisposal}')`,
    [String(id)],
  );
  disposeAsset(call, assetId, {
    date,
    proceedsMinor: Number(received?.debit_minor ?? 0),
    paidInto: received && String(received.account_id),
  });
  return reversal;
}
