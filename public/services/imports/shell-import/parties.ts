/*
 * Reads lists of customers and suppliers, finds out which rows mean somebody who is on this device
 * already, and then adds or changes that party here or builds the request for the server. Both
 * kinds share partyFile, which holds the state of one file. The order counts: read collects the
 * rows, match gives them their ids and parties, and only then do toRequest and keep have what they
 * need. After that, remark tells what was left as it was, and complete hands out codes that are
 * still lacking.
 */
import { say } from '../../../core/phrases.ts';
import { MOST_DAYS_TO_PAY } from '../../../shared/days-to-pay.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { lostZeros } from '../../../shared/own-codes.ts';
import { phoneDigits, searchDigits } from '../../../shared/search-text.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { CsvRow } from '../../files/shell-csv.ts';
import { CUSTOMERS, SUPPLIERS } from '../list-headings.ts';
import { writtenQuantity } from '../written-amount.ts';
import { type Alike, type AlikeQuestion, askWhichAreNew } from './ask-alike.ts';
import { findAlike, findParties, type Wanted } from './find-parties.ts';
import {
  archivedLeft,
  codeKeeper,
  type ImportFile,
  type ImportGround,
  type ImportKind,
  type Kept,
  leftOut,
  readAmount,
  readBalance,
  refuseRepeat,
  refuseRow,
} from './kind.ts';
import { countRepeats, stableId } from './stable-id.ts';

export type PartyList = 'customers' | 'suppliers';

/**
 * The side on which a balance of such people normally stands, the beginning of the codes given to
 * rows without one, and the refusal when a new name belongs to somebody else.
 */
export const LISTS = {
  customers: { usual: 'debit', prefix: 'CUST-', taken: 'Another customer is already called "{name}"' },
  suppliers: { usual: 'credit', prefix: 'SUPP-', taken: 'Another supplier is already called "{name}"' },
} as const;

export const customers: ImportKind = {
  file: 'customers.csv',
  columns: ['name', 'code', 'phone', 'opening_balance', 'credit_limit'],
  examples: [
    ['Al-Madina Traders', 'CUST-001', '0300-1234567', '250000', '1000000'],
    ['Noor General Store', 'CUST-002', '0321-9988776', '0', '500000'],
  ],
  path: '/import/customers',
  bodyKey: 'rows',
  headings: CUSTOMERS,
  usual: LISTS.customers.usual,
  open: (ground) => partyFile(ground, 'customers'),
};

/**
 * There is no credit limit here, and partyFile doesn't read one for suppliers even if the file has
 * that column.
 */
export const suppliers: ImportKind = {
  file: 'suppliers.csv',
  columns: ['name', 'code', 'phone', 'opening_balance'],
  examples: [
    ['Karachi Mills', 'SUPP-001', '021-34567890', '98000'],
    ['Gulberg Traders', 'SUPP-002', '042-35887766', '0'],
  ],
  path: '/import/suppliers',
  bodyKey: 'rows',
  headings: SUPPLIERS,
  usual: LISTS.suppliers.usual,
  open: (ground) => partyFile(ground, 'suppliers'),
};

/** What a row says. A blank cell says nothing, and leaves a party that is there already as it is. */
interface PartyRow extends Wanted {
  readonly reference: string;
  readonly email: string;
  readonly address: string;
  readonly taxNumber: string;
  /** The days to pay that were agreed on. */
  readonly days: number | undefined;
  /**
   * In minor units and not negative. Undefined where the cell is blank and for suppliers; zero is
   * a limit that was written.
   */
  readonly limit: number | undefined;
}

const SAME_PEOPLE: AlikeQuestion = {
  title: 'Are these people in your list already?',
  message:
    'Each has the telephone, or the name, of somebody in your list, and is taken for the same person. Tick those who are somebody else: they are added.',
  all: 'All are somebody else',
};

