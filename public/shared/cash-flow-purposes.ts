import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { cashFlowSources } from '../../packages/database/posting/post-entry.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { sum } from '../../packages/shared/decimal.ts';
import type { FlowSource, FlowSources } from './cash-flow.ts';
import { cashFlowBand, type FlowAccount } from './cash-flow-band.ts';

/** The accounts for advances. An advance has the purpose of the documents to which it is applied. */
const ADVANCES: readonly string[] = [AccountCode.SupplierAdvances, AccountCode.CustomerAdvances];

export const accountOf = ({ code, name, type }: SqlRow): FlowAccount => ({
  code: String(code),
  name: String(name),
  type: String(type),
  control: ADVANCES.includes(String(code)),
});

/**
 * What the money of each entry with a customer or supplier was for: the purposes of the documents that it settled, at once or
 * later. Money without a document counts as trade: on account, for an opening balance, or a credit that is paid out.
 */
export function settledPurposes(db: SqliteLike, tenantId: string, lines: readonly SqlRow[]) {
  const trade = lines.filter((line) => !cashFlowBand(accountOf(line)));
  const codes = [...new Set(trade.map(({ code }) => String(code)))];
  const settled = new Map<unknown, bigint>();
  for (const { entry_id, debit, credit } of trade) {
    settled.set(entry_id, (settled.get(entry_id) ?? 0n) + BigInt(String(debit)) + BigInt(String(credit)));
  }

  return ({ entry_id, source_type, source_id, currency }: SqlRow, noted: FlowSources | undefined): FlowSources => {
    const amount = settled.get(entry_id);
    if (amount === undefined) return {};
    const isLater = source_type === 'payment' && allocated(noted?.sources) < amount && isPayment(source_id);
    const later = isLater ? cashFlowSources(db, tenantId, String(source_id), String(currency)) : [];
    const sources: FlowSource[] = (later.length > 0 ? later : (noted?.sources ?? [])).map((source) =>
      source.components?.length ? source : { ...source, ...TRADE },
    );
    const rest = amount - allocated(sources);
    if (rest > 0n) sources.push({ allocationMinor: rest, ...TRADE });
    return { sources, controlAmounts: Object.fromEntries(codes.map((code) => [code, allocated(sources)])) };
  };

  function isPayment(id: unknown): boolean {
    const live = "SELECT 1 FROM payments WHERE id = ? AND tenant_id = ? AND sync_state <> 'deleted'";
    return db.get(live, [String(id), tenantId]) !== undefined;
  }
}

const TRADE = { components: [{ band: 'Operating', weightMinor: 1 }] };

const allocated = (sources: readonly FlowSource[] = []): bigint =>
  sum(sources.map(({ allocationMinor }) => BigInt(allocationMinor)));
