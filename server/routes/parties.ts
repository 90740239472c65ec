/*
 * Serves lists, profiles, creation, change, archiving and restoring for customers and suppliers
 * from one set of routes, built once for each kind with its own path and party type. Paths under a
 * kind know the type beforehand, while those under /parties with an id read the party first and
 * check the right for the type it turns out to have. An opening balance stands in two places, on
 * the party's record and in the ledger, and both creating and changing a party write the two
 * together. Creating and changing answer with the party read anew, not with the body that was
 * sent.
 */
import { CONTACT_FIELDS, ofContacts } from '../../packages/shared/contact-fields.ts';
import { LONGEST_NAME } from '../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { MOST_DAYS_TO_PAY } from '../../public/shared/days-to-pay.ts';
import { canBecome, firstLimit, SETTLED } from '../../public/shared/old-debt.ts';
import { checkPolicy, ENTER_OPENINGS } from '../business/access.ts';
import { needPartyRight } from '../business/party-access.ts';
import { day, emptyOr, flag, id, Misfit, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, del, get, post, put, type Reader } from '../http/route.ts';
import { correctPartyOpening, postPartyOpening } from '../ledger/accounts/openings.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf, priceOf } from '../ledger/amounts.ts';
import { createMaster, editMaster, stated } from '../ledger/masters.ts';
import {
  archivedParties,
  archiveParty,
  type Contact,
  findDuplicates,
  PARTIES,
  PARTIES_OF,
  type PartyType,
  partyBalances,
  partyHistory,
  readParty,
  restoreParty,
  tellParty,
  tellProfile,
} from '../ledger/parties.ts';
import { OF_RECORD } from '../ledger/sync/told.ts';
import { needLatest } from '../ledger/versions.ts';
import type { Migration } from '../store/migrations.ts';

/** Who a business sells to and buys from. */

/** Whole days as the form sends them: text. */
const days: Reader<number> = (value) => {
  // The pattern takes 0 or up to four digits without a leading zero, so "07", "-1" and "1.5" fail
  // before the upper limit is compared. A number passes like its text, as it is turned into text
  // first.
  if (!/^(0|[1-9]\d{0,3})$/.test(String(value)) || Number(value) > MOST_DAYS_TO_PAY) {
    throw new Misfit(['must be whole days from 0 to {count}', { count: MOST_DAYS_TO_PAY }]);
  }
  return Number(value);
};

/**
 * Shared by the bodies for creating and changing, so that a name or contact field accepted by one
 * is not too long for the other.
 */
const contact = {
  name: text(LONGEST_NAME, { min: 1 }),
  ...ofContacts((field) => emptyOr(text(CONTACT_FIELDS[field].most))),
  /** Refuses a party that is there already under another id. */
  duplicate_check: optional(flag),
};

const newParty = record({ ...contact, opening_balance: emptyOr(amount), opening_balance_date: optional(day) });

/**
 * Has no date for the opening balance, unlike the body for a new party. A missing opening balance
 * leaves the present one alone, whereas "0" asks for zero.
 */
const profile = record({
  ...contact,
  credit_limit: emptyOr(amount),
  payment_terms_days: emptyOr(days),
  /** Puts right what was typed wrongly when the party was new. */
  opening_balance: optional(amount),
  expected_revision: optional(text(64)),
});

const likeness = record({
  name: optional(text(LONGEST_NAME)),
  email: optional(text(254)),
  phone: optional(text(40)),
  exclude_id: optional(id),
});

