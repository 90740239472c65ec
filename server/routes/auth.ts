/*
 * Signs people in and out, founds new businesses, recovers accounts and moves a session between
 * businesses. With two-step sign-in, login gives only a token, and the session comes from
 * `/auth/mfa/verify`. Guesses at passwords and codes are begun with `people.tries` before the
 * check and marked right after it. Passwords are hashed before a transaction starts, as nothing
 * may wait inside one. New sessions come from `signIn`, whichever way a person got in.
 */
import { randomUUID } from 'node:crypto';
import { businessDay } from '../../packages/shared/business-day.ts';
import { countryOf } from '../../packages/shared/countries.ts';
import { recordAccess } from '../business/audit.ts';
import { enabledModules } from '../business/modules.ts';
import { storedSetting } from '../business/settings.ts';
import { answerOnce } from '../http/answer-once.ts';
import { sessionCookie } from '../http/cookie.ts';
import { refusalOf } from '../http/errors.ts';
import { checkPassphrase } from '../http/passphrase.ts';
import { email, oneOf, optional, record, text } from '../http/read.ts';
import { country, currency, timeZone, zoneOfCountry } from '../http/read-place.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, type OpenCall, post, Reply } from '../http/route.ts';
import { sessionAnswer, signIn } from '../http/signed-in.ts';
import { percent } from '../ledger/tax/read-tax.ts';
import { startCharging } from '../ledger/tax/tax-moves.ts';
import type { Businesses } from '../store/businesses.ts';
import { normalEmail, type People, type Person } from '../store/people.ts';
import { newToken } from '../store/secrets.ts';
import type { Session } from '../store/sessions.ts';

/** Getting in and out: passwords, two-step codes, new businesses, recovery, and the way from one business to another. */

const password = text(1000);
const code = text(100);
/** An empty choice of a form is none. */
const blank = <T>(reader: (value: unknown) => T) => optional((value) => (value === '' ? undefined : reader(value)));

/** Whether this person is the only owner. The business keeps one owner's name, and nobody else may be shown under it. */
const isOnlyOwner = ({ staff }: People, { tenantId, personId }: Session): boolean =>
  staff.list(tenantId).every(({ role, ...member }) => (role === 'owner') === (member.personId === personId));

const newBusiness = record({
  email,
  password,
  shop_name: text(200, { min: 1 }),
  country_code: blank(country),
  subdivision: blank(text(100)),
  registration_status: blank(oneOf('unconfigured', 'not_registered', 'registered')),
  sales_tax_percent: optional(percent),
  currency: blank(currency),
  timezone: blank(timeZone),
});

