/*
 * These rows make up the first group of the shell's menu: plain data that `pages.ts` merges with
 * the other groups and turns into menus, framed screens and access checks. A row with an icon
 * appears in the menu, and one with a path becomes a framed screen unless it is `ownInShell`.
 * Several rows share `/ledger`; the tab rows among them differ by `params` and by the read that
 * each one needs.
 */
import { REPORT_DOCUMENT_SOURCES } from '../business-capabilities.ts';
import type { PageRows } from '../pages.ts';
import { keepsBooks, readsReports } from '../roles.ts';

/**
 * Joins the read paths of several reports into one list, of which `opensWith` needs only one to be
 * allowed. A report that the table doesn't know adds nothing, and a list left empty would ask for
 * no read at all.
 */
const sourcesOf = (...reports: string[]) => reports.flatMap((report) => REPORT_DOCUMENT_SOURCES[report] ?? []);

/**
 * The order here is the order in the menu. Ids must differ from those of the other groups, because
 * `pages.ts` spreads them all into one object, where a later row replaces an earlier one.
 */
export const OVERVIEW = {
  dashboard: {
    path: '/dashboard',
    label: 'Dashboard',
    icon: 'dashboard',
    reads: '/reports/summary',
    permission: 'report.view',
    ownInShell: true,
    staff: { place: 2, icon: 'dashboard', short: 'Home' },
  },
  actions: { label: 'Action centre', icon: 'zap' },
  reports: { label: 'Reports', icon: 'chart', for: readsReports },
  financialreports: {
    path: '/ledger',
    label: 'Financial Statements',
    icon: 'pie',
    for: readsReports,
    reads: sourcesOf('tb', 'pl', 'bs', 'gl', 'audit'),
    permission: 'report.view',
    staff: { place: 21, icon: 'scale', short: 'Books', notAtCounter: true },
  },
  trialbalance: {
    path: '/ledger',
    label: 'Trial Balance',
    icon: 'listchecks',
    for: readsReports,
    reads: '/ledger/trial-balance',
    permission: 'report.view',
    params: 'tab=tb',
  },
  profitloss: {
    path: '/ledger',
    label: 'Profit & Loss',
    icon: 'trend',
    for: readsReports,
    reads: '/ledger/pl',
    permission: 'report.view',
    params: 'tab=pl',
  },
  balancesheet: {
    path: '/ledger',
    label: 'Balance Sheet',
    icon: 'scale',
    for: readsReports,
    reads: '/ledger/balance-sheet',
    permission: 'report.view',
    params: 'tab=bs',
  },
  generalledger: {
    path: '/ledger',
    label: 'General Ledger',
    icon: 'book',
    for: readsReports,
    reads: '/ledger/gl',
    params: 'tab=gl',
  },
  taxcash: {
    path: '/tax-and-cash',
    label: 'Tax Return & Cash Flow',
    icon: 'percent',
    for: readsReports,
    reads: sourcesOf('tax-sum', 'cf'),
  },
  agingreports: {
    path: '/aging-reports',
    label: 'Aging and statements',
    icon: 'hourglass',
    for: readsReports,
    reads: '/reports/customer-aging',
    permission: 'report.view',
  },
  detailedreports: {
    path: '/reports',
    label: 'Detailed Reports',
    icon: 'table',
    for: readsReports,
    reads: sourcesOf('displayed'),
    permission: 'report.view',
    staff: { place: 24, icon: 'chart', label: 'Reports', notAtCounter: true },
  },
  boardpack: { label: 'Board pack', icon: 'presentation', for: readsReports, reads: sourcesOf('board') },
  'workspace-ai': { label: 'AI Accounting Assistant', icon: 'bot', for: keepsBooks },
  'workspace-voice': { label: 'Voice Entry', icon: 'mic', for: keepsBooks },
  /** What a search or an address has found, at the record's own path. */
  selectedrecord: { path: '', label: 'Selected record', offlineCopy: false },
} as const satisfies PageRows;
