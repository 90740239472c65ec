/*
 * Turns what people type into money and quantity inputs into exact BigInt units, and says in words
 * why a text can't be one. The money parser returns an Error; the two field readers find an input
 * by its id, send each failure through one shared refusal and return null, so a caller only has to
 * stop. Stored quantities of stock items and document lines are checked through documentMoney,
 * whose throws are turned into undefined here. The currency is looked up in the shell's state at
 * each call, so its exponent is never kept from an earlier one.
 */
import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import { largestTyped } from '../../../packages/shared/largest-amount.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { showProblem } from '../../services/dialogs/empty-fields.ts';
import { amountExample, currencyDecimals, typedNumber, ungrouped } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { documentMoney } from '../../services/values/shell-document-money.ts';
import { knownExponent } from '../../services/values/shell-to-minor.ts';
import type { StockReason } from '../../shared/shell-queue.ts';
import type { DocumentLine, StockItem, StoredDecimal } from '../../shared/shell-records.ts';
import type { Shell } from './context.ts';

export interface AmountRules {
  /** An empty text is an error instead of 0. */
  required?: boolean;
  allowNegative?: boolean;
  /** The amount must be above zero. */
  positive?: boolean;
}

/** Reads what people typed exactly: more decimals than the currency has are refused, nothing is ever rounded. */
export interface ExactFieldFunctions {
  /** Decimals of the business's currency, or null while nobody knows. */
  shellExponent(): number | null;
  /** Minor units, or an error (returned, not thrown) that says what is wrong. */
  exactMoneyText(text: unknown, rules?: AmountRules): bigint | Error;
  /** Null after the person was told what is wrong. `label` names the field. */
  readMoneyField(id: string, label: string, rules?: AmountRules): { minor: bigint; major: string } | null;
  /** `scaled` is the quantity times 10,000. */
  readQtyField(
    id: string,
    label: string,
    rules?: { positive?: boolean },
  ): { scaled: bigint; n: number; text: string } | null;
  /** Today in the business's time zone, YYYY-MM-DD. */
  isoToday(): string;
  /** The opening stock that is still to be sent, or why it can't be. */
  openingStockFor(item: StockItem): { qty: string; cost: StoredDecimal } | { blocked: StockReason } | null;
  /** The first line whose quantity can't be sent. */
  unreadableQty(lines: readonly Partial<DocumentLine>[] | undefined): Partial<DocumentLine> | undefined;
}

/**
 * A digit must stand before the point, while the decimals after it may be missing: "5." matches
 * with empty decimals.
 */
const AMOUNT = /^(-?)(\d+)(?:\.(\d*))?$/;

