/*
 * Builds the part of the website that lists what the application can do, as two sections of HTML:
 * capabilities in groups, then reports. The capabilities come from the application's own
 * BUSINESS_FEATURES, less those filtered out for BUILT, and are joined by id with the sentences
 * and segments kept here. catalogue() asks groups() for the headings, groupOf() fills each with
 * its cards, and cardOf() throws if a capability has no sentence. The reports are a list kept by
 * hand. Segments travel as words in data-segments, which the filter buttons name in data-segment.
 */
import { BY_ID, MODULES } from '../../../packages/accounting-core/modules.ts';
import { BUSINESS_FEATURES } from '../../../public/shared/business-capabilities.ts';

/** Everything that the application can do, from its own catalogue, with what a visitor needs to find their part of it. */

/** Whom the filter of the page asks for, by the word in its address. */
const SEGMENTS = [
  ['all', 'Everything'],
  ['retail', 'Retail &amp; wholesale'],
  ['manufacturing', 'Manufacturing'],
  ['freelance', 'Freelancers &amp; agencies'],
  ['restaurant', 'Restaurants'],
  ['workshop', 'Workshops'],
  ['pharmacy', 'Pharmacies'],
  ['rental', 'Rentals'],
  ['accountant', 'Accountants'],
] as const;

/**
 * Lists of segments are words with a space between, and they go into data-segments as they stand.
 * These are all the words of SEGMENTS but `all`, so a segment added there has to be added here
 * too, or the capabilities meant for everybody won't carry it.
 */
const EVERY = 'retail manufacturing freelance restaurant workshop pharmacy rental accountant';
/**
 * Leaves out freelance, rental and accountant. The type is a plain string, so a misspelt segment
 * compiles and then simply matches no button.
 */
const GOODS = 'retail manufacturing restaurant workshop pharmacy';
/**
 * Shared by the payroll rows, so that they change together: the card for payroll.employees carries
 * `retail manufacturing restaurant workshop`.
 */
const STAFF = 'retail manufacturing restaurant workshop';

