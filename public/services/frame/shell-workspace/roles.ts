/**
 * Turns groups of pages into one lookup that answers whether a role may open a page. The role
 * lists build on one another, so a role added to a narrow list also reaches the wider ones made
 * from it. A page without a rule falls back to the widest list, which still refuses a role that it
 * doesn't name.
 */
const owners = ['owner', 'admin'];
const managers = [...owners, 'manager'];
const bookkeepers = [...managers, 'accountant'];
const sellers = [...managers, 'cashier', 'clerk'];
const everyone = [...bookkeepers, 'cashier', 'clerk', 'employee', 'viewer'];

/** Who may open which pages. What stands nowhere here is for every role. */
const RULES: readonly (readonly [roles: readonly string[], ...pages: string[]])[] = [
  [sellers, 'pos'],
  [[...sellers, 'employee', 'viewer'], 'stock', 'inventoryregister', 'lowstock'],
  [owners, 'users', 'controls', 'settings', 'systemsettings', 'capabilities', 'integrations'],
  [managers, 'audit', 'reorder', 'mfg', 'wip', 'payroll', 'payrollops', 'budgets', 'recurring'],
  [managers, 'stockadj', 'transfers', 'grn', 'gdn'],
  [bookkeepers, 'workspace-ai', 'workspace-voice'],
  [bookkeepers, 'coa', 'accountsregister', 'journal', 'journalvoucher', 'ledger', 'cashbook', 'cashregisters', 'recon'],
  [bookkeepers, 'assets', 'assetsregister', 'expenses', 'quickexpense', 'bills', 'billsserver', 'purchases'],
  [bookkeepers, 'quickpurchase', 'suppliers', 'creditors', 'payables', 'payments', 'collections'],
  [[...bookkeepers, 'viewer'], 'reports', 'financialreports', 'trialbalance', 'profitloss', 'balancesheet'],
  [[...bookkeepers, 'viewer'], 'generalledger', 'taxcash', 'agingreports', 'detailedreports', 'boardpack'],
];

/**
 * A page named in two rules would keep only the later one's roles. For 'journal' an accountant
 * passes and a cashier doesn't.
 */
const rolesOf = new Map(RULES.flatMap(([roles, ...pages]) => pages.map((page) => [page, roles] as const)));

/** Whether a role may open a page. */
export const allowed = (page: string, role: string): boolean => (rolesOf.get(page) ?? everyone).includes(role);
