import { calendarShift, monthDays } from '../../../../packages/shared/calendar-day.ts';
import { monthIn } from '../../../core/messages.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { write, writeList } from '../../../core/write-list.ts';
import { type BoardMonth, BP_PAGES } from '../../../services/papers/board-pack-paper.ts';
import type { Settled } from '../../../services/reports/panel-read.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { daysOf, readBoardPack, remarksOn } from './board-pack-figures.ts';
import { navigation, pageMarkup } from './board-pack-markup.ts';

/** A month for the owners or the board: seven pages on the screen, shared as one PDF. */
export interface BoardPackFunctions {
  renderBoardPack(): void;
  /** Shares the month that is shown as one PDF, in English or Urdu ("ur"). */
  exportBoardPackPdf(language: string): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends BoardPackFunctions {}
}

export interface BoardPackState {
  /** YYYY-MM. */
  readonly month: string;
  /** Undefined while it is read. */
  readonly pack: Settled<BoardMonth> | undefined;
  readonly remarks: readonly Phrase[];
  /** What the person has written for the board about this month. */
  readonly note: string;
}

/** A finger that moves less has only touched. */
const SWIPE_PX = 50;

export function installBoardPackPage(shell: Shell): BoardPackFunctions {
  const { $, S, platform } = shell;
  let month: string | undefined;
  let index = 0;
  let pack: Settled<BoardMonth> | undefined;
  let notes = new Map<string, string>();
  let isMaking = false;
  onRelease(platform.page, 'session', () => {
    month = pack = undefined;
    index = 0;
    notes = new Map();
    write($('#bpSub'), '');
    writeList($('#bpBody'), []);
  });

  const isShown = () => shell.shownPage() === 'boardpack';
  const thisMonth = () => shell.isoToday().slice(0, 7);
  const shownMonth = () => month ?? calendarShift(`${thisMonth()}-01`, -1).slice(0, 7);
  const monthBefore = () => calendarShift(`${shownMonth()}-01`, -1).slice(0, 7);

  // Figures

  const book = bookRead<BoardMonth>(shell, {
    place: '#bpBody',
    isShown,
    about: () => [shownMonth()],
    read: (rest) => readBoardPack(shell, { month: shownMonth(), before: monthBefore() }, rest),
    tell(outcome) {
      pack = outcome;
      draw();
    },
  });

  const stateNow = (): BoardPackState => ({
    month: shownMonth(),
    pack,
    remarks: remarksOn(shell, pack?.ok ? pack.value : undefined),
    note: notes.get(shownMonth()) ?? '',
  });

  // Drawing

  function draw(): void {
    const body = $('#bpBody');
    if (!body) return;
    const picker = $<HTMLInputElement>('#bpMonth');
    // To write into it, even the same, would end what is being typed there.
    if (picker && picker !== document.activeElement) Object.assign(picker, { value: shownMonth(), max: thisMonth() });
    const language = globalThis.ZarlenI18n?.language() ?? 'en';
    const nameMonth = (one: string) => monthIn(language, one);
    const subtitle = $('#bpSub');
    if (subtitle) subtitle.textContent = `${S.tenant} · ${nameMonth(shownMonth())}`;
    const words = {
      month: nameMonth(shownMonth()),
      monthBefore: nameMonth(monthBefore()),
      day: shell.dailyDate,
      lastDay: daysOf(shownMonth()).end,
      money: shell.dailyMinorDisplay,
    };
    const state = stateNow();
    const pages = BP_PAGES.map((_, at) => pageMarkup(at, at === index, state, words));
    // The figures would push down what leads to the other pages.
    writeList(body, pack ? [...pages, navigation(index)] : pages);
    // What is being written there stays.
    const field = $<HTMLTextAreaElement>('#bpNotes');
    if (field && field.value !== state.note) field.value = state.note;
    globalThis.ZarlenBusinessAccess?.apply();
  }

  function show(page: number): void {
    if (page === index || page < 0 || page >= BP_PAGES.length) return;
    const buttons = () => shell.$$<HTMLButtonElement>('#bpBody .bp-nav button');
    const pressed = buttons().indexOf(document.activeElement as HTMLButtonElement);
    index = page;
    draw();
    // Whoever goes through it by keyboard goes on from the same place.
    const button = buttons()[pressed];
    (button?.disabled ? $('#bpBody [aria-current]') : button)?.focus({ preventScroll: true });
    $('#bpBody')?.scrollIntoView({ block: 'start' });
  }

  function choose(wanted: string): void {
    // While a year is typed, "202" is one, too.
    if (!/^[1-9]/.test(wanted) || wanted === shownMonth()) return;
    // Some browsers have no picker for months, and what is typed there may be anything.
    if (!monthDays(wanted) || wanted > thisMonth()) {
      shell.toast('Choose this month or an earlier one');
      const picker = $<HTMLInputElement>('#bpMonth');
      if (picker) picker.value = shownMonth();
      return;
    }
    month = wanted;
    index = 0;
    pack = undefined;
    renderBoardPack();
  }

  function renderBoardPack(): void {
    draw();
    if (!book.isCurrent()) book.ask();
  }

  async function exportBoardPackPdf(language: string): Promise<void> {
    if (isMaking) return;
    isMaking = true;
    try {
      const { issueBoardPack } = await import('./issue-board-pack.ts');
      await issueBoardPack(shell, language === 'ur' ? 'ur' : 'en', stateNow);
    } finally {
      isMaking = false;
    }
  }

  // What a person does there

  $('#bpMonth')?.addEventListener('change', ({ target }) => choose((target as HTMLInputElement).value));
  const body = $('#bpBody');
  body?.addEventListener('input', ({ target }) => {
    if (target instanceof HTMLTextAreaElement) notes.set(shownMonth(), target.value);
  });
  body?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>('[data-bp-go], [data-bp-pdf]') : null;
    if (!button || button.disabled) return;
    shell.tap();
    const { bpGo, bpPdf } = button.dataset;
    if (bpPdf) void exportBoardPackPdf(bpPdf);
    else show(Number(bpGo));
  });

  if (body) onSwipe(body, (step) => show(index + step));

  return {
    renderBoardPack,
    exportBoardPackPdf,
  };
}

/** Tells of a finger that goes on to the next page (1) or back to the last one (-1). */
function onSwipe(body: HTMLElement, tell: (step: 1 | -1) => void): void {
  let touchedAt: number | undefined;
  body.addEventListener(
    'touchstart',
    ({ target, touches }) => {
      const isWriting = target instanceof Element && target.closest('textarea') !== null;
      touchedAt = isWriting ? undefined : touches[0]?.clientX;
    },
    { passive: true },
  );
  body.addEventListener(
    'touchend',
    ({ changedTouches }) => {
      const moved = (changedTouches[0]?.clientX ?? 0) - (touchedAt ?? Number.NaN);
      if (!(Math.abs(moved) > SWIPE_PX)) return;
      const isForward = moved > 0 === (document.documentElement.dir === 'rtl');
      tell(isForward ? 1 : -1);
    },
    { passive: true },
  );
}
