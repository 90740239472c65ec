import { PERMISSIONS, type Permission } from '../../packages/accounting-core/modules.ts';
import type { Reason } from '../../public/shared/fill-message.ts';
import { isRole, type Role, worksAtCounter } from '../../public/shared/roles.ts';
import { refuse } from '../http/refusal.ts';

const allBut = (...withheld: Permission[]) => PERMISSIONS.filter((permission) => !withheld.includes(permission));

/**
 * Sells and takes payment. Who sits at the reception of a salon also keeps its appointments, and needs its staff for that; who is
 * asked for a bike sees which one is free.
 */
const COUNTER: readonly Permission[] = [
  'invoice.create',
  'invoice.view',
  'payment.create',
  'payment.view',
  'customer.view',
  'inventory.view',
  'service.view',
  'pos.use',
  'pos.refund',
  'pos.session.manage',
  'appointment.view',
  'appointment.manage',
  'staff.manage',
  'rental.view',
  'table.view',
  'menu.view',
  'order.view',
  'order.create',
  'kitchen.view',
  'kitchen.update',
];

/** What a role may do. No business can give it more. */
const OF_ROLES: Readonly<Record<Role, readonly Permission[]>> = {
  owner: PERMISSIONS,
  admin: allBut('tenant.reset'),
  manager: allBut('tenant.reset', 'ledger.restore', 'period.reopen', 'settings.manage', 'user.manage'),
  accountant: [
    'invoice.create',
    'invoice.view',
    'invoice.edit',
    'invoice.delete',
    'bill.create',
    'bill.view',
    'bill.edit',
    'bill.delete',
    'expense.create',
    'expense.view',
    'expense.edit',
    'payment.create',
    'payment.view',
    'customer.view',
    'customer.edit',
    'supplier.view',
    'supplier.edit',
    'purchase.view',
    'purchase.create',
    'service.view',
    'job.view',
    'jobcard.view',
    'appointment.view',
    'project.view',
    'rental.view',
    'report.view',
    'account.manage',
    'costcentre.manage',
    'asset.depreciate',
    'ledger.restore',
  ],
  cashier: COUNTER,
  clerk: COUNTER,
  employee: [
    'inventory.view',
    'service.view',
    'customer.view',
    'job.create',
    'job.view',
    'jobcard.create',
    'jobcard.view',
    'appointment.view',
    'project.view',
    'time.log',
    'table.view',
    'menu.view',
    'order.view',
    'order.create',
    'kitchen.view',
    'kitchen.update',
  ],
  viewer: [
    'invoice.view',
    'customer.view',
    'inventory.view',
    'report.view',
    'service.view',
    'job.view',
    'jobcard.view',
    'appointment.view',
    'project.view',
    'rental.view',
    'table.view',
    'menu.view',
    'order.view',
    'kitchen.view',
    'expiry.view',
  ],
};

/** The permissions of a role; none for a role that isn't known. */
export const permissionsOf = (role: string): readonly Permission[] => (isRole(role) ? OF_ROLES[role] : []);

const COSTS = [
  'purchase_price',
  'purchase_price_exact',
  'last_price',
  'value',
  'value_minor',
  'opening',
  'cost',
  'total_cost_minor',
];

/** A record of goods or of a place as the role is told it: the counter and employees learn neither what goods cost nor what stock is worth. */
export const toldTo = <T extends object>(role: string, record: T): Partial<T> =>
  role === 'employee' || worksAtCounter(role)
    ? (Object.fromEntries(Object.entries(record).filter(([name]) => !COSTS.includes(name))) as Partial<T>)
    : record;

/** An administrator lacks only what the owner alone may do. */
export const notAllowed = (role: string): string =>
  role === 'admin' ? 'Only the owner may do this.' : 'Your role may not do this. Ask the owner or an administrator.';

/** Whether a role sees the books. The counter sees what is in its drawer. */
export const seesBooks = (role: string): boolean => permissionsOf(role).includes('report.view');

/** Refuses whoever lacks the permission, where the rights of the request don't decide that already. */
export function needPermission(role: string, permission: Permission, reason: Reason = notAllowed(role)): void {
  if (!permissionsOf(role).includes(permission)) refuse(403, 'FORBIDDEN', reason);
}
