import { type Phrase, say } from '../../../core/phrases.ts';
import { secondPress } from '../../../core/second-press.ts';
import { forgetVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import { refuseField } from '../../../services/forms/shell-form-runtime.ts';
import type { CashSource } from '../../../services/ledger/cash-sources.ts';
import { type OpenDocument, openDocuments } from '../../../services/parties/shell-party-payment-documents.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { PaymentDraft } from '../../../shared/document-posting.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { putAhead } from '../../../shared/put-off.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { besideWord, type PartyBalance } from '../daily/party-balances.ts';
import { askForEarlier } from '../forms/earlier-entry.ts';
import { finishSave } from '../forms/finish-save.ts';
import { MODES, NO_SOURCE, type PartyPaymentForm } from './party-payment-fields.ts';
import { keptApart } from './payment-done.ts';

/** A payment as the person entered it. */
export interface EnteredPayment {
  party: Party;
  date: string;
  amount: { minor: bigint; major: string };
  source: CashSource;
  mode: string;
  reference: string;
  document: string;
}

const POSTED = {
  rcpt: { prefix: 'RCT', saved: '{number} · {amount} received from {party}' },
  pay: { prefix: 'PAY', saved: '{number} · {amount} paid to {party}' },
} as const;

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

/** Posts payments of customers and to suppliers into the device book. */
export interface PartyPaymentPosting {
  /** Call it whenever the form is opened. Once the person or the business is another one, `save` posts nothing more from there. */
  begin(): void;
  /** False when nothing was posted, and the person knows why. */
  save(kind: PartyPaymentForm, entered: EnteredPayment): Promise<boolean>;
}

export function partyPaymentPosting(shell: Shell): PartyPaymentPosting {
  const { $, D } = shell;
  let isOwned = () => false;
  /** The payment of which the person knows that the account doesn't hold it. */
  let shortfall = '';
  let warning: Phrase = '';
  const warned = secondPress(shell.platform);

  async function save(kind: PartyPaymentForm, entered: EnteredPayment): Promise<boolean> {
    const { party, date, amount, source } = entered;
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
    // Who was added a moment ago comes with the download. Until then the book would keep the payment as one that waits.
    if (isOnServer(party) && !shell.isInBooks(party)) {
      shell.toast(['Payment was not posted: {reason}', { reason: shell.refusalText('MISSING_PARTY') }]);
      return false;
    }
    await askForEarlier(shell, '/payments');
    if (!isOwned()) return false;
    const payment = draftOf(kind, entered);
    const id = await post(payment, party);
    if (!id) return false;
    void forgetVoiceDraft($('#formBody [data-instruction]')?.textContent ?? '');
    const posted = { ...payment, v6: true, uid: id };
    // A retried payment, which has its earlier id, may have come in from the device book already.
    if (payment.uid !== id || !putAhead(D, 'payments', posted))
      D.payments = [posted, ...D.payments.filter(({ uid }) => uid !== id)];
    const figures = { number: keptApart(payment.no), amount: documentMoney.amount(amount.major), party: party.n };
    const said = [POSTED[kind].saved, figures] as const;
    const isSupplier = kind === 'pay';
    finishSave(shell, { page: isSupplier ? undefined : 'payments' });
    // Asked after `finishSave`: before, the balance would be the one that the server told without this payment.
    const owed = shell.dailyBalance({ key: '', isSupplier, party });
    if (isSupplier) shell.showPaymentDone({ id, minor: amount.minor, day: date, said, owed });
    else shell.toast([say(said), ...standingOf(owed)].join(' · ') + shell.savedHere());
    return true;
  }

  /** Whether the account holds the money, or the person wants the payment all the same. False when they are asked first. */
  function mayBePaid({ party, date, amount, source }: EnteredPayment): boolean {
    const { code, moneyKind } = source;
    let balance: bigint;
    try {
      balance = shell.accountNaturalMinor(code);
    } catch {
      shell.toast(NO_BALANCE[moneyKind]);
      return false;
    }
    const payment = [code, amount.minor, date, party.c].join('|');
    if (balance < amount.minor && !(shortfall === payment && warned.answers())) {
      if (shortfall !== payment) warned.asked();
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

  function draftOf(kind: PartyPaymentForm, entered: EnteredPayment): PaymentDraft {
    const { party, date, amount, source, reference, document } = entered;
    const isReceipt = kind === 'rcpt';
    return {
      no: shell.nextNo(kind, POSTED[kind].prefix),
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

  return {
    begin() {
      isOwned = shell.captureWriteView();
      shortfall = '';
    },
    save,
  };
}

/** A new device doesn't know yet what is owed: then the payment alone is told. */
const standingOf = (owed: PartyBalance): string[] =>
  owed.state === 'unknown' ? [] : [[say(owed.word), besideWord(owed)].filter(Boolean).join(' ')];

/** The bill that the person chose. The book would refuse more than is due on it, and keep the payment as one that waits. */
function chosenDocument(
  kind: PartyPaymentForm,
  { party, document }: Pick<EnteredPayment, 'party' | 'document'>,
): OpenDocument | undefined {
  if (!document || !party.uid) return undefined;
  return openDocuments(party.uid, kind === 'rcpt' ? 'customer' : 'supplier').find(({ id }) => id === document);
}
