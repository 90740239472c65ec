/*
 * Builds the movement of fixed assets through a period, class by class: cost and depreciation at
 * the start, what was added, what left and what remains. One row per asset is read with its
 * depreciation already split into before and within the period, and the classes are sums over
 * those rows. Along with the lines go the total book value and the ids of the accounts behind the
 * assets.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import type { Period } from './financial-statements.ts';

/** One thing of the register. Amounts are minor units. */
interface Asset {
  readonly kind: string;
  readonly months: number;
  readonly acquired: string;
  /**
   * Null while no disposal is recorded. A day after the period's end still counts as held in that
   * period.
   */
  readonly disposed: string | null;
  readonly cost: bigint;
  /** Depreciation posted before the period, and in it. */
  readonly earlier: bigint;
  readonly charge: bigint;
  /** Where its cost and its depreciation stand. */
  readonly accounts: readonly string[];
}

/** What each class of the asset register cost and lost in a period, and what all of it is worth at the end. */
export function readAssetClasses(call: LedgerCall, { from, to }: Period) {
  const known = readAssets(call, { from, to });
  // An asset disposed of before the period has no place in the classes, but its accounts are still
  // among accountIds, which are taken from all known assets.
  const assets = known.filter(({ disposed }) => disposed === null || disposed >= from);
  const money = moneyWriter(call);
  const kinds = [...new Set(assets.map(({ kind }) => kind))].sort();
  let bookValue = 0n;
  const lines = kinds.map((kind) => {
    const own = assets.filter((asset) => asset.kind === kind);
    const there = own.filter(({ acquired }) => acquired < from);
    const gone = own.filter(({ disposed }) => disposed !== null && disposed <= to);
    const costOf = (some: readonly Asset[]) => sum(some.map(({ cost }) => cost));
    // Nothing acquired after the period is read, so whatever wasn't there at the start is an
    // addition. An asset bought and disposed of within the period counts in both additions and
    // disposals, and cancels out at the close.
    const [costOpening, additions, disposals] = [costOf(there), costOf(own) - costOf(there), costOf(gone)];
    const opening = sum(own.map(({ earlier }) => earlier));
    const charge = sum(own.map((asset) => asset.charge));
    const onDisposals = sum(gone.map((asset) => asset.earlier + asset.charge));
    // With cost 1000 at the start, 500 added and 300 disposed of, 1200 remains. With depreciation
    // of 400 before, 100 in the period and 250 on the disposals, 250 remains, and the class
    // carries 950.
    const [costClosing, closing] = [costOpening + additions - disposals, opening + charge - onDisposals];
    bookValue += costClosing - closing;
    return {
      class: kind,
      depreciation: methodOf(own),
      cost_opening: money(costOpening),
      additions: money(additions),
      disposals_cost: money(disposals),
      cost_closing: money(costClosing),
      depreciation_opening: money(opening),
      depreciation_charge: money(charge),
      depreciation_on_disposals: money(onDisposals),
      depreciation_closing: money(closing),
      carrying_opening: money(costOpening - opening),
      carrying_closing: money(costClosing - closing),
    };
  });
  return { classes: lines, bookValue, accountIds: known.flatMap(({ accounts }) => accounts) };
}

function readAssets({ book, tenant }: LedgerCall, { from, to }: Period): Asset[] {
  // The left joins keep assets that have no depreciation run. A run without a posted entry has no
  // date to compare and adds 0 to both sums, as does one posted after the period.
  const rows = book.all(
    `SELECT a.acquisition_date, a.disposed_date, a.useful_life_months, a.cost_minor, s.category, s.written_down_minor,
       a.asset_account_id, a.accumulated_depreciation_account_id,
       CAST(SUM(CASE WHEN e.entry_date < ?2 THEN r.depreciation_minor ELSE 0 END) AS TEXT) AS earlier,
       CAST(SUM(CASE WHEN e.entry_date BETWEEN ?2 AND ?3 THEN r.depreciation_minor ELSE 0 END) AS TEXT) AS charge
     FROM fixed_assets a
     LEFT JOIN server_fixed_assets s ON s.id = a.id
     LEFT JOIN depreciation_runs r ON r.asset_id = a.id
     LEFT JOIN journal_entries e ON e.id = r.posted_entry_id
     WHERE a.tenant_id = ?1 AND a.acquisition_date <= ?3 GROUP BY a.id`,
    [tenant.id, from, to],
  );
  // What was already written down counts as earlier depreciation, on top of the runs posted before
  // the period. An asset without a category goes to the class Other.
  return rows.map((row) => ({
    kind: String(row.category ?? 'Other'),
    months: Number(row.useful_life_months),
    acquired: String(row.acquisition_date),
    disposed: row.disposed_date === null ? null : String(row.disposed_date),
    cost: BigInt(String(row.cost_minor)),
    earlier: BigInt(String(row.earlier ?? 0)) + BigInt(Number(row.written_down_minor ?? 0)),
    charge: BigInt(String(row.charge ?? 0)),
    accounts: [String(row.asset_account_id), String(row.accumulated_depreciation_account_id)],
  }));
}

/**
 * Needs at least one asset, which holds because each class comes from an asset in it. Lives of 36
 * and 60 months read "36 to 60 months"; equal lives are given once.
 */
function methodOf(assets: readonly Asset[]): string {
  const lives = assets.map(({ months }) => months);
  const [shortest, longest] = [Math.min(...lives), Math.max(...lives)];
  return `Straight line, ${shortest === longest ? shortest : `${shortest} to ${longest}`} months`;
}