/** Devices learn the terms that were agreed on before they had them. They hear of it as of any other change. */
export const migrations: readonly Migration[] = [
  {
    id: '2027-01-02 terms told to devices',
    sql: `
      INSERT INTO server_feed (kind, operation, entity_id, op_id, hlc, payload, received_at)
        SELECT told.kind, 'UPDATE', told.entity_id, lower(hex(randomblob(4))), (SELECT hlc FROM server_feed ORDER BY seq DESC LIMIT 1),
          json_set(told.payload, '$.payment_terms_days', agreed.payment_terms_days), strftime('%Y-%m-%dT%H:%M:%fZ')
        FROM parties agreed JOIN server_feed told ON told.seq =
          (SELECT MAX(seq) FROM server_feed WHERE ${OF_RECORD} = 'party' AND entity_id = agreed.id)
        WHERE agreed.payment_terms_days IS NOT NULL AND told.operation <> 'DELETE'`,
  },
];

/** The routes of customers or suppliers; the screens know them apart by the path. */
const familyOf = (kind: 'customers' | 'suppliers', type: PartyType) => [
  get(`/${kind}`, { query: PARTIES_OF[type].query }, (call) => PARTIES_OF[type].list(call, call.query)),

  get(`/${kind}/duplicates`, { query: likeness }, (call) =>
    findDuplicates(call, type, call.query, call.query.exclude_id),
  ),

  get(`/${kind}/archived`, (call) => archivedParties(call, type)),

  get(`/${kind}/:id/profile`, (call) => ({ ...tellProfile(call, readParty(call, call.params.id, type)), kind })),

  get(`/${kind}/:id/history`, (call) => partyHistory(call, readParty(call, call.params.id, type))),

  post(`/${kind}`, { body: newParty }, (call) => {
    // The body has no id, so one is made here; the record, the posting of the opening balance and
    // the answer must all use this same one.
    const partyId = uuidv7();
    // Whatever stays in fields goes on to the record under its own name. A new body field that is
    // no column of the party has to be taken out here.
    const { name, duplicate_check, opening_balance, opening_balance_date = call.today, ...fields } = call.body;
    // Runs before anything is written, and also when no opening balance was sent; the date is then
    // today unless the body names one.
    confirmDate(call, opening_balance_date);
    // Has to come before createMaster: no id is excluded here, so a later search could meet the
    // new party itself.
    if (duplicate_check) refuseDuplicate(call, type, call.body);
    // Null or a missing amount becomes zero, so the record and the posting below get a number in
    // either case.
    const opening = minorOf(call, opening_balance ?? '0');
    // Only a customer gets a first credit limit, worked out from the opening balance. For a
    // supplier the key is left out altogether, not set to null.
    createMaster(call, 'party', partyId, {
      ...stated(fields),
      display_name: name.trim(),
      party_type: type,
      currency: call.tenant.currency,
      opening_balance_minor: opening,
      ...(type === 'customer' && { credit_limit_minor: firstLimit(opening) }),
    });
    // Follows the record it refers to and takes the same minor units, so the ledger and the record
    // start from one figure.
    postPartyOpening(call, { id: partyId, type, name: name.trim() }, opening, opening_balance_date);
    return { ...tellProfile(call, readParty(call, partyId)), kind };
  }),

  put(`/${kind}/:id`, { body: profile }, (call) => {
    const { id: partyId } = call.params;
    // The profile as it stood before the change feeds the checks below: whether it is archived,
    // which revision it has and which fields differ from the body.
    const before = tellProfile(call, readParty(call, partyId, type));
    const { name, credit_limit, duplicate_check, expected_revision, opening_balance, ...fields } = call.body;
    if (before.archived) refuse(409, 'PARTY_ARCHIVED', ['{name} is archived.', { name: String(before.name) }]);
    needLatest(before.name, before.revision, expected_revision);
    if (duplicate_check) {
      // Only changed fields are searched for, so a party that already shares a phone with another
      // can still be saved. With the same name and phone but a new email, the search gets the
      // email alone.
      const changed = (['name', 'phone', 'email'] as const).filter((field) => call.body[field] !== before[field]);
      refuseDuplicate(call, type, Object.fromEntries(changed.map((field) => [field, call.body[field]])), partyId);
    }
    // Comes before the other edits, so that a refused opening balance stops the request ahead of
    // them.
    if (opening_balance !== undefined) changeOpening(call, partyId, type, minorOf(call, opening_balance));
    // The text "0" is truthy and is converted like any other limit. Null and undefined pass
    // through as they are, which keeps an emptied limit apart from one that wasn't sent.
    const limit = credit_limit ? priceOf(call, credit_limit) : credit_limit;
    editMaster(call, 'party', partyId, stated({ ...fields, display_name: name.trim(), credit_limit_minor: limit }));
    return { ...tellProfile(call, readParty(call, partyId)), kind };
  }),

  del(`/${kind}/:id`, (call) => {
    archiveParty(call, readParty(call, call.params.id, type));
    return { id: call.params.id, archived: true };
  }),

  post(`/${kind}/:id/restore`, (call) => {
    restoreParty(call, readParty(call, call.params.id, type));
    return { id: call.params.id, archived: false };
  }),
];

