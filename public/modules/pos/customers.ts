import { part } from '../../core/part.ts';
import { fmt } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { LONG_LIST, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { repeated } from '../../shared/repeated.ts';
import { normalizeSearch } from '../../shared/search-text.ts';

/** Lets a sale be made to one of these. Nobody looks through thousands of them: then they are searched. */
export function offerCustomers(root: HTMLElement, customers: readonly unknown[]): void {
  const rows = customers.map(fieldsOf);
  const nameOf = ({ name }: Fields) => normalizeSearch(String(name));
  const namesakes = repeated(rows.map(nameOf));
  const choices = rows.map((row) => {
    const { id, name, phone, address, email, balance } = row;
    // Who has no telephone is told from a namesake by whatever else is known.
    const owed = () => fmt.money(String(balance ?? '0'));
    const mark = phone || (namesakes.has(nameOf(row)) && (address || email || owed()));
    const text = mark ? `${name}${BESIDE}${mark}` : String(name);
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
