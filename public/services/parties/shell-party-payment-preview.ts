import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { writeList } from '../../core/write-list.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellBook, ShellSettings } from '../../shared/shell-records.ts';
import type { BookExtent } from '../book/whole-book.ts';
import { type Choice, fieldId, optionsMarkup } from '../forms/shell-form-runtime.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { openDocuments } from './shell-party-payment-documents.ts';

interface PreviewNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly D: ShellBook;
  readonly S: ShellSettings;
  canonicalRead(): Pick<CanonicalReader, 'partyBalance' | 'partyStatement'>;
  /** Fails where no book is open. */
  bookRecords(): unknown;
  bookExtent(): BookExtent;
  exactMoneyText(text: unknown, rules: { required: true; positive: true }): bigint | Error;
  majorOf(minor: bigint | number): string;
  mountPendingLocalPayment(): void;
}

declare global {
  /** Shows in an open receipt (true) or payment (false) where the party will stand, and offers their open documents. */
  var DodevaVhellBindPartyPaymentPreview: ShellFunctionModule<PreviewNeeds, (isReceipt: boolean) => void> | undefined;
}

/** The choice of a document while nobody can say which are open. */
export const DOCUMENTS_UNAVAILABLE = 'unavailable';
export const OLDEST_FIRST: Choice = ['', 'Oldest open local documents first'];

const UNKNOWN = 'This device doesn’t have all your books yet: what is left to pay is known once they are here.';

const TEXTS = {
  customer: {
    excess: 'What is over stays as money paid ahead.',
    owed: 'Customer balance after receipt: {currency} {amount}',
    over: 'Customer credit after receipt: {currency} {amount}',
  },
  supplier: {
    excess: 'What is over stays with the supplier as money paid ahead.',
    owed: 'Supplier balance after payment: {currency} {amount}',
    over: 'Supplier advance after payment: {currency} {amount}',
  },
} as const;

const PAID_AFTER_ALL =
  'Against what was written off: {currency} {written} · Customer credit after receipt: {currency} {amount}';

/** What of a customer's debts was given up and hasn't been paid since. The server sets money against it first. */
function givenUp(statement: readonly StatementRow[]): bigint {
  const numbers = new Set(
    statement.filter(({ sourceType }) => sourceType === 'write_off').map(({ reference }) => reference),
  );
  return statement
    .filter(({ reference }) => numbers.has(reference))
    .reduce((sum, { debitMinor, creditMinor }) => sum + BigInt(creditMinor) - BigInt(debitMinor), 0n);
}

const leastOf = (one: bigint, other: bigint) => (one < other ? one : other);

/** Ends with the next form: one that was closed would stay in memory until a sync, and many are opened on a day without a connection. */
let lastOpen = new AbortController();

const partyPaymentPreviewModule = shellFunctionModule(
  {
    $: true,
    D: true,
    S: true,
    bookExtent: true,
    bookRecords: true,
    canonicalRead: true,
    exactMoneyText: true,
    majorOf: true,
    mountPendingLocalPayment: true,
  },
  ({
    $,
    D,
    S,
    bookExtent,
    bookRecords,
    canonicalRead,
    exactMoneyText,
    majorOf,
    mountPendingLocalPayment,
  }: PreviewNeeds) =>
    function bindPartyPaymentPreview(isReceipt: boolean): void {
      const amount = $<HTMLInputElement>(`#${fieldId('amount')}`);
      const picker = $<HTMLSelectElement>(`#${fieldId('party')}`);
      const documents = $<HTMLSelectElement>(`#${fieldId('document')}`);
      if (!amount || !picker) return;
      const kind = isReceipt ? 'customer' : 'supplier';
      const line = element('p', { class: 'hint', role: 'status', 'aria-live': 'polite' });
      amount.after(line);

      const party = () => (isReceipt ? D.customers : D.suppliers).find(({ c }) => c === picker.value);
      const figure = (minor: bigint | number) => ({
        currency: S.cur,
        amount: documentMoney.amount(majorOf(minor)),
      });

      function standing(): Phrase {
        const { excess, owed, over } = TEXTS[kind];
        const id = party()?.uid;
        const paid = exactMoneyText(amount?.value, { required: true, positive: true });
        if (!id || paid instanceof Error) return excess;
        try {
          bookRecords();
          if (bookExtent() !== 'whole') return UNKNOWN;
          const book = canonicalRead();
          const balance = documentMoney.whole(book.partyBalance(id));
          const left = (isReceipt ? balance : -balance) - paid;
          const writtenOff = isReceipt && left < 0n ? leastOf(-left, givenUp(book.partyStatement(id))) : 0n;
          if (writtenOff > 0n)
            return [PAID_AFTER_ALL, { written: figure(writtenOff).amount, ...figure(-left - writtenOff) }];
          return left < 0n ? [over, figure(-left)] : [owed, figure(left)];
        } catch {
          return 'Current party balance is unavailable; payment needs the main book.';
        }
      }

      function offerDocuments(chosen = ''): void {
        if (!documents) return;
        const id = party()?.uid;
        try {
          bookRecords();
          // What others have paid of them since may not be here yet. Money that comes in meanwhile is taken all the same.
          const open = id && bookExtent() === 'whole' ? openDocuments(id, kind) : [];
          const isOpen = open.some((document) => document.id === chosen);
          // Nobody else decides what the money is for: saving says that nothing is due there any more.
          if (chosen && chosen !== DOCUMENTS_UNAVAILABLE && !isOpen) return;
          const choices = open.map(({ id, number, dueMinor }): Choice => {
            const due = figure(dueMinor);
            return [id, `${number} · ${due.currency} ${due.amount}`];
          });
          const named = choices.map((choice) => optionsMarkup([choice], { names: true }));
          writeList(documents, [optionsMarkup([OLDEST_FIRST]), ...named]);
          documents.value = isOpen ? chosen : '';
        } catch {
          const sentence = 'Open documents unavailable — reconnect to review';
          writeList(documents, [optionsMarkup([[DOCUMENTS_UNAVAILABLE, sentence]])]);
        }
      }

      const show = () => tell(line, standing());
      mountPendingLocalPayment();
      amount.addEventListener('input', show);
      picker.addEventListener('change', () => {
        show();
        offerDocuments();
      });
      offerDocuments();
      show();
      // Another device may be paid while this form is open. Until the last change has come, nobody can say what is left.
      lastOpen.abort();
      lastOpen = new AbortController();
      for (const event of ['sync:applied', 'zarlen:device-copy-ready'] as const) {
        const follow = () => {
          if (!line.isConnected) return;
          show();
          // Under a finger that is choosing, no bill takes the place of another.
          if (documents !== document.activeElement) offerDocuments(documents?.value);
        };
        listen(window, event, follow, { signal: lastOpen.signal });
      }
      documents?.addEventListener('blur', () => offerDocuments(documents.value));
    },
);

export const installPartyPaymentPreview = () =>
  publish('DodevaVhellBindPartyPaymentPreview', partyPaymentPreviewModule);
