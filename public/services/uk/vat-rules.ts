import { busy } from '../../core/busy-button.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isList, isPresent } from '../answers/answer-reading.ts';
import { offerChoices } from './offer-choices.ts';
import type { VatView } from './vat-view.ts';

/** How a form speaks of the tax rules that the business has reviewed. */
interface RuleWords {
  readonly button: string;
  /** What is said where no day is chosen yet. */
  readonly noDay: string;
  /** Stands for no rule. */
  readonly first: string;
  /** A rule without any tax account. */
  readonly noAccount: string;
  /** Tells the reviews of one rule apart, and keeps what was chosen if it is still offered. */
  readonly byRevision: boolean;
  readonly offered: string;
  readonly failed: string;
}

const LINE = {
  button: 'Load reviewed rules for tax point',
  noDay: 'Choose the separately reviewed tax point first.',
  first: 'No reviewed rule selected',
  noAccount: 'Zero-value classification',
  failed: 'Reviewed rules unavailable.',
} as const;

export const SALE_RULES: RuleWords = {
  ...LINE,
  button: 'Load reviewed sale rules',
  noDay: 'Choose the reviewed tax point first.',
  first: 'Choose the applicable reviewed output rule',
  byRevision: false,
  offered: 'Choose the applicable original output rule for each line. No tax amount is calculated by this form.',
};

export const DRAFT_RULES: RuleWords = {
  ...LINE,
  byRevision: false,
  offered: 'Select the applicable reviewed rule for each original line.',
};

export const SOURCE_RULES: RuleWords = {
  ...LINE,
  byRevision: true,
  offered: 'Select the applicable reviewed rule for each original line. Unsupported cases remain drafts.',
};

export const REPLACEMENT_RULES: RuleWords = {
  button: 'Load reviewed replacement rules',
  noDay: LINE.noDay,
  first: 'Choose the reviewed replacement control rule',
  noAccount: 'No VAT control',
  byRevision: true,
  offered:
    'Choose the compatible reviewed replacement control. The server verifies the exact original tax and both posted legs.',
  failed: 'Reviewed replacement rules unavailable. Your draft is retained.',
};

const NONE =
  'No tax rule is reviewed for this day. Record its review under Settings, Accounting & Taxes first, then load the rules again.';

interface RuleChoices {
  /** The day on which the rules must hold. */
  day(): string;
  /** Where one is chosen: one for each line that stands at that time. */
  selects(): Iterable<HTMLSelectElement>;
  isShown(): boolean;
}

/**
 * Fills the choices with the reviewed rules of a day when its button is pressed; the caller places the button. `forget`
 * belongs to every change of the day: what was chosen for another one may not hold.
 */
export function reviewedRules(view: VatView, words: RuleWords, { day, selects, isShown }: RuleChoices) {
  let turn = 0;
  const button = view.button(words.button, load);

  async function load(): Promise<void> {
    const asked = day();
    if (!asked) {
      view.say(words.noDay);
      return;
    }
    const own = ++turn;
    const isLatest = () => own === turn && isShown();
    const release = busy(button);
    try {
      const { rows } = fieldsOf(await view.get(`/tax/rate-reviews?date=${encodeURIComponent(asked)}&limit=100`));
      if (!isLatest()) return;
      if (!isList(rows)) throw new Error('The reviewed rule list cannot be verified.');
      view.say(offer(rows.map(fieldsOf)) ? words.offered : NONE);
    } catch (error) {
      if (isLatest()) view.say(words.failed, reasonOf(error));
    } finally {
      release();
      if (isShown()) view.lock();
    }
  }

  /** Tells whether there was any. */
  function offer(rules: readonly Fields[]): boolean {
    const choices = rules
      .filter(({ review_state: state, review }) => state === 'recorded' && isPresent(review))
      .map((rule) => [String(fieldsOf(rule.review).id), textOf(rule)] as const);
    for (const select of selects()) {
      offerChoices(select, [['', words.first], ...choices], words.byRevision ? select.value : '');
    }
    return choices.length > 0;
  }

  function textOf({ tax_code: code, account_labels: labels, review }: Fields): string {
    const { payable, receivable } = fieldsOf(labels);
    const text = `${code} · ${payable || receivable || words.noAccount}`;
    return words.byRevision ? `${text} · reviewed revision ${fieldsOf(review).revision}` : text;
  }

  return {
    button,
    forget(): void {
      turn++;
      offer([]);
    },
  };
}