export default defineRoutes(
  post(
    '/auth/login',
    { who: 'anyone', body: record({ email: text(254), password }), ownWrites: true },
    async (call) => {
      const { people, body, headers, now } = call;
      // Tries are counted under the normal form of the address, so that another spelling of it
      // doesn't start a new count.
      const account = normalEmail(body.email);
      const guess = people.tries.begin('login', account, headers, now);
      const person = await people.prove({ email: body.email }, body.password);
      if (!person) {
        // Noted after the answer is sent, so that it takes no longer for an address that has an account.
        setImmediate(() => noteRefused(call, people.find(body)));
        // The same words for an unknown address and a wrong password, so the answer doesn't tell
        // which of the two it was.
        refuse(401, 'LOGIN_REFUSED', 'That email and password were not accepted.');
      }
      guess.right();
      // With two-step sign-in there is no session yet. The token only remembers whose password was
      // accepted, until the code arrives at `/auth/mfa/verify`.
      if (!people.secondStep.enabledAt(person.id)) return signIn(call, person);
      return { mfa_required: true, mfa_token: people.secondStep.ask(person.id, now) };
    },
  ),

  post('/auth/mfa/verify', { who: 'anyone', body: record({ mfa_token: text(100), code }) }, (call) => {
    const { people, body, headers, now } = call;
    const id = people.secondStep.asked(body.mfa_token, now);
    // A token that is no longer known and a person who is no longer there end in the same refusal:
    // start again with the password.
    const person = id === undefined ? undefined : people.find({ id });
    if (!person) refuse(409, 'MFA_EXPIRED', 'This sign-in took too long. Enter your password again.');
    const guess = people.tries.begin('code', person.id, headers, now);
    const proof = people.secondStep.judge(person.id, body.code, now);
    // Noted before the next line, since `refuse` throws and nothing after it would run.
    if (!proof) noteRefused(call, person);
    if (!proof) refuse(422, 'MFA_CODE_REJECTED', 'That code was not accepted. Enter the code that is showing now.');
    guess.right();
    // The token is used up only by an accepted code. After a typing error the person can send
    // another code with the same token.
    people.secondStep.answered(body.mfa_token);
    return signIn(call, person, { step: proof.step, recovery_codes_remaining: proof.recoveryCodesLeft });
  }),

  post('/auth/signup', { who: 'anyone', body: newBusiness, ownWrites: true }, (call) =>
    answerOnce(call, call.body, (keep) => signUp(call, keep)),
  ),

  post(
    '/auth/recover',
    { who: 'anyone', body: record({ email: text(254), code, new_password: password }), ownWrites: true },
    async (call) => {
      const { people, body, headers, now } = call;
      // Checked before a try is begun, so a new password that is too weak costs no guess at the
      // recovery code.
      checkPassphrase(body.new_password, body.email);
      const guess = people.tries.begin('recovery', normalEmail(body.email), headers, now);
      const answer = await answerOnce(call, body, async (keep) => {
        // Hashing has to be awaited, and the transaction below runs in one go, so the hash must be
        // ready before it.
        const hash = await people.passwords.hash(body.new_password);
        // Spending the code, the new password, the end of the old sessions and the new sign-in
        // stand or fall together. If a later step throws, the recovery code is not lost.
        return people.transaction(() => {
          const person = people.find(body);
          // Compared with undefined, not just tested for being falsy: a 0 from `spendRecoveryCode`
          // would still mean that the code was accepted.
          if (!person || people.secondStep.spendRecoveryCode(person.id, body.code) === undefined) {
            refuse(401, 'RECOVERY_REFUSED', 'That email and recovery code were not accepted.');
          }
          people.changePassword(person.id, hash);
          // Signs out everybody who knew the old password.
          people.sessions.endAll(person.id);
          const recovery_codes_remaining = people.secondStep.recoveryCodesLeft(person.id);
          // Must follow `endAll`, which would otherwise end this new session with the old ones.
          return keep(signIn(call, person, { recovery_codes_remaining }));
        });
      });
      // Reached only if nothing was refused, because a refusal throws out of `answerOnce` and
      // leaves the try unmarked.
      guess.right();
      return answer;
    },
  ),

  post('/auth/logout', { who: 'anyone' }, ({ people, session, headers, now }) => {
    // Signing out twice is no error; the second time there is just nothing to end.
    if (!session) return { ended: false };
    people.sessions.end(session);
    // A bearer token was not sent by cookie, so there is no cookie to replace.
    if (session.carrier === 'bearer') return { ended: true };
    // It opens nothing, also where this server is put back to an earlier day. By it the browser is known when they come again.
    const token = newToken();
    people.tries.keepBrowser({ before: session.token, token }, now);
    return new Reply({ ended: true }, { headers: { 'set-cookie': sessionCookie(token, headers.isEncrypted) } });
  }),

  get('/auth/me', { who: 'session' }, ({ session, tenant, people }) => ({
    id: session.personId,
    tenant_id: tenant.id,
    email: session.email,
    display_name: isOnlyOwner(people, session) ? storedSetting(tenant.book, 'owner_name') : undefined,
    shop_name: tenant.name,
    role: session.role,
    currency: tenant.currency,
    timezone: tenant.timezone,
    modules: enabledModules(tenant.book),
  })),

  get('/auth/shops', { who: 'person' }, ({ session, people, businesses }) => ({
    shops: people.memberships(session.personId).map(({ tenantId }) => ({
      tenant_id: tenantId,
      shop_name: shopName(businesses, tenantId),
      current: tenantId === session.tenantId,
    })),
  })),

  post('/auth/switch-shop', { who: 'person', anyBusiness: true, body: record({ tenant_id: text(36) }) }, (call) => {
    const { people, businesses, session, body, now } = call;
    // The business must be among the person's own memberships. The id in the request only chooses
    // between them.
    const member = people.memberships(session.personId).find(({ tenantId }) => tenantId === body.tenant_id);
    if (!member) refuse(403, 'NOT_A_MEMBER', 'You do not belong to this business.');
    // Fails if the book is damaged, before the session moves there.
    businesses.openBusiness(member.tenantId);
    // Both writes belong together: the session never points to a business without the entry being
    // noted.
    people.transaction(() => {
      people.sessions.moveTo(session, member.tenantId);
      people.entered(session.personId, member.tenantId, now);
    });
    // `member` is spread last, so that its business replaces the one the session came from.
    return sessionAnswer(call, { ...session, ...member });
  }),
);

