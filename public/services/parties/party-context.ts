/*
 * Checks server answers about one customer or supplier and turns them into a confirmed profile, a
 * newest activity or a list of open document numbers. Two tables give the field names for each
 * kind of document, so that one reader serves several answer shapes. Rows pass through the shared
 * row reader, where the owner, the id, the day and the amount are checked before anything is
 * filtered out. One bad row therefore refuses the whole answer, even if it would have been dropped
 * later.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { publish } from '../../shared/publish.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';
import {
  type Fields,
  isBoolean,
  isFilledText,
  isIdentityText,
  isList,
  isPresent,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { plainMinor, writtenDay } from '../financial-summary.ts';

/** Reads what the server says of one customer or supplier. It takes an answer as a whole or refuses it with one sentence. */
export interface PartyContext {
  profile(source: unknown, partyId: string, isSupplier: boolean): PartyProfile;
  /** The newest of the first page; null when there is none. Only money is a payment, and a draft is nothing yet. */
  latest(source: unknown, partyId: string, kind: keyof typeof ACTIVITIES): PartyActivity | null;
  /** The public numbers of what is posted and not yet paid, in the order of the answer. */
  references(source: unknown, partyId: string, kind: keyof typeof REFERENCES): string[];
}

/**
 * Only the four fields below are checked. Whatever else the server sent comes along as unread
 * fields.
 */
export interface PartyProfile extends Fields {
  readonly id: string;
  readonly partyType: 'customer' | 'supplier';
  readonly displayName: string;
  readonly notes: string | null;
}

export interface PartyActivity {
  readonly id: string;
  readonly date: string;
  readonly reference: string;
  /** As the server wrote it. */
  readonly amount: string;
  readonly currency: string;
  readonly status: string;
  /** How a payment was made. */
  readonly method?: unknown;
}

declare global {
  var ZarlenPartyContext: PartyContext | undefined;
}

/**
 * `isPaged` marks the kinds whose answer must prove that it is page 1; the others are taken
 * without page fields.
 */
const ACTIVITIES = {
  sale: { party: 'customer_id', date: 'sale_date', reference: 'invoice_no', amount: 'total_exact', isPaged: true },
  purchase: { party: 'supplier_id', date: 'purchase_date', reference: 'bill_no', amount: 'total_exact', isPaged: true },
  payment: { party: 'party_id', date: 'payment_date', reference: 'payment_number', amount: 'amount', isPaged: false },
  invoice: {
    party: 'party_id',
    date: 'issue_date',
    reference: 'invoice_number',
    amount: 'total_exact',
    isPaged: false,
  },
  bill: { party: 'party_id', date: 'issue_date', reference: 'bill_number', amount: 'total_exact', isPaged: false },
} as const;

/** Documents set against each other, such as an invoice and a return: it counts as paid, and no money moved. */
export const isSettlement = ({ method }: { readonly method?: unknown }): boolean => method === 'document settlement';

const REFERENCES = {
  invoice: { party: 'party_id', date: 'issue_date', reference: 'invoice_number', open: 'amount_due_exact' },
  sale: { party: 'customer_id', date: 'sale_date', reference: 'invoice_no', open: 'balance' },
} as const;

const record = must(isRecord, 'Party information is incomplete');

const profile: PartyContext['profile'] = (source, partyId, isSupplier) => {
  const party: Fields = record(source);
  const isSelected =
    party.id === partyId &&
    party.partyType === (isSupplier ? 'supplier' : 'customer') &&
    isIdentityText(party.displayName) &&
    (party.notes === null || isText(party.notes));
  return isSelected ? (party as PartyProfile) : refuse('The profile does not confirm the selected party');
};

