import { part } from '../../core/part.ts';
import { fmt } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { LONG_LIST, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { BESIDE, toldApart } from '../../shared/told-apart.ts';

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
  offerChoices(part<HTMLSelectElement>(root, '[name="customer"]'), choices);
  part(root, '[data-customer-search]').hidden = choices.length <= LONG_LIST;
}

/** Who is chosen, without the telephone. */
export function buyerName({ value, selectedOptions }: HTMLSelectElement): string {
  const [buyer] = value ? selectedOptions : [];
  const { codes } = buyer?.dataset ?? {};
  const text = buyer?.text ?? '';
  return codes ? text.slice(0, -(BESIDE + codes).length) : text;
}