/**
 * Founds a business with its first owner and signs them in. Nothing is awaited after the hash, so
 * no other sign-up in this process can take the address between the check for an existing account
 * and `people.add`. The business is created first: if that fails, no person is left without one.
 */
async function signUp(
  call: OpenCall & { readonly body: ReturnType<typeof newBusiness> },
  keep: (answer: Reply) => Reply,
): Promise<Reply> {
  const { people, businesses, body, headers, now } = call;
  checkPassphrase(body.password, body.email, body.shop_name);
  // The try is not marked right later, as login does it, so a sign-up that succeeds leaves it as
  // it was begun.
  people.tries.begin('signup', '', headers, now);
  const hash = await people.passwords.hash(body.password);
  if (people.find(body)) refuse(409, 'ACCOUNT_EXISTS', 'An account already exists for that email. Sign in instead.');
  const { country_code: here } = body;
  const tenantId = randomUUID();
  const tenant = businesses.createBusiness(tenantId, {
    name: body.shop_name.trim(),
    currency: body.currency ?? 'PKR',
    // A browser may say UTC wherever it is, and sales before five in the morning would count for yesterday.
    timezone: (here && zoneOfCountry(here)) ?? body.timezone ?? countryOf(here).timeZone ?? 'UTC',
    countryCode: here ?? null,
    subdivision: body.subdivision ?? null,
    registrationStatus: body.registration_status ?? null,
  });
  if (body.registration_status === 'registered' && body.sales_tax_percent) {
    // There is no signed-in call yet, so what the tax functions need is put together here. "Today"
    // is the day in the zone of the new business, which may differ from the server's.
    const ledger = { book: tenant.book, tenant, now, today: businessDay(now, tenant.timezone) };
    tenant.book.transaction(() => startCharging(ledger, body.sales_tax_percent ?? 0));
  }
  // Person, ownership, recovery codes and first session are stored together, and the answer is
  // kept for repeats within the same transaction.
  return people.transaction(() => {
    const person = people.add(body.email, hash);
    people.join(person.id, tenantId, 'owner');
    return keep(signIn(call, person, { recovery_codes: people.secondStep.newRecoveryCodes(person.id) }));
  });
}

/** The name of a shop. For a damaged book it is what is wrong, so that the list still shows the other shops. */
function shopName(businesses: Businesses, tenantId: string): string {
  // Caught for each shop on its own, so one book that can't be opened doesn't fail the whole list.
  try {
    return businesses.openBusiness(tenantId).name;
  } catch (error) {
    return refusalOf(error).message;
  }
}

/** Notes a refused sign-in in the trail of the business: whoever manages it sees that somebody tries to get in. */
function noteRefused(call: OpenCall, person: Person | undefined): void {
  // The note goes to one business only, the first of the person's memberships. Without a person or
  // a membership there is no trail to write it to, and nothing happens.
  const [last] = person ? call.people.memberships(person.id) : [];
  if (!person || !last) return;
  const account = { personId: person.id, email: person.email, tenantId: last.tenantId };
  void recordAccess(call, account, { entity: 'sign_in', action: 'refuse' });
}
