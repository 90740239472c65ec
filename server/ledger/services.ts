/*
 * Keeps the services of a business in the table `server_services`: lists, finds, adds and changes
 * them, and shapes each row for the devices. Both writes check the accounts first, then store the
 * terms, then wake the tenant's listeners for 'tax'. A listed, a found and a just changed service
 * all pass through `tellService`, so they have the same shape.
 */
import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import type { ServiceRow } from '../../public/modules/services/service-row.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import { recordChange } from '../business/audit.ts';
import { listOf } from '../http/list.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { liveAccount } from './accounts/accounts.ts';
import { majorText } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { tell } from './record.ts';
import { wake } from './sync/listeners.ts';
import { changeVersion } from './versions.ts';

/** Work that a business sells or buys, by the names of its columns. */
export interface ServiceTerms {
  readonly code: string | null;
  readonly name: string;
  readonly description: string | null;
  readonly pricing_model: 'fixed' | 'hourly' | 'quote';
  readonly price_minor: number;
  readonly hourly_rate_minor: number;
  readonly duration_minutes: number | null;
  readonly revenue_account_id: string | null;
  readonly expense_account_id: string | null;
  /**
   * Kept as a number because SQLite has no boolean type; `tellService` makes a boolean of it.
   */
  readonly taxable: 0 | 1;
}

/**
 * Two services may share a name, so the id settles their order and pages of the list stay stable.
 */
export const SERVICES = listOf(
  'server_services',
  { search: ['r.code', 'r.name'], codes: ['r.code'], order: 'r.name COLLATE NOCASE, r.id' },
  (call) => (row) => tellService(call, row),
);

/**
 * Hands back the empty result when there is no such row, where `changeService` refuses instead.
 */
export function findService(call: LedgerCall, id: string) {
  const row = SERVICES.find(call, id);
  return row && tellService(call, row);
}

export function addService(call: Call, id: string, terms: ServiceTerms): void {
  // Comes before the insert, so a wrong account stops the call before anything is written.
  checkAccounts(call, terms);
  insert(call.book, 'server_services', { id, ...terms });
  recordChange(call, { entity: 'service', id, action: 'create', after: { ...terms } });
  wake(call.tenant.id, 'tax');
}

/** Changes these terms of a service, unless somebody else did since the person read it. */
export function changeService(call: Call, id: string, terms: Partial<ServiceTerms>, seen?: number) {
  // The row as it stands serves three ends below: to refuse an unknown id, to compare the terms
  // with it, and to hand the earlier state to `changeVersion`.
  const row = SERVICES.find(call, id);
  if (!row) refuse(404, 'SERVICE_NOT_FOUND', 'There is no such service.');
  // Comes before the comparison, so terms that name an account out of use are refused even if they
  // equal what is stored.
  checkAccounts(call, terms);
  // Nothing has changed, as for most services in a list that is imported again.
  if (Object.entries(terms).every(([column, value]) => row[column] === value)) return tellService(call, row);
  // Reached only if at least one given term differs; empty terms count as no change. The name is
  // the one from before the change, also when the terms bring a new one.
  const service = { entity: 'service', table: 'server_services', name: String(row.name) };
  changeVersion(call, service, row, { ...terms }, { seen });
  wake(call.tenant.id, 'tax');
  // Read again, because `row` still holds the old values and the old version.
  return findService(call, id);
}

/** Devices refuse a list in which one service has no exact price, so a quoted one is told as zero. */
function tellService(call: LedgerCall, row: SqlRow) {
  const price = majorText(call, String(row.price_minor));
  const hourlyRate = majorText(call, String(row.hourly_rate_minor));
  return {
    ...tell(row, 'id code name description pricing_model duration_minutes revenue_account_id expense_account_id'),
    id: String(row.id),
    name: String(row.name),
    revenue_account_id: row.revenue_account_id === null ? null : String(row.revenue_account_id),
    price,
    price_exact: price,
    hourly_rate: hourlyRate,
    hourly_rate_exact: hourlyRate,
    currency: call.tenant.currency,
    taxable: row.taxable === 1,
    active: true,
    version: Number(row.version),
  } satisfies ReadAs<ServiceRow>;
}

/**
 * Takes partial terms, so a change checks just the accounts that it names.
 */
function checkAccounts(call: Call, { revenue_account_id, expense_account_id }: Partial<ServiceTerms>): void {
  const given = [
    [revenue_account_id, 'Income'],
    [expense_account_id, 'Expense'],
  ] as const;
  for (const [id, type] of given) {
    // An account that is null, left out or empty is no error: a service may do without either.
    if (!id) continue;
    const account = liveAccount(call, id);
    // Both must hold: an Expense account given for income is refused, and so is an Income account
    // whose `active` is 0.
    if (account.type !== type || account.active !== 1) {
      refuse(422, 'SERVICE_ACCOUNT_TYPE', [
        '{name} is no {type} account that is in use.',
        { name: String(account.name), type: [type.toLowerCase()] },
      ]);
    }
  }
}
