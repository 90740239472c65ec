import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { KNOWN_PERSON, personFinder } from '../../shared/same-person.ts';
import { choicesOf, recordChoice } from '../choices.ts';
import type { Dialog } from '../page.ts';

/** For whom the work is: somebody of the list, or somebody new, whom the same request writes down. */
export type WorkCustomer = {
  readonly customer_id: string;
  readonly new_customer?: { readonly name: string; readonly phone: string };
};

/**
 * The field that chooses a customer, however many there are. Whoever may write the work down may add one there by name and
 * telephone, also without a connection:
 *
 *   const customer = await operationalPartyPicker(dialog);
 *   … fields: html`… ${safeHtml(customer.field)}`,
 *   body: (typed) => ({ title: …, ...customer.chosenIn(typed) }),
 *   describe: (body) => [`${body.title} · ${customer.nameOf(body)}`],
 */
export async function operationalPartyPicker(dialog: Dialog, chosen?: string) {
  const customers = await choicesOf(dialog, 'customers');
  const list = recordChoice('customer_id', 'Customer', customers, {
    none: 'Choose customer',
    isRequired: true,
    saved: { id: chosen },
  });
  const isFirst = safeHtml(customers.length === 0 ? 'checked' : '');
  return {
    field: html`<div class="f" data-customer>
        <div data-known>${safeHtml(list)}</div>
        <label class="check"><input type="checkbox" name="is_new_customer" ${isFirst}><span>${inMarkup('New customer')}</span></label>
        <div class="dialog" data-new hidden>
          <label class="f">${inMarkup('Customer name')}<input name="new_customer_name" required maxlength="${LONGEST_NAME}" dir="auto" autocomplete="off"></label>
          <label class="f">${inMarkup('Phone')}<input name="new_customer_phone" type="tel" maxlength="40" dir="ltr" autocomplete="off"></label>
          <label class="check" hidden><input type="checkbox" name="is_somebody_else"><span>${inMarkup('This is somebody else')}</span></label>
        </div>
      </div>`,

    chosenIn(typed: FormData): WorkCustomer {
      if (!typed.has('is_new_customer')) return { customer_id: String(typed.get('customer_id')) };
      const [name = '', phone = ''] = ['name', 'phone'].map((one) => String(typed.get(`new_customer_${one}`)).trim());
      if (!name) throw new WrongField('new_customer_name', 'Write the name.');
      const find = personFinder(customers, ({ name, phone }) => ({ name, phone }));
      const same = typed.has('is_somebody_else') ? undefined : find({ name, phone });
      if (same) throw new WrongField('is_somebody_else', say([KNOWN_PERSON, { name: same.name }]));
      return { customer_id: newRequestId(), new_customer: { name, phone } };
    },

    nameOf: ({ customer_id, new_customer: added }: WorkCustomer): string =>
      added
        ? [added.name, added.phone].filter(Boolean).join(' · ')
        : (customers.find(({ id }) => id === customer_id)?.name ?? '—'),
  };
}

/** Shows the list or the fields of a new customer, in a form that has them. */
export function serveCustomerField(form: HTMLFormElement): void {
  const field = form.querySelector<HTMLElement>('[data-customer]');
  if (!field) return;
  const box = part<HTMLInputElement>(field, '[name="is_new_customer"]');
  const follow = () => {
    for (const [place, isOff] of [
      ['[data-known]', box.checked],
      ['[data-new]', !box.checked],
    ] as const) {
      const host = part(field, place);
      setHidden(host, isOff);
      for (const control of host.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')) {
        control.disabled = isOff;
      }
    }
  };
  box.addEventListener('change', () => {
    follow();
    field.querySelector<HTMLElement>(':is([data-new] input, [data-known] select):enabled')?.focus();
  });
  follow();
}