/** For whom each feature is, and what it does in one sentence. */
const FEATURES: Readonly<Record<string, readonly [segments: string, text: string]>> = {
  'catalog.products': [GOODS, 'Your goods with price, cost and barcode.'],
  'catalog.services': ['freelance workshop rental', 'What you do for a price, beside what you sell.'],
  'catalog.categories': [GOODS, 'Groups that make a long list short, at the till too.'],
  'catalog.units': [GOODS, 'Pieces, kilos or cartons, as your own list names them.'],
  'catalog.prices': ['retail manufacturing', 'What each product costs you, and what you take for it.'],
  'inventory.visibility': [GOODS, 'What there is, and where.'],
  'inventory.opening': [GOODS, 'Begin with what lies on the shelves today.'],
  'inventory.adjustments': [GOODS, 'Write off what broke, and add what turned up.'],
  'inventory.transfers': ['retail manufacturing pharmacy', 'Move goods from the godown to the shop.'],
  'inventory.counts': [GOODS, 'Count the shelves and see what is missing.'],
  'sales.printing': [EVERY, 'Invoices and receipts on paper or as a file.'],
  'sales.invoices': [EVERY, 'Bills with discount and tax, paid now or later.'],
  'sales.pos': ['retail restaurant pharmacy', 'A quick till with barcodes and bills on hold.'],
  'sales.quotations': [
    'retail manufacturing freelance workshop',
    'Offer a price first, and invoice it once it is accepted.',
  ],
  'sales.orders': ['retail manufacturing', 'Orders, what has been delivered, and what is still to be invoiced.'],
  'sales.returns': [
    'retail manufacturing restaurant pharmacy',
    'Take goods back and pay the customer, or lower their khata.',
  ],
  'sales.discounts': ['retail manufacturing restaurant pharmacy', 'On one line or on the whole bill.'],
  'purchases.bills': [EVERY, 'What you bought, from whom, and what you still owe for it.'],
  'purchases.orders': ['retail manufacturing restaurant pharmacy', 'Order from suppliers and tick off what arrives.'],
  'purchases.returns': ['retail manufacturing pharmacy', 'Send goods back and owe less.'],
  'parties.customers': [EVERY, 'Each customer with their khata.'],
  'parties.suppliers': [EVERY, 'Each supplier with what you owe them.'],
  'parties.statements': [EVERY, 'What was bought and paid, line by line, to hand over.'],
  'money.receipts': [EVERY, 'Money that customers pay, against their oldest bills first.'],
  'money.payments': [EVERY, 'Money that you pay, against the right bills.'],
  'money.expenses': [EVERY, 'Rent, electricity, tea: what the business spends.'],
  'money.cash': [EVERY, 'What should be in the drawer, and what went in and out.'],
  'money.bank': [EVERY, 'Each account with its balance.'],
  'money.reconciliation': [
    'retail manufacturing freelance accountant',
    'Compare the book with the bank’s statement, line by line.',
  ],
  'accounting.chart': ['manufacturing accountant', 'The accounts of the book, and your own beside them.'],
  'accounting.journals': ['accountant', 'Entries by hand, which must balance.'],
  'accounting.opening': [EVERY, 'Bring your old balances along.'],
  'accounting.periods': ['manufacturing accountant', 'Close a month, so that nothing in it changes.'],
  'accounting.consolidation': ['accountant', 'Several businesses of one owner in one set of figures.'],
  'accounting.statementNotes': ['accountant', 'The notes that belong to the yearly statements.'],
  'accounting.reversals': [EVERY, 'Take a mistake back, with both entries in sight.'],
  'accounting.assets': ['manufacturing rental accountant', 'Machines and vehicles, and what they lose in value.'],
  'accounting.budgets': ['manufacturing accountant', 'Plan a year and see how it goes.'],
  'accounting.recurring': [
    'freelance rental accountant',
    'Set up rent and monthly invoices once, and make each next one from there.',
  ],
  'administration.business': [EVERY, 'Name, address, receipts, and how you like to work.'],
  'administration.taxes': [EVERY, 'Tax by place and registration, worked out on each bill.'],
  'administration.users': [EVERY, 'Staff with an account of their own, and what each may do.'],
  'administration.audit': ['manufacturing accountant', 'Who changed what, and when.'],
  'administration.compliance': ['accountant', 'Duties and requests under the law, step by step.'],
  'data.import': [EVERY, 'Bring goods and customers from a spreadsheet.'],
  'data.export': [EVERY, 'Take lists and reports along as files.'],
  'data.backup': [EVERY, 'The whole book as one file, and back again.'],
  'data.integrations': ['manufacturing accountant', 'Other software reads your book with a key that you give it.'],
  'assistance.voice': ['retail freelance workshop', 'Speak an entry instead of typing it.'],
  'assistance.commands': ['retail freelance workshop', 'Write a sentence, check the entry made from it, and save.'],
  'manufacturing.bom': ['manufacturing', 'What goes into a product, and how much of it.'],
  'manufacturing.mrp': ['manufacturing', 'Which material you need for what is ordered.'],
  'payroll.attendance': [STAFF, 'Who was there, and who was on leave.'],
  'payroll.employees': [STAFF, 'Your people with their pay.'],
  'payroll.advances': [STAFF, 'Advances that the next pay takes back.'],
  'operations.manufacturing': ['manufacturing', 'From raw material to finished goods, with what they cost.'],
  'operations.payroll': [STAFF, 'Pay for the month, with a slip for each person.'],
  'operations.appointments': ['freelance', 'Who comes when, and for what.'],
  'operations.projects': ['freelance', 'Hours and costs, and the invoice for them.'],
  'operations.restaurant': ['restaurant', 'Tables, the kitchen’s list and the bill.'],
  'operations.workshop': ['workshop', 'Jobs from the first look to the handover, with parts and work.'],
  'operations.pharmacy': ['pharmacy', 'Each batch with its expiry; the oldest goes first.'],
  'operations.rental': ['rental', 'What is out, until when, with its deposit and charges.'],
};