/** The first page of what was done with a customer or supplier. */
export function readActivities(source: unknown, partyId: string, kind: keyof typeof ACTIVITIES): PartyActivity[] {
  const names = ACTIVITIES[kind];
  const page: Fields = record(source);
  const rows = must(isList, 'Recent activity is unavailable')(page.rows);
  // An empty page counts only with `has_more` false: no rows while more are promised can't mean
  // that nothing was done.
  if (names.isPaged && !(isFirstPage(page) && (rows.length > 0 || page.has_more === false))) {
    refuse('The first activity page was not confirmed');
  }
  return readRows(rows, (source, isNew): PartyActivity => {
    const row: Fields = record(source);
    const { id, status, method } = row;
    // A payment may leave its party out and is then taken as the asked party's. One that names
    // another party is refused, as is any other kind that names none.
    const isOwn = row[names.party] === partyId || (kind === 'payment' && !isPresent(row[names.party]));
    if (!isFilledText(id) || !isNew(id) || !isOwn) {
      refuse('The activity belongs to another party or has duplicate identities');
    }
    const date = dayOf(row[names.date]);
    // Called only for its check: the result is dropped, and the amount goes on as the server's
    // text.
    amountOf(row, names.amount, date);
    // A receipt number found in the notes goes before the document's own number field.
    const reference = receiptNumberIn(row.notes) ?? row[names.reference];
    if (!isIdentityText(reference) || !isIdentityText(status)) {
      return refuse('The activity reference or status is unavailable');
    }
    return { id, date, reference, amount: String(row[names.amount]), currency: String(row.currency), status, method };
  });
}

/**
 * Days are compared as text, and on a tie the earlier row stays: of 2024-05-02, 2024-05-03 and
 * 2024-05-03 the second row wins.
 */
const latest: PartyContext['latest'] = (source, partyId, kind) =>
  readActivities(source, partyId, kind)
    .filter((one) => !isSettlement(one) && one.status !== 'draft')
    .reduce<PartyActivity | null>((last, one) => (last && last.date >= one.date ? last : one), null);

const references: PartyContext['references'] = (source, partyId, kind) => {
  const names = REFERENCES[kind];
  const page: Fields = must(isRecord, 'Document references are unavailable')(source);
  const rows = must(isList, 'Document references are unavailable')(page.rows);
  // Only page 1 is confirmed here. `has_more` may be true, so the numbers can be those of the
  // first page alone.
  if (kind === 'sale' && !isFirstPage(page)) refuse('The sale reference page was not confirmed');
  return readRows(rows, (source, isNew) => {
    const row: Fields = record(source);
    const { id } = row;
    if (row[names.party] !== partyId || !isFilledText(id) || !isNew(id)) {
      refuse('Document references belong to another party or are duplicated');
    }
    // Read before the posted check, so a draft with an unreadable day or amount refuses the answer
    // too.
    const open = amountOf(row, names.open, dayOf(row[names.date]));
    // An invoice is posted once it has an entry id; a sale says so in its status.
    const isPosted = kind === 'invoice' ? Boolean(row.posted_entry_id) : row.status === 'posted';
    // Paid, overpaid and unposted documents become undefined, which the filter at the end removes.
    // They need no public number.
    if (open <= 0n || !isPosted) return undefined;
    const reference = receiptNumberIn(row.notes) ?? row[names.reference];
    // INV-0042 passes. The row's own id doesn't, nor does a text of 36 characters shaped like a
    // record id.
    const isPublic = isIdentityText(reference) && reference !== id && !looksLikeId(reference);
    return isPublic ? reference : refuse('A public document number is unavailable');
  }).filter(isPresent);
};

/** A number that people know has another form than the ids of records. */
export const looksLikeId = (text: string): boolean => /^[0-9a-f]{8}-[0-9a-f-]{27}$/i.test(text);

const isFirstPage = ({ page, has_more }: Fields) => page === 1 && isBoolean(has_more);

const dayOf = (value: unknown) => writtenDay(value, 'The activity date is unavailable', 'The activity date is invalid');

/**
 * Gives minor units as a bigint. The day must be read first, as it is passed along with the
 * currency.
 */
const amountOf = (row: Fields, name: string, day: string) =>
  plainMinor(row[name], row.currency, 'The exact activity amount is unavailable', day);

export const partyContext: PartyContext = { profile, latest, references };

export const installPartyContext = () => publish('ZarlenPartyContext', partyContext);
