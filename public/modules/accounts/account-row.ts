import { isRecord } from '../../../packages/shared/record.ts';
import { type Fields, isIdentityText, must, readRows } from '../../services/answers/answer-reading.ts';
import { accountName, accountTitle } from '../../services/ledger/account-name.ts';
import { validators } from '../../services/response-validators.ts';

export const TYPES = ['Asset', 'Liability', 'Equity', 'Income', 'Expense'] as const;
export type AccountType = (typeof TYPES)[number];

/** A head of the server's chart. */
export interface AccountRow extends Fields {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly type: AccountType;
  readonly active: boolean;
  /** The system itself posts to it. */
  readonly system: boolean;
  /** What the books need it for, such as `accounts_receivable`. */
  readonly role: unknown;
  readonly parent_id: string | null;
  /** The group under which reports list it, which also tells what it is for. */
  readonly sub_classification: string | null;
}

const NAME = 'GET /accounts';

const identity = must(isIdentityText, 'An account lacks its code or its name.');
const accountType = must(
  (value): value is AccountType => TYPES.some((type) => type === value),
  'The type of an account is unavailable.',
);

export const readAccountRows = (answer: unknown): AccountRow[] =>
  readRows(validators.requiredArray(answer, NAME), readAccountRow);

export function readAccountRow(row: unknown): AccountRow {
  const account: Fields = must(isRecord, 'An account is unavailable.')(row);
  const { id, code, name, type, active, system, role, parent_id, sub_classification: sub } = account;
  return {
    ...account,
    id: identity(id),
    code: identity(code),
    name: identity(name),
    type: accountType(type),
    active: Boolean(active),
    system: Boolean(system),
    role,
    parent_id: parent_id ? String(parent_id) : null,
    sub_classification: sub ? String(sub) : null,
  };
}

/** In the person's language, where the business has left the name as it was. */
export const headName = ({ code, name }: Pick<AccountRow, 'code' | 'name'>): string =>
  accountName({ c: code, n: name });

/** How lists of choices write it. */
export const headText: (account: Pick<AccountRow, 'code' | 'name'>) => string = accountTitle;
