import { chart } from '../../../packages/database/reads/ledger-totals.ts';
import { mayView } from '../../business/access.ts';
import { refusalOf } from '../../http/errors.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Tenant } from '../../store/businesses.ts';

/** A business in which the person may read reports, with their role there. */
export interface Entity {
  readonly tenant: Tenant;
  readonly role: string;
}

/** Every business whose books the person may see now, the one that was entered last first. */
export const entitiesOf = ({ people, session, businesses }: Call): Entity[] =>
  people.memberships(session.personId).flatMap(({ tenantId, role }) => {
    try {
      const tenant = businesses.openBusiness(tenantId);
      return mayView(tenant, role, '/ledger/trial-balance', undefined) ? [{ tenant, role }] : [];
    } catch (error) {
      // A business whose book can't be opened is left out, so that the others can be read.
      if (refusalOf(error).status === 503) return [];
      throw error;
    }
  });

export const tellEntity = ({ tenant: { id, name, currency } }: Entity) => ({ tenant_id: id, name, currency });

/** The named businesses, in this order. Whoever may not see all of them sees nothing of what they make together. */
export function needEntities(call: Call, tenantIds: readonly string[]): Entity[] {
  const known = entitiesOf(call);
  return tenantIds.map(
    (id) =>
      known.find(({ tenant }) => tenant.id === id) ??
      refuse(403, 'ENTITY_NOT_REPORTABLE', 'You may not read the reports of every business in this group.'),
  );
}

export const chartOf = ({ tenant }: Entity) => chart(tenant.book);
