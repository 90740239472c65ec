import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { UPDATING, wholeBook } from '../../../services/book/whole-book.ts';
import { COSTS_WAIT, costsWait } from '../../../services/reports/costs-waiting.ts';
import { panelRead } from '../../../services/reports/panel-read.ts';
import { writtenCell } from '../../../services/reports/report.ts';
import { REPORT_CARDS, type ReportKey } from '../../../services/reports/report-cards.ts';
import { makeReport } from '../../../services/reports/report-makers.ts';
import { type LowItem, readLowStock } from '../../../services/stock/low-stock.ts';
import type { ReportColumn, ReportRow, ShellReport } from '../../../shared/drawn-report.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import type { AgedParties, PartyKind } from '../ledgers/aged-parties.ts';

/** One report at a time, made from the book when somebody opens it and again whenever the book changes. */
export interface ReportScreenFunctions {
  renderReport(key: string): void;
  /** Draws the report that is open. */
  drawReport(): void;
  /** Draws it anew for a file, with rows and totals of one moment: all of it, as far as its documents are there. */
  drawWholeReport(): void;
  /** Asks the server for what only it knows of the report that is open. */
  askForReport(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReportScreenFunctions {}
}

const NONE = '—';
/** Reports of what is owed since when, and by whom. */
const AGED: Readonly<Partial<Record<ReportKey, PartyKind>>> = { 'ar-age': 'deb', 'ap-age': 'cred', c1: 'deb' };
/** The device book adds these up. Only the few sales that it doesn't hold stand in the lists. */
const OF_ALL_SALES: ReadonlySet<ReportKey> = new Set(['sale-sum', 'sale-item', 'c2']);
/** These add up the documents of the lists. */
const OF_DOCUMENTS: ReadonlySet<ReportKey> = new Set(['sale-cust', 'pur-sum']);
/** What a customer or supplier is given. */
const TOLD: ReadonlySet<ReportKey> = new Set(['cstmt', 'vstmt']);
/** What shows profit, cost of sales or the worth of stock. */
const COSTED: ReadonlySet<ReportKey> = new Set(['coa', 'tb', 'pl', 'bs', 'gl', 'sale-item', 'stk-val', 'wip-rep']);
/** The columns of figures that have a tone of their own; all after them share the last. */
const TONES = 5;
/** Of more, a phone keeps the last in sight. */
const FITTING_COLUMNS = 4;

export function installReportScreen(shell: Shell): ReportScreenFunctions {
  const { $, S, REPORT_STATE, platform } = shell;
  const cardOf = (key: string | null | undefined) => REPORT_CARDS.find(({ k }) => k === key);
  /** The report on the screen, or the one that will be there once the book is open. */
  let opened: ReportKey | undefined;
  /** It was opened before the book was, and couldn't ask the server yet. */
  let isToAsk = false;
  let isForFile = false;
  let low: { business: OwnerSnapshot; stock: OwnerSnapshot; items: readonly LowItem[] } | undefined;

  const lowStock = panelRead(platform, {
    isShown: () => opened === 'reorder' && $('#p-report')?.classList.contains('on') === true && shell.ledgerAvailable(),
    owner: () => shell.stockOwner(),
    endsWithChanges: true,
    ask: async () => readLowStock(await globalThis.ZarlenUploader?.get('/reports/lowstock')),
    tell(outcome) {
      low = outcome.ok ? { business: businessOwner(), stock: shell.stockOwner(), items: outcome.value } : undefined;
      shell.redrawPage('report');
    },
  });

  function head(title: string, scope: string): void {
    for (const [id, text] of Object.entries({ repTitle: title, repSub: scope })) {
      const line = $(`#${id}`);
      if (line) line.textContent = text;
    }
  }

  onRelease(platform.page, 'session', () => {
    opened = low = undefined;
    S.curRep = null;
    REPORT_STATE.R = {};
    head('', '');
    $('#repBody')?.replaceChildren();
  });

  function drawUnready(name: string, note = shell.bookNote('No figures to show yet.', 'Your books are being opened.')) {
    S.curRep = null;
    REPORT_STATE.R = {};
    const hasFailed = globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'failed';
    head(say(name), say(hasFailed ? 'Your books can’t be opened' : 'Opening your books'));
    $('#repBody')?.replaceChildren();
    write($('#repBody'), note);
  }

  /** A book that isn't whole yet says so beside its figures, on the screen and on paper. */
  function readReport(key: ReportKey, aged: AgedParties | undefined, isBehind: boolean): ShellReport {
    // What was said a moment ago stays until the next answer.
    const levels = low?.business.holds() && shell.ledgerAvailable() ? low.items : undefined;
    const read = () => wholeBook(shell.canonicalRead());
    const needs = {
      ...shell.reportNeeds(),
      ...(TOLD.has(key) && { read }),
      ...(isBehind && { D: withLists({ invoices: [] }) }),
      ...(aged && needsOf(key, aged)),
    };
    const report = makeReport(key, { ...needs, lowStock: levels });
    const book = shell.canonicalRead().snapshotStatus();
    const reason = book.ready ? (book.partial || isBehind) && UPDATING : book.reason;
    const notes = [reason, COSTED.has(key) && costsWait() && COSTS_WAIT];
    return { ...report, sub: [report.sub, ...notes.flatMap((note) => (note ? say(note) : []))].join(' · ') };
  }

  /** Undefined where the report isn't about ages, and where the book must say itself why it has none. */
  function agedFor(key: ReportKey): AgedParties | undefined {
    const kind = AGED[key];
    if (!kind) return undefined;
    try {
      return shell.agedParties(kind);
    } catch {
      return undefined;
    }
  }

  function needsOf(key: ReportKey, { parties, bands }: AgedParties) {
    const read: typeof shell.canonicalRead = () =>
      Object.create(shell.canonicalRead(), { agingOfParties: { value: () => bands } });
    return { read, D: withLists({ [AGED[key] === 'deb' ? 'customers' : 'suppliers']: parties }) };
  }

  /** The shell's lists with others in place of some. A copy would have to read the documents of years. */
  const withLists = (lists: Partial<ShellBook>): ShellBook =>
    Object.create(
      shell.D,
      Object.fromEntries(Object.entries(lists).map(([name, value]) => [name, { value, enumerable: true }])),
    );

  function drawTable({ n, cols, rows }: ShellReport): void {
    const heads = cols.map(
      ({ h, n: isFigure }) => html`<th scope="col" class="${isFigure ? 'num' : ''}"><bdi>${h}</bdi></th>`,
    );
    const isWide = cols.length > FITTING_COLUMNS;
    write(
      $('#repBody'),
      html`<div class="card" data-no-i18n><div class="chart-h"><h2>${n}</h2><small>${S.cur}</small></div>
        <div class="scroll" role="region" tabindex="0" aria-label="${n}"><table class="table" id="repTable"${safeHtml(isWide ? ' data-many-columns' : '')}>
          <thead><tr>${safeHtml(heads.join(''))}</tr></thead><tbody></tbody></table></div></div>`,
    );
    const body = $('#repTable tbody');
    if (rows.length === 0) writeRows(body, [shell.noRows(cols.length, say('Nothing to show.'))], String);
    else {
      writeRows(body, rows, (row) => rowMarkup(row, cols), {
        textOf: ({ c }) => c.map(writtenCell).join(' '),
        isSearchedInSteps: true,
      });
    }
  }

  return {
    renderReport(key) {
      const access = globalThis.ZarlenBusinessAccess;
      const card = cardOf(key);
      if (!card || access?.reportAllowed(key) === false) {
        shell.toast('This report is not available for this business or role.');
        return;
      }
      opened = card.k;
      for (const [id, actions] of [
        ['#repCsv', 'export'],
        ['#repPrint', 'print,export'],
      ] as const) {
        Object.assign($(id)?.dataset ?? {}, { reportSource: key, reportActions: actions });
      }
      // The page opens only with a title.
      head(say(card.n), '');
      shell.redrawPage('report');
      shell.go('report');
    },

    drawReport() {
      const card = cardOf(opened);
      if (!card) return;
      const reason = shell.whyNoFigures();
      if (reason) {
        isToAsk = true;
        drawUnready(card.n, shell.canonicalFiguresReady() ? noFigures(reason) : undefined);
        return;
      }
      const isBehind = (OF_ALL_SALES.has(card.k) || OF_DOCUMENTS.has(card.k)) && shell.awaitsDocuments('report');
      if (isBehind && OF_DOCUMENTS.has(card.k)) {
        drawUnready(card.n, noFigures());
        return;
      }
      const aged = isForFile ? undefined : agedFor(card.k);
      const report = readReport(card.k, aged, isBehind);
      const hasAll = aged?.isWhole !== false;
      const isWhole = hasAll && !isBehind;
      // A part of it is for the screen alone. One of some parties has no totals.
      S.curRep = isWhole ? card.k : null;
      REPORT_STATE.R = isWhole ? { [card.k]: report } : {};
      head(report.n, report.sub);
      drawTable(hasAll ? report : { ...report, rows: report.rows.filter(({ k }) => k !== 'total') });
      $('#repTable')?.setAttribute('aria-busy', String(!isWhole));
      if (isToAsk) platform.timers.after(0, () => shell.askForReport());
      isToAsk = false;
      // Something was sold or came in since.
      if (low && !low.stock.holds()) lowStock.soon();
    },

    drawWholeReport() {
      isForFile = true;
      shell.redrawPage('report');
      isForFile = false;
    },

    askForReport() {
      if (opened === 'reorder' && shell.ledgerAvailable()) void lowStock.now();
      if (opened !== 'stk-val' || !S.online) return;
      void shell.refreshServerStockValuation();
      shell.redrawPage('report');
    },
  };
}

const noFigures = (...reasons: Phrase[]) =>
  html`<div class="note" role="status">${safeHtml(['No figures to show yet.', ...reasons].map((said) => inMarkup(said).markup).join(' '))}</div>`;

function rowMarkup({ c: cells, k: kind, ind, led }: ReportRow, columns: readonly ReportColumn[]): string {
  // A sentence in place of figures has the whole width.
  const isSentence = kind === 'warn' && cells.slice(1).every((cell) => cell === '');
  if (isSentence) return html`<tr class="warn"><td colspan="${columns.length}"><bdi>${cells[0]}</bdi></td></tr>`;
  const written = cells.map((cell, at) => {
    const isFigure = Boolean(columns[at]?.n);
    const hasTone = isFigure && kind !== 'total' && cell !== NONE && cell !== '';
    const look = [
      isFigure && 'num',
      hasTone && `t${Math.min(at, TONES)}`,
      at === 0 && ind && 'ind',
      !isFigure && at > 0 && !kind && 'muted',
    ];
    const words = isFigure ? html`${cell}` : html`<bdi>${writtenCell(cell)}</bdi>`;
    const text =
      at === 0 && led ? html`<button type="button" class="link" data-led="${led}">${safeHtml(words)}</button>` : words;
    return html`<td class="${look.filter(Boolean).join(' ')}">${safeHtml(text)}</td>`;
  });
  return html`<tr class="${kind ?? ''}">${safeHtml(written.join(''))}</tr>`;
}