/**
 * A short remark below the card, by the id of the capability. An id without one is normal here,
 * unlike in FEATURES, where a missing entry stops the build of the page. The text goes into the
 * HTML as it is, so an ampersand has to be written as an entity.
 */
const NOTES: Readonly<Record<string, string>> = {
  'assistance.voice': 'In browsers that understand speech',
  'operations.pharmacy': 'After review',
};

/** By the path from which the application reads each. */
const REPORTS: readonly (readonly [path: string, segments: string, label: string])[] = [
  ['/ledger/trial-balance', 'accountant all', 'Trial balance'],
  ['/ledger/pl', 'all', 'Profit &amp; loss'],
  ['/ledger/balance-sheet', 'all', 'Balance sheet'],
  ['/reports/financial-statements', 'accountant', 'Financial statements with a comparison period'],
  ['/reports/statement-notes', 'accountant', 'Notes to the financial statements (AFRS for small-sized entities)'],
  ['/reports/journal-lines', 'accountant', 'Every journal line of a period, ready to import into QuickBooks Online'],
  ['/reports/cash-flow', 'accountant all', 'Cash flow statement'],
  ['/reports/summary', 'all', 'Monthly summary'],
  ['/reports/daily-briefing', 'retail all', 'Daily briefing'],
  ['/reports/trend', 'all', 'Sales and profit trend'],
  ['/reports/customer-aging', 'all', 'Customer ageing'],
  ['/reports/supplier-aging', 'all', 'Supplier ageing'],
  ['/reports/collections', 'retail freelance all', 'Collections due from customers'],
  ['/reports/supplier-collections', 'all', 'Payments due to suppliers'],
  ['/reports/customers', 'all', 'Sales by customer'],
  ['/reports/products', 'retail manufacturing restaurant pharmacy', 'Sales by product'],
  ['/reports/inventory', 'retail manufacturing pharmacy restaurant', 'Inventory valuation'],
  ['/reports/stock-history', 'retail manufacturing pharmacy', 'Stock movement history'],
  ['/reports/lowstock', 'retail manufacturing pharmacy restaurant', 'Low stock and reorder'],
  ['/reports/expenses', 'all', 'Expenses'],
  ['/reports/expense-breakdown', 'all', 'Expense breakdown'],
  ['/reports/tax', 'accountant all', 'Sales tax report'],
];

/** What the catalogue names and nobody can use yet isn't promised. */
const BUILT = BUSINESS_FEATURES.filter(({ id }) => !['accounting.dimensions', 'accounting.fx'].includes(id));

/**
 * Counted from the lists, so that the sentence at the top can't drift from what stands below it.
 * Capabilities are counted after the filter: of 60 in the catalogue with both excluded ids among
 * them, 58 would be named. Modules are counted without a filter, and reports are the 22 rows
 * above. It has to stand below BUILT and REPORTS, which are constants and can't be read before
 * their own lines have run.
 */
const TOTALS = { capabilities: BUILT.length, modules: MODULES.length, reports: REPORTS.length };

/**
 * The markup is the state before anybody filters: `all` is the one button pressed, the count names
 * every capability, and the line for no matches is hidden. The helpers may stand further down
 * because this runs only when called; a call while the module is still loading would reach
 * `groups` too early and fail. Labels in SEGMENTS and REPORTS already hold their entities and are
 * printed as they are, while names from the application's catalogue are plain text and get theirs
 * in groupOf() and cardOf().
 */
