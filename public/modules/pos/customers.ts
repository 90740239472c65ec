import { part } from '../../core/part.ts';
import { fmt } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { LONG_LIST, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { phoneText } from '../../shared/search-text.ts';
import { BESIDE, toldApart } from '../../shared/told-apart.ts';

/** Those whom a list offers. */
const offeredIn = new WeakMap<Element, ReadonlyMap<string, Fields>>();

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
  const choices = rows.map(({ id, phone }, at) => [String(id), texts[at] ?? '', phoneText(phone)] as const);
  const list = part<HTMLSelectElement>(root, '[name="customer"]');
  offerChoices(list, choices);
  offeredIn.set(list, new Map(rows.map((row) => [String(row.id), row])));
  part(root, '[data-customer-search]').hidden = choices.length <= LONG_LIST;
}

const chosenIn = (list: HTMLSelectElement) => offeredIn.get(list)?.get(list.value);

/** How many days whoever is chosen has to pay; undefined where nothing was agreed. */
export function daysToPay(list: HTMLSelectElement): number | undefined {
  const days = chosenIn(list)?.payment_terms_days;
  return typeof days === 'number' ? days : undefined;
}

/** Who is chosen, without the telephone. */
export const buyerName = (list: HTMLSelectElement): string =>
  list.value && String(chosenIn(list)?.name ?? list.selectedOptions[0]?.text ?? '');
