import { recordAccess } from '../business/audit.ts';
import type { Person } from '../store/people.ts';
import type { Session } from '../store/sessions.ts';
import { sessionCookie } from './cookie.ts';
import { refusalOf } from './errors.ts';
import { refuse } from './refusal.ts';
import { type OpenCall, Reply } from './route.ts';

/**
 * Signs a person in to the business that was open last, and answers with the session. Somebody who is signed in here
 * already and proves it again keeps session and business: other requests of the page are under way with them. A business
 * whose book is lost keeps nobody from the others.
 */
export function signIn(
  call: OpenCall,
  person: Person,
  { step, ...more }: { step?: number | undefined; [member: string]: unknown } = {},
): Reply {
  const { people, now, headers } = call;
  // Asked again: it may have ended while the password was being checked.
  const present = call.session && people.sessions.find(call.session.token, now);
  const sameCarrier = present?.carrier === (headers.platform === undefined ? 'cookie' : 'bearer');
  if (present?.personId === person.id && sameCarrier && !isLost(call, present)) {
    people.sessions.proved(present, now, step);
    keepPlace(call, present, now);
    return sessionAnswer(call, present, more);
  }

  const all = people.memberships(person.id);
  const last = all.find((one) => !isLost(call, one)) ?? all[0];
  // Not a 403: the page takes that for a wrong password.
  if (!last) refuse(409, 'NO_BUSINESS', 'You no longer belong to a business on this server.', { ended_for: person.id });
  const session = people.transaction(() => {
    // The browser's old cookie is replaced, so nobody could use that session again.
    if (present) people.sessions.end(present);
    people.entered(person.id, last.tenantId, now);
    const { platform } = headers;
    return people.sessions.start({ personId: person.id, tenantId: last.tenantId, platform, provedStep: step }, now);
  });
  keepPlace(call, session, now);
  void recordAccess(call, session, { entity: 'sign_in', action: 'create', after: { platform: session.platform } });
  return sessionAnswer(call, session, more);
}

/** Guesses of others at the same address won't shut this person out in this browser, and here nobody waits for robots elsewhere. */
function keepPlace({ people, headers }: OpenCall, { carrier, email, token }: Session, now: Date): void {
  people.tries.keepAddress(headers.address, now);
  if (carrier === 'cookie') people.tries.keepBrowser({ before: headers.browser, token }, now, email);
}

/** Whether a business's book can't be opened, so that nobody can work there until it is put back from a copy. */
function isLost({ businesses }: OpenCall, { tenantId }: { readonly tenantId: string }): boolean {
  try {
    businesses.openBusiness(tenantId);
    return false;
  } catch (error) {
    return refusalOf(error).status === 503;
  }
}

/** Who is signed in where. A browser gets its token as a cookie; only the phone application reads it. */
export function sessionAnswer(
  { businesses, headers }: OpenCall,
  session: Session,
  more: Record<string, unknown> = {},
): Reply {
  const { personId, tenantId, role, token, carrier } = session;
  const user = { id: personId, tenant_id: tenantId, shop_name: businesses.openBusiness(tenantId).name, role };
  return carrier === 'bearer'
    ? new Reply({ user, token, ...more })
    : new Reply({ user, ...more }, { headers: { 'set-cookie': sessionCookie(token, headers.isEncrypted) } });
}
