import { part } from '../../core/part.ts';
import { LONG_LIST, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { fieldsOf } from '../../services/values/answer-reading.ts';

/** Lets a sale be made to one of these. Nobody looks through thousands of them: then they are searched. */
export function offerCustomers(root: HTMLElement, customers: readonly unknown[]): void {
  const choices = customers.map(fieldsOf).map(({ id, name, phone }) => {
    const text = phone ? `${name}${BESIDE}${phone}` : String(name);
    return [String(id), text, String(phone ?? '')] as const;
  });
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

const BESIDE = ' · ';
