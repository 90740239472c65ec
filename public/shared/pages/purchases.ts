/*
 * Rows for buying and for what is owed to suppliers, all shown only to roles that pass
 * `keepsBooks`. Those with a path become framed screens, save `suppliers`, which the shell draws
 * itself; those without one exist only in the shell.
 */
import type { PageRows } from '../pages.ts';
import { keepsBooks } from '../roles.ts';

/**
 * `quickpurchase` shares its path with `purchases` and differs by `params`. Its `posts` makes
 * `opensWith` ask for POST /purchases instead of a read, and without an icon it stays out of the
 * menu.
 */
export const PURCHASES = {
  bills: { label: 'Purchase Bills', icon: 'receipt', for: keepsBooks, reads: '/bills', permission: 'bill.view' },
  purchases: {
    path: '/purchases',
    label: 'Purchases',
    icon: 'cart',
    module: 'purchasing',
    for: keepsBooks,
    permission: 'purchase.view',
    staff: { place: 5, icon: 'truck', label: 'Purchases & Bills' },
  },
  suppliers: {
    path: '/suppliers',
    label: 'Suppliers',
    icon: 'truck',
    for: keepsBooks,
    permission: 'supplier.view',
    ownInShell: true,
    staff: { place: 23, icon: 'truck' },
  },
  payables: { label: 'Supplier payments', icon: 'moneyout', for: keepsBooks },
  payments: { label: 'Payments', icon: 'transfer', for: keepsBooks, reads: '/payments' },
  billsserver: {
    path: '/bills',
    label: 'Supplier Bills',
    icon: 'files',
    rare: true,
    for: keepsBooks,
    permission: 'bill.view',
    staff: { place: 6, icon: 'file', label: 'Bills' },
  },
  creditors: { label: 'Creditors (AP)', icon: 'wallet', rare: true, for: keepsBooks },
  quickpurchase: {
    path: '/purchases',
    label: 'New purchase',
    module: 'purchasing',
    for: keepsBooks,
    posts: '/purchases',
    permission: 'purchase.create',
    params: 'action=new',
  },
} as const satisfies PageRows;
