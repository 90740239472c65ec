import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';
import { decimalUnits } from '../../../../packages/shared/exact-text.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, marksOf, type Phrase, say } from '../../../core/phrases.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { Shell } from '../context.ts';

/**
 * What the daily pages are made of. Markup is built with `html`, which escapes: the makers below, `inMarkup` and `ownText` (a
 * name, a note: never translated) go into it as they are. What the server fills, `daily-guards.ts` says. Its answers are read by
 * the checks of `answers/answer-reading.ts` and `packages/shared/exact-text.ts`.
 */
export interface DailyControlFunctions {
  dailyText(label: Phrase): TrustedMarkup;
  /** The day, or the day on which a moment falls for the business. What is neither is shown as it stands. */
  dailyDate(value: unknown): TrustedMarkup;
  /** A button that carries out an action: see `daily-actions.ts`. */
  dailyButton(label: Phrase, action: string, value?: string): TrustedMarkup;

  /** Minor units for the eye. Fails where there are none: no zero takes their place. */
  dailyMinorDisplay(minor: bigint | number | string | null | undefined): string;
  /** An exact amount of the server in ten-thousandths, to compare and to order by. Fails for anything else. */
  dailySortMinor(text: unknown): bigint;
  /** A saved quantity as people write it. */
  dailyQuantity(value: unknown): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends DailyControlFunctions {}
}

/** A time with its zone. One without is the business's own already. */
const MOMENT = /^\d{4}-\d{2}-\d{2}T.*(?:Z|[+-]\d{2}:\d{2})$/;
const DECIMALS = 4;

/** An exact amount in ten-thousandths. Nothing for any other text. */
function amountUnits(text: string): bigint | undefined {
  const size = decimalUnits(text.replace(/^-/, ''), DECIMALS);
  return size !== undefined && text.startsWith('-') ? -size : size;
}

export function installDailyControls(shell: Shell): DailyControlFunctions {
  return {
    dailyText: inMarkup,

    dailyDate(value) {
      const text = String(value ?? '');
      const moment = MOMENT.test(text) ? Date.parse(text) : Number.NaN;
      const day = Number.isNaN(moment) ? text.slice(0, 10) : fiscalToday(moment);
      if (!isCalendarDay(day)) return safeHtml(html`${day}`);
      const shown = globalThis.ZarlenI18n?.formatDate(day) ?? day;
      return safeHtml(html`<time datetime="${day}" data-i18n-date="${day}">${shown}</time>`);
    },

    dailyButton: (label, action, value = '') =>
      safeHtml(
        html`<button type="button" class="btn" data-daily="${action}" data-value="${value}" ${marksOf(label)}>${say(label)}</button>`,
      ),

    dailyMinorDisplay(minor) {
      if (minor == null || minor === '') throw new Error('Statement amount is unavailable');
      return documentMoney.amount(shell.majorOf(minor));
    },

    dailySortMinor(text) {
      const units = amountUnits(String(text));
      if (units === undefined) throw new Error('Collection amount is not an exact decimal string');
      return units;
    },

    dailyQuantity(value) {
      const text = String(value ?? '');
      return /^\d+\.\d+$/.test(text) ? text.replace(/\.?0+$/, '') : text;
    },
  };
}
