/*
 * Builds the markup inside the adjustment form, for a count as well as for a plain change. It
 * attaches no behaviour: `adjustment-lines.ts` finds the date, the product picker and the
 * `data-lines` container by their names and attributes, so these have to stay the same in both.
 */
import { actionButton } from '../../components/actions.ts';
import { type Choice, recordChoice } from '../../components/choices.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { nameOf } from './adjusted-line.ts';

interface FieldValues {
  readonly isCount: boolean;
  /** It takes the place of what was found or lost. */
  readonly isReplacing: boolean;
  /**
   * Finished markup, inserted without escaping. The lines look in the form for a select named
   * `warehouse_id` and take the location as '' if there is none.
   */
  readonly placeField: string;
  readonly goods: readonly Choice[];
  readonly reason: string | undefined;
  readonly date: unknown;
}

/**
 * Only a null or undefined date falls back to today's fiscal date; an empty text would leave the
 * field blank.
 */
export function adjustmentFields({ isCount, isReplacing, placeField, goods, reason = '', date }: FieldValues): string {
  const picker = recordChoice('add_product', 'Add product', goods, { none: 'Choose a product…', textOf: nameOf });
  return html`<div class="grid2">
      <label class="f">${inMarkup('Date')}<input type="date" name="date" required value="${date ?? fiscalToday()}"></label>
      ${safeHtml(placeField)}
    </div>
    <label class="f">${inMarkup('Reason *')}<input name="reason" required maxlength="500" dir="auto" autocomplete="off" value="${reason}"
      placeholder="e.g. Annual stock take, ramadan damage, found in back store"></label>
    <div class="field-row" data-adding>${safeHtml(picker + actionButton('scan', 'Scan', { icon: 'camera' }))}</div>
    ${safeHtml(isReplacing ? '' : html`<label class="check"><input type="checkbox" name="is_opening">${inMarkup('Nothing was lost or found: the opening stock was typed wrongly')}</label>`)}
    <div data-lines></div>
    <div data-waiting></div>
    <p class="muted" data-no-lines>${inMarkup('No lines yet — add a product above.')}</p>
    ${safeHtml(isCount ? html`<div>${safeHtml(actionButton('clear', 'Start over', { icon: 'restore' }))}</div>` : '')}`;
}
