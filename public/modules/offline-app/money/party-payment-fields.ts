import type { WayToPay } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import {
  type Choice,
  choiceField,
  dateField,
  type Field,
  fieldId,
  markupField,
  moneyField,
  noteField,
  partyField,
  refused,
  refuseField,
  textField,
  typedIn,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountChoice } from '../../../services/ledger/account-name.ts';
import { type CashSource, cashSources } from '../../../services/ledger/cash-sources.ts';
import { DOCUMENTS_UNAVAILABLE, OLDEST_FIRST } from '../../../services/parties/shell-party-payment-preview.ts';
import { isVisible } from '../../../services/shell-accessibility/layers.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** What a customer paid, and what a supplier was paid. */
export type PartyPaymentForm = 'rcpt' | 'pay';

const LABELS = {
  rcpt: { list: 'customers', party: 'Customer', amount: 'Amount received', source: 'Into account' },
  pay: { list: 'suppliers', party: 'Pay', amount: 'Amount', source: 'From account' },
} as const;

/** How money moves. */
export const MODES = {
  cash: { name: 'Cash' },
  bank: { name: 'Bank transfer' },
} as const satisfies Readonly<Record<WayToPay, { name: string }>>;

export const NO_SOURCE = 'Choose the cash or bank account.';
const CONNECT = 'Connect to pay with tax withheld: only the server knows the rules.';

export function partyPaymentFields(shell: Shell, kind: PartyPaymentForm) {
  const { list, party, amount, source } = LABELS[kind];
  return {
    currency: noteField(['Currency: {currency}', { currency: shell.S.cur }]),
    party: partyField(party, list),
    withholding: markupField(kind === 'pay' && withholds() ? withholdingMarkup() : ''),
    date: dayField(shell),
    amount: moneyField(amount, { called: 'Amount', required: true, positive: true }),
    source: sourceField(source),
    mode: choiceField(
      'Mode',
      Object.entries(MODES).map(([mode, { name }]): Choice => [mode, name]),
    ),
    reference: textField('Reference', { max: 120 }),
    document: documentField,
    manual: noteField('This only writes the payment down. No money is sent.'),
  };
}

/** Binds the fields, once they stand on the page. */
export function followPaymentFields(shell: Shell): void {
  linkAccountToMode(shell);
  const button = shell.$('[data-withhold]');
  button?.addEventListener('click', async () => {
    // Two quick taps would open two payments. Disabled, the button would lose the focus.
    if (button.ariaBusy) return;
    button.ariaBusy = 'true';
    await payWithholding(shell, () => isVisible(button));
    button.ariaBusy = null;
  });
}

const dayField = ({ S }: Shell): Field<string> => ({
  draw: dateField('Payment date').draw,
  read(id, ground) {
    const day = typedIn(id, ground);
    if (!isCalendarDay(day) || day.startsWith('0000')) return refused(id, ground, 'Enter a valid payment date');
    const money = globalThis.Money;
    try {
      if (money && documentMoney.date({ dt: day }, money, S.cur)) return day;
    } catch {
      // The currency had other decimals then.
    }
    return refused(id, ground, 'This currency had other decimals on that date. Choose another date.');
  },
});

function sourceField(label: string): Field<CashSource> {
  const sources = readSources();
  const choices = sources.map((source): Choice => [source.code, accountChoice(source, sources)]);
  const none: Choice = ['', 'Your cash and bank accounts aren’t here yet: sync first'];
  return {
    draw: choiceField(label, choices.length > 0 ? choices : [none], { names: choices.length > 0 }).draw,
    read(id, ground) {
      // The account may have been closed since the form opened.
      const source = readSources().find(({ code }) => code === typedIn(id, ground));
      return source ?? refused(id, ground, NO_SOURCE);
    },
  };
}

/** The cash and bank accounts. None where the device book isn't open to the person: then nothing can be posted either. */
function readSources(): CashSource[] {
  try {
    return cashSources();
  } catch {
    return [];
  }
}

const documentField: Field<string> = {
  draw: choiceField('Allocation', [OLDEST_FIRST]).draw,
  read(id, ground) {
    const document = typedIn(id, ground);
    if (document !== DOCUMENTS_UNAVAILABLE) return document;
    // On a new device they are on their way.
    const isComing = globalThis.networkManager?.isOnline !== false;
    return refused(
      id,
      ground,
      isComing ? 'Your books aren’t fully on this device yet.' : 'Connect to choose the bills.',
    );
  },
};

/** An account and how the money moved always agree, whichever is chosen last. */
function linkAccountToMode({ $ }: Shell): void {
  const source = $<HTMLSelectElement>(`#${fieldId('source')}`);
  const mode = $<HTMLSelectElement>(`#${fieldId('mode')}`);
  if (!source || !mode) return;
  const followMode = () => {
    source.value = readSources().find(({ moneyKind, isUsual }) => isUsual && moneyKind === mode.value)?.code ?? '';
  };
  mode.addEventListener('change', followMode);
  source.addEventListener('change', () => {
    mode.value = readSources().find(({ code }) => code === source.value)?.moneyKind ?? 'cash';
  });
  followMode();
}

// Tax that is withheld from a supplier's payment

/** Whether the business has rules for it. The device isn't told more of them. */
function withholds(): boolean {
  try {
    return globalThis.__ZarlenOfflineSales?.context().location.withholds === true;
  } catch {
    return false;
  }
}

const withholdingMarkup =
  () => html`<p class="two-ends">${inMarkup('This form pays the whole amount and withholds no tax.')}
  <button type="button" class="btn" data-withhold>${inMarkup('Pay with tax withheld')}</button></p>`;

/** Leads to the server, which knows the rules: the payment is made there, and comes back with the next download. */
async function payWithholding(shell: Shell, isShown: () => boolean): Promise<void> {
  const chosen = typedIn(fieldId('party'), shell);
  const supplier = shell.D.suppliers.find(({ c }) => c === chosen);
  if (!supplier) return void refuseField(shell, 'party', 'Choose the supplier first');
  await shell.sendFirst(supplier);
  // Whoever has closed the form meanwhile wants no payment.
  if (!isShown()) return;
  if (!shell.S.online || !supplier.uid || !isOnServer(supplier)) return shell.toast(CONNECT);
  const { uid: partyId } = supplier;
  try {
    const { openPartyPaymentReview } = await import('../../parties/party-payment-review.ts');
    await openPartyPaymentReview({
      partyId,
      kind: 'suppliers',
      onDone() {
        shell.closeSheets();
        return shell.takeNews();
      },
    });
  } catch (error) {
    shell.toast(reasonOf(error));
  }
}
