/*
 * Builds two tables from a page's name to what it draws, one for the arrival and one for after the
 * page is on the screen. The dashboard is in both, so its director view can follow the rest. The
 * entries hand names of renders, with their arguments, to `drawInTurn`, and return without waiting
 * for it.
 */
import type { Shell } from '../context.ts';
import { drawInTurn } from '../renders.ts';

type Draw = (page: string) => void;

interface Arrivals {
  /** At once. */
  readonly draw: Readonly<Record<string, Draw>>;
  /** After the page is on the screen. */
  readonly drawLater: Readonly<Record<string, Draw>>;
}

/** What each page draws when somebody comes to it. */
export function arrivals(shell: Shell): Arrivals {
  // The renders are fixed here once; the function that comes back runs them anew at each arrival.
  const drawing =
    (...renders: Parameters<typeof drawInTurn>[1]): Draw =>
    () =>
      void drawInTurn(shell, renders, '[route]');
  // One render serves all these pages, so it is told which one was opened.
  const daily: Draw = (page) => void drawInTurn(shell, [['renderDailyScreen', page]], '[route]');
  const lists = drawing(['renderTxn']);
  const parties = drawing(['renderParties']);

  return {
    draw: {
      parties: daily,
      party: daily,
      more: daily,
      collections: daily,
      payables: daily,
      actions: daily,
      capabilities: daily,
      setup: daily,
      stock() {
        const timing = globalThis.DodevaVtartup;
        timing?.mark('stock-open-start');
        // Drawn apart from the two refreshes below, so that the second mark can be set between
        // them.
        drawInTurn(shell, [['renderStock']], '[route]');
        timing?.mark('stock-rendered');
        drawInTurn(shell, [['refreshCounterStock'], ['refreshServerStockValuation']], '[route]');
      },
      customers: parties,
      suppliers: parties,
      invoices: lists,
      bills: lists,
      payments: lists,
      journal: lists,
      sync: drawing(['refreshBackupStatus'], ['codesUI'], ['mfaUI'], ['sessUI']),
      payroll: drawing(['checkPayrollGate']),
      boardpack: drawing(['renderBoardPack']),
      dashboard: drawing(['renderDateLines'], ['renderAttentionNow'], ['renderBriefing'], ['refreshFromLedgerNow']),
    },
    drawLater: {
      pos: drawing(['posAll']),
      dashboard: drawing(['renderDirectorView', true]),
    },
  };
}
