/*
 * Turns category totals into ring-chart markup with a matching legend. One pass over the totals
 * builds an arc and a list row together, so ring and legend keep the same order and take name and
 * colour from the same lookup.
 */
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { amountMinor, chartFraction, percentOf } from '../../services/financial-summary.ts';
import { categoryOf } from './expense-kinds.ts';

export interface CategoryTotal {
  readonly category: string;
  readonly total: string;
}

const RADIUS = 42;
const ROUND = 2 * Math.PI * RADIUS;

/** Markup of a ring with a piece for each category, from the top clockwise, and what each piece stands for. */
export function spendingChart(totals: readonly CategoryTotal[], total: string, currency: string): string {
  const whole = amountMinor(total, currency);
  // With a total of zero there is no whole to take shares of, so this returns before the fractions
  // and percentages are worked out.
  if (whole === 0n) return html`<p class="empty">${inMarkup('No expenses in range')}</p>`;
  let begun = 0;
  const pieces = totals.map(({ category, total: part }) => {
    const { label, colour } = categoryOf(category);
    const minor = amountMinor(part, currency);
    // The circumference is about 263.9, so a fraction of 0.25 gives a dash of about 66 and a gap
    // of about 198. The next arc then starts at offset -66, which is why `begun` grows only after
    // the arc is built.
    const length = chartFraction(minor, whole) * ROUND;
    const arc = html`<circle cx="60" cy="60" r="${RADIUS}" fill="none" stroke="${colour}" stroke-width="16"
      stroke-dasharray="${length} ${ROUND - length}" stroke-dashoffset="${-begun}"><title>${say(label)}: ${fmt.money(part, currency)}</title></circle>`;
    begun += length;
    const row = html`<li>${safeHtml(categoryDot(category))}<b>${inMarkup(label)}</b>
      <small data-no-i18n>${percentOf(minor, whole)}%</small> <span class="num" data-no-i18n>${fmt.money(part, currency)}</span></li>`;
    return { arc, row };
  });
  // SVG starts a circle's stroke at three o'clock; the turn by -90 degrees brings the first piece
  // to the top.
  return html`<div class="spending">
    <div class="spending__ring">
      <svg viewBox="0 0 120 120" aria-hidden="true"><g transform="rotate(-90 60 60)">${safeHtml(pieces.map(({ arc }) => arc).join(''))}</g></svg>
      <p><b class="num" data-no-i18n>${fmt.money(total, currency)}</b><br>${inMarkup('total')}</p>
    </div>
    <ul>${safeHtml(pieces.map(({ row }) => row).join(''))}</ul>
  </div>`;
}

export const categoryDot = (category: string): string =>
  html`<svg class="spending__dot" viewBox="0 0 10 10" aria-hidden="true"><circle cx="5" cy="5" r="5" fill="${categoryOf(category).colour}"/></svg> `;
