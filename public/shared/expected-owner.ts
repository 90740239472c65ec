import { ApiError } from './api-error.ts';
import { type PageTargets, send } from './events.ts';
import type { TenantIdentity } from './tenant-identity.ts';

/** The server's codes for a browser that another tab has signed in to another business, or as somebody else. */
export type SessionTaken = 'TENANT_CHANGED' | 'PERSON_CHANGED';

/**
 * Says in a request for whom the page works, because all tabs of a browser share one session. Call it for every request
 * that is made in a person's name.
 */
export const expectedOwner = (
  owner: Partial<Pick<TenantIdentity, 'tenantId' | 'userId'>> | null | undefined,
): Record<string, string> => ({
  ...(owner?.tenantId && { 'X-Expected-Tenant': owner.tenantId }),
  ...(owner?.userId && { 'X-Expected-User': owner.userId }),
});

/** The headers that tell the server who asks: the person and business of the page, and on a phone the bearer of the sign-in. */
export const signedInHeaders = (): Record<string, string> => ({
  ...(globalThis.__ZARLEN_API_TOKEN && { Authorization: `Bearer ${globalThis.__ZARLEN_API_TOKEN}` }),
  ...expectedOwner(globalThis.ZarlenTenantSession?.context()),
});

export const isTaken = (code: unknown): code is SessionTaken => code === 'TENANT_CHANGED' || code === 'PERSON_CHANGED';

/**
 * Whether the session works for somebody else now. Such a refusal says nothing about what the person may do, or what there is.
 */
export const isSessionTaken = (error: unknown): boolean => error instanceof ApiError && isTaken(error.code);

/** Call it with every refusal of such a request: if the session was taken, the page says so. Gives the refusal back. */
export function noteSessionTaken(page: PageTargets, refusal: ApiError): ApiError {
  const { code } = refusal;
  if (isTaken(code)) send(page, 'zarlen:session-taken', code);
  return refusal;
}
