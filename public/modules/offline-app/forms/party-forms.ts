import { countryOf } from '../../../../packages/shared/countries.ts';
import { setHidden } from '../../../core/attributes.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import {
  type ExactAmount,
  type Field,
  fieldForm,
  labelled,
  markupField,
  moneyField,
  noteField,
  REFUSED,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { applyPartyEdit, openingField, type PartyEdit } from '../../../services/parties/shell-party-edit.ts';
import { DAYS_TO_PAY, MOST_DAYS_TO_PAY } from '../../../shared/days-to-pay.ts';
import { firstLimit } from '../../../shared/old-debt.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { KNOWN_PERSON, personFinder } from '../../../shared/same-person.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { owedInBook } from '../daily/party-balances.ts';
import { normName } from '../lookups.ts';
import { finishSave } from './finish-save.ts';

/** What makes the form of a customer differ from that of a supplier. */
const PARTIES = {
  customers: {
    kind: 'customer',
    prefix: 'CUST-',
    page: 'debtors',
    label: 'Customer name',
    examples: ['e.g. Bilal Traders', '03xx-xxxxxxx'],
    needs: 'Enter a customer name',
    owes: 'Owes you already',
    added: '{name} added — now in Debtors',
    note: 'Stands under Debtors.',
  },
  suppliers: {
    kind: 'supplier',
    prefix: 'SUPP-',
    page: 'creditors',
    label: 'Supplier name',
    examples: ['e.g. Lahore Packaging Co', '042-xxxxxxx'],
    needs: 'Enter a supplier name',
    owes: 'You owe already',
    added: '{name} added — now in Creditors',
    note: 'Stands under Creditors.',
  },
} as const;

type PartyList = keyof typeof PARTIES;

/** Customers and suppliers: each form adds one, or changes it. */
export function installPartyForms(shell: Shell): object {
  const { $, D, FORMS_STATE: FORMS, toast, editRecord } = shell;
  const ground = { $, D, toast, editRecord, normName };

  const owed = (party: Party) =>
    party.uid && shell.bookExtent() === 'whole'
      ? owedInBook(shell, shell.canonicalRead(), party, D.suppliers.includes(party))
      : undefined;

  const fieldsOf = (list: PartyList, party: Party | undefined) => {
    const { label, examples, needs, owes } = PARTIES[list];
    const country = shell.taxCountryToday() ?? 'PK';
    // Whoever claims the tax needs both on his invoice.
    const isTaxed = shell.callIfThere('asksForTax') !== false;
    const opening = party && (party.obm == null ? String(party.a?.[0] ?? 0) : shell.majorOf(party.obm));
    return {
      name: textField(label, { value: party?.n, example: examples[0], needs }),
      phone: textField('Phone', {
        value: party?.p === '—' ? '' : party?.p,
        example: country === 'PK' ? examples[1] : (countryOf(country).mobileExample ?? ''),
        type: 'tel',
        max: 40,
      }),
      address: isTaxed ? textField('Address', { value: party?.ad, max: 500, rows: 2 }) : NO_TEXT,
      taxNumber: isTaxed ? textField('Tax number', { value: party?.tn, max: 40 }) : NO_TEXT,
      opening:
        globalThis.ZarlenBusinessAccess?.may('POST', '/opening-balances') === false
          ? NO_OPENING
          : openingField(owes, party, opening ?? '', party && owed(party)),
      isOther: somebodyElse,
    };
  };

  /** What the till is about to sell on account. */
  function onAccount(): bigint {
    const isWaiting = shell.callIfThere('shownPage') === 'pos' && shell.COUNTER_STATE.cmode === 'credit';
    return isWaiting && shell.COUNTER_STATE.cart.length > 0 ? shell.calc().totalMinor : 0n;
  }

  /** Whoever comes from a bill on account wants to sell it: without a limit, the form begins with one that holds it. */
  function limitFor(customer: Party | undefined): string | undefined {
    const bill = onAccount();
    if (bill === 0n || Number(customer?.clm ?? 0) > 0) return customer && limitOf(shell, customer);
    const debt = (customer && owed(customer)) ?? 0n;
    return shell.majorOf(debt > 0n ? debt + bill : bill);
  }

  /** Who is new may bring an old debt, too. */
  function withOldDebt(limit: ExactAmount, opening: ExactAmount | undefined): ExactAmount {
    const bill = onAccount();
    if (bill === 0n || limit.minor !== bill || !opening || opening.minor <= 0n) return limit;
    const minor = bill + opening.minor;
    return { ...limit, minor, major: shell.majorOf(minor) };
  }

  /** Tells which account the balance stands on. The simple view leaves that out. */
  const bookNote = (list: PartyList) =>
    shell.callIfThere('phoneSimple') ? {} : { note: noteField(PARTIES[list].note) };

  async function saveParty(
    list: PartyList,
    { phone, address, taxNumber, isOther, ...edit }: PartyEdit & Contact & { isOther: boolean },
    party: Party | undefined,
    more: Partial<Party> = {},
  ): Promise<boolean> {
    const { kind, prefix, page, added } = PARTIES[list];
    const { name, opening } = edit;
    // Its documents get the new name, too.
    if (party && party.n !== name && (await shell.callIfThere('documentsForTap')) === false) return false;
    const terms = {
      p: phone || '—',
      ...(address !== undefined && address !== (party?.ad ?? '') && { ad: address }),
      ...(taxNumber !== undefined && taxNumber !== (party?.tn ?? '') && { tn: taxNumber }),
      ...more,
    };
    const code = party?.c ?? shell.nextCode(D[list], prefix);
    const find = personFinder(
      D[list].filter(({ arch }) => !arch),
      ({ n, p, obm }) => ({ name: n, phone: p, opening: obm }),
    );
    // Of who is there already, only a new telephone may be that of somebody else.
    const entered = party ? { name: '', phone } : { name, phone, opening: opening?.minor };
    const isAsked = !isOther && (!party || (phone !== '' && phone !== party.p));
    const known = isAsked ? find(entered, (other) => other === party) : undefined;
    if (known) {
      setHidden($('#form-isOther')?.closest('label') ?? null, false);
      return refuseField(shell, 'isOther', [KNOWN_PERSON, { name: shell.partyLabel(D[list], known) }]);
    }
    if (party) {
      if (!applyPartyEdit(ground, party, { ...edit, owed: owed(party) }, list, terms)) return false;
    } else {
      D[list].push({
        c: code,
        n: name,
        a: [opening?.major ?? '0', 0, 0, 0],
        obm: String(opening?.minor ?? 0),
        ...terms,
        fresh: true,
      });
    }
    if (party) return finishSave(shell, { message: ['{name} updated', { name }] });
    // Who keeps a Khata goes on there: the next debt may be waiting.
    const isInKhata = shell.callIfThere('shownPage') === 'parties' || shell.callIfThere('phoneSimple') === true;
    if (isInKhata) shell.DAILY_STATE.dailyPartyKind = list;
    return finishSave(shell, {
      message: [isInKhata ? '{name} added' : added, { name }],
      page: isInKhata ? 'parties' : page,
      added: [kind, code],
    });
  }

  FORMS.customer = fieldForm(shell, {
    t: 'Add Customer',
    s: 'Somebody who buys from you, with what they owe today.',
    te: 'Edit Customer',
    se: 'Name, phone, credit limit and old debt.',
    edits: true,
    fields: (customer?: Party) => ({
      ...fieldsOf('customers', customer),
      limit: moneyField('Credit limit', { value: limitFor(customer) }),
      days: daysField(customer?.dd),
      ...(!customer && { firstLimit: noteField(FIRST_LIMIT) }),
      noLimit: noteField(NO_LIMIT),
      ...bookNote('customers'),
      ...archiveField('customers', customer),
    }),
    save: ({ limit, days, ...edit }, customer) =>
      saveParty('customers', edit, customer, {
        ...limitTerms(shell, customer ? limit : withOldDebt(limit, edit.opening), customer, edit.opening),
        ...(days !== (customer?.dd ?? null) && { dd: days }),
      }),
  });

  FORMS.supplier = fieldForm(shell, {
    t: 'Add Supplier',
    s: 'Somebody you buy from, with what you owe them today.',
    te: 'Edit Supplier',
    se: 'Name, phone and old debt.',
    edits: true,
    fields: (supplier?: Party) => ({
      ...fieldsOf('suppliers', supplier),
      ...bookNote('suppliers'),
      ...archiveField('suppliers', supplier),
    }),
    save: (edit, supplier) => saveParty('suppliers', edit, supplier),
  });

  return {};
}

