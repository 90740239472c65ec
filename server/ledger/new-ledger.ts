import { DEFAULT_CHART } from '../../packages/accounting-core/chart.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster } from './masters.ts';
import { startTaxes } from './tax/tax-moves.ts';

/** Gives a business what every posting needs: the chart of accounts, a place for its stock, and where it is taxed. */
export function startLedger(call: LedgerCall): void {
  const { currency } = call.tenant;
  for (const { code, name, type, isControl } of DEFAULT_CHART) {
    createMaster(call, 'account', uuidv7(), { code, name, type, is_control: isControl ? 1 : 0, currency });
  }
  createMaster(call, 'warehouse', uuidv7(), { code: 'MAIN', name: 'Main store', is_default: 1 });
  startTaxes(call);
}

/** Whether the business has its accounts: the books of earlier releases kept none. */
export const hasLedger = ({ book }: Pick<LedgerCall, 'book'>): boolean =>
  book.get('SELECT 1 FROM accounts LIMIT 1') !== undefined;
