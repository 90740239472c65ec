/**
 * For work that depends only on the role: `leads(role)`, `worksAtCounter(role)`. The rights of a role for single features are
 * granted by the server, and `ZarlenBusinessAccess` knows them.
 */

/** What a person can be in a business. */
export const ROLES = ['owner', 'admin', 'manager', 'accountant', 'cashier', 'clerk', 'employee', 'viewer'] as const;

export type Role = (typeof ROLES)[number];

export const isRole = (role: unknown): role is Role => ROLES.some((one) => one === role);

/** A role by the name that it has today: cashiers were once called clerks, and some accounts still say so. */
export const currentRole = <Given>(role: Given): Given | 'cashier' => (role === 'clerk' ? 'cashier' : role);

const oneOf =
  (...roles: readonly Role[]) =>
  (role: string | null | undefined): boolean =>
    roles.some((one) => one === currentRole(role));

export const owns = oneOf('owner');

/** Settles how the business works: its people, its settings, its taxes. */
export const administers = oneOf('owner', 'admin');

/** Leads the daily work, and decides about what others have done. */
export const leads = oneOf('owner', 'admin', 'manager');

/** Writes entries into the books. */
export const keepsBooks = oneOf('owner', 'admin', 'manager', 'accountant');

export const readsReports = oneOf('owner', 'admin', 'manager', 'accountant', 'viewer');

export const sells = oneOf('owner', 'admin', 'manager', 'cashier');

/** Sells and takes payment, and nothing else. */
export const worksAtCounter = oneOf('cashier');
/** How much of a bill they may take off as long as the business hasn't said: hundredths of a percent. */
export const USUAL_DISCOUNT_BPS = 1_000;

/** What they read at every till when a bill on account would go over the customer's limit; 0 where nobody has set one. */
export const overLimitAtCounter = (limitMinor: bigint): string =>
  limitMinor === 0n
    ? 'This customer has no credit limit yet. Ask a manager to set one, or take payment.'
    : 'This is over the credit limit. Take payment, or have a manager raise the limit on the customer’s page and complete this bill then.';

/** Sees what there is in stock. */
export const seesStock = oneOf('owner', 'admin', 'manager', 'cashier', 'employee', 'viewer');

/** Keeps the whole book on the device and may work without the server. */
export const fullBookAllowed = oneOf('owner', 'accountant');
