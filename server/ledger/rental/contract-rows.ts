import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { AgreementRow } from '../../../public/modules/rental/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { changeVersion, needLatest } from '../versions.ts';

/** All contracts; first those that somebody still has to do with. */
export const CONTRACTS = listOf(
  'server_rental_contracts',
  {
    columns: 'r.*, a.identity AS asset_identity, p.display_name AS customer_name',
    join: 'JOIN server_rental_assets a ON a.id = r.asset_id JOIN parties p ON p.id = r.customer_id',
    search: ['r.title', 'a.identity', 'p.display_name'],
    order: "r.status IN ('closed', 'cancelled'), r.start_date DESC, r.rowid DESC",
  },
  () =>
    (row): ReadAs<AgreementRow> =>
      tell(row, 'id version title asset_identity customer_name status start_date end_date checkout_date return_date'),
);

export const findContract = (call: LedgerCall, id: string): SqlRow =>
  CONTRACTS.find(call, id) ?? refuse(404, 'CONTRACT_NOT_FOUND', 'There is no such rental agreement.');

/** The agreement, unless somebody else changed it since the person read it. */
export function latestContract(call: LedgerCall, id: string, seen: number): SqlRow {
  const contract = findContract(call, id);
  needLatest(contract.title, Number(contract.version), seen);
  return contract;
}

/** What belongs to an agreement, such as its deposit, makes it another version too. */
export const changeContract = (
  call: Call,
  contract: SqlRow,
  terms: Parameters<typeof changeVersion>[3],
  reason: string,
): void =>
  changeVersion(
    call,
    { entity: 'rental_contract', table: 'server_rental_contracts', name: String(contract.title) },
    contract,
    terms,
    { seen: undefined, reason },
  );
