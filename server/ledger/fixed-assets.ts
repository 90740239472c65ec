import { divRound } from '../../packages/shared/decimal.ts';
import { refuse } from '../http/refusal.ts';
import { moneyWriter } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster } from './masters.ts';
import { nextCode } from './next-code.ts';

/** A thing that the business uses for years. Entering it posts nothing: what it cost was posted when it was bought. */
export interface NewAsset {
  readonly name: string;
  readonly category?: string | undefined;
  readonly acquiredOn: string;
  readonly inServiceOn?: string | undefined;
  readonly costMinor: number;
  /** Worth at the end of its life. */
  readonly residualMinor: number;
  readonly lifeMonths: number;
  /** The journal entry with which it was bought. */
  readonly acquisitionEntryId?: string | undefined;
}

/** Takes the asset up under the next code of the register. */
export function registerAsset(call: LedgerCall, id: string, asset: NewAsset): void {
  const { book, tenant } = call;
  const { name, category, acquiredOn, inServiceOn = acquiredOn, acquisitionEntryId = null } = asset;
  if (asset.costMinor < 0 || asset.residualMinor < 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount of zero or more.');
  if (asset.residualMinor > asset.costMinor) {
    refuse(422, 'RESIDUAL_ABOVE_COST', 'What an asset is worth at the end cannot exceed its cost.');
  }
  if (inServiceOn < acquiredOn) refuse(422, 'IN_SERVICE_DATE', 'An asset is in use from its purchase on, not before.');
  if (
    acquisitionEntryId &&
    !book.get("SELECT 1 FROM journal_entries WHERE id = ? AND state = 'final'", [acquisitionEntryId])
  ) {
    refuse(404, 'JOURNAL_ENTRY_NOT_FOUND', 'There is no such journal entry.');
  }
  const account = (code: string) =>
    String(book.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, code])?.id);
  const codes = book.all('SELECT asset_code FROM fixed_assets WHERE tenant_id = ?', [tenant.id]);
  createMaster(call, 'fixed_asset', id, {
    asset_code: nextCode(
      codes.map(({ asset_code }) => String(asset_code)),
      'FA-',
    ),
    name: name.trim(),
    category: category?.trim() || null,
    acquisition_date: acquiredOn,
    in_service_date: inServiceOn,
    cost_minor: asset.costMinor,
    residual_minor: asset.residualMinor,
    useful_life_months: asset.lifeMonths,
    currency: tenant.currency,
    asset_account_id: account('1500'),
    accumulated_depreciation_account_id: account('1590'),
    depreciation_expense_account_id: account('6400'),
    acquisition_entry_id: acquisitionEntryId,
  });
}

/** The register, with what each asset is still worth in the books. */
export function listAssets(call: LedgerCall, { status, id }: { status?: string | undefined; id?: string } = {}) {
  const money = moneyWriter(call);
  const rows = call.book.all(
    `SELECT a.*, s.category, s.acquisition_entry_id,
       (SELECT COALESCE(SUM(depreciation_minor), 0) FROM depreciation_runs r WHERE r.asset_id = a.id) AS accumulated
     FROM fixed_assets a JOIN server_fixed_assets s ON s.id = a.id
     WHERE a.tenant_id = ?1 AND (?2 IS NULL OR a.status = ?2) AND (?3 IS NULL OR a.id = ?3) ORDER BY a.asset_code`,
    [call.tenant.id, status ?? null, id ?? null],
  );
  return rows.map((row) => {
    const [cost, residual, accumulated] = [row.cost_minor, row.residual_minor, row.accumulated].map(Number) as Triple;
    const monthly = Number(divRound(BigInt(cost - residual), BigInt(Number(row.useful_life_months))));
    return {
      id: String(row.id),
      asset_code: row.asset_code,
      name: row.name,
      category: row.category,
      purchase_date: row.acquisition_date,
      in_service_date: row.in_service_date,
      useful_life_months: row.useful_life_months,
      currency: row.currency,
      cost: money(cost),
      salvage_value: money(residual),
      accumulated_depreciation: money(accumulated),
      book_value: money(cost - accumulated),
      monthly_depreciation: money(Math.min(monthly, cost - residual - accumulated)),
      status: row.status,
      disposal_date: row.disposed_date,
      disposal_entry_id: row.disposal_entry_id,
      acquisition_entry_id: row.acquisition_entry_id,
    };
  });
}

type Triple = [number, number, number];
