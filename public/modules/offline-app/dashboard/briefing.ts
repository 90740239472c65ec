/*
 * Keeps the server's daily briefing on the dashboard card: it asks, remembers the last answer or
 * refusal, and draws from that memory. An ordinary visit draws what is held and then asks through
 * the panel if that is stale; the outcome comes back through tell, which stores it and draws
 * again. A choice in the card's head goes through askNow, which forces a new answer and shows that
 * it is loading. Answer and refusal both carry an owner snapshot, and current ignores them once it
 * no longer holds.
 */
import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import {
  BRIEFING_LANGUAGES,
  type BriefingLanguage,
  type DailyBriefing,
  readDailyBriefing,
} from '../../../services/reports/daily-briefing.ts';
import { panelRead } from '../../../services/reports/panel-read.ts';
import { savedTime } from '../../../services/values/saved-time.ts';
import { urduOrEnglish } from '../../../shared/languages.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { briefingMarkup } from './briefing-markup.ts';

/** The server's account of a day: the last one that is over, or another that the person chooses. */
export interface BriefingFunctions {
  renderBriefing(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends BriefingFunctions {}
}

/** How long an answer of the server serves whoever opens the dashboard. */
const FRESH_MS = 120_000;
/** The first day that can be asked for. Who types a year passes through 0002, 0020 and 0202. */
const EARLIEST = '1900-01-01';

/**
 * Object.hasOwn keeps inherited names such as toString from passing as a language.
 */
const isLanguage = (code: unknown): code is BriefingLanguage => Object.hasOwn(BRIEFING_LANGUAGES, String(code));

export function installBriefing(shell: Shell): BriefingFunctions {
  const { $, S, platform } = shell;
  const { local } = platform.storage;
  /** What the server told last, and for whom, of which day and in which language it was asked. */
  let told: { owner: OwnerSnapshot; briefing: DailyBriefing; at: number; elapsed: number; today: string } | undefined;
  /** Why the server told nothing when it was asked last. */
  let refusal: { owner: OwnerSnapshot; reason: string; isForRole: boolean } | undefined;
  /** The chosen day; none is the last one that is over. */
  let day = '';
  // Good for one question: askNow sets it and the next ask uses it up.
  let isForced = false;
  /** Ends when the person's own question is answered. */
  let asked: Promise<void> | undefined;

  function languageNow(): BriefingLanguage {
    // A stored choice counts only while it is still one of the known languages; otherwise the
    // language of the interface decides.
    const chosen = local.read(localKeys.briefingLanguage);
    if (isLanguage(chosen)) return chosen;
    return urduOrEnglish(globalThis.ZarlenI18n?.language());
  }

  // Currency, language and chosen day belong to the identity of an answer. Changing one of them
  // makes the held briefing stop counting, without it having to be cleared.
  const owner = () => businessOwner(() => [S.cur, languageNow(), day]);
  const panel = panelRead<DailyBriefing>(platform, {
    isShown: () => shell.dashboardShown() && shell.ledgerAvailable(),
    owner,
    async ask() {
      // A forced question for a chosen day reads lang=en&date=2024-05-09&refresh=1. Without a date
      // the server picks the day.
      const query = new URLSearchParams({ lang: languageNow() });
      if (day) query.set('date', day);
      if (isForced) query.set('refresh', '1');
      // Cleared before the wait, not after it, or a refresh requested while this question is on
      // its way would lose its mark.
      isForced = false;
      return readDailyBriefing(await globalThis.ZarlenUploader?.get(`/reports/daily-briefing?${query}`), S.cur);
    },
    tell(outcome) {
      const { clock } = platform;
      // A failure takes nothing away that was told before.
      refusal = outcome.ok ? undefined : { ...outcome, owner: owner() };
      // Three measures of time: the clock time is shown while offline, the elapsed time gives the
      // age, and the date ends the freshness when a new day begins.
      const now = { at: clock.now(), elapsed: clock.elapsed(), today: shell.isoToday() };
      if (outcome.ok) told = { owner: owner(), briefing: outcome.value, ...now };
      draw();
    },
  });

  // Forgetting the open question matters too: askNow compares it after its wait and then draws
  // nothing for the next person. Emptying the card removes the head, so the next drawing builds it
  // anew.
  onRelease(platform.page, 'identity', () => {
    told = undefined;
    refusal = undefined;
    asked = undefined;
    day = '';
    $('#dailyBriefing')?.replaceChildren();
  });

  /** What still holds for this person, day and language. */
  const current = <Known extends { readonly owner: OwnerSnapshot }>(known: Known | undefined) =>
    known?.owner.holds() ? known : undefined;

  function draw(): void {
    const card = $('#dailyBriefing');
    if (!card) return;
    // A refusal because of the role leaves no card at all, not even the controls.
    if (current(refusal)?.isForRole) {
      card.replaceChildren();
      return;
    }
    // The head is built once and then only updated. Building it at each drawing would throw away a
    // date half typed.
    if (!$('.brief-head', card)) fill(card);
    const known = current(told);
    drawHead(card, known?.briefing.reporting_date ?? '');
    const { dailyDate, pageOfLowStock, findsPage, merchantHasModule } = shell;
    writeList($('[data-briefing]', card), [
      html`<p class="daily-note" role="status">${standing()}</p>`,
      ...queued(),
      ...(known
        ? briefingMarkup({ dailyDate, pageOfLowStock, findsPage, merchantHasModule, time: savedTime }, known.briefing)
        : []),
    ]);
  }

  function standing(): TrustedMarkup {
    const known = current(told);
    const failure = current(refusal);
    // The order of the cases matters: being offline outranks a failure, and a failure is held back
    // while the person's own question is under way.
    if (!shell.ledgerAvailable()) {
      if (!known) return inMarkup('Connect and sign in to see the daily briefing.');
      const time = savedTime(new Date(known.at).toISOString());
      return safeHtml(html`${inMarkup('Offline: showing the briefing loaded at')} <b data-no-i18n>${time}</b>`);
    }
    if (failure && !asked) {
      return safeHtml(html`${inMarkup('Daily briefing unavailable')}: ${inMarkup(failure.reason)}`);
    }
    // An older briefing may still stand below this line while a new one loads.
    if (!known || asked) return inMarkup('Loading the daily briefing…');
    return inMarkup('Only records the server has accepted are included.');
  }

  /** What this device has yet to send is in none of the figures. */
  function queued(): string[] {
    const pending = shell.pendingCount();
    if (!pending) return [];
    return [
      html`<button type="button" class="daily-row" data-go="sync"><span class="daily-grow">${inMarkup([
        'Changes on this phone not yet in this briefing: {count}',
        { count: pending },
      ])}</span></button>`,
    ];
  }

  // The day and the language

  function fill(card: HTMLElement): void {
    const languages = Object.entries(BRIEFING_LANGUAGES).map(
      ([code, name]) => html`<option value="${code}" data-i18n="${name}">${say(name)}</option>`,
    );
    const name = (label: string) => safeHtml(html`aria-label="${say(label)}" data-i18n-aria-label="${label}"`);
    card.innerHTML = html`<div class="brief-head">
        <h2>${inMarkup('Daily briefing')}</h2>
        <label class="f">${inMarkup('Day')} <input type="date" min="${EARLIEST}" data-briefing-date ${name('Reporting day')}></label>
        <button type="button" class="btn" data-briefing-last-day>${inMarkup('Last day')}</button>
        <select data-briefing-lang ${name('Briefing language')}>${safeHtml(languages.join(''))}</select>
        <button type="button" class="btn" data-briefing-refresh>${inMarkup('Refresh')}</button>
      </div>
      <div class="brief-body" data-briefing></div>`;
    const field = $<HTMLInputElement>('[data-briefing-date]', card);
    // Both events may report the same date. The second does nothing, because choose ignores the
    // day that is already chosen.
    for (const event of ['input', 'change']) field?.addEventListener(event, () => choose(field.value));
    $('[data-briefing-last-day]', card)?.addEventListener('click', () => choose('', true));
    $('[data-briefing-refresh]', card)?.addEventListener('click', () => void askNow());
    const language = $<HTMLSelectElement>('[data-briefing-lang]', card);
    // The choice must be written before asking, since languageNow reads it back from storage.
    language?.addEventListener('change', () => {
      local.write(localKeys.briefingLanguage, language.value);
      void askNow();
    });
  }

  function drawHead(card: HTMLElement, reported: string): void {
    const field = $<HTMLInputElement>('[data-briefing-date]', card);
    // Not while somebody is typing a date there.
    if (field && field !== document.activeElement) {
      // Set at each drawing, so that a page left open past midnight accepts the new day.
      field.max = shell.isoToday();
      field.value = day || reported;
    }
    const language = $<HTMLSelectElement>('[data-briefing-lang]', card);
    if (language) language.value = languageNow();
    const refresh = $<HTMLButtonElement>('[data-briefing-refresh]', card);
    if (refresh) refresh.disabled = asked !== undefined || !shell.ledgerAvailable();
  }

  function choose(value: string, isAny = false): void {
    // Dates in this form compare correctly as text. An empty value fails the range, so clearing
    // the field changes nothing; the Last day button passes isAny to get the empty value through.
    const isDay = isCalendarDay(value) && value >= EARLIEST && value <= shell.isoToday();
    if (!isAny && (!isDay || value === day)) return;
    day = value;
    void askNow();
  }

  async function askNow(): Promise<void> {
    // Must come before panel.now, whose question reads it. While the ledger is unavailable nothing
    // is asked, and the mark waits for the next question.
    isForced = true;
    const own = shell.ledgerAvailable() ? panel.now() : undefined;
    asked = own;
    draw();
    await own;
    // Only the latest question may end the loading state. One that was overtaken, or dropped by a
    // change of identity, finds another value here and leaves the card alone.
    if (!own || asked !== own) return;
    asked = undefined;
    draw();
  }

  return {
    renderBriefing() {
      // The simple layout has a home of its own.
      if (shell.phoneSimple()) return;
      draw();
      const known = current(told);
      // With nothing held the dates differ, so it isn't fresh. An answer 90,000 ms old from the
      // same day still serves; at 120,000 ms it is asked again.
      const isFresh = known?.today === shell.isoToday() && platform.clock.elapsed() - known.elapsed < FRESH_MS;
      // A refusal for the role isn't asked about again while it holds; after other failures the
      // next visit tries once more.
      if (!isFresh && !current(refusal)?.isForRole) panel.soon();
    },
  };
}
