import { localAgingOfParties } from '../../../packages/database/reads/ageing-party.ts';
import { AGEING_BANDS } from '../../../packages/shared/ageing-bands.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { Migration } from '../../store/migrations.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { allParties, type PartyType } from '../parties.ts';

/** What payments settled before the server kept it for itself; devices were told. */
export const settledBefore: Migration = {
  id: '2026-12-28 what payments settled',
  sql: `
    INSERT OR IGNORE INTO payment_allocation_history (tenant_id, payment_id, server_seq, received_at, allocations)
    SELECT p.tenant_id, f.entity_id, f.seq, f.received_at, json_extract(f.payload, '$.allocations')
    FROM server_feed f JOIN payments p ON p.id = f.entity_id WHERE f.kind = 'payment' AND f.operation <> 'DELETE'`,
};

/** Who owes the business at the end of a day, or is owed by it, and for how long. Devices age their own book by the same code. */
export function readPartyAgeing(call: LedgerCall, type: PartyType, day = call.today) {
  const { book, tenant } = call;
  const money = moneyWriter(call);
  const ages = localAgingOfParties(book, type === 'customer', day, tenant.currency);
  const rows = allParties(call, type).flatMap(({ id, display_name }) => {
    const bands = (ages.get(String(id)) ?? []).map(BigInt);
    if (bands.every((minor) => minor === 0n)) return [];
    return {
      [`${type}_id`]: id,
      [`${type}_name`]: display_name,
      ...Object.fromEntries(AGEING_BANDS.map((band, at) => [band[type], money(bands[at])])),
      total: money(sum(bands)),
    };
  });
  return { source: 'ledger', currency: tenant.currency, as_of: day, rows };
}
