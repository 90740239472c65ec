import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import type { Shell } from '../context.ts';

/** Documents that are entered elsewhere: whoever asks for them here is told where. */
export function installRedirectForms(shell: Shell): object {
  const { $, FORMS_STATE: FORMS } = shell;

  FORMS.inv = {
    t: 'New Sales Invoice',
    s: 'Raise this at the counter, so the invoice records what was sold.',
    body: () => html`<p>${inMarkup('An invoice has to record the goods or services sold, not only a total. A total on its own cannot be reconciled to stock or revenue, and it can never reach the server.')}</p>
      <p>${inMarkup('Ring the sale up at Counter — it takes the same customer and produces an invoice with its lines, its cost of sale and its tax rate.')}</p>`,
    init: () => () => {
      shell.toast('An invoice needs at least one line — ring it up at the Counter');
      return false;
    },
  };

  FORMS.bill = {
    t: 'New Purchase Bill',
    s: 'Record it where it posts.',
    saveLabel: 'Open Supplier Bills',
    body: () => html`<p>${inMarkup('A supplier bill for a service or expense is entered on Supplier Bills. Goods coming into stock are entered on Receive Stock, which also records what the supplier is owed.')}</p>
      <div class="answers">
        <button type="button" class="btn" id="form-bills">${inMarkup('Open Supplier Bills')}</button>
        <button type="button" class="btn" data-sheet="grn">${inMarkup('Receive Stock')}</button>
      </div>`,
    init() {
      const openBills = () => {
        shell.closeSheets();
        shell.go('billsserver');
        return false;
      };
      $('#form-bills')?.addEventListener('click', openBills);
      return openBills;
    },
  };

  return {};
}