interface Contact {
  readonly phone: string;
  /** Absent where the business has nothing to do with tax. */
  readonly address: string | undefined;
  readonly taxNumber: string | undefined;
}

const NO_TEXT: Field<string | undefined> = { draw: () => '', read: () => undefined };

/** The days to pay that were agreed on with a customer. */
const daysField = (days: number | null = null): Field<number | null> => ({
  draw: (id) =>
    labelled(
      id,
      'Payment terms · whole days',
      html`<input type="number" id="${id}" min="0" max="${MOST_DAYS_TO_PAY}" step="1" placeholder="${DAYS_TO_PAY}" value="${days ?? ''}">`,
    ),
  read(id, ground) {
    const { value = '', validity } = ground.$<HTMLInputElement>(`#${id}`) ?? {};
    if (validity?.valid !== false) return value === '' ? null : Number(value);
    refuseField(ground, 'days', `Payment terms must be whole days from 0 to ${MOST_DAYS_TO_PAY}.`);
    return REFUSED;
  },
});

/** The owner can keep opening balances from a role. */
const NO_OPENING: Field<ExactAmount | undefined> = { draw: () => '', read: () => undefined };

/** Shown once somebody like them is found: the same person twice would owe twice. */
const somebodyElse: Field<boolean> = {
  draw: (id) =>
    html`<label class="check" hidden><input type="checkbox" id="${id}"><span>${inMarkup('This is somebody else')}</span></label>`,
  read: (id, { $ }) => $<HTMLInputElement>(`#${id}`)?.checked ?? false,
};

/** The server takes out of use whom it knows. The way back is in the list of those who are archived. */
const archiveField = (list: PartyList, party: Party | undefined) =>
  party?.uid && !party.arch && isOnServer(party)
    ? {
        archive: markupField(html`<button type="button" class="btn" data-daily="archive-party"
          data-value="${list}/${party.uid}">${inMarkup('Archive')}</button>`),
      }
    : {};

const NO_LIMIT = 'Without a credit limit, the counter sells nothing to this customer on account.';
const FIRST_LIMIT = 'Up to this, the customer can buy on account. Left empty, it is twice what they owe already.';

/** No limit and a limit of zero both mean that nothing is sold on credit; an edit tells the server so. */
function limitTerms(
  shell: Shell,
  { minor, major }: ExactAmount,
  customer: Party | undefined,
  opening: ExactAmount | undefined,
): Partial<Party> {
  if (customer) return String(minor) === String(customer.clm ?? 0) ? {} : { lim: major, clm: String(minor) };
  const limit = firstLimit(Number(opening?.minor ?? 0n), Number(minor));
  return { lim: shell.majorOf(limit ?? 0), clm: limit === null ? null : String(limit) };
}

const limitOf = (shell: Shell, { clm, lim }: Party) =>
  clm === undefined ? String(lim ?? '') : shell.majorOf(clm ?? 0);
