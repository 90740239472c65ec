/*
 * Registers two forms that post nothing and only say where sales invoices and supplier bills are
 * entered. The function that each init gives back answers false, so nothing counts as saved.
 */
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import type { Shell } from '../context.ts';

/** Documents that are entered elsewhere: whoever asks for them here is told where. */
export function installRedirectForms(shell: Shell): object {
  const { $, FORMS_STATE: FORMS } = shell;

  FORMS.inv = {
    t: 'New Sales Invoice',
    s: 'Raise this at the counter, so the invoice records what was sold.',
    body: () => html`<p>${inMarkup('An invoice says what was sold, not only how much it came to.')}</p>
      <p>${inMarkup('Sell it at the Counter, to the same customer: that makes the invoice.')}</p>`,
    // The outer function does nothing but hand over the inner one, so the message waits for Save.
    init: () => () => {
      shell.toast('An invoice needs at least one line — ring it up at the Counter');
      return false;
    },
  };

  FORMS.bill = {
    t: 'New Purchase Bill',
    s: 'Where to enter what you bought.',
    saveLabel: 'Open Supplier Bills',
    body: () => html`<p>${inMarkup('Enter goods under New Purchase: they go into your stock. Enter a bill for a service or an expense under Supplier Bills.')}</p>
      <div class="answers">
        <button type="button" class="btn" id="form-bills">${inMarkup('Open Supplier Bills')}</button>
        <button type="button" class="btn" data-sheet="grn">${inMarkup('New Purchase')}</button>
      </div>`,
    init() {
      // Serves the button in the text and, by the return below, Save as well. The sheets are
      // closed before the page changes.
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
