import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { chooseModules, dropModule, enabledModules } from '../../business/modules.ts';
import { needPermission } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { isSystemAccount, liveAccount } from '../accounts/accounts.ts';
import { accountByCode } from '../accounts/journal.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { taxAccounts } from '../tax/tax-accounts.ts';

/** What production posts to, and which type of account each of them is. */
const ACCOUNTS = {
  default_wip_account_id: 'Asset',
  default_inventory_account_id: 'Asset',
  default_finished_goods_account_id: 'Asset',
  default_labor_payable_account_id: 'Liability',
  default_overhead_applied_account_id: 'Expense',
} as const;

type AccountName = keyof typeof ACCOUNTS;

export const PRODUCTION_ACCOUNTS = Object.keys(ACCOUNTS) as AccountName[];

export type ProductionSettings = Readonly<
  Partial<Record<AccountName, string | null | undefined>> & { planning_horizon_days?: number | undefined }
>;

/**
 * A business that makes goods has the module on. An account that went out of use since has to be chosen anew, and so has one
 * that is kept for tax, money or parties: earlier releases took those.
 */
export function readProductionSettings(call: LedgerCall) {
  const row = call.book.get('SELECT settings FROM server_production_settings');
  const kept: ProductionSettings = row ? JSON.parse(String(row.settings)) : {};
  const inUse = (name: AccountName) => {
    const id = kept[name];
    const account = id && findMaster(call, 'account', id);
    return account && account.sync_state !== 'deleted' && takes(call, name, account) ? id : null;
  };
  return {
    ...Object.fromEntries(PRODUCTION_ACCOUNTS.map((name) => [name, inUse(name)])),
    planning_horizon_days: kept.planning_horizon_days ?? 30,
    enabled: enabledModules(call.book).includes(MODULE),
  };
}

export function saveProductionSettings(call: Call, settings: ProductionSettings, isOn: boolean): void {
  const stock = accountByCode(call, AccountCode.Inventory);
  for (const name of PRODUCTION_ACCOUNTS) {
    const id = settings[name];
    if (!id) continue;
    const account = liveAccount(call, id);
    // What stock is worth follows from its movements, whatever they are for.
    if (isForStock(name) && id !== stock) {
      refuse(422, 'STOCK_ACCOUNT', 'Materials and finished goods stand on 1200 Inventory, as all stock does.');
    }
    if (!takes(call, name, account)) {
      const type = ACCOUNTS[name].toLowerCase();
      refuse(422, 'PRODUCTION_ACCOUNT', [
        '{name} is no {type} account to which production can post.',
        { name: String(account.name), type: [type] },
      ]);
    }
  }
  call.book.run(
    'INSERT INTO server_production_settings VALUES (1, ?) ON CONFLICT DO UPDATE SET settings = excluded.settings',
    [JSON.stringify(settings)],
  );
  switchProduction(call, isOn);
}

const isForStock = (name: AccountName): boolean =>
  name === 'default_inventory_account_id' || name === 'default_finished_goods_account_id';

/** Whether production may post this part of the cost to the account. */
const takes = (call: LedgerCall, name: AccountName, account: SqlRow): boolean =>
  account.type === ACCOUNTS[name] && account.active === 1 && (isForStock(name) || !isKeptFor(call, account));

/** Whether a balance is held against something else, such as the tax report, a bank statement or what parties owe. */
function isKeptFor(call: LedgerCall, account: SqlRow): boolean {
  if (account.is_control === 1) return true;
  if (account.type === 'Expense') return false;
  const isMoney = moneyAccountsEver(call).some(({ id }) => id === account.id);
  return isMoney || isSystemAccount(account) || taxAccounts(call).has(account.id);
}

export function switchProduction(call: Call, isOn: boolean): void {
  const modules = enabledModules(call.book);
  if (modules.includes(MODULE) === isOn) return;
  needPermission(call.role, 'settings.manage', 'Only the owner or an administrator can switch modules.');
  if (isOn) chooseModules(call, [...modules, MODULE]);
  else dropModule(call, MODULE);
}

/** The account for one part of the cost; refused until somebody has chosen it. */
export function productionAccount(call: LedgerCall, name: AccountName): string {
  const id = (readProductionSettings(call) as ProductionSettings)[name];
  return id ?? refuse(409, 'PRODUCTION_ACCOUNTS', 'Choose the accounts that production posts to first.');
}

const MODULE = 'manufacturing';

export const productionSettingsMigration: Migration = {
  id: '2026-12-27 production settings',
  sql: `CREATE TABLE server_production_settings (
    only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
    settings TEXT NOT NULL
  )`,
};
