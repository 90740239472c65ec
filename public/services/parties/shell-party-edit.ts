import { html } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { canBecome, SETTLED } from '../../shared/old-debt.ts';
import type { Party, ShellBook } from '../../shared/shell-records.ts';
import { type ExactAmount, type Field, type FormGround, moneyField, refuseField } from '../forms/shell-form-runtime.ts';

/** What a form says about a customer or supplier that is there already. */
export interface PartyEdit {
  name: string;
  /** Undefined where the form only showed it. */
  opening: ExactAmount | undefined;
  /** What is owed by now, where the device knows all of it. */
  owed?: bigint | undefined;
}

export interface PartyEditGround extends Pick<FormGround, '$' | 'toast'> {
  readonly D: Pick<ShellBook, 'customers' | 'suppliers' | 'invoices' | 'bills' | 'payments'>;
  normName(name: string): string;
  editRecord(party: Party, edit: Partial<Party>): boolean;
}

const SETTLED_NOTE = 'This old balance is settled. Correct it with a journal entry.';
const UNREAD_NOTE = 'This can be put right once all your books are on this device.';

const isPosted = (party: Party | undefined): boolean => Boolean(party?.sy || party?.srv);

/** Whether it can become `wanted`; nothing while nobody knows what is owed by now. */
const mayBecome = (wanted: bigint, { obm }: Party, owed: bigint | undefined): boolean | undefined =>
  owed === undefined ? undefined : canBecome(wanted, { opening: BigInt(obm ?? 0), owed });

/** What was typed wrongly is put right here, until it is settled: from then on the field only shows it. */
export function openingField(
  label: string,
  party: Party | undefined,
  value: string,
  owed: bigint | undefined,
): Field<ExactAmount | undefined> {
  const isOpen = !party || !isPosted(party) || mayBecome(BigInt(party.obm ?? 0), party, owed);
  const isShown = !isOpen;
  const field = moneyField(label, {
    allowNegative: true,
    value,
    disabled: isShown,
  });
  const draw: typeof field.draw = (id, ground) =>
    field.draw(id, ground) +
    (isShown ? html`<p class="hint">${inMarkup(isOpen === undefined ? UNREAD_NOTE : SETTLED_NOTE)}</p>` : '');
  return { draw, read: isShown ? () => undefined : field.read };
}

/** Changes the party, and its name in its documents. False after the person was told why not. */
export function applyPartyEdit(
  ground: PartyEditGround,
  party: Party,
  { name, opening, owed }: PartyEdit,
  list: 'customers' | 'suppliers',
  more: Partial<Party> = {},
): boolean {
  const { D, normName, editRecord } = ground;
  const isNamed = (wanted: string) => (other: Party) => other !== party && normName(other.n) === normName(wanted);
  const isRenamed = normName(name) !== normName(party.n);
  // Its documents and those of the other one could no longer be told apart.
  if (isRenamed && D[list].some(isNamed(name))) return refuseField(ground, 'name', takenBy(list, name));
  const isMended = opening && String(opening.minor) !== party.obm;
  const isAllowed = !isMended || !isPosted(party) || mayBecome(opening.minor, party, owed);
  if (!isAllowed) return refuseField(ground, 'opening', isAllowed === undefined ? UNREAD_NOTE : SETTLED);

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
  const balance = isMended && {
    a: [opening.major, 0, 0, 0],
    obm: String(opening.minor),
  };
  editRecord(party, { n: name, ...balance, ...more });
  return true;
}

const takenBy = (list: 'customers' | 'suppliers', name: string): Phrase => [
  list === 'customers' ? 'Another customer is already called "{name}"' : 'Another supplier is already called "{name}"',
  { name },
];