export default defineRoutes(
  ...familyOf('customers', 'customer'),
  ...familyOf('suppliers', 'supplier'),

  get('/parties', { query: PARTIES.query }, (call) => {
    const { partyType } = call.query;
    // Without a type the list spans both kinds, so the caller needs the right to each of them;
    // naming one asks for that right alone.
    for (const type of partyType ? [partyType] : (['customer', 'supplier'] as const)) needPartyRight(call, 'GET', type);
    return PARTIES.list(call, call.query);
  }),

  get('/parties/:id', (call) => {
    // The path doesn't tell the type, so the party must be read before the right can be checked,
    // and nothing is told until it is.
    const party = readParty(call, call.params.id);
    needPartyRight(call, 'GET', party.party_type, call.params.id);
    return tellParty(party);
  }),

  put('/parties/:id', { body: record({ notes: emptyOr(text(5000)) }) }, (call) => {
    const { id: partyId } = call.params;
    // Notes are all that this path changes; names, limits and opening balances go through the
    // paths of each kind, which have their own checks.
    needPartyRight(call, 'PUT', readParty(call, partyId).party_type, partyId);
    editMaster(call, 'party', partyId, stated(call.body));
    return tellParty(readParty(call, partyId));
  }),
);

/**
 * Brings the opening balance to the wanted minor units. The same figure returns before the policy
 * check, so whoever may edit a party but not enter openings can still send the whole form: 5000
 * over 5000 does nothing, while 4000 over 5000 needs the right and canBecome's consent.
 */
function changeOpening(call: Call, id: string, type: PartyType, wanted: number): void {
  const { opening_balance_minor: opening, display_name } = readParty(call, id, type);
  if (Number(opening) === wanted) return;
  checkPolicy(call.tenant, call.role, [ENTER_OPENINGS]);
  // A party that is not among the balances owes nothing. This and the present opening have to be
  // read before the edit below replaces the opening.
  const owed = partyBalances(call, type, id).get(id) ?? 0n;
  if (!canBecome(BigInt(wanted), { opening: BigInt(Number(opening)), owed })) refuse(409, 'OPENING_SETTLED', SETTLED);
  // The record and the ledger take the new figure one after the other. With only one of them
  // changed, the profile and the books would disagree.
  editMaster(call, 'party', id, { opening_balance_minor: wanted });
  correctPartyOpening(call, { id, type, name: String(display_name) }, wanted);
}

/**
 * Refuses on the first match alone and names all that it has in common with the likeness, joined
 * by "and". An edit passes its own id as exceptId, so that a party isn't held to be its own
 * duplicate.
 */
function refuseDuplicate(call: Call, type: PartyType, likeness: Contact, exceptId?: string): void {
  const [match] = findDuplicates(call, type, likeness, exceptId).matches;
  if (!match) return;
  refuse(409, 'PARTY_DUPLICATE', [
    '{name} has the same {match} already.',
    { name: String(match.name), match: [match.matched_on.join(' and ')] },
  ]);
}
