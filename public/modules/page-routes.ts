/*
 * Keeps a table from path to loader and turns the loaders into routes that fetch a module, check
 * that its place is still wanted, and then draw. hasPage answers from the same table, so a path
 * counts as known exactly when it has an entry. installPageRoutes wraps the entries with
 * callableRoute and publishes them, together with an opener for an accounting instruction and one
 * for a sale payment. On a visit the route waits for the module first and for the page function
 * second. The screens are imported dynamically, so installing the routes fetches none of them.
 */
import { onScreen } from '../core/on-screen.ts';
import type { PageFunction, PageRoute } from '../shared/page.ts';
import type { PagePath } from '../shared/pages.ts';
import { publish } from '../shared/publish.ts';
import { PART_NOT_LOADED } from '../shared/reason-of.ts';

/**
 * Resolves to the page function itself, not to its module. It is a function rather than a promise
 * because building the table must not start the import. Calling it again after a success is cheap,
 * since the browser keeps a module that has loaded.
 */
type LoadPage = () => Promise<PageFunction>;

/**
 * Every screen that works against the server, by its path. A module is fetched when somebody first opens one of its paths:
 *
 *   '/expenses': async () => (await import('./expenses.ts')).expensesPage,
 *
 * What a path alone says, its entry adds with `opened`:
 *
 *   '/customer-pos': async () => opened((await import('./sales.ts')).salesPage, { tab: 'cpo' }),
 */
const PAGES: Readonly<Partial<Record<PagePath, LoadPage>>> = {
  '/login': async () => (await import('./auth.ts')).loginPage,
  '/signup': async () => (await import('./auth.ts')).signupPage,
  '/pos': async () => (await import('./pos.ts')).posPage,
  '/settings': async () => (await import('./settings.ts')).settingsPage,
  '/users': async () => (await import('./users.ts')).usersPage,
  '/audit-logs': async () => (await import('./auditLogs.ts')).auditLogsPage,
  '/offline-download': async () => (await import('./offline-download.ts')).offlineDownloadPage,
  '/integrations': async () => (await import('./integrations.ts')).integrationsPage,
  '/conflicts': async () => (await import('./conflicts.ts')).conflictsPage,
  '/purchases': async () => (await import('./purchases.ts')).purchasesPage,
  '/bills': async () => (await import('./bills.ts')).billsPage,
  '/cashbook': async () => (await import('./cashbook.ts')).cashbookPage,
  '/expenses': async () => (await import('./expenses.ts')).expensesPage,
  '/returns': async () => (await import('./returns.ts')).returnsPage,
  '/accounts': async () => (await import('./accounts.ts')).accountsPage,
  '/journal': async () => (await import('./journal.ts')).journalPage,
  '/sales': async () => (await import('./sales.ts')).salesPage,
  '/invoicing': async () => (await import('./invoicing.ts')).invoicingPage,
  '/sales/new': async () => (await import('./sales/new-sale.ts')).newSalePage,
  '/ledger': async () => (await import('./ledger.ts')).ledgerPage,
  '/fixed-assets': async () => (await import('./fixedAssets.ts')).fixedAssetsPage,
  '/reconciliation': async () => (await import('./reconciliation.ts')).reconciliationPage,
  '/consolidation': async () => (await import('./consolidation.ts')).consolidationPage,
  '/budgeting': async () => (await import('./budgeting.ts')).budgetingPage,
  '/aging-reports': async () => opened((await import('./agingReports.ts')).agingReportsPage, { readonly: '1' }),
  '/customer-pos': async () => opened((await import('./sales.ts')).salesPage, { tab: 'cpo' }),
  '/inventory': async () => (await import('./inventory.ts')).inventoryPage,
  '/manufacturing': async () => (await import('./manufacturing.ts')).manufacturingPage,
  '/stock-adjustments': async () => (await import('./stock-adjustments.ts')).stockAdjustmentsPage,
  '/stock-transfers': async () => (await import('./stock-transfers.ts')).stockTransfersPage,
  '/low-stock': async () => (await import('./lowStock.ts')).lowStockPage,
  '/reorder': async () => (await import('./reorder.ts')).reorderPage,
  '/business-controls': async () => (await import('./business-controls.ts')).businessControlsPage,
  '/dashboard': async () => (await import('./dashboard.ts')).dashboardPage,
  '/customers': async () => (await import('./parties.ts')).customersPage,
  '/suppliers': async () => (await import('./parties.ts')).suppliersPage,
  '/reports': async () => (await import('./reports.ts')).reportsPage,
  '/tax-and-cash': async () => (await import('./tax-cash.ts')).taxCashPage,
  '/statement-notes': async () => (await import('./statementNotes.ts')).statementNotesPage,
  '/services': async () => (await import('./services.ts')).servicesPage,
  '/calendar': async () => (await import('./calendar.ts')).calendarPage,
  '/jobs': async () => (await import('./jobs.ts')).jobsPage,
  '/recurring': async () => (await import('./recurring.ts')).recurringPage,
  '/recurring-expenses': async () => (await import('./recurringExpenses.ts')).recurringExpensesPage,
  '/recurring-billing': async () => (await import('./recurringBilling.ts')).recurringBillingPage,
  '/projects': async () => (await import('./projects.ts')).projectsPage,
  '/tables': async () => (await import('./restaurant.ts')).restaurantTablesPage,
  '/menu': async () => (await import('./restaurant.ts')).restaurantMenuPage,
  '/orders': async () => (await import('./restaurant.ts')).restaurantOrdersPage,
  '/kitchen': async () => (await import('./restaurant.ts')).restaurantKitchenPage,
  '/rentals': async () => (await import('./rental.ts')).rentalAssetsPage,
  '/contracts': async () => (await import('./rental.ts')).rentalContractsPage,
  '/job-cards': async () => (await import('./workshop.ts')).workshopPage,
  '/vehicles': async () => (await import('./workshop.ts')).workshopAssetsPage,
  '/batches': async () => (await import('./pharmacy.ts')).pharmacyPage,
  '/expiry': async () => (await import('./pharmacy.ts')).pharmacyExpiryPage,
  '/payroll': async () => (await import('./payroll.ts')).payrollPage,
};

