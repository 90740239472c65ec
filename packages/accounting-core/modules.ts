/** The modules that a business can run: what each brings, and what it rests on. */

export interface ModuleNavigation {
  /**
   * Need not stand among the `routes` of its module: `/inventory` and `/recurring-billing` are
   * menu paths that no module lists as a route. So neither list can be worked out from the other.
   */
  readonly path: string;
  readonly label: string;
  /**
   * A name, not a key: entries share icons, as `calendar` serves both recurring pages of the core
   * and the calendar of appointments.
   */
  readonly icon: string;
  /**
   * Left out where no permission is asked for, as on the dashboard. Each one named below is also
   * in the `permissions` of the same module. The compiler doesn't check that, since this is plain
   * text: `Permission` is itself derived from the records, which are checked against this type.
   */
  readonly permission?: string;
  /**
   * One scale across all modules, so that entries of several can be merged: POS at 15 falls
   * between the core's 10 and 20. The records aren't written in this order (46 stands before 45 in
   * the core), so a reader has to sort. Numbers may tie: Products and Services both have 70.
   */
  readonly order: number;
}

/**
 * The wide shape that each record is checked against. Ids, permissions and dependencies are plain
 * strings here, so a misspelt dependency still compiles. The narrow texts survive only in the type
 * of `RECORDS`.
 */
export interface ModuleRecord {
  /**
   * Has to be unique, since `BY_ID` is keyed by it and `dependencies` refer to it. Of two records
   * with the same id, the map would keep the later, while `MODULES` would still hold both.
   */
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** Modules that must be on for this one. */
  readonly dependencies: readonly string[];
  /** Present on the one module that is always on. */
  readonly core?: true;
  /**
   * Modules may share a permission: `purchase.view` and `purchase.create` belong to both inventory
   * and purchasing. So a permission doesn't tell which module it comes from, and taking one out of
   * a single record may leave it in `PERMISSIONS`.
   */
  readonly permissions: readonly string[];

  // The rest is for other pages and the phone application: to change it changes nothing here. The menus stand in
  // `public/shared/pages/`.
  readonly version: string;
  /**
   * Paths of different modules may nest: the core has `/reports`, while inventory has
   * `/reports/lowstock`. Whoever looks for the owner of a path by its beginning has to prefer the
   * longest match, or the core would get them all.
   */
  readonly routes: readonly string[];
  readonly navigation: readonly ModuleNavigation[];
  /**
   * Names, not paths: `low-stock` here goes with the route `/reports/lowstock`, so an address
   * can't be built from the name.
   */
  readonly reports: readonly string[];
  /**
   * Numbers may recur and leave gaps: 6 stands in the core, inventory, pos and purchasing, and 7
   * in inventory alone. A number therefore doesn't belong to one module. The list is empty for a
   * module that names none.
   */
  readonly migrations: readonly number[];
}

/**
 * Needs an `as const` of its own, because the one on `RECORDS` doesn't reach into a constant that
 * is merely named there. Without it these permissions would widen to `string`, and `Permission`
 * with them, so that any text would pass. `satisfies` checks the shape without widening it. No
 * other record names `core` as a dependency, since it is on anyway.
 */
