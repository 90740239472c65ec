import { element } from '../../../core/element.ts';
import { part as partOf } from '../../../core/part.ts';
import { say, tell } from '../../../core/phrases.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { isOffered } from '../../../services/dialogs/narrow-choices.ts';
import { locationFieldRows } from '../../../services/location-field.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { offerCustomers } from '../../pos/customers.ts';

/** A choice that a sale must not be saved without, as long as it is one that the business has. */
interface Checked {
  check(): void;
}

export interface CustomerField extends Checked {
  /** Writes the list. Who was chosen before stays, also when the business has them no more. */
  show(customers: readonly unknown[], chosen: string): void;
  /** Stands for a customer who was chosen before, until the list is there. */
  expect(id: string): void;
  tell(status: 'loading' | 'failed'): void;
}

const CUSTOMER_GONE = 'This customer isn’t on the list any more. Choose again.';

export function bindCustomer(root: HTMLElement): CustomerField {
  const field = partOf<HTMLSelectElement>(root, '#saleCustomer');
  const status = partOf(root, '#saleCustomerStatus');
  let gone = '';
  let expected: HTMLOptionElement | undefined;

  return {
    show(customers, chosen) {
      expected?.remove();
      expected = undefined;
      offerCustomers(root, customers);
      const isThere = !chosen || customers.map(fieldsOf).some(({ id }) => id === chosen);
      gone = isThere ? '' : chosen;
      if (gone && !isOffered(field, gone)) {
        field.add(new Option(say('Previously selected customer — review availability'), gone));
      }
      field.value = chosen;
      field.disabled = false;
      field.removeAttribute('aria-busy');
      status.replaceChildren();
    },
    expect(id) {
      expected = new Option(say('Saved customer — loading current availability'), id);
      field.add(expected);
      field.value = id;
    },
    tell(reached) {
      const isLoading = reached === 'loading';
      if (expected && !isLoading) expected.text = say('Customer availability could not be checked');
      field.setAttribute('aria-busy', String(isLoading));
      tell(status, isLoading ? 'Loading customers…' : 'Customers unavailable; retry above.');
    },
    check() {
      if (gone && field.value === gone) throw new Error(CUSTOMER_GONE);
    },
  };
}

export interface PlaceField extends Checked {
  /** Where the goods are sold from; the main place when it is empty. */
  value(): string;
  choose(id: string): void;
  show(locations: readonly unknown[]): void;
  tellFailed(): void;
}

/** `changed` hears when the person has chosen another place. */
export function bindPlace(root: HTMLElement, changed: () => void): PlaceField {
  const host = root.querySelector<HTMLElement>('#saleLocationField');
  let chosen = '';
  let problem = '';

  host?.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !target.value) return;
    chosen = target.value;
    problem = '';
    changed();
  });

  return {
    value: () => chosen,
    choose(id) {
      chosen = id;
    },
    show(locations) {
      if (!host) return;
      problem = '';
      try {
        host.innerHTML = locationFieldRows('saleLocation', 'Sell from', locations, { selected: chosen });
      } catch (error) {
        problem = reasonOf(error);
        // Also when only one place is left: the goods on the bill were counted in another.
        const current = locations.map(fieldsOf).map(({ id, name }) => new Option(String(name), String(id)));
        const none = new Option(say('Choose a current location'), '', true, true);
        const select = element('select', { id: 'saleLocation', 'data-no-i18n': '' }, none, ...current);
        host.replaceChildren(element('label', { class: 'f' }, say('Sell from'), select));
      }
    },
    tellFailed() {
      tell(host, 'Stock locations unavailable. Retry above; no location has been assumed.');
    },
    check() {
      if (problem) throw new Error(problem);
    },
  };
}
