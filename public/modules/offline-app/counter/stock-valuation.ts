import { isRecord } from '../../../../packages/shared/record.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { fiscalTime } from '../../../services/fiscal-date.ts';
import { panelRead, type Settled } from '../../../services/reports/panel-read.ts';
import type { StockValuation } from '../../../services/shell-stock.ts';
import { listen } from '../../../shared/events.ts';
import { linesOf, membersIn } from '../../../shared/pull-book/lines-of.ts';
import { productIn } from '../../../shared/stock-lines.ts';
import type { Shell } from '../context.ts';
import { OUTDATED_BY } from './counter-stock.ts';

/** What the stock is worth: only the server knows at which costs it came. */
export interface StockValuationFunctions {
  /** Asks for `STOCK_VALUATION_STATE`. Gives the valuation, or null when there is none; never fails. */
  refreshServerStockValuation(): Promise<StockValuation | null>;
}

declare module '../context.ts' {
  interface ShellFunctions extends StockValuationFunctions {}
}

export function installStockValuation(shell: Shell): StockValuationFunctions {
  const { S, STOCK_VALUATION_STATE: state, platform } = shell;

  const shownOn = (): string | undefined => {
    const id = shell.shownPage();
    return id === 'stock' || (id === 'report' && S.curRep === 'stk-val') ? id : undefined;
  };
  const redraw = () => {
    const id = shownOn();
    if (id) shell.redrawPage(id);
  };
  const mayAsk = () => S.online && globalThis.ZarlenUploader?.isAuthenticated() === true;

  const panel = panelRead<StockValuation | null>(platform, {
    isShown: () => shownOn() !== undefined && mayAsk(),
    owner: shell.stockOwner,
    endsWithChanges: true,
    ask: async () => {
      Object.assign(state, {
        valuation: null,
        read: { state: 'loading', message: 'Loading current server cost layers…' },
      });
      const answer = await globalThis.ZarlenUploader?.get('/reports/inventory?items=lines', { asFile: true });
      return valuationOf(answer, S.cur, platform.clock.now()).catch(() => null);
    },
    tell(outcome) {
      Object.assign(state, read(outcome));
      redraw();
    },
  });

  function read(outcome: Settled<StockValuation | null>): Pick<Shell['STOCK_VALUATION_STATE'], 'valuation' | 'read'> {
    const valuation = outcome.ok && outcome.value;
    if (valuation) return { valuation, read: { state: 'ready' } };
    const message = outcome.ok ? 'Current inventory currency or valuation evidence is unavailable' : outcome.reason;
    return { valuation: null, read: { state: 'error', message } };
  }

  for (const event of OUTDATED_BY) {
    listen(platform.page, event, () => {
      const now = event === 'offline' ? 'offline' : 'idle';
      // An upload says so for each of its parts. Drawn as often, a long list would never get as far as its end.
      const isNew = state.read?.state !== now;
      Object.assign(state, { valuation: null, read: { state: now } });
      // Many hear of it at once, and whoever scrolls the page would wait for all of them.
      if (isNew) platform.timers.after(0, redraw);
      // The shell may hear only after this that there is a connection again.
      if (now === 'idle') platform.timers.after(0, panel.soon);
    });
  }

  return {
    async refreshServerStockValuation() {
      if (!mayAsk()) {
        const message = 'Reconnect and sign in to load current inventory valuation.';
        Object.assign(state, { valuation: null, read: { state: S.online ? 'error' : 'offline', message } });
        return null;
      }
      await panel.now();
      return state.valuation ?? null;
    },
  };
}

/** Reads the answer line by line: all goods of a large shop in one go would hold up whoever scrolls meanwhile. */
async function valuationOf(file: unknown, currency: string, now: number): Promise<StockValuation | null> {
  if (!(file instanceof Blob)) return null;
  const items = new Map<string, string>();
  let head: Record<string, unknown> | undefined;
  for await (const line of linesOf(file)) {
    await nextTurn();
    if (head) {
      for (const item of membersIn(line)) items.set(productIn(String(item)), String(item));
      continue;
    }
    const answer: unknown = JSON.parse(`${line}]}`);
    if (!isRecord(answer) || answer.currency !== currency || !isRecord(answer.totals)) return null;
    head = answer;
  }
  if (!head || !isRecord(head.totals)) return null;
  const { totals, reconciliation } = head;
  return {
    at: fiscalTime(now),
    items,
    total: totals.cost_value,
    units: totals.units_exact ?? totals.units,
    ...(isRecord(reconciliation) && { reconciliation }),
  };
}