export function installExactFields(shell: Shell): ExactFieldFunctions {
  const { $, S, platform } = shell;
  const shellExponent = () => knownExponent(S.cur);

  function exactMoneyText(typed: unknown, { required, allowNegative, positive }: AmountRules = {}): bigint | Error {
    const exponent = shellExponent();
    if (exponent === null) return refusal('the business currency is unavailable');
    const text = String(typed ?? '').trim();
    if (text === '' && required) return refusal('enter an amount');
    // A text that doesn't match leaves `whole` undefined, which is how the next line knows it. An
    // optional field left empty is read as 0.
    const [, sign, whole, decimals = ''] = AMOUNT.exec(ungrouped(text) || '0') ?? [];
    if (whole === undefined) return refusal(['enter a number such as {example}', { example: amountExample(exponent) }]);
    // Counts the digits as typed, zeros at the end included: with two decimals "1.500" is refused,
    // though its value would fit.
    if (decimals.length > exponent) {
      return new Error(currencyDecimals(S.cur, exponent) + (exponent === 0 ? say('; enter a whole amount') : ''));
    }
    // Joining digits avoids floating point: with an exponent of 2, "12.5" becomes "12" and "50",
    // so 1250n.
    const size = BigInt(whole + decimals.padEnd(exponent, '0'));
    // "-0" passes, as its size is zero, and comes out as 0n.
    if (sign && size > 0n && !allowNegative) return refusal('cannot be negative');
    // The size has no sign yet, so the limit holds for negative amounts as well.
    if (size > largestTyped(exponent)) return refusal('is too large to record exactly');
    const minor = sign ? -size : size;
    return positive && minor <= 0n ? refusal('must be more than zero') : minor;
  }

  const field = (id: string) => $<HTMLInputElement>(`#${id}`);

  // Only the label is translated here; `problem` must come in already translated. The null is
  // there for the readers to return as their own result.
  function refuse(id: string, label: string, problem: string): null {
    shell.toast(`${say(label)}: ${problem}`);
    const control = field(id);
    if (control) showProblem(control, problem);
    control?.focus();
    return null;
  }

  return {
    shellExponent,
    exactMoneyText,

    readMoneyField(id, label, rules) {
      const minor = exactMoneyText(field(id)?.value, rules);
      if (minor instanceof Error) return refuse(id, label, minor.message);
      field(id)?.removeAttribute('aria-invalid');
      return { minor, major: shell.majorOf(minor) };
    },

    // Unlike money, a quantity must be above zero unless the caller passes `positive: false`.
    readQtyField(id, label, { positive = true } = {}) {
      const typed = (field(id)?.value ?? '').trim();
      // Four decimals are kept as whole units: "2.5" becomes 25000n.
      const scaled = decimalUnits(typedNumber(typed), 4);
      if (scaled === undefined) {
        return refuse(id, label, say(typed ? 'use a number with up to four decimal places' : 'enter a quantity'));
      }
      if (positive && scaled === 0n) return refuse(id, label, say('must be more than zero'));
      const text = documentMoney.quantityText(scaled);
      const n = Number(text);
      // `n` must lead back to the very same units, or callers who use the number would work with
      // another quantity than those who use `scaled`. Above 2^53 - 1 units a number can no longer
      // tell neighbours apart.
      if (!Number.isSafeInteger(Number(scaled)) || scaledQuantity(n) !== scaled)
        return refuse(id, label, say('is too large'));
      field(id)?.removeAttribute('aria-invalid');
      return { scaled, n, text };
    },

    isoToday: () => fiscalToday(platform.clock.now()),

    openingStockFor({ n: name, so, oq, s, k }) {
      if (so) return null;
      // `oq` goes before `s` even when it is 0; only null or undefined falls through. An
      // unreadable value blocks the item, while zero or less means there is nothing to send.
      const scaled = attempt(() => documentMoney.signedQuantity(oq ?? s));
      if (scaled === undefined) {
        return { blocked: ['opening quantity is unavailable for {name} — correct it before syncing', { name }] };
      }
      if (scaled <= 0n) return null;
      // A cost that can't be converted counts as 0, so it blocks the item just as a missing one
      // does.
      if (k === undefined || (shell.toMinor(k) ?? 0) <= 0) {
        const message = 'no unit cost recorded for {name} — set it under + > Value stock, then sync again';
        return { blocked: [message, { name }] };
      }
      return { qty: documentMoney.quantityText(scaled), cost: k };
    },

    unreadableQty(lines) {
      if (!Array.isArray(lines)) return undefined;
      // The index is sought, not the line: a line that is itself undefined would look like "none
      // found". Text in `qText` goes before the number in `q`, and an unreadable quantity counts
      // as 0, which fails too.
      const bad = lines.findIndex((line) => !((scaledQuantity(line?.qText ?? line?.q) ?? 0n) > 0n));
      return bad < 0 ? undefined : (lines[bad] ?? { c: 'unknown' });
    },
  };
}

const refusal = (problem: Phrase) => new Error(say(problem));

const scaledQuantity = (value: unknown) => attempt(() => documentMoney.quantity(value));

/**
 * Any throw becomes undefined, whatever its cause, so callers can't tell an unreadable value from
 * another failure.
 */
function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
