/**
 * What draws each of the shell's own pages. A section that brings a page
 *
 *  1. adds a function that draws it from the book as it then is, as often as it is called, and keeps what the person has
 *     chosen there: `renderCOA()`. Lists and choices it writes by `writeList`, which leaves alone what didn't change, and
 *     what may have thousands of rows by `writeRows`;
 *  2. adds the page's row to `SHELL_PAGES`: `coa: { draws: [['renderCOA']] }`.
 *
 * Whoever changes the book says `shell.bookChanged()` and names no page. The page on the screen is drawn at once, every other
 * when somebody next opens it; until then it costs nothing. So nobody reads figures out of a page that isn't shown: ask the
 * book. What stands outside the pages, such as a count in the menu, has a function of its own in `ALWAYS_SHOWN`; which pages
 * and entries a business has, `apply` shows when a setting changes.
 *
 * A new day is a change, too, and so is what is sent to the server or comes from it (`redraw.ts`). The server's screens inside the
 * shell go by the same changes: a visit draws them again after one, unless `redraw` in their row of `shared/pages/` says otherwise.
 */
import type { ShellFunctions } from './context.ts';

/** A redraw by its name, with what it takes. */
export type Render = {
  [Name in keyof ShellFunctions]: ShellFunctions[Name] extends (...values: infer Given) => void
    ? readonly [name: Name, ...values: Given]
    : never;
}[keyof ShellFunctions];

export interface ShellPage {
  /** What the page shows of the book. */
  readonly draws: readonly Render[];
  /** What stands below. A page that has shown its first figures says `drawRest`. */
  readonly rest?: readonly Render[];
  /**
   * When a visit draws it again. By default once the book has changed; `always` where it shows more than the book. `server`:
   * it shows what only the server knows, and is drawn anew, too, when something was written there or the connection changes.
   */
  readonly redraw?: 'always' | 'server';
  /** So much work that a phone shows the page first. */
  readonly isHeavy?: true;
  /** What every visit asks of the device or the server. How a panel does it: `services/reports/panel-read.ts`. */
  readonly asks?: readonly Render[];
}

const parties: ShellPage = { draws: [['renderParties']] };

export const SHELL_PAGES: Readonly<Record<string, ShellPage>> = {
  dashboard: {
    draws: [['renderDateLines'], ['renderDailyHome'], ['renderDashboard']],
    rest: [
      ['refreshFromLedger'],
      ['renderAttention'],
      ['renderBriefing'],
      ['renderDirectorView'],
      ['deferDashboardTrends'],
      ['exchangeOwnChoices'],
    ],
    redraw: 'server',
    asks: [['askForDashboard']],
  },
  // Drawn at each visit: the open bill isn't in the book, whose changes have the other pages drawn.
  pos: { draws: [['posAll']], redraw: 'always', isHeavy: true, asks: [['askForGoodsSetAside']] },
  stock: { draws: [['renderStock']], asks: [['refreshCounterStock'], ['refreshServerStockValuation']] },
  grn: { draws: [['renderGRN']] },
  gdn: { draws: [['renderGDN']] },
  wip: { draws: [['renderWIP']], redraw: 'server', asks: [['askForProduction']] },
  invoices: { draws: [['renderTxn', 'invoices']] },
  bills: { draws: [['renderTxn', 'bills']] },
  payments: { draws: [['renderTxn', 'payments']] },
  journal: { draws: [['renderJournal']] },
  cashbook: { draws: [['renderCashbook']] },
  coa: { draws: [['renderCOA']] },
  ledger: { draws: [['buildLedgerPicker'], ['renderLedgerView']] },
  customers: parties,
  suppliers: parties,
  // Drawn at each visit: somebody may have left while the parties were still being read.
  debtors: { draws: [['renderLedger', 'deb']], redraw: 'always', isHeavy: true },
  creditors: { draws: [['renderLedger', 'cred']], redraw: 'always', isHeavy: true },
  assets: { draws: [['renderAssets']] },
  payroll: { draws: [['renderPayroll']], asks: [['checkPayrollGate']] },
  reports: { draws: [['renderDateLines'], ['buildHub']] },
  report: { draws: [['drawReport']], asks: [['askForReport']] },
  boardpack: { draws: [['renderBoardPack']] },
  // Its cards end with the connection and the lock.
  settings: { draws: [['gstUI']], redraw: 'always', asks: [['showTimeZone']] },
  // What waits is counted late while somebody sells, and here people rely on it.
  sync: {
    draws: [['syncUI']],
    redraw: 'always',
    asks: [['storageUI'], ['refreshBackupStatus'], ['codesUI'], ['mfaUI'], ['sessUI']],
  },
  // What they are made of: `daily/daily-controls.ts`; what their buttons do: `daily/daily-actions.ts`.
  parties: { draws: [['renderDailyParties']], redraw: 'server' },
  party: { draws: [['renderDailyParty']], redraw: 'server' },
  more: { draws: [['renderDailyMore']], redraw: 'always' },
  collections: { draws: [['renderDailyCollections']], redraw: 'server' },
  payables: { draws: [['renderDailyPayables']], redraw: 'server' },
  actions: { draws: [['renderActionCentre']], redraw: 'server' },
  // What is being chosen there stays when the book changes.
  capabilities: { draws: [], asks: [['renderMerchantCapabilities']] },
  setup: { draws: [['renderDailySetup']], redraw: 'always', asks: [['exchangeOwnChoices']] },
};

/** The line below the business's name, the top bar, the marks of what waits to be sent, and the counts in the menu. */
export const ALWAYS_SHOWN: readonly Render[] = [['bizSub'], ['syncUISoon'], ['countParties'], ['countReports']];
