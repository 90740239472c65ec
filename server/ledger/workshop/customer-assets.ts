import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Asset, AssetRow } from '../../../public/modules/workshop/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { needListed } from '../parties.ts';
import { tell } from '../record.ts';
import { changeVersion } from '../versions.ts';

/** Customers' vehicles and equipment that a workshop works on. They belong to the customers, and are in no account. */

export const ASSETS = listOf(
  'server_customer_assets',
  {
    columns: 'r.*, p.display_name AS customer_name',
    join: 'JOIN parties p ON p.id = r.customer_id',
    search: ['r.identity', 'r.description', 'p.display_name'],
    order: 'r.active DESC, r.identity COLLATE NOCASE, r.rowid',
  },
  () =>
    (row): ReadAs<AssetRow> =>
      tell(row, 'id version identity customer_name active'),
);

const findAsset = (call: LedgerCall, id: string): SqlRow =>
  ASSETS.find(call, id) ?? refuse(404, 'CUSTOMER_ASSET_NOT_FOUND', 'There is no such customer asset.');

/** One that new work can be done on. */
export function activeAsset(call: LedgerCall, id: string): SqlRow {
  const asset = findAsset(call, id);
  if (asset.active !== 1) {
    refuse(409, 'CUSTOMER_ASSET_ARCHIVED', ['{name} is archived.', { name: String(asset.identity) }]);
  }
  return asset;
}

/** The asset with the latest work on it. */
export function readAsset(call: LedgerCall, id: string) {
  const history = call.book.all(
    'SELECT id, title, status FROM server_work_orders WHERE asset_id = ? ORDER BY rowid DESC LIMIT 20',
    [id],
  );
  return {
    ...tell(
      findAsset(call, id),
      'id version customer_id customer_name kind identity description active archive_reason',
    ),
    history: history.map((order) => tell(order, 'id title status')),
  } satisfies ReadAs<Asset>;
}

interface NewAsset {
  readonly customer_id: string;
  readonly kind: string;
  readonly identity: string;
  readonly description: string;
}

export function addAsset(call: Call, id: string, terms: NewAsset): void {
  needListed(call, terms.customer_id, 'customer');
  insert(call.book, 'server_customer_assets', { id, ...terms });
  recordChange(call, { entity: 'customer_asset', id, action: 'create', after: { ...terms } });
}

/** Archives a customer's asset: it takes no new work any more, and what was begun on it goes on. */
export function archiveAsset(
  call: Call,
  id: string,
  { expected_version: seen, reason }: { readonly expected_version: number; readonly reason: string },
) {
  const asset = activeAsset(call, id);
  const entity = { entity: 'customer_asset', table: 'server_customer_assets', name: String(asset.identity) };
  changeVersion(call, entity, asset, { active: 0, archive_reason: reason }, { seen });
  return readAsset(call, id);
}
