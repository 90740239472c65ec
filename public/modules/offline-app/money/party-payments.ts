import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { forgetVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import {
  type Choice,
  choiceField,
  dateField,
  type Field,
  fieldForm,
  fieldId,
  markupField,
  moneyField,
  noteField,
  partyField,
  REFUSED,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountChoice } from '../../../services/ledger/account-name.ts';
import { type CashSource, cashSources } from '../../../services/ledger/cash-sources.ts';
import { type OpenDocument, openDocuments } from '../../../services/parties/shell-party-payment-documents.ts';
import { DOCUMENTS_UNAVAILABLE, OLDEST_FIRST } from '../../../services/parties/shell-party-payment-preview.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { PaymentDraft } from '../../../shared/document-posting.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from '../forms/finish-save.ts';
import { keptApart } from './local-payments.ts';

/** What customers paid, and what suppliers were paid. Both are posted into the device book and sent from there. */
export interface PartyPaymentFunctions {
  /** Opens the receipt or the payment of the party with that code, with the amount as it was typed. */
  openEntryPartyPayment(form: PartyPaymentForm, party: string, amount: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyPaymentFunctions {}
}

export type PartyPaymentForm = 'rcpt' | 'pay';

const FORMS_OF = {
  rcpt: {
    title: 'Receive Payment',
    subtitle: 'Pays the oldest bills first. What is over stays as money paid ahead.',
    list: 'customers',
    party: 'Customer',
    amount: 'Amount received',
    source: 'Into account',
    prefix: 'RCT',
    saved: '{number} · {amount} received from {party}',
  },
  pay: {
    title: 'Make Payment',
    subtitle: 'Pays the oldest bills first. What is over stays with the supplier as money paid ahead.',
    list: 'suppliers',
    party: 'Pay',
    amount: 'Amount',
    source: 'From account',
    prefix: 'PAY',
    saved: '{number} · {amount} paid to {party}',
  },
} as const;

/** Each with the account that it goes with. */
const MODES = {
  cash: { name: 'Cash', account: '1000' },
  bank: { name: 'Bank transfer', account: '1010' },
} as const;
type Mode = keyof typeof MODES;

const SHORT = {
  cash: 'Cash has only {balance}. Press Save again to record it anyway: a receipt may be missing.',
  bank: 'Bank has only {balance}. Press Save again to record it anyway: a receipt may be missing.',
} as const;
const NO_BALANCE = {
  cash: 'Payment was not posted: the cash balance is not available on this device yet',
  bank: 'Payment was not posted: the bank balance is not available on this device yet',
} as const;
const TOO_MUCH =
  'Only {amount} is still due on {document}. Enter no more than that, or choose the oldest documents first.';
const SETTLED = 'Nothing is due on this document any more. Choose another one, or the oldest first.';
const CONNECT = 'Connect to pay with tax withheld: only the server knows the rules.';
const withholdingMarkup =
  () => html`<p class="other-road">${inMarkup('This form pays the whole amount and withholds no tax.')}
  <button type="button" class="btn" data-withhold>${inMarkup('Pay with tax withheld')}</button></p>`;
const NO_SOURCE = 'Choose the cash or bank account.';

interface Entered {
  party: Party;
  date: string;
  amount: { minor: bigint; major: string };
  source: CashSource;
  mode: string;
  reference: string;
  document: string;
}

export function installPartyPayments(shell: Shell): PartyPaymentFunctions {
  const { $, D, S, FORMS_STATE: FORMS } = shell;
  const bindPartyPaymentPreview = shellForwarder(() => globalThis.DodevaVhellBindPartyPaymentPreview, shell);
  const control = (name: string) => $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);

  let isOwned = () => false;
  /** The payment of which the person knows that the account doesn't hold it. */
  let shortfall = '';
  let warning: Phrase = '';

  // Fields

  const refused = (name: string, problem: Phrase): typeof REFUSED => {
    refuseField(shell, name, problem);
    return REFUSED;
  };

  const dayField: Field<string> = {
    draw: dateField('Payment date').draw,
    read() {
      const day = control('date')?.value ?? '';
      if (!isCalendarDay(day) || day.startsWith('0000')) return refused('date', 'Enter a valid payment date');
      const money = globalThis.Money;
      try {
        if (money && documentMoney.date({ dt: day }, money, S.cur)) return day;
      } catch {
        // The currency had other decimals then.
      }
      return refused('date', 'This currency had other decimals on that date. Choose another date.');
    },
  };

  function sourceField(label: string): Field<CashSource> {
    const sources = readSources();
    const choices = sources.map((source): Choice => [source.code, accountChoice(source, sources)]);
    const none: Choice = ['', 'Your cash and bank accounts aren’t here yet: sync first'];
    return {
      draw: choiceField(label, choices.length > 0 ? choices : [none], { names: choices.length > 0 }).draw,
      // The account may have been closed since the form opened.
      read: () => readSources().find(({ code }) => code === control('source')?.value) ?? refused('source', NO_SOURCE),
    };
  }

  const documentField: Field<string> = {
    draw: choiceField('Allocation', [OLDEST_FIRST]).draw,
    read() {
      const id = control('document')?.value ?? '';
      return id === DOCUMENTS_UNAVAILABLE ? refused('document', 'Connect to choose the bills.') : id;
    },
  };

  function fieldsOf(kind: PartyPaymentForm) {
    const { list, party, amount, source } = FORMS_OF[kind];
    return {
      currency: noteField(['Currency: {currency}', { currency: S.cur }]),
      party: partyField(party, list),
      withholding: markupField(kind === 'pay' && withholds() ? withholdingMarkup() : ''),
      date: dayField,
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

  /** An account and how the money moved always agree, whichever is chosen last. */
  function linkAccountToMode(): void {
    const [source, mode] = [control('source'), control('mode')];
    if (!source || !mode) return;
    const followMode = () => {
      source.value = MODES[mode.value as Mode].account;
    };
    mode.addEventListener('change', followMode);
    source.addEventListener('change', () => {
      mode.value = readSources().find(({ code }) => code === source.value)?.moneyKind ?? 'cash';
    });
    followMode();
  }

  /** The server knows the rules: the payment is made there, and comes back with the next download. */
  async function payWithholding(): Promise<void> {
    const supplier = D.suppliers.find(({ c }) => c === control('party')?.value);
    if (!supplier) return void refuseField(shell, 'party', 'Choose the supplier first');
    if (!S.online || !supplier.uid || !isOnServer(supplier)) return shell.toast(CONNECT);
    const { openPartyPaymentReview } = await import('../../parties/party-payment-review.ts');
    const { uid: partyId } = supplier;
    try {
      await openPartyPaymentReview({
        partyId,
        kind: 'suppliers',
        onDone() {
          shell.closeSheets();
          return shell.pullNow();
        },
      });
    } catch (error) {
      shell.toast(reasonOf(error));
    }
  }

  // Posting

  /** The book would refuse more than is due on it, and keep the payment as one that waits. */
  function chosenDocument(kind: PartyPaymentForm, { party, document }: Entered): OpenDocument | undefined {
    if (!document || !party.uid) return undefined;
    return openDocuments(party.uid, kind === 'rcpt' ? 'customer' : 'supplier').find(({ id }) => id === document);
  }

  /** False when the person is asked first, or when nobody knows what the account holds. */
  function mayBePaid({ party, date, amount, source }: Entered): boolean {
    const { code, moneyKind } = source;
    let balance: bigint;
    try {
      balance = shell.accountNaturalMinor(code);
    } catch {
      shell.toast(NO_BALANCE[moneyKind]);
      return false;
    }
    const payment = [code, amount.minor, date, party.c].join('|');
    if (balance < amount.minor && shortfall !== payment) {
      shortfall = payment;
      // The marks keep a minus before its figure in Urdu.
      const held = `\u2066${documentMoney.amount(shell.majorOf(balance))}\u2069`;
      warning = [SHORT[moneyKind], { balance: held }];
      shell.toast(warning);
      return false;
    }
    shortfall = '';
    if (warning) shell.withdraw(warning);
    warning = '';
    return true;
  }

  function draftOf(kind: PartyPaymentForm, entered: Entered): PaymentDraft {
    const { party, date, amount, source, reference, document } = entered;
    const isReceipt = kind === 'rcpt';
    return {
      no: shell.nextNo(kind, FORMS_OF[kind].prefix),
      party: party.n,
      [isReceipt ? 'cust' : 'sup']: party.c,
      mode: MODES[source.moneyKind].name,
      amt: amount.major,
      amtm: String(amount.minor),
      dir: isReceipt ? 1 : -1,
      dt: date,
      sourceId: source.id,
      ...(reference && { reference }),
      ...(document && { [isReceipt ? 'saleId' : 'purchaseId']: document }),
      st: 'posted',
      fresh: true,
    };
  }

  /** The id under which the device has stored the payment; undefined when it hasn't. */
  async function post(payment: PaymentDraft, party: Party): Promise<string | undefined> {
    try {
      const { ok, id, reason } = await shell.writeThroughPaymentDurable(payment, party, isOwned);
      if (!isOwned()) return undefined;
      if (ok && id) return id;
      shell.toast(['Payment was not posted: {reason}', { reason: shell.refusalText(reason) }]);
      return undefined;
    } catch (error) {
      if (!isOwned()) return undefined;
      // The message speaks of the payment that waits: it belongs before the person's eyes.
      await shell.mountPendingLocalPayment();
      $('[data-pending-payment]')?.scrollIntoView({ block: 'nearest' });
      throw error;
    }
  }

  async function save(kind: PartyPaymentForm, entered: Entered): Promise<boolean> {
    const { party, date, amount, source } = entered;
    const { saved } = FORMS_OF[kind];
    if (source.moneyKind !== entered.mode) return refuseField(shell, 'source', NO_SOURCE);
    const chosen = chosenDocument(kind, entered);
    if (entered.document && !chosen) return refuseField(shell, 'document', SETTLED);
    if (chosen && amount.minor > BigInt(chosen.dueMinor)) {
      const due = { document: chosen.number, amount: documentMoney.amount(shell.majorOf(chosen.dueMinor)) };
      return refuseField(shell, 'amount', [TOO_MUCH, due]);
    }
    if (kind === 'pay' && !mayBePaid(entered)) return false;
    if ((await globalThis.ZarlenFutureDate?.confirmOwn(date, shell.isoToday())) === false || !isOwned()) return false;

    await shell.sendFirst(party);
    if (!isOwned()) return false;
    if (isOnServer(party) && !isInDeviceBook(party.uid)) {
      shell.toast(['Payment was not posted: {reason}', { reason: shell.refusalText('MISSING_PARTY') }]);
      return false;
    }
    const payment = draftOf(kind, entered);
    const id = await post(payment, party);
    if (!id) return false;
    void forgetVoiceDraft($('#formBody [data-instruction]')?.textContent ?? '');
    // A retried payment may have come in from the device book already.
    D.payments = [{ ...payment, v6: true, uid: id }, ...D.payments.filter(({ uid }) => uid !== id)];
    const figures = { number: keptApart(payment.no), amount: documentMoney.amount(amount.major), party: party.n };
    const said = [saved, figures] as const;
    const isSupplier = kind === 'pay';
    const owed = shell.dailyBalance({ key: '', isSupplier, party });
    finishSave(shell, { page: isSupplier ? undefined : 'payments' });
    if (isSupplier) shell.showPaymentDone({ id, minor: amount.minor, day: date, said, owed });
    else shell.toast(`${say(said)} · ${[say(owed.word), owed.amount].filter(Boolean).join(' ')}${shell.savedHere()}`);
    return true;
  }

  for (const kind of ['rcpt', 'pay'] as const) {
    FORMS[kind] = fieldForm(shell, {
      t: FORMS_OF[kind].title,
      s: FORMS_OF[kind].subtitle,
      fields: () => fieldsOf(kind),
      live() {
        isOwned = shell.captureWriteView();
        shortfall = '';
        linkAccountToMode();
        bindPartyPaymentPreview(kind === 'rcpt');
        $('[data-withhold]')?.addEventListener('click', payWithholding);
      },
      save: (entered) => save(kind, entered),
    });
  }

  return {
    openEntryPartyPayment(form, party, amount) {
      shell.closeSheets();
      shell.openForm(form);
      write('party', party, 'change');
      if (amount) write('amount', amount, 'input');
    },
  };

  function write(name: string, value: string, event: 'input' | 'change'): void {
    const field = control(name);
    if (!field) return;
    field.value = value;
    field.dispatchEvent(new Event(event, { bubbles: true }));
  }
}

/** Who was added a moment ago comes with the download. Until then the book would keep the payment as one that waits. */
function isInDeviceBook(id: string): boolean {
  const db = globalThis.ZarlenDB?.db;
  return !db || db.get('SELECT 1 FROM parties WHERE id = ?', [id]) !== undefined;
}

/** None where the device book isn't open to the person: then nothing can be posted either. */
function readSources(): CashSource[] {
  try {
    return cashSources();
  } catch {
    return [];
  }
}

/** The business has rules for it. The device isn't told more of them. */
function withholds(): boolean {
  try {
    return globalThis.__ZarlenOfflineSales?.context().location.withholds === true;
  } catch {
    return false;
  }
}
