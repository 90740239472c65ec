/*
 * Turns each row of a constant list into a page with one empty element, and joins the pages into
 * one string.
 */
import { page } from './parts.ts';

/** What is looked at every day. Each is drawn into its one element. */
export const dailyPages = () =>
  PAGES.map(([id, title, subtitle, host]) =>
    page(id, { title, subtitle }, `<div class="daily-page" id="${host}"></div>`),
  ).join('');

/**
 * Page id, title, subtitle, id of the inner element: `parties` becomes the section `p-parties`
 * around the element `dailyParties`.
 */
const PAGES = [
  ['parties', 'Khata', 'Customers and suppliers', 'dailyParties'],
  ['party', 'Party', 'Transactions and statement', 'dailyParty'],
  ['more', 'More', 'Business and accounting', 'dailyMore'],
  ['collections', 'Collections', 'Customer receivables', 'dailyCollections'],
  ['payables', 'Supplier payments', 'Bills and supplier payables', 'dailyPayables'],
  ['actions', 'Action centre', 'Items that need a decision', 'dailyActions'],
  ['capabilities', 'Capabilities', 'Choose the tools this business uses', 'dailyCapabilities'],
  ['setup', 'Business setup', 'From empty books to your first transaction', 'dailySetup'],
] as const;
