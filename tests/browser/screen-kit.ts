/*
 * Gives a browser test a page with nothing but its own markup, and the application's page modules
 * within reach as the global kit. MODULES is turned into one small entry source, bundled compiles
 * it once in memory, and openScreen runs the resulting script in the page before it draws the
 * markup. The declared type of kit and the list of modules are kept by hand and have to name the
 * same files.
 */
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import type { Shop, View } from './harness.ts';

/**
 * Types alone, with no effect at run time. A module named here but missing from MODULES would pass
 * the type check and be undefined in the page; one that is only in MODULES would be there but
 * unknown to the compiler.
 */
declare global {
  /** What a page module imports, for tests that play a page module. */
  var kit: typeof import('../../public/core.ts') &
    typeof import('../../public/components/actions.ts') &
    typeof import('../../public/components/choices.ts') &
    typeof import('../../public/components/filters.ts') &
    typeof import('../../public/components/page.ts') &
    typeof import('../../public/components/record-dialog.ts') &
    typeof import('../../public/components/record-table.ts') &
    typeof import('../../public/components/register.ts') &
    typeof import('../../public/services/rights/business-features.ts') &
    typeof import('../../public/services/dialogs/keyboard-shortcuts.ts') &
    typeof import('../../public/services/mobile-report.ts') &
    typeof import('../../public/services/forms/quick-create.ts') &
    typeof import('../../public/services/merchant-document-actions.ts') &
    typeof import('../../public/services/reviewed-report-print.ts') &
    typeof import('../../public/services/reviews/held-form.ts') &
    typeof import('../../public/services/reviews/reviewed-submission.ts') &
    typeof import('../../public/services/reviews/sale-reversal-review.ts') &
    typeof import('../../public/services/reviews/purchase-reversal-review.ts') &
    typeof import('../../public/services/reviews/stock-reversal-review.ts') &
    typeof import('../../public/services/reviews/bank-reversal-review.ts') &
    typeof import('../../public/services/reviews/advance-reversal-review.ts') &
    typeof import('../../public/services/reviews/payment-source-fields.ts') &
    typeof import('../../public/modules/parties.ts') &
    typeof import('../../public/modules/parties/party-adjustment.ts') &
    typeof import('../../public/modules/parties/party-payment-review.ts') &
    typeof import('../../public/modules/inventory/opening-stock-review.ts') &
    typeof import('../../public/modules/manufacturing/bom-review.ts') &
    typeof import('../../public/modules/manufacturing/completion-review.ts') &
    typeof import('../../public/modules/manufacturing/plan-review.ts') &
    typeof import('../../public/modules/services/service-record.ts') &
    typeof import('../../public/modules/services/workflow-review.ts') &
    typeof import('../../public/services/reviews/fiscal-period-review.ts') &
    typeof import('../../public/services/reviews/budget-review.ts') &
    typeof import('../../public/services/reviews/budget-plan-review.ts') &
    typeof import('../../public/services/reviews/recognition-schedule-review.ts') &
    typeof import('../../public/services/reviews/asset-review.ts') &
    typeof import('../../public/modules/bills.ts') &
    typeof import('../../public/modules/cashbook.ts') &
    typeof import('../../public/modules/expenses.ts') &
    typeof import('../../public/modules/invoicing.ts') &
    typeof import('../../public/modules/journal.ts') &
    typeof import('../../public/modules/returns.ts') &
    typeof import('../../public/modules/sales/new-customer-order.ts') &
    typeof import('../../public/modules/sales/partial-delivery.ts') &
    typeof import('../../public/services/search/search-record.ts') &
    typeof import('../../public/services/stale-draft-review.ts');
}

/**
 * Each file becomes one re-export line, such as export * from './public/core.ts'. This form passes
 * on named exports but no default export, and a name that two modules export differently is
 * ambiguous and not available from kit.
 */
const MODULES = [
  'core.ts',
  'components/actions.ts',
  'components/choices.ts',
  'components/filters.ts',
  'components/page.ts',
  'components/record-dialog.ts',
  'components/record-table.ts',
  'components/register.ts',
  'services/rights/business-features.ts',
  'services/dialogs/keyboard-shortcuts.ts',
  'services/mobile-report.ts',
  'services/forms/quick-create.ts',
  'services/merchant-document-actions.ts',
  'services/reviewed-report-print.ts',
  'services/reviews/held-form.ts',
  'services/reviews/reviewed-submission.ts',
  'services/reviews/sale-reversal-review.ts',
  'services/reviews/purchase-reversal-review.ts',
  'services/reviews/stock-reversal-review.ts',
  'services/reviews/bank-reversal-review.ts',
  'services/reviews/advance-reversal-review.ts',
  'services/reviews/payment-source-fields.ts',
  'modules/parties.ts',
  'modules/parties/party-adjustment.ts',
  'modules/parties/party-payment-review.ts',
  'modules/inventory/opening-stock-review.ts',
  'modules/manufacturing/bom-review.ts',
  'modules/manufacturing/completion-review.ts',
  'modules/manufacturing/plan-review.ts',
  'modules/services/service-record.ts',
  'modules/services/workflow-review.ts',
  'services/reviews/fiscal-period-review.ts',
  'services/reviews/budget-review.ts',
  'services/reviews/budget-plan-review.ts',
  'services/reviews/recognition-schedule-review.ts',
  'services/reviews/asset-review.ts',
  'modules/bills.ts',
  'modules/cashbook.ts',
  'modules/expenses.ts',
  'modules/invoicing.ts',
  'modules/journal.ts',
  'modules/returns.ts',
  'modules/sales/new-customer-order.ts',
  'modules/sales/partial-delivery.ts',
  'services/search/search-record.ts',
  'services/stale-draft-review.ts',
]
  .map((file) => `export * from './public/${file}';`)
  .join('\n');

/** An application page that holds only this markup, and the screen kit. */
export async function openScreen(shop: Shop, markup: string, view: View = {}): Promise<Page> {
  // shell comes after the spread, so a view passed by the caller cannot turn it on again.
  const page = await shop.open({ ...view, shell: false });
  // The script is passed as text and runs in the page's global scope, where it sets kit. It goes
  // first so that kit is there as soon as the markup is.
  await page.evaluate(await bundled());
  await page.evaluate((content) => {
    const [app, screen] = ['app', 'view'].map((id) => document.getElementById(id));
    // The start screen is removed so that it does not stay beside the markup of the test. The
    // optional call allows for a page that has none.
    document.getElementById('bootShell')?.remove();
    // Never empty: a page on which nothing was drawn shows its failure screen after three seconds.
    if (app && screen) [app.hidden, screen.innerHTML] = [false, `<!-- drawn -->${content}`];
  }, markup);
  return page;
}

/**
 * Holds the promise and not the finished text, so calls that arrive during the build wait for the
 * same one. A failed build is kept too, and later calls then fail with the same error.
 */
let script: Promise<string> | undefined;

function bundled(): Promise<string> {
  // The entry exists only as text, so resolveDir tells esbuild where ./public/ begins: in the
  // working directory, which must therefore be the one that contains public. Imported style sheets
  // become strings inside the script instead of a second output, which is why taking the first
  // output file is enough. With write off, nothing lands on the disk.
  script ??= build({
    stdin: { contents: MODULES, resolveDir: '.', loader: 'ts' },
    bundle: true,
    write: false,
    loader: { '.css': 'text' },
    format: 'iife',
    globalName: 'globalThis.kit',
  }).then(({ outputFiles }) => outputFiles[0]?.text ?? '');
  return script;
}