function partyFile(ground: ImportGround, list: PartyList): ImportFile {
  const { D, business, normName } = ground;
  const { usual, prefix, taken } = LISTS[list];
  // What the person answered about who owes whom, for the whole list. The isOther of a row is
  // something else: that row is not the party it resembles.
  const isOther = ground.otherSides?.includes(list);
  const codes = codeKeeper('code');
  // The functions that read returns hold these same objects, so what match writes into them later
  // reaches toRequest and keep.
  const rows: PartyRow[] = [];
  const people = new Set<string>();
  let freeCode = () => '';
  let openingsLeft = 0;
  const archived: string[] = [];

  /** What the row says, and who is there. */
  function aboutPair([{ name, phone, opening }, party]: readonly [Wanted, Party]): Alike {
    // The dash is what add writes for a missing phone, so it is no detail to show.
    const terms = (...all: readonly string[]) => all.filter((term) => term && term !== '—');
    const owed = (minor: number) => (minor ? ground.importMoneyText(minor) : '');
    const before = Number(party.obm ?? 0);
    // Two opening balances that are both there and differ speak for two people: 25000 against 9800
    // does, 25000 against 0 doesn't.
    return {
      about: [
        terms(name, phone, owed(opening ?? 0)),
        terms(party.n, party.p ?? '', owed(before), party.arch ? say('archived') : ''),
      ],
      isNew: Boolean(opening && before && opening !== before),
    };
  }

  /** One name may belong to two people, but not with one telephone: the row is there twice, and so would be the balance. */
  function refuseTwice(name: string, { number, cell }: CsvRow): void {
    const phone = phoneDigits(cell('phone'));
    const person = `${normName(name)} ${phone}`;
    // Without a phone nothing tells a repeat from a namesake, so such a row passes.
    if (phone && people.has(person)) {
      refuseRepeat(['row {number}: {name} is in this file before, with the same phone number', { number, name }]);
    }
    people.add(person);
  }

  function toRequest({ id, party, isOther, code, name, phone, reference, opening, limit, ...more }: PartyRow): object {
    const { email, address, taxNumber, days } = more;
    return {
      ...(isOther && { is_other: true }),
      name,
      phone: phone || null,
      ...(email && { email }),
      ...(address && { address }),
      ...(taxNumber && { tax_number: taxNumber }),
      ...(days !== undefined && { payment_terms_days: days }),
      external_id: reference || null,
      opening_balance_minor: opening ?? null,
      // For a new party, none and zero are the same.
      credit_limit_minor: limit || (party && limit === 0 ? 0 : null),
      id: party ? ground.ensureUid(party) : id,
      code: code || null,
    };
  }

  /** What the row says of how to reach them and how long they have; a blank says nothing. */
  const detailsOf = ({ email, address, taxNumber, days }: PartyRow): Partial<Party> => ({
    ...(email && { em: email }),
    ...(address && { ad: address }),
    ...(taxNumber && { tn: taxNumber }),
    ...(days !== undefined && { dd: days }),
  });

  // The new party takes the id of its row as uid, the same that toRequest sends, so that both mean
  // one record.
  function add(row: PartyRow): Kept {
    const { id, code, name, phone, opening = 0, limit = 0 } = row;
    const credit = { lim: ground.importMoneyText(limit), clm: limit ? String(limit) : null };
    D[list].push({
      c: code || freeCode(),
      n: name,
      p: phone || '—',
      a: [0, 0, 0, 0],
      obm: String(opening),
      ...(list === 'customers' && credit),
      ...detailsOf(row),
      uid: id,
      fresh: true,
    });
    return 'created';
  }

  function change(party: Party, written: PartyRow): Kept {
    const { name, opening, limit } = written;
    // A number that lostZeros matches with the one held counts as blank, so that the held one
    // stays.
    const phone = lostZeros(written.phone, party.p) ? '' : written.phone;
    const taxNumber = lostZeros(written.taxNumber, party.tn) ? '' : written.taxNumber;
    if (party.arch) {
      archived.push(party.n);
      return 'skipped';
    }
    const details = Object.entries(detailsOf({ ...written, taxNumber })).filter(
      ([field, value]) => party[field as keyof Party] !== value,
    );
    const terms: Partial<Party> = Object.fromEntries(details);
    // No limit and zero are the same here: a written 0 against a clm of null changes nothing.
    if (limit !== undefined && String(limit) !== String(party.clm ?? 0)) {
      Object.assign(terms, { lim: ground.importMoneyText(limit), clm: String(limit) });
    }
    // On the server it is posted, and only a journal entry can correct it.
    if (opening !== undefined && String(opening) !== party.obm) {
      if (!isOnServer(party)) Object.assign(terms, { a: [0, 0, 0, 0], obm: String(opening) });
      else if (opening !== 0) openingsLeft += 1;
    }
    // The name is compared letter by letter, not through normName, so a mere change of capitals is
    // still an edit.
    const isSame = party.n === name && (!phone || party.p === phone);
    if (isSame && Object.keys(terms).length === 0) return 'skipped';
    ground.editParty(party, { name, ...(phone && { p: phone }), ...terms }, list);
    return 'updated';
  }

  return {
    read(row) {
      const name = row.cell('name');
      const code = row.cell('code');
      // Refusals call the row by its code, or by its name where it has none.
      const party = { code: code || name };
      if (code) codes.add(code);
      else refuseTwice(name, row);
      const opening = row.figure('opening_balance');
      const limit = list === 'customers' ? row.figure('credit_limit') : '';
      const read: PartyRow = {
        code,
        name,
        phone: row.figure('phone'),
        email: row.cell('email'),
        address: row.cell('address'),
        taxNumber: row.cell('tax_number'),
        days: readDays(writtenQuantity(row.figure('payment_terms_days')).quantity, party),
        reference: row.cell('external_id'),
        id: '',
        party: undefined,
        opening: opening
          ? readBalance(ground, opening, usual, ['the opening balance of {code} is not an amount', party], isOther)
          : undefined,
        limit: limit ? readAmount(ground, limit, ['{code} credit limit is not a valid amount', party]) : undefined,
      };
      // Without a limit this compares NaN, which is not below zero, so the row passes.
      if (Number(read.limit) < 0) refuseRow(['{code} credit limit cannot be negative', party]);
      rows.push(read);
      // A balance or limit of zero doesn't need the server, nor does a blank one.
      return {
        needsServer: Boolean(read.opening || read.limit),
        toRequest: () => toRequest(read),
        keep: () => (read.party ? change(read.party, read) : add(read)),
      };
    },

    async match() {
      const repeats = countRepeats();
      await Promise.all(
        rows.map(async (row) => {
          // The server keeps no codes. By the id, a device that has never seen them still knows whose new number it is.
          const phone = row.code ? '' : searchDigits(row.phone);
          // The terms are counted before anything is awaited, so repeats follow the order of the
          // file. Other terms would give the rows of a file other ids than it had before.
          const terms = [business, list, normName(row.name), phone, row.code];
          row.id = await stableId(...terms, repeats(...terms));
        }),
      );
      findParties(D[list], rows, ground);
      const alike = findAlike(D[list], rows);
      const others = alike.length > 0 ? await askWhichAreNew(SAME_PEOPLE, alike.map(aboutPair)) : new Set();
      // No answer calls the import off, before any of these rows is tied to a party.
      if (!others) return null;
      const meant = new Set<Party>();
      for (const [at, [row, party]] of alike.entries()) {
        // A party can be meant once. If two rows resemble the same one and neither is ticked, the
        // first gets it and the second counts as somebody else.
        row.isOther = others.has(at) || meant.has(party);
        if (row.isOther) continue;
        row.party = party;
        meant.add(party);
      }
      const asked = new Set<Wanted>(alike.map(([row]) => row));

      // The codes in the file count as well, or a row without one could get a code that a later
      // row brings.
      const codesInUse = [...D[list], ...rows.map(({ code }) => ({ c: code }))];
      let next = Number(ground.nextCode(codesInUse, prefix).slice(prefix.length));
      // From CUST-007 on it gives "CUST-007", then "CUST-008"; numbers above 999 just grow longer.
      freeCode = () => prefix + String(next++).padStart(3, '0');

      // The name of an archived party is free to be used again.
      const names = new Set(D[list].filter(({ arch }) => !arch).map(({ n }) => normName(n)));
      return rows.flatMap((row) => {
        const { party, name } = row;
        if (!party || normName(party.n) === normName(name)) return [];
        // Their documents could no longer be told apart.
        if (names.has(normName(name))) refuseRow([taken, { name }]);
        // Whoever was in the question about alike people has been shown with both names, so no
        // rename is reported for him.
        return asked.has(row) ? [] : [{ from: party.n, to: name }];
      });
    },

    remark: () => archivedLeft(archived) ?? leftOut(openingsLeft),

    complete() {
      const parties = new Map(D[list].map((party) => [party.uid, party]));
      const codesInUse = new Set(D[list].map(({ c }) => c));
      for (const { id, code } of rows) {
        const party = parties.get(id);
        // Only a party whose code is still its uid gets the one from the file, and not if somebody
        // has that code already.
        if (code && party && party.c === party.uid && !codesInUse.has(code)) party.c = code;
      }
    },
  };
}

const NO_DAYS = '{code}: payment terms must be whole days from 0 to {count}';

function readDays(text: string, party: { readonly code: string }): number | undefined {
  if (!text) return undefined;
  // "30" gives 30 and "0" gives 0, while "7.5", "-3" or "12345" become Infinity and so fall under
  // the same refusal as too many days.
  const days = /^\d{1,4}$/.test(text) ? Number(text) : Infinity;
  return days > MOST_DAYS_TO_PAY ? refuseRow([NO_DAYS, { ...party, count: MOST_DAYS_TO_PAY }]) : days;
}
