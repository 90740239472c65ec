import { html } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isList, refuse } from '../answers/answer-reading.ts';
import { accountChoice } from '../ledger/account-name.ts';
import type { OwnedWorkflow } from '../view-workflow.ts';

/** The part of a payment's request that these fields fill. */
export interface PaymentSource {
  readonly cash_account_id: string;
  readonly reference: string | null;
}

export interface PaymentSourceFields {
  /** The account and the reference as they stand there. Fails while no account is chosen. */
  read(): PaymentSource;
  freeze(isFrozen: boolean): void;
}

/**
 * Asks from which account a bill is paid, or into which an invoice, right below the amount (`#payAmount`) of the dialog. The
 * dialog can be used at once; the accounts come when they are read. `initial` is the request that is sent again.
 */
export function paymentSourceFields(
  host: HTMLElement,
  flow: Pick<OwnedWorkflow, 'get' | 'active'>,
  initial?: Partial<PaymentSource> | null,
): PaymentSourceFields {
  const amount = part(host, '#payAmount');
  (amount.closest('label') ?? amount).insertAdjacentHTML('afterend', fieldsFor(initial?.reference ?? ''));
  const source = part<HTMLSelectElement>(host, '#paymentSource');
  const reference = part<HTMLInputElement>(host, '#paymentReference');
  const status = part(host, '[data-source-status]');

  async function offer(): Promise<void> {
    try {
      // Whoever takes payments may read these, and not the whole chart.
      const sources = await flow.get('/payment-sources');
      if (!flow.active()) return;
      if (!isList(sources)) return refuse('The list of accounts is incomplete');
      const offered = sources.map(fieldsOf);
      source.insertAdjacentHTML('beforeend', offered.map((account) => optionFor(account, offered)).join(''));
      const kept = offered.find(({ id }) => id === initial?.cash_account_id);
      if (kept) source.value = String(kept.id);
      tell(status, 'This only writes it down in the chosen account. No money is sent.');
    } catch (error) {
      if (!flow.active()) return;
      tell(status, 'Payment sources could not be loaded:', reasonOf(error));
    }
  }
  void offer();

  return {
    read() {
      if (!source.value) throw new WrongField(source.id, 'Choose the cash or bank account');
      return { cash_account_id: source.value, reference: reference.value.trim() || null };
    },
    freeze(isFrozen) {
      source.disabled = isFrozen;
      reference.disabled = isFrozen;
    },
  };
}

const optionFor = (account: Fields, offered: readonly Fields[]) =>
  html`<option value="${account.id}" dir="auto" data-no-i18n>${accountChoice(account, offered)}</option>`;

const fieldsFor = (reference: string) => {
  const none = 'Choose the account…';
  return html`<label class="f">${inMarkup('Named cash / bank account')}
      <select id="paymentSource" required><option value="" data-i18n="${none}">${say(none)}</option></select></label>
    <label class="f">${inMarkup('Reference (optional)')}
      <input id="paymentReference" maxlength="120" autocomplete="off" value="${reference}"></label>
    <p class="hint" role="status" data-source-status></p>`;
};
