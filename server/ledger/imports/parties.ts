import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { CONTACT_FIELDS, ofContacts } from '../../../packages/shared/contact-fields.ts';
import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { MOST_DAYS_TO_PAY } from '../../../public/shared/days-to-pay.ts';
import { firstLimit } from '../../../public/shared/old-debt.ts';
import { lostZeros } from '../../../public/shared/own-codes.ts';
import { personFinder } from '../../../public/shared/same-person.ts';
import { normalizeSearch, phoneDigits } from '../../../public/shared/search-text.ts';
import { needPartyRight } from '../../business/party-access.ts';
import { day, emptyOr, flag, id, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { postPartyOpening } from '../accounts/openings.ts';
import { postedOpenings } from '../accounts/posted-openings.ts';
import { createMaster, editMaster, findMaster, stated } from '../masters.ts';
import { liveParties, type PartyType } from '../parties.ts';
import { minor } from '../read-amounts.ts';
import { type RowImport, rowImport } from './row-import.ts';

const party = record({
  /** The id of the party for which the row stands, or that it gets. */
  id: optional(id),
  name: text(LONGEST_NAME, { min: 1 }),
  ...ofContacts((field) => emptyOr(text(CONTACT_FIELDS[field].most))),
  payment_terms_days: optional(whole({ max: MOST_DAYS_TO_PAY })),
  /** What another system calls the party. */
  external_id: emptyOr(text(200)),
  /** The opening balance. Without one, a balance that is posted stays as it is. */
  opening_balance_minor: optional(minor),
  /** Today, where the list doesn't say of which day it is. */
  opening_balance_date: optional(day),
  /** Somebody new, though much like one who is there: the person has said so, or the same list has both. */
  is_other: optional(flag),
  credit_limit_minor: optional(minor),
});

type PartyRow = ReturnType<typeof party>;

export const importCustomers = partyImport('customer');
export const importSuppliers = partyImport('supplier');

function partyImport(type: PartyType): RowImport {
  return rowImport(party, (call, met) => {
    const listed = new Set(met);
    const isListed = ({ id }: SqlRow) => listed.has(String(id));
    const find = partyFinder(call, type, isListed);
    const openings = postedOpenings(call);
    const alike = personFinder(liveParties(call, type), (known) => ({
      name: known.display_name,
      phone: known.phone,
      opening: Number(known.opening_balance_minor),
    }));

    return (row) => {
      const { name, phone, credit_limit_minor, opening_balance_minor: opening = 0, opening_balance_date: date } = row;
      if (Number(credit_limit_minor) < 0) refuse(422, 'INVALID_AMOUNT', 'Enter a credit limit of zero or more.');
      // To give credit takes the right to edit a customer, as in the forms.
      if (Number(credit_limit_minor) > 0) needPartyRight(call, 'PUT', type, row.id ?? 'new');
      const known = find(row);
      const terms = stated({
        display_name: name.trim(),
        ...ofContacts((field) => {
          const written = row[field]?.trim();
          // A blank says nothing.
          return !written || lostZeros(written, known?.[field]) ? undefined : written;
        }),
        payment_terms_days: row.payment_terms_days,
        credit_limit_minor,
      });
      const same = known || row.is_other ? undefined : alike({ name, phone, opening }, isListed);
      if (same) refuse(409, 'PARTY_ALIKE', [ALIKE, { name: String(same.display_name) }]);
      const partyId = String(known?.id ?? row.id ?? uuidv7());
      listed.add(partyId);
      met.push(partyId);
      if (!known) {
        const { currency } = call.tenant;
        createMaster(call, 'party', partyId, {
          ...terms,
          party_type: type,
          currency,
          opening_balance_minor: opening,
          ...(type === 'customer' && { credit_limit_minor: firstLimit(opening, credit_limit_minor) }),
        });
        postPartyOpening(call, { id: partyId, type, name }, opening, date);
        keepReference(call, type, row, partyId);
        return 'created';
      }

      if (known.archived_at)
        refuse(409, 'PARTY_ARCHIVED', ['{name} is archived.', { name: String(known.display_name) }]);
      const isChanged = editMaster(call, 'party', partyId, terms);
      keepReference(call, type, row, partyId);
      return addOpening(call, { id: partyId, type, name }, { opening, date }, openings.get(partyId)) || isChanged
        ? 'updated'
        : 'skipped';
    };
  });
}

/** The device had not heard of them when it asked. */
const ALIKE =
  '{name} is in your list already, with the same telephone or name. Import the file again: you are asked whether it is the same person.';

/** Adds a balance that was missing until now. One that is `posted` can't be changed by a list. */
function addOpening(
  call: Call,
  party: { readonly id: string; readonly type: PartyType; readonly name: string },
  { opening: amount, date }: { readonly opening: number; readonly date: string | undefined },
  posted: number | undefined,
): boolean {
  if (amount === 0 || posted === (party.type === 'customer' ? amount : -amount)) return false;
  if (posted) {
    refuse(409, 'OPENING_POSTED', [
      'The opening balance of {name} is posted with another amount. Correct it with a journal entry.',
      { name: party.name },
    ]);
  }
  editMaster(call, 'party', party.id, { opening_balance_minor: amount });
  postPartyOpening(call, party, amount, date);
  return true;
}

const referenceOf = (type: PartyType, { external_id }: PartyRow) => external_id && `${type}:${external_id.trim()}`;

function keepReference({ book }: Call, type: PartyType, row: PartyRow, partyId: string): void {
  const reference = referenceOf(type, row);
  if (reference) book.run('INSERT INTO server_aliases VALUES (?, ?) ON CONFLICT DO NOTHING', [reference, partyId]);
}

/**
 * Finds the party for which a row stands: by its id, by what another system calls it, or by name and telephone number. Parties
 * that came with a list are known by their ids alone, for a list may name two people alike. No party stands for two rows.
 */
function partyFinder(
  call: Call,
  type: PartyType,
  isListed: (party: SqlRow) => boolean,
): (row: PartyRow) => SqlRow | undefined {
  const byName = new Map<string, SqlRow[]>();
  for (const row of liveParties(call, type)) {
    if (isFromList(String(row.id))) continue;
    const name = normalizeSearch(row.display_name);
    byName.set(name, [...(byName.get(name) ?? []), row]);
  }

  return (row) => {
    const reference = referenceOf(type, row);
    const alias = reference && call.book.get('SELECT id FROM server_aliases WHERE alias = ?', [reference])?.id;
    const known = [row.id, alias].map((each) => (each ? findMaster(call, 'party', String(each)) : undefined));
    const found = known.find((party) => party && party.party_type === type && party.sync_state !== 'deleted');
    if (found || row.is_other) return found;
    const named = byName.get(normalizeSearch(row.name)) ?? [];
    const [wanted, isSame] = [phoneDigits(row.phone), (phone: string) => !phone || !wanted || phone === wanted];
    return named.find((party) => !isListed(party) && isSame(phoneDigits(party.phone)));
  };
}

/** The place of a UUID's version in its text. */
const VERSION_AT = 14;
/** Whether a list brought the party: its id is then made of what its row says, as UUIDs of version 8 are (`stable-id.ts`). */
const isFromList = (id: string): boolean => id[VERSION_AT] === '8';
