/*
 * Lets the cap on a cashier's discount and the permission to sell below cost be seen and changed.
 * The server holds the cap in hundredths of a percent while the form shows percents, so
 * `percentOf` converts on the way in and `bpsOf` on the way out. Saving is handled by one submit
 * listener on the host, with a flag that lets a single save run at a time.
 */
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import type { Page } from '../../components/page.ts';
import { busy } from '../../core/busy-button.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { markSaved } from '../../shared/dismissal.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { USUAL_DISCOUNT_BPS } from '../../shared/roles.ts';
import { settingsMarkup } from '../settings/read-only.ts';
import { openSection } from './section.ts';

/** Hundredths of a percent. */
const WHOLE_BPS = 10_000n;

/** What a cashier may do on price. Nothing can be saved before the present rules are known. */
export async function openCounterControls(page: Page, host: HTMLElement): Promise<void> {
  const section = openSection(page, host, 'Counter controls could not be loaded:', async () => {
    // A cap of 1250 is shown as 12.50 and one of 1000 as 10, because `percentOf` drops a trailing
    // ".00". A cap that isn't all digits shows the usual discount. The switch is on only for the
    // text "true".
    const { counter_max_discount_bps: cap, counter_allow_below_cost: isBelow } = fieldsOf(await page.get('/settings'));
    return settingsMarkup(html`<form class="dialog" data-counter>
      <label class="f">${inMarkup('Largest discount a cashier can give (%)')}<input name="counter_max_discount_pct" inputmode="decimal"
        autocomplete="off" dir="ltr" data-no-voice value="${percentOf(cap)}"></label>
      <label class="check"><input type="checkbox" role="switch" name="counter_allow_below_cost" ${safeHtml(isBelow === 'true' ? 'checked' : '')}>${inMarkup('Cashier may sell below cost')}</label>
      <div><button type="submit" class="btn btn--primary">${inMarkup('Save counter controls')}</button></div>
    </form>`);
  });

  let isSaving = false;
  const save = async (form: HTMLFormElement) => {
    // A form can also be sent with the Enter key, so the flag turns away a second submit while the
    // first is still on its way.
    if (isSaving) return;
    const typed = new FormData(form);
    const bps = bpsOf(String(typed.get('counter_max_discount_pct')).trim());
    // Stops before the flag is set and before the button is made busy, so the entry can be
    // corrected and sent again at once.
    if (bps === undefined) return page.toast('Enter a discount between 0 and 100 %', 'error');
    isSaving = true;
    const release = busy(part<HTMLButtonElement>(form, '[type="submit"]'));
    try {
      // Both settings go out as text. An unticked box is absent from `FormData`, so `has` gives
      // "false" for it.
      await page.put('/settings', {
        counter_max_discount_bps: String(bps),
        counter_allow_below_cost: String(typed.has('counter_allow_below_cost')),
      });
      markSaved(form);
      page.toast('Counter controls saved');
    } catch (error) {
      page.toast(reasonOf(error, 'That could not be done'), 'error');
    } finally {
      // Runs after success and failure alike. Otherwise a failed save would leave the form
      // refusing every later submit.
      isSaving = false;
      release();
    }
  };
  // Submit events bubble, so a listener on the host, set before the first load, also catches a
  // form that is drawn later. Without `preventDefault` the browser would leave the page.
  host.addEventListener('submit', (event) => {
    event.preventDefault();
    if (event.target instanceof HTMLFormElement) void save(event.target);
  });
  await section.load();
}

/** As a person writes it: 10, 12.50. */
export const percentOf = (bps: unknown): string =>
  writeDecimal(BigInt(/^\d+$/.test(String(bps)) ? String(bps) : USUAL_DISCOUNT_BPS), 2).replace(/\.00$/, '');

/** Nothing where it isn't a per cent from 0 to 100 with at most two decimals. */
export function bpsOf(percent: string): bigint | undefined {
  // The pattern turns away an empty field, signs and a third decimal. It still lets 100.01
  // through, which becomes 10001 and fails against 10000; 100 becomes exactly 10000 and passes.
  const bps = /^\d{1,3}(\.\d{1,2})?$/.test(percent) ? decimalUnits(percent, 2) : undefined;
  return bps === undefined || bps > WHOLE_BPS ? undefined : bps;
}
