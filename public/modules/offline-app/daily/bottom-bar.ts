import { tell } from '../../../core/phrases.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** The bar at the bottom of a phone. */
export interface BottomBarFunctions {
  /** Fits it to the layout in force and to the modules of the business. */
  dressBottomBar(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends BottomBarFunctions {}
}

export function installBottomBar(shell: Shell): BottomBarFunctions {
  const { $, S, merchantHasModule, platform } = shell;

  function dressBottomBar(): void {
    const isSimple = shell.callIfThere('phoneSimple') === true;
    tell($('#bnAL'), isSimple ? 'Sale' : 'Sales');
    tell($('#bnBL'), isSimple ? 'Customers' : 'Khata');
    const sale = $('#bnA');
    // An accountant has no till, and reads the sales.
    const hasTill = merchantHasModule('pos') && shell.mayOpen('pos');
    if (sale) {
      sale.dataset.go = isSimple && hasTill ? 'pos' : 'salesnew';
      // It was hidden if it still led to a till that the business doesn't use.
      sale.style.display = '';
    }
    const stock = $<HTMLButtonElement>('#bnStock');
    if (!stock) return;
    stock.disabled = !merchantHasModule('inventory');
    stock.setAttribute('aria-disabled', String(stock.disabled));
  }

  // In the simple layout it promises the customers, whoever was looked at last.
  $('#bnB')?.addEventListener('click', () => {
    if (shell.callIfThere('phoneSimple')) shell.DAILY_STATE.dailyPartyKind = 'customers';
  });

  listen(platform.page, 'zarlen:interface-mode-change', () => {
    dressBottomBar();
    if (S.authed || S.offlineSession) shell.callIfThere('renderDailyHome');
    shell.callIfThere('redrawPage', 'more');
  });

  return { dressBottomBar };
}