/**
 * Looks at own keys only, so an inherited name such as “toString” isn't taken for a page. The
 * match is exact: “/sales/new” is known, but “/sales/” and “/sales?id=1” are not, so a query must
 * be cut off before asking.
 */
export const hasPage = (path: string): boolean => Object.hasOwn(PAGES, path);

/** The page, always opened with these parameters, whatever the address says of them. */
export function opened(page: PageFunction, fixed: Readonly<Record<string, string>>): PageFunction {
  // Has the shape of a plain page function, so callableRoute handles both alike.
  return (container, given) => {
    // Works on a copy, because `set` would otherwise alter the parameters that belong to the
    // caller.
    const params = new URLSearchParams(given);
    // `set` replaces what the address gave and leaves other names alone: with tab fixed to “cpo”,
    // the parameters tab=all&q=tea become tab=cpo&q=tea.
    for (const [name, value] of Object.entries(fixed)) params.set(name, value);
    return page(container, params);
  };
}

/** A page that was called late draws nothing: its place has gone, or its person looks at another page. */
export function callableRoute(load: LoadPage): PageRoute {
  // A caller that passes no isCurrent counts as still current, and the two checks of the container
  // decide alone.
  return async (container, params, isCurrent = () => true) => {
    // Made before the first wait, so it starts from the moment of this call. After the wait the
    // container may already serve another page.
    const isOnScreen = onScreen(container);
    // Only a failure of the loading gets this message. An error while drawing passes through
    // unchanged, because `draw` is called outside this catch. The first error stays readable as
    // the cause.
    const draw = await load().catch((cause) => {
      throw new Error(PART_NOT_LOADED, { cause });
    });
    // Must stand between the load and the drawing. The promise then resolves without an error, so
    // a caller can't tell a skipped page from a drawn one.
    if (!container.isConnected || !isCurrent() || !isOnScreen()) return;
    await draw(container, params);
  };
}

/** Lends the screens to whoever shows them: the shell, the hosted front end, the download for offline use. */
export function installPageRoutes(): void {
  // Wrapping a loader doesn't call it, so this step makes no request.
  const routes = Object.entries(PAGES).map(([path, load]) => [path, callableRoute(load)]);
  // The table of routes is frozen, so whoever reads it can't replace a route or add one.
  publish('ZarlenModules', {
    routes: Object.freeze(Object.fromEntries(routes)),
    // Fetched on the first call, like a screen, but not through callableRoute: a failed import
    // rejects with its own error instead of PART_NOT_LOADED.
    openInstruction: async () => (await import('./instructions/command-entry.ts')).openAccountingCommandEntry(),
    // Passes the sale on as it came and returns what the opener returns, so the caller can wait
    // for it.
    openSalePayment: async (sale) => (await import('./sales/split-payment.ts')).openSalePayment(sale),
  });
}