export const catalogue = () => `
      <!-- catalogue -->
      <section class="band" id="all-features">
        <div class="wrap">
          <h2>Everything it can do</h2>
          <p class="lead">${TOTALS.capabilities} capabilities in ${TOTALS.modules} modules, and ${TOTALS.reports} reports. Turn on what you need.</p>
          <div class="filter">
            <div class="filter-buttons" role="group" aria-label="Show capabilities for">
              ${SEGMENTS.map(
                ([segment, label]) =>
                  `<button type="button" data-segment="${segment}" aria-pressed="${segment === 'all'}">${label}</button>`,
              ).join('\n              ')}
            </div>
            <label class="filter-search" for="capSearch">Search
              <input type="search" id="capSearch" placeholder="khata, barcode, payroll…" autocomplete="off" />
            </label>
          </div>
          <p id="capCount" role="status" aria-live="polite">Showing all ${TOTALS.capabilities} capabilities</p>
          ${groups().map(groupOf).join('\n          ')}
          <p id="capEmpty" hidden>Nothing matches. Try another word, or <a href="/help.html">ask us</a>.</p>
        </div>
      </section>
      <section class="band band-tinted" id="reports">
        <div class="wrap">
          <h2>Reports</h2>
          <ul class="reports">
            ${REPORTS.map(([path, segments, label]) => `<li data-report="${path}" data-segments="${segments}">${label}</li>`).join('\n            ')}
          </ul>
        </div>
      </section>
      <!-- /catalogue -->`;

/**
 * A Set keeps the order in which values first appear, so the headings follow BUSINESS_FEATURES.
 * Names are taken from BUILT and not from the full catalogue, so a group whose capabilities are
 * all left out gets no empty heading.
 */
const groups = () => [...new Set(BUILT.map(({ group }) => group))];

/**
 * Expects the name exactly as the catalogue has it, since it is compared with each feature's
 * group. Escaping therefore waits until the name is printed.
 */
function groupOf(group: string) {
  // Makes an id without spaces, which aria-labelledby needs because it reads a space as the start
  // of another id. `A & B` becomes `a  b`, with two spaces where the ampersand was; splitting on
  // runs of white space takes them as one gap and gives `g-a-b`. Two groups must not come down to
  // the same id.
  const id = `g-${group.toLowerCase().replace('&', '').split(/\s+/).join('-')}`;
  // Goes through the whole list for each group, so the capabilities of a group needn't stand
  // together in the catalogue. Within the group they keep its order.
  const features = BUILT.filter((feature) => feature.group === group);
  // The section is named by its own heading, so the id has to be the same in both places.
  return `<section class="cap-group" aria-labelledby="${id}">
            <h3 id="${id}">${group.replace('&', '&amp;')}</h3>
            <ul>${features.map(cardOf).join('')}
            </ul>
          </section>`;
}

/**
 * Joins three sources by id: the label and module from the application, the sentence and segments
 * from FEATURES, and perhaps a remark from NOTES.
 */
function cardOf({ id, label, module }: (typeof BUSINESS_FEATURES)[number]) {
  const known = FEATURES[id];
  // A capability newly added to the application stops the page here until somebody writes its
  // sentence or leaves it out of BUILT. Without this the next line would fail with a message that
  // doesn't name the id. The check goes one way: a row in FEATURES whose id the catalogue no
  // longer has is never looked at.
  if (!known) throw new Error(`tools/site/pages/catalogue.ts says nothing of ${id}`);
  const [segments, text] = known;
  // Undefined for an id without a remark, and then the card ends after its module, without an
  // empty element.
  const note = NOTES[id];
  // The label is escaped here, but the sentence is not, since it is written above as HTML. The
  // module `core` reads as Included; for another, its id has to be a key of BY_ID, whose name is
  // printed. So the card for operations.pharmacy gets its segment `pharmacy`, its sentence about
  // batches, its module and the remark `After review`.
  return `
              <li class="cap" data-feature="${id}" data-segments="${segments}">
                <h4>${label.replace('&', '&amp;')}</h4>
                <p>${text}</p>
                <span class="cap-module">${module === 'core' ? 'Included' : BY_ID.get(module)?.name.replace('&', '&amp;')}</span>${note ? `\n                <span class="cap-note">${note}</span>` : ''}
              </li>`;
}