export const CORE = {
  id: 'core',
  version: '1.0.0',
  name: 'Core',
  description: 'Customers, suppliers, income, expenses, payments, invoices, accounts, reports.',
  dependencies: [],
  core: true,
  permissions: [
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
    'payment.approve',
    'correction.approve',
    'customer.view',
    'customer.edit',
    'supplier.view',
    'supplier.edit',
    'report.view',
    'settings.manage',
    'user.manage',
    'account.manage',
    'ledger.restore',
    'period.reopen',
    'tenant.reset',
  ],
  routes: [
    '/auth',
    '/settings',
    '/customers',
    '/suppliers',
    '/expenses',
    '/accounts',
    '/journal',
    '/ledger',
    '/dashboard',
    '/search',
    '/fiscal-periods',
    '/reports',
    '/sync',
    '/_health',
    '/_diagnostics',
    '/sales',
    '/invoices',
    '/bills',
    '/recurring-invoices',
    '/recurring-bills',
    '/expense-schedules',
    '/payments',
    '/returns',
    '/correction-approvals',
    '/modules',
    '/navigation',
    '/onboarding',
    '/members',
    '/roles',
    '/capabilities',
    '/backup',
    '/cloud-backups',
  ],
  navigation: [
    { path: '/dashboard', label: 'Dashboard', icon: 'home', order: 10 },
    { path: '/customers', label: 'Customers', icon: 'users', permission: 'customer.view', order: 20 },
    { path: '/suppliers', label: 'Suppliers', icon: 'truck', permission: 'supplier.view', order: 30 },
    { path: '/invoices', label: 'Invoices', icon: 'file', permission: 'invoice.view', order: 40 },
    {
      path: '/recurring-expenses',
      label: 'Recurring expenses',
      icon: 'calendar',
      permission: 'expense.view',
      order: 46,
    },
    { path: '/recurring-billing', label: 'Recurring billing', icon: 'calendar', permission: 'invoice.view', order: 45 },
    { path: '/payments', label: 'Payments', icon: 'card', permission: 'payment.view', order: 50 },
    { path: '/expenses', label: 'Expenses', icon: 'minus', permission: 'expense.view', order: 60 },
    { path: '/reports', label: 'Reports', icon: 'chart', permission: 'report.view', order: 200 },
    { path: '/settings', label: 'Settings', icon: 'cog', permission: 'settings.manage', order: 210 },
  ],
  reports: ['trial-balance', 'profit-loss', 'balance-sheet', 'general-ledger', 'statements'],
  migrations: [1, 2, 3, 4, 5, 6, 8, 9],
} as const satisfies ModuleRecord;

/**
 * Checked by `satisfies` and not annotated as `ModuleRecord[]`, which would lose the exact texts
 * that `Permission` is made of. Each module stands after those that it depends on: inventory, then
 * pos, then restaurant. `dependencies` holds only the direct ones, so restaurant names `pos` and
 * reaches inventory through it. This order carries over to `MODULES`, `PERMISSIONS` and `BY_ID`.
 */
