/*
 * Registers the `jv` form, a journal entry of any number of lines, and lends its rules for amounts
 * and balance to the rest of the shell. `fields` empties the lines and draws their place, `live`
 * fetches the poster and starts the lines, and `save` reads, checks and posts them. Poster and
 * lines are kept between these calls, so `save` can post only after `live` has run. Spoken and
 * handed-over lines go into the same `lines` object that `save` reads.
 */
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { dateField, fieldForm, fieldId, markupField, textField } from '../../../services/forms/shell-form-runtime.ts';
import {
  jvBlankLine,
  jvBuildLines,
  jvControlKind,
  type VoucherGround,
  type VoucherLine,
} from '../../../services/ledger/shell-journal-voucher.ts';
import type { JournalPoster } from '../../../services/ledger/shell-reviewed-journal.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { SpokenEntry } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';
import { spokenFields } from './spoken-entry.ts';
import { partiesOf, voucherLines } from './voucher-lines.ts';

/** The journal entry of any number of lines, and its rules for whoever posts a journal entry in another way. */
export interface JournalVoucherFunctions {
  /** Minor units of a typed amount, without sign or commas; null when it is none. Nothing is rounded. */
  jvMinor(text: string): bigint | null;
  /** The lines for the poster, or why the entry can't be posted. */
  jvBuildLines(lines: readonly VoucherLine[]): ReturnType<typeof jvBuildLines>;
  /** Puts these lines and this narration into the journal voucher that is open, in place of what it holds. */
  fillJournalVoucher(lines: readonly VoucherLine[], narration: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends JournalVoucherFunctions {}
}

/**
 * Takes "1000", "0.5" and "12.50", but not "1,000", "-5", "007", ".5" or "5.".
 */
const AMOUNT = /^(?:0|[1-9]\d*)(?:\.\d+)?$/;
const EXAMPLE = 'e.g. Paid Ahmed 1000 from petty cash for entertainment';

export function installJournalVoucher(shell: Shell): JournalVoucherFunctions {
  let post: JournalPoster | undefined;

  // Only text that fits the pattern reaches `exactMoneyText`, and any answer other than a bigint
  // becomes null too. Zero fits the pattern, so a caller that needs a positive amount must check
  // for it.
  function jvMinor(text: string): bigint | null {
    const typed = text.trim();
    const minor = AMOUNT.test(typed) ? shell.exactMoneyText(typed) : null;
    return typeof minor === 'bigint' ? minor : null;
  }

  // The lines on screen and `jvBuildLines` share this ground, so both go by the same accounts,
  // amounts and parties.
  const ground: VoucherGround = {
    acctOf: shell.acctOf,
    readAmount: jvMinor,
    partyByCode: (kind, code) => shell.partyByCode(partiesOf(shell, kind), code) ?? undefined,
    majorOf: (minor) => documentMoney.amount(shell.majorOf(minor)),
  };
  const lines = voucherLines(shell, ground);

  // An entry of 1000 with entertainment as debit and petty cash as credit becomes two lines: 1000
  // in `dr`, then 1000 in `cr`. A missing account or amount stays blank, and without a narration
  // the one in the field remains.
  function fillFromEntry({ amount, debit, credit, narration }: SpokenEntry): readonly Phrase[] {
    lines.replace([
      { ...jvBlankLine(), ac: debit?.code ?? '', dr: amount ?? '' },
      { ...jvBlankLine(), ac: credit?.code ?? '', cr: amount ?? '' },
    ]);
    if (narration) writeNarration(narration);
    return [];
  }

  function writeNarration(text: string): void {
    const field = shell.$<HTMLInputElement>(`#${fieldId('memo')}`);
    if (field) field.value = text;
  }

  shell.FORMS_STATE.jv = fieldForm(shell, {
    t: 'New Journal Entry',
    s: 'Split the entry across as many accounts as it needs. Debits must equal credits.',
    fields() {
      // The lines outlive a single opening of the form, so what an earlier one held is cleared
      // here.
      lines.clear();
      return {
        ...spokenFields('Say the entry', EXAMPLE, 'Fill the entry from these words'),
        date: dateField('Date'),
        memo: textField('Narration', { example: 'e.g. Rent accrual for August' }),
        lines: markupField(html`<div class="jv-lines" id="jvLines"></div>
          <button type="button" class="btn" id="jvAdd">${inMarkup('+ Add line')}</button>
          <p class="jv-meter" id="jvMeter"></p>`),
      };
    },
    live() {
      // The poster belongs to the form body that is open now, so each opening needs its own.
      post = shell.reviewedShellJournal();
      lines.start();
      shell.bindSpokenEntry({
        accounts: shell.uniqueAccounts,
        fill: fillFromEntry,
        ready: 'Check the lines below, then tap Save.',
      });
    },
    async save({ date, memo }) {
      const entered = lines.read();
      // Only a line on a control account names a party to send; one that isn't found is left out.
      const named = entered.flatMap(({ ac, pt }) => {
        const kind = jvControlKind(shell.acctOf(ac));
        return (kind && ground.partyByCode(kind, pt)) ?? [];
      });
      await shell.sendFirst(...named);
      // Checked after the wait, because the chart may have changed while the parties were sent.
      const name = lines.takeOutMoved();
      if (name !== undefined) {
        shell.toast(['"{name}" has changed in the chart of accounts. Choose the account again.', { name }]);
        return false;
      }
      const built = jvBuildLines(entered, ground);
      if ('error' in built) {
        shell.toast(built.error);
        return false;
      }
      // The books are kept in English, whatever the screen speaks.
      const spec = { lines: built.lines, memo: memo || 'Manual entry', entryDate: date };
      return post ? post(spec) : false;
    },
  });

  return {
    jvMinor,
    jvBuildLines: (some) => jvBuildLines(some, ground),
    fillJournalVoucher(some, narration) {
      // Copies, so the form doesn't hold the caller's own line objects.
      lines.replace(some.map((line) => ({ ...line })));
      writeNarration(narration);
    },
  };
}
