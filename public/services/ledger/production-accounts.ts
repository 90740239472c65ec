import { AccountCode } from '../../../packages/accounting-core/chart.ts';

export interface ProductionAccount {
  readonly key: string;
  readonly label: string;
  readonly code: string;
  readonly type: string;
  /** Under which it is created where the chart lacks it. Stock has its account already, one for all goods. */
  readonly name?: string;
}

/** What production posts to, and where most businesses have it. */
export const PRODUCTION_ACCOUNTS: readonly ProductionAccount[] = [
  {
    key: 'default_wip_account_id',
    label: 'Work in progress',
    code: '1250',
    type: 'Asset',
    name: 'Work in Progress',
  },
  { key: 'default_inventory_account_id', label: 'Raw material inventory', code: AccountCode.Inventory, type: 'Asset' },
  {
    key: 'default_finished_goods_account_id',
    label: 'Finished goods inventory',
    code: AccountCode.Inventory,
    type: 'Asset',
  },
  {
    key: 'default_labor_payable_account_id',
    label: 'Production wages payable',
    code: '2210',
    type: 'Liability',
    name: 'Production Wages Payable',
  },
  {
    key: 'default_overhead_applied_account_id',
    label: 'Overhead applied',
    code: '5900',
    type: 'Expense',
    name: 'Manufacturing Overhead Applied',
  },
];
