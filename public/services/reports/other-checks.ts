/*
 * Draws a collapsed panel into a host element and fills one box per source once somebody opens it.
 * Opening, the refresh button and a changed date all run `start`, which first resets the panel and
 * then reads the sources side by side, each writing only to its own box. The rounds share the
 * `load` token: an answer may draw only while the token it started with is still the current one.
 */
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { bankCheck } from './bank-check.ts';
import { type CheckNeeds, checkSources, failureMarkup, loaded, note, statusMarkup } from './check-sources.ts';

/**
 * What the device's book can't say: wages that wait, a tax report that disagrees with its accounts, a bank that disagrees with
 * its statement, messages to other programs that failed. Each is asked for only while the panel is open, and fails alone.
 */
export interface DashboardChecks {
  /** The dashboard has gone out of sight: the panel closes, and what was asked is forgotten. */
  close(): void;
}

export function mountDashboardChecks(host: HTMLElement, needs: CheckNeeds): DashboardChecks {
  const find = <Found extends HTMLElement>(selector: string) => host.querySelector<Found>(selector);
  // Looks the element up at every call, because `bankCheck` is handed this function before the
  // markup below exists.
  const isLive = () => needs.current() && find<HTMLDetailsElement>('details')?.open === true;
  const day = () => find<HTMLInputElement>('[data-through]')?.value ?? '';
  const banks = bankCheck(host, needs, { isLive, day });
  const sources = checkSources(needs, banks.readChoice);
  host.innerHTML = html`<details class="dashboard-checks">
    <summary>${inMarkup('Other business checks')}</summary>
    <div class="brief-body">
    <div class="brief-head">
      <label class="f">${inMarkup('Review through')} <input type="date" value="${needs.through}" data-through></label>
      <button type="button" class="btn" data-refresh>${inMarkup('Refresh checks')}</button>
    </div>
    ${safeHtml(note('Checks load when opened. Each source has its own scope.'))}
    ${safeHtml(sources.map(({ name }) => html`<div class="brief-body" data-check="${name}" aria-live="polite"></div>`).join(''))}
    </div>
  </details>`;
  const panel = find<HTMLDetailsElement>('details');
  const refresh = find<HTMLButtonElement>('[data-refresh]');
  const boxOf = (name: string) => find(`[data-check="${name}"]`);
  /** Only the latest may draw. */
  let load = {};

  function stop(): void {
    // A fresh object equals no earlier one, so a round still under way fails its `own === load`
    // test from here on and can't refill the boxes emptied below.
    load = {};
    banks.forget();
    if (refresh) refresh.disabled = false;
    for (const { name } of sources) boxOf(name)?.replaceChildren();
  }

  async function start(): Promise<void> {
    // The toggle event fires on closing too. Then this reset is all that happens, since `isLive`
    // is false.
    stop();
    if (!isLive()) return;
    const own = load;
    const through = day();
    const show = (name: string, markup: string) => {
      const box = boxOf(name);
      if (box && own === load && isLive()) box.innerHTML = markup;
    };
    if (!isCalendarDay(through)) {
      show('tax', html`<p role="alert">${inMarkup('Choose a valid review date.')}</p>`);
      return;
    }
    if (!needs.online()) {
      for (const source of sources)
        show(source.name, statusMarkup(source, 'Connect and sign in to load current checks.'));
      return;
    }
    if (refresh) refresh.disabled = true;
    await Promise.all(
      sources.map(async (source) => {
        const { name, instead } = source;
        show(name, statusMarkup(source, instead ?? 'Checking…'));
        if (instead) return;
        try {
          show(name, (await source.read(through)) + loaded());
        } catch (error) {
          // Caught within each source's own task: a rejection reaching `Promise.all` would end the
          // wait while other sources are still reading, and skip the line that enables the button
          // again.
          show(name, failureMarkup(needs, source, error));
        }
      }),
    );
    // A round that was overtaken leaves the button alone, as it now belongs to the newer round.
    if (own === load && refresh) refresh.disabled = false;
  }

  panel?.addEventListener('toggle', () => void start());
  refresh?.addEventListener('click', () => void start());
  find('[data-through]')?.addEventListener('change', () => void start());

  return {
    close() {
      if (panel) panel.open = false;
      // Called directly, because the toggle event that follows from closing the panel arrives only
      // later.
      stop();
    },
  };
}
