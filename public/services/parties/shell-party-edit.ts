import { html } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import type { Party, ShellBook } from '../../shared/shell-records.ts';
import { type ExactAmount, type Field, type FormGround, moneyField, refuseField } from '../forms/shell-form-runtime.ts';

/** What a form says about a customer or supplier that is there already. */
export interface PartyEdit {
  name: string;
  phone: string;
  /** Undefined where the form only showed it. */
  opening: ExactAmount | undefined;
}

export interface PartyEditGround extends Pick<FormGround, '$' | 'toast'> {
  readonly D: Pick<ShellBook, 'customers' | 'suppliers' | 'invoices' | 'bills' | 'payments'>;
  normName(name: string): string;
  editRecord(party: Party, edit: Partial<Party>): boolean;
}

const POSTED = 'This opening balance is already posted. Correct it with a journal entry.';
const POSTED_NOTE =
  'This balance is already posted to the ledger. Correct it with a journal entry so the books and the ledger keep agreeing.';

const isPosted = (party: Party | undefined): boolean => Boolean(party?.sy || party?.srv);

/** Once the server has the party it has posted the balance too: from then on the field only shows it. */
export function openingField(party: Party | undefined, value: string): Field<ExactAmount | undefined> {
  const isShown = isPosted(party);
  const field = moneyField('Opening balance (0–30 days)', {
    called: 'Opening balance',
    allowNegative: true,
    value,
    disabled: isShown,
  });
  const draw: typeof field.draw = (id, ground) =>
    field.draw(id, ground) + (isShown ? html`<p class="hint">${inMarkup(POSTED_NOTE)}</p>` : '');
  return { draw, read: isShown ? () => undefined : field.read };
}

/** Changes the party, and its name in its documents. False after the person was told why not. */
export function applyPartyEdit(
  ground: PartyEditGround,
  party: Party,
  { name, phone, opening }: PartyEdit,
  list: 'customers' | 'suppliers',
  more: Partial<Party> = {},
): boolean {
  const { D, normName, editRecord } = ground;
  const isNamed = (wanted: string) => (other: Party) => other !== party && normName(other.n) === normName(wanted);
  const isRenamed = normName(name) !== normName(party.n);
  // Its documents and those of the other one could no longer be told apart.
  if (isRenamed && D[list].some(isNamed(name))) return refuseField(ground, 'name', takenBy(list, name));
  // The server took the party while the form was open.
  if (opening && isPosted(party)) return refuseField(ground, 'opening', POSTED);

  if (isRenamed) {
    // Payments of older books name only the person, and another customer or supplier may have that name.
    const isOnlyOne = ![...D.customers, ...D.suppliers].some(isNamed(party.n));
    const [documents, link] = list === 'customers' ? [D.invoices, 'cust' as const] : [D.bills, 'sup' as const];
    const isOwn = (code: string | undefined) => code !== undefined && [party.c, party.uid].includes(code);
    const payments = D.payments.filter((payment) => {
      const code = payment[link];
      return code ? isOwn(code) : isOnlyOne && payment.party === party.n;
    });
    for (const document of [...documents.filter((document) => isOwn(document[link])), ...payments])
      document.party = name;
  }
  const balance = opening && {
    a: [opening.major, 0, 0, 0],
    obm: String(opening.minor),
  };
  editRecord(party, { n: name, p: phone || '—', ...balance, ...more });
  return true;
}

const takenBy = (list: 'customers' | 'suppliers', name: string): Phrase => [
  list === 'customers' ? 'Another customer is already called "{name}"' : 'Another supplier is already called "{name}"',
  { name },
];
