/*
 * Manages the members of a business: who they are, their roles, passwords and locks. Passwords are
 * proved or hashed first, which takes time, and the result is then written in one transaction with
 * its audit entry. `needGrant` and `othersAccount` decide whether the caller may touch a role or
 * an account. Answers are built by `tellMember` from the stored state, so they include the present
 * lock.
 */
import { fullBookAllowed, ROLES } from '../../public/shared/roles.ts';
import { HIDDEN, recordChange } from '../business/audit.ts';
import { permissionsOf } from '../business/roles.ts';
import { checkPassphrase } from '../http/passphrase.ts';
import { email, oneOf, onOff, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import { wake } from '../ledger/sync/listeners.ts';
import { normalEmail } from '../store/people.ts';
import type { Member } from '../store/staff.ts';

/** Who works in the business, and what each role may do. */

const password = text(1000);
const role = oneOf(...ROLES);

export default defineRoutes(
  get('/roles', () => ROLES.map((name) => ({ role: name, permissions: permissionsOf(name) }))),

  get('/users', (call) => call.people.staff.list(call.tenant.id).map((member) => tellMember(call, member))),

  post('/users', { ownWrites: true, body: record({ username: email, role, password }) }, async (call) => {
    const { people, tenant, body, now } = call;
    needGrant(call, body.role);
    // Looks for the account behind the address among the staff. If there is no such account, the
    // id is undefined and matches nobody.
    if (people.staff.list(tenant.id).some((member) => member.personId === people.find({ email: body.username })?.id)) {
      refuse(409, 'ALREADY_STAFF', ['{name} has an account in this business already.', { name: body.username }]);
    }
    // Somebody with an account proves their present password, and its stored hash comes back. For
    // a new address the typed password is hashed instead.
    const hash = people.find({ email: body.username }) ? await provedHash(call) : await newHash(call, body.username);
    return call.write(() =>
      people.transaction(() => {
        // Looked up again, because the account may have appeared or changed while the password was
        // being worked on.
        const { id, passwordHash } =
          people.find({ email: body.username }) ?? people.add(body.username, hash, 'another');
        // For a known account this shows that the proved password is still the one in force. It
        // also catches an account created meanwhile under an address that was new a moment ago,
        // since its hash is another.
        if (passwordHash !== hash) refuse(409, 'ACCOUNT_EXISTS', 'This account changed meanwhile. Try again.');
        people.staff.add(tenant.id, id, body.role, now);
        recordChange(call, {
          entity: 'user',
          id,
          action: 'create',
          reference: body.username,
          after: { role: body.role },
        });
        return tellMember(call, findMember(call, id));
      }),
    );
  }),

  put(
    '/users/:id',
    { ownWrites: true, body: record({ role, password: optional(password), active: optional(onOff) }) },
    async (call) => {
      const { people, tenant, body } = call;
      // Refuses the caller's own account and roles beyond their reach; `needGrant` below then
      // checks the role that is wanted.
      const member = othersAccount(call, call.params.id);
      needGrant(call, body.role);
      // One account serves all the businesses a person works in, so a password set here would
      // change their sign-in elsewhere too.
      if (body.password && people.staff.worksElsewhere(tenant.id, member.personId)) {
        refuse(409, 'PASSWORD_NOT_YOURS', [
          '{name} works in another business too and sets the password alone.',
          { name: member.email },
        ]);
      }
      // Without a password this stays falsy, and the steps below that depend on `hash` are left
      // out.
      const hash = body.password && (await newHash(call, member.email));
      return call.write(() =>
        people.transaction(() => {
          // A request that leaves out `active` keeps the present state.
          const isActive = body.active ?? member.isActive;
          people.staff.change(tenant.id, member.personId, { role: body.role, isActive });
          // Listeners are woken only when the role differs from the one read before the write.
          if (member.role !== body.role) wake(tenant.id, 'rights');
          if (hash) {
            // The new password and the end of all sessions belong together: whoever signed in with
            // the old one has to sign in again.
            people.changePassword(member.personId, hash, 'another');
            people.sessions.endAll(member.personId);
          }
          recordChange(call, {
            entity: 'user',
            id: member.personId,
            action: 'update',
            reference: member.email,
            before: { role: member.role, active: member.isActive },
            after: { role: body.role, active: isActive, ...(hash && { password: HIDDEN }) },
          });
          return tellMember(call, findMember(call, member.personId));
        }),
      );
    },
  ),

  post('/users/:id/unlock', (call) => {
    const { personId, email: account } = othersAccount(call, call.params.id);
    // Locks are kept by address, not by person, so the address of the member is what is released.
    call.people.tries.release('login', account, call.now);
    recordChange(call, {
      entity: 'user',
      id: personId,
      action: 'update',
      reference: account,
      after: { locked: false },
    });
    return tellMember(call, findMember(call, personId));
  }),
);

/** Only owners may give a role that keeps the whole book on a device. */
function needGrant(call: Call, wanted: string): void {
  // Called with the role to be given and, through `othersAccount`, with the role already held. So
  // somebody who isn't an owner can neither hand out such a role nor change a member who has it.
  if (call.role === 'owner' || !fullBookAllowed(wanted)) return;
  refuse(
    403,
    'OWNER_REQUIRED',
    wanted === 'owner' ? 'Only an owner can manage owners.' : 'Only an owner can manage accountants.',
  );
}

/**
 * Searches the staff of this business alone, so the id of a person who works elsewhere is answered
 * as unknown.
 */
function findMember({ people, tenant }: Call, id: string): Member {
  const member = people.staff.list(tenant.id).find(({ personId }) => personId === id);
  return member ?? refuse(404, 'USER_NOT_FOUND', 'There is no such account in this business.');
}

/** Somebody else's account. Nobody changes their own here, so there is always an owner. */
function othersAccount(call: Call, id: string): Member {
  const member = findMember(call, id);
  if (id === call.session.personId) refuse(409, 'OWN_ACCOUNT', "You can't change your own account here.");
  needGrant(call, member.role);
  return member;
}

async function newHash(call: Call & { body: { password?: string | undefined } }, account: string) {
  const { people, tenant, body } = call;
  // A missing password is checked as an empty one. The check comes before the hashing and also
  // gets the address and the name of the business to judge by.
  const { password: chosen = '' } = body;
  checkPassphrase(chosen, account, tenant.name);
  return people.passwords.hash(chosen);
}

/** The password of somebody who has an account on this server already. By typing it they agree to come in. */
async function provedHash(call: Call & { body: { username: string; password: string } }): Promise<string> {
  const { people, headers, now } = call;
  const { username, password: typed } = call.body;
  // It counts as a sign-in: guessing is no easier here.
  const guess = people.tries.begin('login', normalEmail(username), headers, now);
  const person = await people.prove({ email: username }, typed);
  if (!person) {
    refuse(409, 'ACCOUNT_EXISTS', [
      '{name} has an account already. Let them type their own password here to join this business.',
      { name: username },
    ]);
  }
  // Marks the try as a success. A refusal above skips this, and the try begun before the proof
  // stays as it was.
  guess.right();
  return person.passwordHash;
}

/** When a lock ends, in the form that the screen compares as text. */
const stampOf = (moment: Date) => moment.toISOString().slice(0, 19).replace('T', ' ');

function tellMember(
  { people, now, headers }: Call,
  { personId, email: username, role: held, isActive, joinedAt }: Member,
) {
  // Without a lock the end is null and the number of failed attempts is told as 0. A lock until
  // 2025-03-01T09:30:15.000Z is told as "2025-03-01 09:30:15", still in UTC.
  const lock = people.tries.locked('login', username, headers, now);
  return {
    id: personId,
    username,
    role: held,
    active: isActive,
    locked_until: lock ? stampOf(lock.until) : null,
    failed_attempts: lock?.count ?? 0,
    created_at: joinedAt?.toISOString() ?? null,
  };
}
