import { part } from '../../core/part.ts';
import { fmt } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { LONG_LIST, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { BESIDE, toldApart } from '../../shared/told-apart.ts';

/** The days to pay that were agreed on with those of a list. */
const termsIn = new WeakMap<Element, ReadonlyMap<string, number>>();

/** Lets a sale be made to one of these. Nobody looks through thousands of them: then they are searched. */
export function offerCustomers(root: HTMLElement, customers: readonly unknown[]): void {
  const rows = customers.map(fieldsOf);
  const named = ({ name, phone }: Fields) => (phone ? `${name}${BESIDE}${phone}` : String(name));
  const owed = ({ balance }: Fields) => fmt.money(String(balance ?? '0'));
  const texts = toldApart(
    rows,
    named,
    ({ address }) => address,
    ({ email }) => email,
    owed,
  );
  const choices = rows.map(({ id, phone }, at) => [String(id), texts[at] ?? '', String(phone ?? '')] as const);
  const list = part<HTMLSelectElement>(root, '[name="customer"]');
  offerChoices(list, choices);
  const agreed = rows.filter(({ payment_terms_days: days }) => typeof days === 'number');
  termsIn.set(list, new Map(agreed.map(({ id, payment_terms_days: days }) => [String(id), Number(days)])));
  part(root, '[data-customer-search]').hidden = choices.length <= LONG_LIST;
}

/** How many days whoever is chosen has to pay; undefined where nothing was agreed. */
export const daysToPay = (list: HTMLSelectElement): number | undefined => termsIn.get(list)?.get(list.value);

/** Who is chosen, without the telephone. */
export function buyerName({ value, selectedOptions }: HTMLSelectElement): string {
  const [buyer] = value ? selectedOptions : [];
  const { codes } = buyer?.dataset ?? {};
  const text = buyer?.text ?? '';
  return codes ? text.slice(0, -(BESIDE + codes).length) : text;
}