const RECORDS = [
  CORE,
  {
    id: 'inventory',
    version: '1.0.0',
    name: 'Inventory',
    description: 'Products, categories, units, stock, movements, adjustments, valuation and COGS.',
    dependencies: [],
    permissions: ['inventory.view', 'inventory.adjust', 'product.edit', 'purchase.view', 'purchase.create'],
    routes: [
      '/products',
      '/categories',
      '/warehouses',
      '/locations',
      '/stock-transfers',
      '/delivery-challans',
      '/reorder',
      '/stock',
      '/purchases',
      '/stock-adjustments',
      '/purchase-returns',
      '/reports/lowstock',
      '/reports/inventory',
      '/reports/stock-history',
      '/reports/stock-valuation',
      '/reports/stock-movements',
    ],
    navigation: [
      { path: '/products', label: 'Products', icon: 'box', permission: 'inventory.view', order: 70 },
      { path: '/inventory', label: 'Inventory', icon: 'layers', permission: 'inventory.view', order: 80 },
      { path: '/reorder', label: 'Reorder', icon: 'alert', permission: 'inventory.view', order: 90 },
      { path: '/purchases', label: 'Purchases', icon: 'download', permission: 'purchase.view', order: 85 },
    ],
    reports: ['stock-valuation', 'low-stock', 'stock-movements'],
    migrations: [6, 7],
  },
  {
    id: 'pos',
    version: '1.0.0',
    name: 'Point of Sale',
    description: 'Cart, quick sale, receipts, cashier sessions, returns.',
    dependencies: ['inventory'],
    permissions: ['pos.use', 'pos.refund', 'pos.session.manage'],
    routes: ['/pos', '/cashier-sessions'],
    navigation: [{ path: '/pos', label: 'POS', icon: 'cart', permission: 'pos.use', order: 15 }],
    reports: ['daily-sales', 'cashier-session'],
    migrations: [6],
  },
  {
    id: 'services',
    version: '1.0.0',
    name: 'Services',
    description: 'Service catalogue, pricing, jobs, technicians, service history. No stock required.',
    dependencies: [],
    permissions: ['service.view', 'service.edit', 'job.create', 'job.view', 'staff.manage'],
    routes: ['/services', '/jobs', '/staff', '/reports/service-revenue', '/reports/staff-productivity'],
    navigation: [
      { path: '/services', label: 'Services', icon: 'tool', permission: 'service.view', order: 70 },
      { path: '/jobs', label: 'Jobs', icon: 'clipboard', permission: 'job.view', order: 75 },
      { path: '/staff', label: 'Staff', icon: 'user', permission: 'staff.manage', order: 95 },
    ],
    reports: ['service-revenue', 'job-profitability'],
    migrations: [],
  },
  {
    id: 'appointments',
    version: '1.0.0',
    name: 'Appointments',
    description: 'Calendar, bookings, staff availability.',
    dependencies: ['services'],
    permissions: ['appointment.view', 'appointment.manage'],
    routes: ['/appointments', '/calendar'],
    navigation: [{ path: '/calendar', label: 'Calendar', icon: 'calendar', permission: 'appointment.view', order: 25 }],
    reports: ['bookings', 'staff-utilisation'],
    migrations: [],
  },
  {
    id: 'projects',
    version: '1.0.0',
    name: 'Projects',
    description: 'Projects, tasks, time and reviewed billing.',
    dependencies: ['services'],
    permissions: ['project.view', 'project.manage', 'time.log'],
    routes: ['/projects', '/tasks', '/timesheets'],
    navigation: [{ path: '/projects', label: 'Projects', icon: 'folder', permission: 'project.view', order: 78 }],
    reports: ['project-profitability', 'time-summary'],
    migrations: [],
  },
  {
    id: 'restaurant',
    version: '1.0.0',
    name: 'Restaurant',
    description: 'Tables, saved menu prices, kitchen orders and reviewed till checkout.',
    dependencies: ['pos'],
    permissions: [
      'table.view',
      'table.manage',
      'menu.view',
      'menu.manage',
      'order.view',
      'order.create',
      'kitchen.view',
      'kitchen.update',
    ],
    routes: ['/tables', '/orders', '/menu', '/kitchen'],
    navigation: [
      { path: '/tables', label: 'Tables', icon: 'grid', permission: 'table.view', order: 16 },
      { path: '/orders', label: 'Restaurant orders', icon: 'clipboard', permission: 'order.view', order: 18 },
      { path: '/kitchen', label: 'Kitchen', icon: 'fire', permission: 'kitchen.view', order: 17 },
      { path: '/menu', label: 'Menu', icon: 'book', permission: 'menu.view', order: 72 },
    ],
    reports: ['table-turnover', 'menu-performance'],
    migrations: [],
  },
  {
    id: 'workshop',
    version: '1.0.0',
    name: 'Workshop',
    description: 'Vehicles and assets, job cards, labour, parts, service history.',
    dependencies: ['services'],
    permissions: ['jobcard.create', 'jobcard.view', 'asset.manage'],
    routes: ['/job-cards', '/vehicles'],
    navigation: [
      { path: '/job-cards', label: 'Job Cards', icon: 'wrench', permission: 'jobcard.view', order: 76 },
      { path: '/vehicles', label: 'Vehicles', icon: 'car', permission: 'asset.manage', order: 77 },
    ],
    reports: ['labour-vs-parts', 'technician-productivity'],
    migrations: [],
  },
  {
    id: 'pharmacy',
    version: '1.0.0',
    name: 'Pharmacy',
    description: 'Batches, expiry tracking, regulated stock.',
    dependencies: ['inventory'],
    permissions: ['batch.manage', 'expiry.view'],
    routes: ['/batches', '/expiry', '/pharmacy'],
    navigation: [
      { path: '/batches', label: 'Batches', icon: 'package', permission: 'batch.manage', order: 82 },
      { path: '/expiry', label: 'Expiry', icon: 'clock', permission: 'expiry.view', order: 83 },
    ],
    reports: ['expiring-stock', 'batch-traceability'],
    migrations: [],
  },
  {
    id: 'rental',
    version: '1.0.0',
    name: 'Rental',
    description: 'Assets and properties, contracts, rent, deposits.',
    dependencies: ['services'],
    permissions: ['contract.manage', 'rental.view'],
    routes: ['/contracts', '/rentals'],
    navigation: [{ path: '/rentals', label: 'Rentals', icon: 'key', permission: 'rental.view', order: 79 }],
    reports: ['rent-roll', 'deposit-ledger'],
    migrations: [],
  },
  {
    id: 'manufacturing',
    version: '1.0.0',
    name: 'Manufacturing & MRP',
    description:
      'BOMs, routings, work centres, production orders, WIP, production costing, variances and MRP planning.',
    dependencies: ['inventory'],
    permissions: ['manufacturing.view', 'manufacturing.manage', 'production.release', 'production.post', 'mrp.run'],
    routes: ['/manufacturing', '/boms', '/work-centers', '/production-orders', '/mrp', '/production-costing'],
    navigation: [
      { path: '/manufacturing', label: 'Manufacturing', icon: 'factory', permission: 'manufacturing.view', order: 130 },
      { path: '/mrp', label: 'MRP Planning', icon: 'route', permission: 'mrp.run', order: 131 },
    ],
    reports: ['production-costing', 'production-variance', 'mrp-shortage', 'wip', 'capacity'],
    migrations: [26],
  },
  {
    id: 'payroll',
    version: '2.0.0',
    name: 'Payroll',
    description:
      'Employees, compensation, attendance, leave, loans, payroll runs, payslips and GL posting/reconciliation.',
    dependencies: [],
    permissions: ['payroll.view', 'payroll.run', 'employee.manage', 'payroll.post'],
    routes: ['/payroll', '/employees', '/attendance', '/leave'],
    navigation: [
      { path: '/payroll', label: 'Payroll', icon: 'wallet', permission: 'payroll.view', order: 100 },
      { path: '/employees', label: 'Employees', icon: 'user', permission: 'employee.manage', order: 101 },
    ],
    reports: ['payroll-summary', 'payroll-reconciliation', 'employee-cost'],
    migrations: [27],
  },
  {
    id: 'purchasing',
    version: '1.0.0',
    name: 'Purchasing',
    description: 'Purchase orders, goods receipt, supplier bills.',
    dependencies: [],
    permissions: ['purchase.view', 'purchase.create', 'purchase.approve', 'goods_receipt.create'],
    routes: ['/purchase-orders', '/goods-receipts', '/reports/supplier-ageing'],
    navigation: [
      {
        path: '/purchase-orders',
        label: 'Purchase Orders',
        icon: 'download',
        permission: 'purchase.approve',
        order: 86,
      },
    ],
    reports: ['purchase-summary', 'supplier-ageing'],
    migrations: [6],
  },
  {
    id: 'advanced-accounting',
    version: '1.0.0',
    name: 'Advanced Accounting',
    description: 'Budgets, cost centres, recurring entries, multi-currency, fixed assets.',
    dependencies: [],
    permissions: ['budget.manage', 'costcentre.manage', 'asset.depreciate'],
    routes: ['/budgets', '/cost-centres', '/fixed-assets', '/recurring'],
    navigation: [
      { path: '/budgets', label: 'Budgets', icon: 'target', permission: 'budget.manage', order: 110 },
      { path: '/fixed-assets', label: 'Fixed Assets', icon: 'building', permission: 'asset.depreciate', order: 120 },
    ],
    reports: ['budget-variance', 'depreciation-schedule'],
    migrations: [],
  },
] as const satisfies readonly ModuleRecord[];
/**
 * The same array under its wide type, not a copy. In the narrow type only the core has a member
 * `core`, so reading `module.core` across the records wouldn't compile; here it is optional on
 * each.
 */
export const MODULES: readonly ModuleRecord[] = RECORDS;

/** What a role may be allowed. */
export type Permission = (typeof RECORDS)[number]['permissions'][number];
/**
 * Takes in the permissions of all modules, whether a business runs them or not. The set drops
 * repeats and keeps the place of the first: `purchase.view` comes once, among those of inventory,
 * though purchasing lists it again. A permission added to a record gets in here and into the type
 * by itself.
 */
export const PERMISSIONS: readonly Permission[] = [...new Set(RECORDS.flatMap(({ permissions }) => permissions))];

/**
 * Takes any text as a key and gives undefined for an unknown id, so callers have to handle that.
 * It holds the same record objects as `MODULES`. A lookup goes one step: `restaurant` gives
 * `['pos']`, and `inventory` is found only by looking up `pos` in turn.
 */
export const BY_ID: ReadonlyMap<string, ModuleRecord> = new Map(MODULES.map((module) => [module.id, module]));
