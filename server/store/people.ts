import { randomUUID } from 'node:crypto';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { type Choices, choicesMigration, createChoices } from './choices.ts';
import { createFirstAnswers, type FirstAnswers, firstAnswersMigration } from './first-answers.ts';
import { type Migration, migrate } from './migrations.ts';
import { createPasswords, type PASSWORD_COST, type Passwords } from './passwords.ts';
import { createSecondStep, type SecondStep, secondStepMigration } from './second-step.ts';
import type { Secrets } from './secrets.ts';
import { createServiceKeys, type ServiceKeys, serviceKeysMigration } from './service-keys.ts';
import { createSessions, endedSessions, type Sessions, sessionsMigration } from './sessions.ts';
import { createStaff, type Staff, staffMigration } from './staff.ts';
import { createTries, knownPlaces, type Tries, triesMigration } from './tries.ts';
import { createWebhooks, type Webhooks, webhookMakers, webhooksMigration } from './webhooks.ts';

export interface Person {
  readonly id: string;
  readonly email: string;
  readonly passwordHash: string;
}

export type PersonKey = { id: string } | { email: string };

export interface Membership {
  readonly tenantId: string;
  readonly role: string;
}

/** Everybody who has an account on this server, the businesses they belong to, and how they prove who they are. */
export interface People {
  readonly passwords: Passwords;
  readonly sessions: Sessions;
  readonly secondStep: SecondStep;
  readonly tries: Tries;
  readonly staff: Staff;
  readonly serviceKeys: ServiceKeys;
  readonly webhooks: Webhooks;
  readonly choices: Choices;
  readonly firstAnswers: FirstAnswers;
  /** Seals what a business's file holds but nobody may read from a copy of it. */
  readonly secrets: Secrets;
  /** Several changes that hold together or not at all. */
  transaction<T>(work: () => T): T;
  add(email: string, passwordHash: string, setBy?: 'another'): Person;
  find(by: PersonKey): Person | undefined;
  /** The person, if this is the password; nobody when it was changed while it was being checked. */
  prove(by: PersonKey, password: string): Promise<Person | undefined>;
  /**
   * Recovery codes outlive a password, but not one that another person knew: they may have been fetched with it. So they
   * end when somebody else sets the password, and when the person then chooses one.
   */
  changePassword(personId: string, passwordHash: string, setBy?: 'another'): void;
  /** The businesses of a person, the one last entered first. */
  memberships(personId: string): Membership[];
  /** Puts a person into a business, or changes the role there. */
  join(personId: string, tenantId: string, role: string): void;
  entered(personId: string, tenantId: string, now: Date): void;
}

export function createPeople(file: SqliteLike, secrets: Secrets, passwordCost?: typeof PASSWORD_COST): People {
  migrate(file, [
    peopleMigration,
    givenPasswords,
    sessionsMigration,
    secondStepMigration,
    triesMigration,
    knownPlaces,
    staffMigration,
    serviceKeysMigration,
    webhooksMigration,
    webhookMakers,
    choicesMigration,
    endedSessions,
    firstAnswersMigration,
  ]);
  const passwords = createPasswords(passwordCost);
  const secondStep = createSecondStep(file, secrets);
  const find = (by: PersonKey) =>
    personOf(
      'id' in by
        ? file.get('SELECT * FROM people WHERE id = ?', [by.id])
        : file.get('SELECT * FROM people WHERE email = ?', [normalEmail(by.email)]),
    );

  return {
    passwords,
    find,
    sessions: createSessions(file),
    secondStep,
    tries: createTries(file),
    staff: createStaff(file),
    serviceKeys: createServiceKeys(file),
    webhooks: createWebhooks(file, secrets),
    choices: createChoices(file),
    firstAnswers: createFirstAnswers(file, secrets),
    secrets,
    transaction: (work) => file.transaction(work),
    add(email, passwordHash, setBy) {
      const person = { id: randomUUID(), email: normalEmail(email), passwordHash };
      file.run('INSERT INTO people (id, email, password_hash, password_given) VALUES (?, ?, ?, ?)', [
        person.id,
        person.email,
        passwordHash,
        setBy ? 1 : 0,
      ]);
      return person;
    },
    async prove(by, password) {
      const hash = find(by)?.passwordHash;
      if (!(await passwords.matches(password, hash))) return undefined;
      const person = find(by);
      return person?.passwordHash === hash ? person : undefined;
    },
    changePassword(personId, hash, setBy) {
      const given = setBy ? 1 : 0;
      file.transaction(() => {
        const before = file.get('SELECT password_given FROM people WHERE id = ?', [personId]);
        if (given || before?.password_given) secondStep.voidRecoveryCodes(personId);
        file.run('UPDATE people SET password_hash = ?, password_given = ? WHERE id = ?', [hash, given, personId]);
      });
    },
    memberships: (personId) =>
      file
        .all('SELECT * FROM memberships WHERE person_id = ? AND is_active = 1 ORDER BY entered_at DESC, tenant_id', [
          personId,
        ])
        .map((row) => ({ tenantId: String(row.tenant_id), role: String(row.role) })),
    join: (personId, tenantId, role) =>
      file.run(
        `INSERT INTO memberships (person_id, tenant_id, role) VALUES (?, ?, ?)
         ON CONFLICT DO UPDATE SET role = excluded.role`,
        [personId, tenantId, role],
      ),
    entered: (personId, tenantId, now) =>
      file.run(
        `UPDATE memberships SET entered_at = ?1, joined_at = COALESCE(joined_at, ?1)
         WHERE person_id = ?2 AND tenant_id = ?3`,
        [now.getTime(), personId, tenantId],
      ),
  };
}

/** One person has one address, however it is typed. */
export const normalEmail = (email: string): string => email.trim().normalize('NFC').toLowerCase();

const personOf = (row: SqlRow | undefined): Person | undefined =>
  row && { id: String(row.id), email: String(row.email), passwordHash: String(row.password_hash) };

const givenPasswords: Migration = {
  id: '2026-12-27 given passwords',
  sql: `
    ALTER TABLE people ADD COLUMN password_given INTEGER NOT NULL DEFAULT 0;
    -- Whoever signed up by themselves owns a business.
    UPDATE people SET password_given = 1 WHERE id NOT IN (SELECT person_id FROM memberships WHERE role = 'owner');`,
};

const peopleMigration: Migration = {
  id: '2026-12-26 people',
  sql: `
    CREATE TABLE people (
      id TEXT PRIMARY KEY,
      email TEXT NOT NULL UNIQUE,
      password_hash TEXT NOT NULL
    ) WITHOUT ROWID;
    CREATE TABLE memberships (
      person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
      tenant_id TEXT NOT NULL,
      role TEXT NOT NULL,
      entered_at INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (person_id, tenant_id)
    ) WITHOUT ROWID;
    CREATE INDEX members_of_business ON memberships (tenant_id);`,
};
