import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { insert } from '../../packages/database/insert.ts';
import { monthDays } from '../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { entryNote } from '../../public/shared/entry-notes.ts';
import { recordChange } from '../business/audit.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { postJournalEntry, reverseJournalEntry } from './accounts/journal.ts';
import { openDayFrom } from './accounts/periods.ts';
import { monthText } from './day-text.ts';
import { publishChange } from './feed.ts';
import { findAsset, needActive, needActiveAsset, nextCharge } from './fixed-assets.ts';
import { editMaster } from './masters.ts';
import { moneySource } from './money/money-source.ts';

/** Posts what a month of use costs, on the last day of that month or the first open one after it, and gives the entry. */
export function depreciateAsset(call: Call, id: string, month: string): string {
  const { book, tenant, today } = call;
  const asset = needActiveAsset(call, id);
  const name = String(asset.name);
  const inServiceOn = String(asset.in_service_date);
  const { start = '', end = '' } = monthDays(month) ?? {};
  if (start > today) refuse(422, 'MONTH_AHEAD', ['{month} has not begun yet.', { month }]);
  if (end < inServiceOn)
    refuse(422, 'BEFORE_SERVICE', ['{name} is in use only since {date}.', { name, date: inServiceOn }]);
  if (book.get('SELECT 1 FROM depreciation_runs WHERE asset_id = ? AND period_id = ?', [id, month])) {
    refuse(409, 'MONTH_DEPRECIATED', ['The depreciation of {name} for {month} is posted already.', { name, month }]);
  }
  const charge = nextCharge(asset);
  if (charge <= 0) refuse(409, 'FULLY_DEPRECIATED', ['{name} is down to its residual value.', { name }]);
  const run = uuidv7();
  const entry = postJournalEntry(call, {
    date: openDayFrom(call, end),
    reference: String(asset.asset_code),
    memo: entryNote('Depreciation of {name} for {month}', { name, month: monthText(month) }),
    source: { type: 'depreciation', id: run },
    lines: [
      { account: String(asset.depreciation_expense_account_id), debit: charge },
      { account: String(asset.accumulated_depreciation_account_id), credit: charge },
    ],
  });
  insert(book, 'depreciation_runs', {
    id: run,
    tenant_id: tenant.id,
    asset_id: id,
    // Not every business has set up its months as fiscal periods.
    period_id: month,
    depreciation_minor: charge,
    posted_entry_id: entry,
  });
  publishChange(call, 'fixed_asset', 'UPDATE', id);
  recordChange(call, { entity: 'fixed_asset', id, action: 'post', after: { month, depreciation_minor: charge } });
  return entry;
}

export interface Disposal {
  readonly date: string;
  readonly proceedsMinor: number;
  /** The cash or bank account that got the money. */
  readonly paidInto: string | undefined;
}

/** Takes an asset out of the books for what it brought. Gives the entry; there is none for what had no value at all. */
export function disposeAsset(call: Call, id: string, { date, proceedsMinor, paidInto }: Disposal): string | null {
  const asset = needActiveAsset(call, id);
  const name = String(asset.name);
  const acquiredOn = String(asset.acquisition_date);
  const month = asset.last_run ? String(asset.last_run) : '';
  if (date < acquiredOn) refuse(422, 'BEFORE_PURCHASE', ['{name} was bought on {date}.', { name, date: acquiredOn }]);
  if (month > date.slice(0, 7)) {
    refuse(409, 'DEPRECIATED_LATER', [
      '{name} is depreciated up to {month}. Choose a day in that month or later.',
      { name, month },
    ]);
  }
  const cost = Number(asset.cost_minor);
  const accumulated = Number(asset.accumulated) - takeBackCharge(call, id, date);
  const gain = proceedsMinor + accumulated - cost;
  const received =
    proceedsMinor > 0 ? [{ account: moneySource(call, { cash_account_id: paidInto }).id, debit: proceedsMinor }] : [];
  const entry =
    cost + proceedsMinor === 0
      ? null
      : postJournalEntry(call, {
          date,
          reference: String(asset.asset_code),
          memo: entryNote('Disposal of {name}', { name }),
          source: { type: 'asset_disposal', id },
          lines: [
            ...received,
            { account: String(asset.accumulated_depreciation_account_id), debit: accumulated },
            { account: String(asset.asset_account_id), credit: cost },
            { account: AccountCode.AssetDisposal, debit: Math.max(-gain, 0), credit: Math.max(gain, 0) },
          ],
        });
  editMaster(call, 'fixed_asset', id, { status: 'disposed', disposed_date: date, disposal_entry_id: entry });
  return entry;
}

/** A month's charge is for its last day: what was sold before has none for that month. Gives what was taken back. */
function takeBackCharge(call: Call, id: string, soldOn: string): number {
  const month = soldOn.slice(0, 7);
  if (monthDays(month)?.end === soldOn) return 0;
  const run = call.book.get(
    `SELECT r.id, r.depreciation_minor, r.posted_entry_id, e.entry_date FROM depreciation_runs r
     JOIN journal_entries e ON e.id = r.posted_entry_id WHERE r.asset_id = ? AND r.period_id = ?`,
    [id, month],
  );
  if (!run) return 0;
  reverseJournalEntry(call, String(run.posted_entry_id), { date: String(run.entry_date) });
  call.book.run('DELETE FROM depreciation_runs WHERE id = ?', [String(run.id)]);
  return Number(run.depreciation_minor);
}

/** Takes an asset off the register that was entered wrongly. What was paid for it stays in the books. */
export function removeAsset(call: Call, id: string): void {
  const asset = findAsset(call, id);
  // What cost nothing and brought nothing has no disposal in the journal that could be taken back first.
  if (asset.disposal_entry_id) needActive(asset);
  const name = String(asset.name);
  if (Number(asset.runs) > 0) {
    refuse(409, 'ASSET_DEPRECIATED', ['Take the depreciation of {name} back in the journal first.', { name }]);
  }
  recordChange(call, { entity: 'fixed_asset', id, action: 'erase' });
  publishChange(call, 'fixed_asset', 'DELETE', id);
  call.book.run('DELETE FROM fixed_assets WHERE id = ?', [id]);
}

/** Takes a month's charge back: the month can be depreciated again. */
export function undoDepreciation(call: Call, runId: string): void {
  const run = call.book.get('SELECT asset_id FROM depreciation_runs WHERE id = ?', [runId]);
  if (!run) return;
  const id = String(run.asset_id);
  // After a sale of the asset it is too late: its profit was worked out with this depreciation.
  needActiveAsset(call, id);
  call.book.run('DELETE FROM depreciation_runs WHERE id = ?', [runId]);
  publishChange(call, 'fixed_asset', 'UPDATE', id);
}

/** The business still has the asset. */
export function undoDisposal(call: Call, id: string): void {
  editMaster(call, 'fixed_asset', id, { status: 'active', disposed_date: null, disposal_entry_id: null });
}
