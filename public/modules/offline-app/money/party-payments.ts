import { fieldForm, fieldId } from '../../../services/forms/shell-form-runtime.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Shell } from '../context.ts';
import { followPaymentFields, type PartyPaymentForm, partyPaymentFields } from './party-payment-fields.ts';
import { partyPaymentPosting } from './party-payment-posting.ts';

/** What customers paid, and what suppliers were paid. Both are posted into the device book and sent from there. */
export interface PartyPaymentFunctions {
  /** Opens the receipt or the payment of the party with that code, with the amount as it was typed. */
  openEntryPartyPayment(form: PartyPaymentForm, party: string, amount: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyPaymentFunctions {}
}

const TITLES = {
  rcpt: { t: 'Receive Payment', s: 'Pays the oldest bills first. What is over stays as money paid ahead.' },
  pay: {
    t: 'Make Payment',
    s: 'Pays the oldest bills first. What is over stays with the supplier as money paid ahead.',
  },
} as const;

export function installPartyPayments(shell: Shell): PartyPaymentFunctions {
  const bindPartyPaymentPreview = shellForwarder(() => globalThis.DodevaVhellBindPartyPaymentPreview, shell);
  const posting = partyPaymentPosting(shell);

  for (const kind of ['rcpt', 'pay'] as const) {
    shell.FORMS_STATE[kind] = fieldForm(shell, {
      t: TITLES[kind].t,
      s: TITLES[kind].s,
      fields: () => partyPaymentFields(shell, kind),
      live() {
        posting.begin();
        followPaymentFields(shell);
        bindPartyPaymentPreview(kind === 'rcpt');
      },
      save: (entered) => posting.save(kind, entered),
    });
  }

  function write(name: string, value: string, event: 'input' | 'change'): void {
    const field = shell.$<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);
    if (!field) return;
    field.value = value;
    field.dispatchEvent(new Event(event, { bubbles: true }));
  }

  return {
    openEntryPartyPayment(form, party, amount) {
      shell.closeSheets();
      shell.openForm(form, undefined, () => {
        write('party', party, 'change');
        if (amount) write('amount', amount, 'input');
        // Who it is stands there already.
        else if (party) shell.$(`#${fieldId('amount')}`)?.setAttribute('autofocus', '');
      });
    },
  };
}
