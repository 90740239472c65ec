/*
 * Shows how long page renders and requests took, from the log that a global keeps in this tab. The
 * panel starts hidden and reads the log when it is opened, refreshed or cleared; nothing updates
 * it in between. One reading fills the four figures and both tables. The constants for lists and
 * figures drive the markup as well as the filling, so the places that are looked up exist.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import { setHidden } from '../../core/attributes.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, tell } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { TimingRecord } from '../../shared/performance-log.ts';
import type { SettingsCard } from './card.ts';

interface Timing {
  readonly id: string;
  readonly what: string;
  readonly ms: number;
  readonly at: string;
}

/** One of the two lists: from how many milliseconds on it is no longer quick, and when it is slow. */
interface TimingList {
  readonly place: string;
  readonly title: string;
  readonly what: string;
  readonly took: string;
  readonly none: string;
  /**
   * Limits the rows of the table alone; averages and counts are taken over the whole log.
   */
  readonly most: number;
  /**
   * Each limit belongs to the slower side. With [50, 200], 49 ms is 'ok', 50 and 199 are 'plain',
   * and 200 is 'warn'.
   */
  readonly limits: readonly [quick: number, slow: number];
}

const LISTS = {
  renders: {
    place: 'renders',
    title: 'Page Render Timings',
    what: 'Route',
    took: 'Render Time',
    none: 'No page renders logged yet',
    most: 30,
    limits: [50, 200],
  },
  requests: {
    place: 'requests',
    title: 'API Request Timings (this device)',
    what: 'API Endpoint',
    took: 'Duration',
    none: 'No requests recorded on this device yet',
    most: 40,
    limits: [10, 50],
  },
} as const satisfies Record<string, TimingList>;

/**
 * The first of each pair is both the data-figure in the markup and the key in the figures computed
 * on loading. A new entry needs a value there too.
 */
const FIGURES = [
  ['render', 'Avg Render Latency'],
  ['count', 'Total Page Renders'],
  ['api', 'Avg API Response (this device)'],
  ['slowest', 'Slowest API Response (this device)'],
] as const;

/** How long pages and requests took lately, in this tab alone. */
export const diagnosticsCard: SettingsCard = {
  title: 'For whoever helps you: how fast Zarlen is here',
  isForAll: true,
  open: ({ page }) => ({
    markup: markupOf(),
    serve(card) {
      const panel = part(card, '[data-panel]');
      const load = () => loadPerfDiagnostics(card);
      serveActions(page, card, {
        show() {
          // The lines below read panel.hidden after this change, so they label the button by the
          // new state and load only on opening.
          setHidden(panel, !panel.hidden);
          tell(part(card, '[data-act="show"]'), panel.hidden ? 'Show Developer Settings' : 'Hide Developer Settings');
          if (!panel.hidden) load();
        },
        load,
        clear() {
          globalThis.__PERF_LOGS__?.clear();
          page.toast('Performance logs cleared on this device');
          // Reads the emptied log again, or the old figures and rows would stay on the card.
          load();
        },
      });
    },
  }),
};

function loadPerfDiagnostics(card: HTMLElement): void {
  // Without a log both lists are empty, and the card shows its texts for that.
  const { pageRenders = [], apiRequests = [] } = globalThis.__PERF_LOGS__ ?? {};
  // A single NaN would turn the average and the maximum into NaN, so requests without a finite
  // duration are left out of both. They still get a row in the table.
  const measured = apiRequests.map(({ durationMs }) => durationMs).filter(Number.isFinite);
  // Math.max of no values is -Infinity, so the slowest request is worked out only when something
  // was measured.
  const figures = {
    render: inMs(averageOf(pageRenders.map(({ durationMs }) => durationMs)) ?? 0),
    count: String(pageRenders.length),
    api: inMs(averageOf(measured)),
    slowest: inMs(measured.length > 0 ? Math.max(...measured) : undefined),
  };
  for (const [name] of FIGURES) part(card, `[data-figure="${name}"]`).textContent = figures[name];
  drawTimings(card, LISTS.renders, pageRenders, ({ route }) => route);
  drawTimings(card, LISTS.requests, apiRequests, ({ path }) => path);
}

function drawTimings(
  card: HTMLElement,
  { place, title, what, took, none, most, limits: [quick, slow] }: TimingList,
  records: readonly TimingRecord[],
  nameOf: (record: TimingRecord) => string,
): void {
  const host = part(card, `[data-timings="${place}"]`);
  if (records.length === 0) {
    tell(host, none);
    return;
  }
  // Takes the log from its start, in its own order. The position serves as the row's id, which is
  // unique within one drawing only.
  const rows = records
    .slice(0, most)
    .map((record, at): Timing => ({ id: String(at), what: nameOf(record), ms: record.durationMs, at: record.time }));
  const toneOf = (ms: number): BadgeTone => (ms < quick ? 'ok' : ms < slow ? 'plain' : 'warn');
  // Removes the earlier table, or the text for an empty list, before the new table is drawn.
  host.replaceChildren();
  recordTable<Timing>(title, [
    { title: what, cell: (row) => row.what },
    { title: took, cell: ({ ms }) => badge(['{ms} ms', { ms }], toneOf(ms)) },
    { title: 'Time', cell: ({ at }) => ownText(fmt.time(at)) },
  ]).draw(host, { rows });
}

/**
 * Rounds to whole milliseconds: 10 and 15 give 12.5 and so 13. An empty list gives undefined
 * instead of a division by zero.
 */
const averageOf = (values: readonly number[]): number | undefined =>
  values.length > 0 ? Math.round(values.reduce((sum, value) => sum + value, 0) / values.length) : undefined;

/** A dash where nothing was measured: that isn't 0 ms. */
const inMs = (value: number | undefined): string => (value === undefined ? '—' : `${value} ms`);

/**
 * Each figure holds a dash until the panel is first opened.
 */
function markupOf(): string {
  const figures = FIGURES.map(
    ([name, label]) =>
      html`<div><dt>${inMarkup(label)}</dt><dd class="num" data-figure="${name}" data-no-i18n>—</dd></div>`,
  );
  const lists = Object.values(LISTS).map(
    ({ place, title }) =>
      html`<section><h4 aria-level="3">${inMarkup(title)}</h4><div data-timings="${place}"></div></section>`,
  );
  return html`<p class="muted">${inMarkup('How long pages and answers took on this device. For whoever helps you when it is slow.')}</p>
    <div>${safeHtml(actionButton('show', 'Show Developer Settings', { icon: 'cog' }))}</div>
    <div data-panel hidden>
      <dl class="record-fields">${safeHtml(figures.join(''))}</dl>
      <p class="toolbar">${safeHtml(actionButton('load', 'Refresh Logs') + actionButton('clear', 'Clear Performance Logs'))}
        ${badge('Active Performance Observer', 'ok')}</p>
      <div class="grid2">${safeHtml(lists.join(''))}</div>
    </div>`;
}
