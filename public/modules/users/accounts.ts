import type { BadgeTone } from '../../core/badge.ts';
import type { IconName } from '../../core/icons.ts';
import { validators } from '../../services/response-validators.ts';
import { currentRole, type Role } from '../../shared/roles.ts';

/** Somebody who may sign in to this business, as the server tells it. */
export interface StaffAccount {
  readonly id: string;
  readonly username: string;
  readonly role: string;
  readonly isActive: boolean;
  /** The end of a lock after wrong passwords, as UTC text that is compared as it stands. Empty without one. */
  readonly lockedUntil: string;
  readonly failedAttempts: number;
  readonly createdAt: unknown;
}

export interface StaffRole {
  readonly label: string;
  readonly tone: BadgeTone;
  readonly icon: IconName;
}

const plain = { tone: 'plain', icon: 'users' } as const;

interface OfferedRole extends StaffRole {
  readonly choice: string;
}

/** What can be granted, in the order in which it is offered. */
const OFFERED: Readonly<Record<Exclude<Role, 'clerk'>, OfferedRole>> = {
  cashier: { ...plain, label: 'Cashier', choice: 'Cashier (sells and takes payment only)' },
  employee: { ...plain, label: 'Employee', choice: 'Employee (jobs and time; sees little money)' },
  viewer: { ...plain, label: 'Viewer', choice: 'Viewer (reads only; changes nothing)' },
  manager: {
    label: 'Manager',
    choice: 'Manager (day-to-day trading and reports; not users or settings)',
    tone: 'warn',
    icon: 'key',
  },
  accountant: {
    ...plain,
    label: 'Accountant',
    choice: 'Accountant (the books and reports; not stock, POS, wages or closing a month; owner grants)',
  },
  admin: { ...plain, label: 'Admin', choice: 'Admin (everything except ownership)' },
  owner: { label: 'Owner', choice: 'Owner (everything; owner grants)', tone: 'ok', icon: 'shield' },
};
export const STAFF_ROLES: ReadonlyMap<string, OfferedRole> = new Map(Object.entries(OFFERED));

/** A role that this version doesn't know keeps the server's own word. */
export const roleOf = ({ role }: StaffAccount): StaffRole => STAFF_ROLES.get(role) ?? { ...plain, label: role };

/** A lock that the server doesn't count was set after this many wrong passwords. */
const USUAL_FAILURES = 5;
const LIST = 'GET /users';

export function readAccounts(answer: unknown): StaffAccount[] {
  return validators.requiredArray(answer, LIST).map((row) => {
    const account = validators.requiredObject(row, LIST, ['id', 'username', 'role']);
    const { id, username, role, active, locked_until, failed_attempts, created_at } = account;
    return {
      id: String(id),
      username: String(username),
      role: currentRole(String(role)),
      isActive: active === true || active === 1,
      lockedUntil: String(locked_until ?? ''),
      failedAttempts: Number(failed_attempts) || USUAL_FAILURES,
      createdAt: created_at,
    };
  });
}

export const isLocked = ({ lockedUntil }: StaffAccount, now: number): boolean =>
  lockedUntil > new Date(now).toISOString().slice(0, 19).replace('T', ' ');
