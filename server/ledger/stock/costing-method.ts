import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { editMaster } from '../masters.ts';
import { hasMoved } from './stock.ts';

/** How the business works out what sold goods had cost. Every product carries it, to the devices too. */
export const costingMethod = ({ book }: Pick<LedgerCall, 'book'>): string =>
  String(book.get('SELECT costing_method FROM server_ledger')?.costing_method);

/** Chooses the method, before the first stock comes in: later it would restate costs that were reported already. */
export function chooseCostingMethod(call: Call, method: string): void {
  const { book, tenant } = call;
  const before = costingMethod(call);
  if (method === before) return;
  if (hasMoved(call)) {
    refuse(409, 'COSTING_METHOD_FIXED', 'Goods were bought or sold already, so this stays as it is.');
  }
  book.run('UPDATE server_ledger SET costing_method = ?', [method]);
  const products = book.all("SELECT id FROM products WHERE tenant_id = ? AND sync_state <> 'deleted'", [tenant.id]);
  for (const { id } of products) editMaster(call, 'product', String(id), { costing_method: method });
  recordChange(call, {
    entity: 'setting',
    id: tenant.id,
    action: 'update',
    before: { costing_method: before },
    after: { costing_method: method },
  });
}
