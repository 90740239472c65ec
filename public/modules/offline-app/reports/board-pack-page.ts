import { calendarShift, monthDays } from '../../../../packages/shared/calendar-day.ts';
import { monthIn } from '../../../core/messages.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { write, writeList } from '../../../core/write-list.ts';
import { readyBook, UPDATING } from '../../../services/book/whole-book.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { BP_PAGES } from '../../../services/papers/board-pack-paper.ts';
import {
  type CollectionReport,
  everyBalance,
  readCollectionReport,
} from '../../../services/parties/collection-report.ts';
import { type BoardPack, boardPack } from '../../../services/reports/board-pack.ts';
import { panelRead, type Settled, settled } from '../../../services/reports/panel-read.ts';
import { isCostOfSales } from '../../../shared/expense-breakdown.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { navigation, pageMarkup } from './board-pack-markup.ts';

/** A month for the owners or the board: seven pages on the screen, shared as one PDF. */
export interface BoardPackFunctions {
  renderBoardPack(): void;
  /** Somebody opens it: asks the server who owes what. */
  askForBoardPack(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends BoardPackFunctions {}
}

export interface BoardPackParties {
  readonly customers: Settled<CollectionReport>;
  readonly suppliers: Settled<CollectionReport>;
}

export interface BoardPackState {
  /** YYYY-MM. */
  readonly month: string;
  /** Undefined while it is read. */
  readonly pack: Settled<BoardPack> | undefined;
  /** Undefined while they are asked for; null without a connection. */
  readonly parties: BoardPackParties | undefined | null;
  readonly remarks: readonly Phrase[];
  /** What the person has written for the board about this month. */
  readonly note: string;
}

const CONTROLS: Readonly<Record<string, string>> = {
  1100: 'Accounts Receivable',
  1200: 'Inventory',
  2000: 'Accounts Payable',
};
/** A finger that moves less has only touched. */
const SWIPE_PX = 50;

export function installBoardPackPage(shell: Shell): BoardPackFunctions {
  const { $, D, S, platform, DIRECTOR_STATE } = shell;
  let month: string | undefined;
  let index = 0;
  let pack: Settled<BoardPack> | undefined;
  let parties: BoardPackParties | undefined;
  let notes = new Map<string, string>();
  let isMaking = false;
  onRelease(platform.page, 'session', () => {
    month = pack = parties = undefined;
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

  const book = bookRead<BoardPack>(shell, {
    place: '#bpBody',
    isShown,
    about: () => [shownMonth()],
    async read(rest) {
      if (readyBook(shell.canonicalRead()).isPartial) throw new Error(UPDATING);
      const { start: from, end: to } = daysOf(shownMonth());
      const before = daysOf(monthBefore());
      const report = shell.canonicalRead().financialReport({ from, to });
      if (report.currency !== S.cur) throw new Error('This book is in another currency');
      await rest();
      const previous = shell.canonicalRead().financialReport({ from: before.start, to: before.end });
      await rest();
      const cashCodes = bookCashCodes(D);
      const flow = shell.canonicalRead().cashFlow({ cashCodes, from, to });
      return boardPack.build({ report, previous, flow, subtype: (code) => subtypeOf(code, cashCodes) });
    },
    tell(outcome) {
      pack = outcome;
      draw();
    },
  });

  /** Accounts that came from the server may have no sub-class. */
  function subtypeOf(code: string, cashCodes: readonly string[]): string {
    const group = shell.acctOf(code)?.s;
    if (cashCodes.includes(code)) return 'Bank & Cash';
    if (isCostOfSales({ code, group })) return 'Cost of Sales';
    return group || CONTROLS[code] || '';
  }

  const server = panelRead<BoardPackParties>(platform, {
    isShown: () => isShown() && shell.ledgerAvailable(),
    owner: () => businessOwner(() => [S.cur]),
    async ask() {
      const [customers, suppliers] = await Promise.all([
        settled(() => readParties('/reports/collections', false)),
        settled(() => readParties('/reports/supplier-collections', true)),
      ]);
      return { customers, suppliers };
    },
    tell(outcome) {
      if (!outcome.ok) return;
      parties = outcome.value;
      draw();
    },
  });

  /** Each with its whole balance: the board sees rows that come to their total. */
  async function readParties(path: string, isSupplier: boolean): Promise<CollectionReport> {
    const report = readCollectionReport(await globalThis.ZarlenUploader?.get(path), S.cur, isSupplier);
    const parties = everyBalance(report, isSupplier ? D.suppliers : D.customers);
    const rows = parties.filter(({ balance }) => shell.dailySortMinor(balance) !== 0n);
    return { ...report, rows: rows.map(({ balance, ...party }) => ({ ...party, total: balance })) };
  }

  /** What the figures say by themselves. */
  function remarks(): Phrase[] {
    const shown = pack?.ok ? pack.value : undefined;
    const said: Phrase[] = [];
    if (shown && !shown.bs.balanced) {
      said.push(
        'The balance sheet does not balance: assets differ from liabilities plus equity. Check the books before sharing.',
      );
    }
    if (shown && !shown.checks.cashMatchesBalanceSheet) {
      said.push('Cash on the cash page differs from cash on the balance sheet.');
    }
    const change = shown?.summary.netChange ?? null;
    if (change !== null) {
      const way = change < 0 ? 'down' : 'up';
      said.push([`Net profit ${way} {percent}% on the month before.`, { percent: String(Math.abs(change)) }]);
    }
    const srv = DIRECTOR_STATE.directorLast?.srv;
    if (srv?.state === 'ready') {
      if (srv.reconciled.ok && shell.hasScreen('recon')) {
        const latest = srv.reconciled.value.at(-1);
        said.push(latest ? ['Bank last reconciled to {date}.', { date: latest }] : 'No bank reconciliation recorded.');
      }
      if (srv.budget.ok && srv.budget.value.accounts > 0) {
        said.push(['Budgets are set for {count} account(s) this month.', { count: srv.budget.value.accounts }]);
      }
    }
    return [...said, 'Figures from this phone’s book; sync pending work before sharing.'];
  }

  const stateNow = (): BoardPackState => ({
    month: shownMonth(),
    pack,
    parties: shell.ledgerAvailable() ? parties : null,
    remarks: remarks(),
    note: notes.get(shownMonth()) ?? '',
  });

  // Drawing

  function draw(): void {
    const body = $('#bpBody');
    if (!body) return;
    const picker = $<HTMLInputElement>('#bpMonth');
    if (picker) Object.assign(picker, { value: shownMonth(), max: thisMonth() });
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
      size: shell.dailySortMinor,
    };
    const state = stateNow();
    writeList(body, [...BP_PAGES.map((_, at) => pageMarkup(at, at === index, state, words)), navigation(index)]);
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
    if (!wanted || wanted === shownMonth()) return;
    // Some browsers have the month typed.
    if (!monthDays(wanted) || wanted > thisMonth()) {
      shell.toast('Choose this month or an earlier one');
      draw();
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
    server.soon();
  }

  async function share(language: string): Promise<void> {
    if (isMaking) return;
    isMaking = true;
    try {
      const { issueBoardPack } = await import('./issue-board-pack.ts');
      // The paper has who owes what, too.
      if (!parties && shell.ledgerAvailable()) await server.now();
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
    if (bpPdf) void share(bpPdf);
    else show(Number(bpGo));
  });

  let touchedAt: number | undefined;
  body?.addEventListener(
    'touchstart',
    ({ target, touches }) => {
      const isWriting = target instanceof Element && target.closest('textarea') !== null;
      touchedAt = isWriting ? undefined : touches[0]?.clientX;
    },
    { passive: true },
  );
  body?.addEventListener(
    'touchend',
    ({ changedTouches }) => {
      const moved = (changedTouches[0]?.clientX ?? 0) - (touchedAt ?? Number.NaN);
      if (!(Math.abs(moved) > SWIPE_PX)) return;
      const isForward = moved > 0 === (document.documentElement.dir === 'rtl');
      show(index + (isForward ? 1 : -1));
    },
    { passive: true },
  );

  return {
    renderBoardPack,
    askForBoardPack() {
      if (shell.ledgerAvailable()) void server.now();
    },
  };
}

function daysOf(month: string): { readonly start: string; readonly end: string } {
  const days = monthDays(month);
  if (!days) throw new Error(`${month} is no month`);
  return days;
}
