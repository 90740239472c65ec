/*
 * Keeps the wording that differs between customers and suppliers, and reads a party's profile from
 * the server. `readProfile` asks for the address that `partyPath` builds and passes the answer
 * through the checks of `profileFields`; the `PartyProfile` type is derived from those same
 * checks, so changing one changes the type with it. The kind serves both as the first segment of
 * the path and as the key into `CFG`, whose `type` gives the singular word that `balanceMeaning`
 * needs.
 */
import { ofContacts } from '../../../packages/shared/contact-fields.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import type { Place } from '../../components/page.ts';
import {
  amountIn,
  type FieldsRead,
  isDigest,
  isIdentityText,
  isOneOf,
  isText,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import type { PartyKind } from '../../services/party-contract.ts';
import type { CommandReviewOptions } from '../../shared/http-client.ts';
import { balanceWord } from '../../shared/owed.ts';

/** What differs between the pages of customers and of suppliers. */
export const CFG = {
  customers: {
    title: 'Customers',
    one: 'Customer',
    type: 'customer',
    icon: 'users',
    empty: 'Add your first customer to track credit and history',
    none: 'No customers found',
    count: ['{count} customer · {currency}', '{count} customers · {currency}'],
    search: 'Search customers',
    add: 'Add Customer',
    edit: 'Edit Customer',
  },
  suppliers: {
    title: 'Suppliers',
    one: 'Supplier',
    type: 'supplier',
    icon: 'truck',
    empty: 'Add the suppliers you purchase stock from',
    none: 'No suppliers found',
    count: ['{count} supplier · {currency}', '{count} suppliers · {currency}'],
    search: 'Search suppliers',
    add: 'Add Supplier',
    edit: 'Edit Supplier',
  },
} as const satisfies Readonly<
  Record<PartyKind, Readonly<Record<string, string | readonly [one: string, many: string]>>>
>;

export const isPartyKind = isOneOf('customers', 'suppliers');

/**
 * The id is encoded but `rest` is appended as it stands, so the caller brings its own slash or
 * query: kind `customers`, id `a b` and rest `/history` give `/customers/a%20b/history`.
 */
export const partyPath = (kind: PartyKind, id: string, rest = ''): string =>
  `/${kind}/${encodeURIComponent(id)}${rest}`;

/** What the server calls the instruction: edited terms are reviewed anew under it. */
export const operationOf = ({ command_operation: operation }: CommandDraft): CommandReviewOptions => ({
  operation: isText(operation) ? operation : undefined,
});

/** Whose money a balance is: nobody reads that from a sign. */
export const balanceMeaning = (value: string, kind: PartyKind, currency: string): string =>
  balanceWord(CFG[kind].type, amountMinor(value, currency));

const UNAVAILABLE = 'The details of this customer or supplier could not be loaded.';
/**
 * Nothing is converted: 30 passes, while "30" and 1.5 don't. Zero and negative whole numbers pass.
 */
const isDays = (value: unknown): value is number => Number.isInteger(value);

/** All that is kept of a party itself. An edit names its revision. */
export type PartyProfile = FieldsRead<ReturnType<typeof profileFields>>;

/**
 * Id, kind and currency are compared with what was asked for, so an answer about another party or
 * in another currency isn't taken for this one. `archived` has to be exactly false; a missing
 * value isn't enough.
 */
const profileFields = (kind: PartyKind, id: string, currency: string) => ({
  id: must(isOneOf(id), UNAVAILABLE),
  kind: must(isOneOf(kind), UNAVAILABLE),
  archived: must((value): value is false => value === false, UNAVAILABLE),
  currency: must(isOneOf(currency), UNAVAILABLE),
  revision: must(isDigest, UNAVAILABLE),
  name: must(isIdentityText, UNAVAILABLE),
  ...ofContacts(() => optional(must(isText, UNAVAILABLE))),
  credit_limit: optional(amountIn(currency)),
  payment_terms_days: optional(must(isDays, UNAVAILABLE)),
  opening_balance: amountIn(currency),
});

export async function readProfile({ get }: Pick<Place, 'get'>, kind: PartyKind, id: string): Promise<PartyProfile> {
  if (!isUuid(id)) throw new Error('This customer or supplier could not be found.');
  const answer = await get(partyPath(kind, id, '/profile'));
  // The currency is looked up after the answer has arrived, so the amounts are checked against the
  // one in force then.
  return recordOf(profileFields(kind, id, summaryCurrency() ?? ''), UNAVAILABLE)(answer);
}
