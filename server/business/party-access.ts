import type { Call } from '../http/route.ts';
import { checkAccess } from './access.ts';

/** A path that doesn't say whether it is about a customer or a supplier opens nothing that their own paths keep shut. */
export function needPartyRight(
  { tenant, role }: Pick<Call, 'tenant' | 'role'>,
  method: 'GET' | 'PUT',
  type: unknown,
  partyId?: unknown,
): void {
  const path = type === 'supplier' ? '/suppliers' : '/customers';
  checkAccess(tenant, role, method, partyId ? `${path}/${partyId}` : path, undefined);
}
