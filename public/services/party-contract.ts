/*
 * Checks the server's answers about customers and suppliers: the party list, one party's statement
 * and its documents. The tables of checks are built per call, because amounts depend on the
 * currency and duplicate detection on the list being read. Party and PartyStatement are derived
 * from those tables, so changing a check there also changes the type its users see. The first
 * check that fails refuses the answer with its own sentence.
 */
import { CONTACTS } from '../../packages/shared/contact-fields.ts';
import { isRecord } from '../../packages/shared/record.ts';
import {
  amountIn,
  asSent,
  type Check,
  checkFields,
  checkRows,
  dayOr,
  type Fields,
  type FieldsRead,
  isIdentityText,
  isList,
  isOneOf,
  isPresent,
  must,
  optional,
  readRows,
  recordOf,
  refuse,
} from './answers/answer-reading.ts';
import { amountMinor } from './financial-summary.ts';

export type PartyKind = 'customers' | 'suppliers';

/** A customer or supplier. The balance is signed as the server's control account has it. */
export type Party = FieldsRead<ReturnType<typeof partyFields>>;

/** What passed between the business and a party. The balances are the server's own, never added up here. */
export type PartyStatement = FieldsRead<ReturnType<typeof statementFields>>;

/** A sale or purchase of the party, in its own currency. */
export type PartyDocument = Fields & { readonly id: string; readonly currency: string; readonly total_exact: string };

const NO_DATA = 'Party data is incomplete';

const record = must(isRecord, NO_DATA);
const identity = must(isIdentityText, 'Party identity is unavailable');
const statementDay = dayOr('The statement date is unavailable');
const documentDay = dayOr('The transaction date is unavailable');

/**
 * Sales and purchases name the same three things differently; the reading code goes through this
 * table instead of branching on the kind.
 */
const DOCUMENT_NAMES = {
  customers: { party: 'customer_id', day: 'sale_date', number: 'invoice_no' },
  suppliers: { party: 'supplier_id', day: 'purchase_date', number: 'bill_no' },
};

export function readParties(answer: unknown, currency: string): Party[] {
  const rows = must(isList, 'The party list is incomplete')(answer);
  // The pass over the rows is there for its refusals; what goes back is `rows` itself.
  checkRows(rows, (row, isNew) => recordOf(partyFields(currency, isNew), NO_DATA)(row));
  return rows;
}

export function readPartyStatement(answer: unknown, partyId: string, currency: string): PartyStatement {
  return recordOf(statementFields(partyId, currency), NO_DATA)(answer);
}

/** The documents of one party, out of a list that may hold those of others. */
export function readPartyDocuments(answer: unknown, partyId: string, kind: PartyKind): PartyDocument[] {
  // Two passes: each row must be a record, whoever it belongs to, before its party can be looked
  // up. The second pass reads the asked party's rows in full and turns the others into undefined,
  // which the filter drops. A wrong amount in somebody else's row therefore doesn't refuse the
  // list.
  const rows = readRows(must(isList, 'The transaction list is incomplete')(answer), record);
  return readRows(rows, (row, isNew) =>
    row[DOCUMENT_NAMES[kind].party] === partyId ? readDocument(row, kind, isNew) : undefined,
  ).filter(isPresent);
}

function readDocument(row: Fields, kind: PartyKind, isNew: (id: string) => boolean): PartyDocument {
  const names = DOCUMENT_NAMES[kind];
  // The currency has to be proved before the next step, which builds the amount check from it. The
  // day is checked on the way, as an argument of that step.
  checkFields(row, { id: unrepeated(isNew, 'The transaction list contains duplicate identities'), currency: identity });
  const amount = amountIn(row.currency, documentDay(row[names.day]));
  checkFields(row, { total_exact: amount });
  // A balance is required of sales; for a purchase it is not looked at.
  if (kind === 'customers') checkFields(row, { balance: amount });
  // Called for its refusal alone: a document without a usable number is not accepted.
  identity(row[names.number]);
  return row;
}

function partyFields(currency: string, isNew: (id: string) => boolean) {
  const amount = amountIn(currency);
  return {
    id: unrepeated(isNew, 'The party list contains duplicate identities'),
    name: identity,
    currency: businessCurrency(currency),
    opening_balance: amount,
    balance: amount,
    credit_limit: optional(amount),
    ...asSent(...CONTACTS),
  };
}

function statementFields(partyId: string, currency: string) {
  const amount = amountIn(currency);
  const readRow = recordOf(
    {
      entry_id: identity,
      date: statementDay,
      debit: amount,
      credit: amount,
      balance: amount,
      ...asSent('source_type', 'source_id', 'reference', 'receipt_no', 'memo'),
    },
    NO_DATA,
  );
  // The shape is checked first, so that amountMinor gets amounts already accepted for this
  // currency. A debit of "-1.00" is refused, while zero passes on either side. The row's balance
  // is left out of this sign test.
  const readUnsigned = (value: unknown) => {
    const row = readRow(value);
    const isNegative = [row.debit, row.credit].some((side) => amountMinor(side, currency) < 0n);
    return isNegative ? refuse('Statement debits and credits cannot be negative') : row;
  };
  return {
    currency: businessCurrency(currency),
    party_id: must(isOneOf(partyId), 'The statement belongs to another party'),
    opening_balance: amount,
    closing_balance: amount,
    rows: (rows: unknown) => readRows(must(isList, 'The statement rows are unavailable')(rows), readUnsigned),
  };
}

function unrepeated(isNew: (id: string) => boolean, sentence: string): Check<string> {
  // identity runs before isNew, so a missing id is reported as an unavailable identity and not as
  // a duplicate.
  return (id) => (isNew(identity(id)) ? identity(id) : refuse(sentence));
}

/** The business's own currency, where one is named. */
function businessCurrency(currency: string): Check<string | null | undefined> {
  // With books in EUR, "EUR" or no currency at all passes, and "USD" is refused.
  return optional(must(isOneOf(currency), 'Party currency differs from this business'));
}
