/*
 * Lists unfinished production orders on the page, always from the last outcome kept in `told`.
 * `askForProduction` starts a read through the panel: `ask` gets one answer per status and makes
 * drawable orders of their rows, then `tell` stores the outcome and asks for a redraw. `renderWIP`
 * fetches nothing itself, so it can run before an answer is there and then shows a reason in place
 * of rows.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { isList } from '../../../services/answers/answer-reading.ts';
import { panelRead, type Settled } from '../../../services/reports/panel-read.ts';
import type { ProductionOrderRow } from '../../manufacturing/order-row.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';

/** What is being made. The orders are the server's, so they are asked for whenever somebody opens the page. */
export interface ProductionPageFunctions {
  renderWIP(): void;
  askForProduction(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ProductionPageFunctions {}
}

/**
 * Their order is the order on the page: the answers come back in this sequence and are joined
 * without sorting.
 */
const UNFINISHED = ['in_progress', 'released', 'planned'];

export function installProductionPage(shell: Shell): ProductionPageFunctions {
  const { $, S, platform } = shell;
  let told: Settled<readonly Drawn[]> | undefined;

  interface Drawn extends ProductionOrderRow {
    readonly state: ReturnType<typeof inMarkup>;
  }

  const panel = panelRead<readonly Drawn[]>(platform, {
    // `isOn` is a constant declared further down, so this must not be called before the
    // installation has passed that line.
    isShown: () => shell.shownPage() === 'wip' && isOn(),
    async ask() {
      const { readOrderRow, stateBadge } = await import('../../manufacturing/order-row.ts');
      // One failed request fails the whole read, so a list that lacks a status is never shown as
      // complete.
      const answers = await Promise.all(
        UNFINISHED.map((status) =>
          globalThis.ZarlenUploader?.get(`/production-orders?status=${status}&page=1&pageSize=100`),
        ),
      );
      return answers
        .flatMap((answer) => rowsIn(answer))
        .map((row) => readOrderRow(row))
        .map((order) => ({ ...order, state: stateBadge(order) }));
    },
    tell(outcome) {
      told = outcome;
      shell.redrawPage('wip');
    },
  });

  const isOn = () => shell.moduleIsEnabled('manufacturing');

  function orderMarkup({ id, order_no: number, product, planned, made, state, cost }: Drawn): string {
    return html`<tr>
      <td><a class="link" href="#/manufacturing?id=${encodeURIComponent(id)}"><b>${ownText(number)}</b></a></td>
      <td class="named">${ownText(product)}</td><td>${state}</td>${figureCells([planned, made, cost], ['Planned', ['Done', { meaning: 'a quantity' }]])}</tr>`;
  }

  /** Why there is nothing to list. */
  function reason(): string {
    // The first reason that fits wins. Offline comes before `told`, but orders already received
    // are still listed, as this is asked for only the empty row.
    if (!isOn()) return 'Work in progress is tracked in Manufacturing, which is not turned on for this business.';
    if (!S.online) return 'Reconnect to see what is in production.';
    if (!told) return 'Loading…';
    return told.ok ? 'Nothing is in production.' : told.reason;
  }

  return {
    renderWIP() {
      const orders = isOn() && told?.ok ? told.value : [];
      const head = $('#wipTable thead');
      if (head) head.hidden = orders.length === 0;
      const way = html`<button type="button" class="btn" data-go="mfg">${inMarkup('Open Manufacturing')}</button>`;
      // Six columns: order, product, state and the three figures.
      const none = html`<tr><td colspan="6" class="mt"><p>${inMarkup(reason())}</p>${safeHtml(isOn() ? way : '')}</td></tr>`;
      write($('#wipTable tbody'), orders.length > 0 ? orders.map(orderMarkup).join('') : none);
    },
    askForProduction() {
      void panel.now();
    },
  };
}

/**
 * A missing uploader gives undefined here. Throwing keeps that, or an answer without a list, from
 * passing for an empty production.
 */
function rowsIn(answer: unknown): readonly unknown[] {
  const rows = answer instanceof Object && 'rows' in answer ? answer.rows : undefined;
  if (!isList(rows)) throw new Error('Manufacturing unavailable');
  return rows;
}
