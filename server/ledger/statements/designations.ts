/*
 * Keeps the accounts and related parties designated for each role as a chain of numbered revisions
 * in one table. A new designation or a withdrawal adds a row with the next revision, and no
 * earlier row is touched here. Reading takes the highest revision for each role and subject. The
 * other functions build on that read, including the write, which uses it to find the revision to
 * follow and to return what now stands.
 */
import { insert } from '../../../packages/database/insert.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { liveAccount } from '../accounts/accounts.ts';
import type { LedgerCall } from '../feed.ts';
import { readParty } from '../parties.ts';
import { needLatest } from '../versions.ts';

/** What only an accountant can say: which accounts hold what a note asks for, and who is related to the business. */
const ROLES = {
  finance_cost: { label: 'Finance cost accounts', account_type: 'Expense' },
  provision: { label: 'Provision accounts', account_type: 'Liability' },
  defined_contribution: { label: 'Plan expense accounts', account_type: 'Expense' },
  related_party: { label: 'Related parties', account_type: null },
} as const;

export type DesignationRole = keyof typeof ROLES;
export const DESIGNATION_ROLES = Object.keys(ROLES) as DesignationRole[];

/** The latest word on each account or party, also where it was withdrawn. */
export function readDesignations({ book }: LedgerCall) {
  // One subject_id column serves accounts and parties alike, so both tables are tried and the name
  // comes from the one that matches. The left joins keep a row whose subject is in neither.
  const rows = book.all(
    `SELECT d.*, COALESCE(a.name, p.display_name) AS name
     FROM server_statement_designations d
     LEFT JOIN accounts a ON a.id = d.subject_id LEFT JOIN parties p ON p.id = d.subject_id
     WHERE d.revision = (SELECT MAX(revision) FROM server_statement_designations
       WHERE role = d.role AND subject_id = d.subject_id)
     ORDER BY name`,
  );
  return rows.map((row) => ({
    role: row.role as DesignationRole,
    account_id: row.role === 'related_party' ? null : String(row.subject_id),
    party_id: row.role === 'related_party' ? String(row.subject_id) : null,
    designated: row.designated === 1,
    name: String(row.name),
    relationship: row.relationship === null ? null : String(row.relationship),
    revision: Number(row.revision),
    created_by_name: String(row.created_by_name),
    created_at: String(row.created_at),
  }));
}

export const tellDesignations = (call: LedgerCall) => ({
  roles: DESIGNATION_ROLES.map((role) => ({ role, ...ROLES[role] })),
  designations: readDesignations(call),
});

/** What stands designated for a role. */
export const designatedFor = (call: LedgerCall, role: DesignationRole) =>
  readDesignations(call).filter((one) => one.role === role && one.designated);

export interface NewDesignation {
  readonly role: DesignationRole;
  /**
   * Read for every role except related_party, which takes party_id instead; the id that doesn't
   * fit the role is ignored.
   */
  readonly account_id?: string | undefined;
  readonly party_id?: string | undefined;
  readonly designated: boolean;
  readonly expected_revision: number;
  readonly relationship?: string | undefined;
}

export function designate(call: Call, { role, account_id, party_id, designated, ...said }: NewDesignation) {
  const isParty = role === 'related_party';
  const subject = isParty ? party_id : account_id;
  if (!subject) refuse(422, 'SUBJECT_MISSING', isParty ? 'Choose a party.' : 'Choose an account.');
  const relationship = said.relationship?.trim() || null;
  const isOfSubject = (one: ReturnType<typeof readDesignations>[number]) =>
    one.role === role && (one.party_id ?? one.account_id) === subject;
  // Withdrawn rows count too, so the numbering goes on: designating gives 1, withdrawing 2,
  // designating again 3. A subject without any row starts from 0.
  const present = readDesignations(call).find(isOfSubject)?.revision ?? 0;
  if (isParty) readParty(call, subject);
  // An account that was deleted meanwhile can still be withdrawn.
  else if ((designated || present === 0) && liveAccount(call, subject).type !== ROLES[role].account_type) {
    refuse(422, 'ACCOUNT_TYPE', 'An account of another type is needed here.');
  }
  // Blank text has become null above, so spaces alone are refused here. A withdrawal needs no
  // relationship, and its row stores none.
  if (isParty && designated && !relationship) refuse(422, 'RELATIONSHIP_MISSING', 'Say how the party is related.');

  // Has to come before the insert, which numbers its row from the same present value.
  needLatest(ROLES[role].label, present, said.expected_revision);
  insert(call.book, 'server_statement_designations', {
    role,
    subject_id: subject,
    revision: present + 1,
    designated: designated ? 1 : 0,
    relationship: designated ? relationship : null,
    created_by_name: call.session.email,
    created_at: call.now.toISOString(),
  });
  recordChange(call, {
    entity: 'statement_designation',
    id: subject,
    action: present === 0 ? 'create' : 'update',
    reference: ROLES[role].label,
    after: { designated, relationship },
  });
  // Read again so that the answer carries the joined name and the stored values. A withdrawal is
  // found as well, with designated false.
  return readDesignations(call).find(isOfSubject);
}
