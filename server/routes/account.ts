/*
 * Lets signed-in people change their own password, choices and two-step sign-in, and see or end
 * their sessions. Where a password or code must be proved, a try is begun with `people.tries`
 * before the check and marked right only when the check succeeds. Refusals throw, so the writes
 * that follow a proof run only for an accepted one. Changes to the password, two-step sign-in or
 * recovery codes then go to the audit trail, with secrets replaced by `HIDDEN`.
 */
import { type AuditFields, HIDDEN, recordAccess } from '../business/audit.ts';
import { checkPassphrase } from '../http/passphrase.ts';
import { oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import type { SecondProof } from '../store/second-step.ts';

/** What signed-in people do with their own account: prove the password again, two-step sign-in, codes, other devices. */

const password = text(1000);
/**
 * Takes a code from the authenticator app as well as a recovery code, so only the length is
 * limited here; whether it fits is judged by `people.secondStep`.
 */
const code = text(100);

/** These need no right and no transaction of the book. The answers may hold secrets, so none is kept for repeats. */
const own = { who: 'session', ownWrites: true } as const;

const fold = optional(oneOf('open', 'closed'));
const choices = record({
  dashboard_operations: fold,
  dashboard_trends: fold,
  interface_mode: optional(oneOf('simple', 'professional')),
  /** The steps of a business's setup that they don't need, such as "<business>/people". */
  setup_aside: optional(text(10_000)),
});

export default defineRoutes(
  /** Keeps the choices that the person has made on one device, and answers with those for all devices. */
  post('/auth/choices', { ...own, body: choices }, ({ people, session, body }) => {
    people.choices.keep(session.personId, { ...body });
    return { choices: people.choices.of(session.personId) };
  }),

  post('/auth/step-up', { ...own, body: record({ password, code: optional(code) }) }, async (call) => {
    const { people, session, now, body } = call;
    // The password comes first: when it is wrong, the request ends before a try at the code is
    // begun.
    if (!(await provePassword(call, body.password))) refuse(403, 'STEP_UP_FAILED', 'The password was not accepted.');
    let proof: SecondProof | undefined;
    if (people.secondStep.enabledAt(session.personId)) {
      // A missing code has its own refusal, apart from STEP_UP_FAILED, so that a page can ask for
      // it. No try at a code is counted for it.
      if (!body.code) {
        refuse(403, 'MFA_CODE_REQUIRED', 'Enter the code from your authenticator app, or a recovery code.');
      }
      proof = proveCode(call, body.code);
      if (!proof) refuse(403, 'STEP_UP_FAILED', 'The code was not accepted.');
    }
    // Reached only when every proof that this person needs was accepted. Without two-step sign-in
    // there is no proof of a code, and the step is undefined.
    people.sessions.proved(session, now, proof?.step);
    return { confirmed: true };
  }),

  post(
    '/auth/change-password',
    { ...own, body: record({ current_password: password, new_password: password }) },
    async (call) => {
      const { people, session, tenant, body } = call;
      // Hashed first: between the proof and the change nothing waits, so no other change is overwritten.
      const hash = await people.passwords.hash(body.new_password);
      if (!(await provePassword(call, body.current_password))) {
        refuse(403, 'PASSWORD_REFUSED', 'Your current password was not accepted.');
      }
      // Plain text can be compared here, because the current password has just been proved. Asked
      // earlier, this would answer before the person had proved anything.
      if (body.new_password === body.current_password) {
        refuse(422, 'PASSWORD_UNCHANGED', 'This is your password already. Choose another one.');
      }
      // The last check before the write: a refusal here or above leaves the old password in force,
      // and the new hash is simply dropped.
      checkPassphrase(body.new_password, session.email, tenant.name);
      people.changePassword(session.personId, hash);
      noteChange(call, { password: HIDDEN });
      return { changed: true };
    },
  ),

  get('/auth/sessions', { who: 'session' }, ({ people, session, now }) => ({
    sessions: people.sessions.list(session.personId, now).map(({ id, platform, lastUsedAt }) => ({
      current: id === session.id,
      platform,
      last_used_at: lastUsedAt,
    })),
  })),

  post('/auth/sessions/end-others', own, ({ people, session, now }) => ({
    ended: people.sessions.endOthers(session, now),
  })),

  get('/auth/mfa', { who: 'session' }, ({ people, session }) => {
    // One value answers two fields: undefined means that two-step sign-in is off, and then
    // `enrolled_at` is null.
    const since = people.secondStep.enabledAt(session.personId);
    return {
      enabled: since !== undefined,
      enrolled_at: since ?? null,
      recovery_codes_remaining: people.secondStep.recoveryCodesLeft(session.personId),
    };
  }),

  post('/auth/mfa/setup', own, ({ people, session }) => {
    // Refused before `setUp` runs, so that this route can't disturb a second step that is in use.
    if (people.secondStep.enabledAt(session.personId)) refuse(409, 'MFA_ON', 'Two-step sign-in is on.');
    return people.secondStep.setUp(session.personId, session.email);
  }),

  post('/auth/mfa/enable', { ...own, stepUp: true, body: record({ code }) }, (call) => {
    const { people, session, headers, now, body } = call;
    // `proveCode` doesn't fit here, since `enable` both judges the code and turns the second step
    // on. The try is therefore begun and marked right around it by hand.
    const guess = people.tries.begin('code', session.personId, headers, now);
    if (!people.secondStep.enable(session.personId, body.code, now)) refuseCode();
    guess.right();
    noteChange(call, { two_step: true });
    return { recovery_codes: people.secondStep.newRecoveryCodes(session.personId) };
  }),

  post('/auth/mfa/disable', { ...own, stepUp: true, body: record({ code }) }, (call) => {
    // A refused code throws, so two-step sign-in stays on unless the code was accepted.
    if (!proveCode(call, call.body.code)) refuseCode();
    call.people.secondStep.disable(call.session.personId);
    noteChange(call, { two_step: false });
    return { enabled: false };
  }),

  get('/auth/recovery-codes', { who: 'session' }, ({ people, session }) => ({
    remaining: people.secondStep.recoveryCodesLeft(session.personId),
  })),

  post('/auth/recovery-codes', { ...own, stepUp: true }, (call) => {
    const codes = call.people.secondStep.newRecoveryCodes(call.session.personId);
    // The trail learns that there are new codes, but not the codes; these go into the answer
    // alone.
    noteChange(call, { recovery_codes: HIDDEN });
    return { recovery_codes: codes };
  }),
);

/**
 * The result of `recordAccess` is dropped, so the routes answer without waiting for it.
 */
const noteChange = (call: Call, after: AuditFields): void =>
  void recordAccess(call, call.session, { entity: 'user', action: 'update', after });

/**
 * Tells whether the password belongs to the person of this session. The try is begun before the
 * slow check and stays unmarked when the password is wrong; refusing is left to the caller, as
 * each route has its own message.
 */
async function provePassword(call: Call, password: string): Promise<boolean> {
  const { people, session, headers, now } = call;
  const guess = people.tries.begin('proof', session.personId, headers, now);
  const person = await people.prove({ id: session.personId }, password);
  if (person) guess.right();
  return person !== undefined;
}

/**
 * Judges a code for the person of this session. Tries are begun under the same kind and person as
 * in the second step of sign-in. Unlike there, `judge` also gets the step that the session has
 * proved already.
 */
function proveCode({ people, session, headers, now }: Call, code: string): SecondProof | undefined {
  const guess = people.tries.begin('code', session.personId, headers, now);
  const proof = people.secondStep.judge(session.personId, code, now, session.provedStep);
  if (proof) guess.right();
  return proof;
}

/**
 * Never returns, so what follows a call runs only for an accepted code.
 */
function refuseCode(): never {
  refuse(422, 'MFA_CODE_REJECTED', 'That code was not accepted. Enter the code that is showing now.');
}
