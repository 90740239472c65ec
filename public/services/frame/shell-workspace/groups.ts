/*
 * Holds the menu as a fixed table of groups and answers which icon belongs to a page id. The table
 * is written by hand. From it a flat map from id to icon is built once, when the module loads, and
 * iconOf reads that map and not the table. The groups' own names, keys and icons stay out of the
 * map.
 */
import type { MenuIcon } from './icons.ts';

export interface MenuGroup {
  /** English; it is translated on the screen. */
  readonly name: string;
  /**
   * A single lowercase word, different for each group, and apart from the name: "Sales &
   * Customers" has "sales". A key is no page id, though the two may look alike, as "purchases"
   * does.
   */
  readonly key: string;
  /**
   * Stands for the group itself and never reaches iconOf: iconOf('system') gives "dot", because no
   * page has that id, while iconOf('purchases') gives "cart" from the page of that name.
   */
  readonly icon: MenuIcon;
  /** The icon of each page, in the order of the menu. What begins with "workspace-" is an action and no page. */
  readonly pages: Readonly<Record<string, MenuIcon>>;
}

/** Every page of the menu, in exactly one group. */
export const MENU_GROUPS: readonly MenuGroup[] = [
  {
    name: 'Overview',
    key: 'overview',
    icon: 'home',
    pages: {
      dashboard: 'dashboard',
      actions: 'zap',
      reports: 'chart',
      financialreports: 'pie',
      trialbalance: 'listchecks',
      profitloss: 'trend',
      balancesheet: 'scale',
      generalledger: 'book',
      taxcash: 'percent',
      agingreports: 'hourglass',
      detailedreports: 'table',
      boardpack: 'presentation',
      'workspace-ai': 'bot',
      'workspace-voice': 'mic',
    },
  },
  {
    name: 'Sales & Customers',
    key: 'sales',
    icon: 'receipt',
    pages: {
      pos: 'monitor',
      salesnew: 'plus',
      invoices: 'file',
      invoicing: 'list',
      salesorders: 'bag',
      customerorders: 'inbox',
      recurringbilling: 'repeat',
      customers: 'users',
      parties: 'khata',
      debtors: 'coins',
      collections: 'moneyin',
      returns: 'undo',
      restauranttables: 'utensils',
      restaurantmenu: 'scroll',
      restaurantorders: 'clipboard',
      restaurantkitchen: 'chef',
      services: 'badge',
      servicejobs: 'check',
      appointments: 'calendar',
      projects: 'kanban',
      workshop: 'wrench',
      workshopassets: 'car',
      rentalcontracts: 'pen',
    },
  },
  {
    name: 'Purchases & Suppliers',
    key: 'purchases',
    icon: 'cart',
    pages: {
      purchases: 'cart',
      bills: 'receipt',
      billsserver: 'files',
      suppliers: 'truck',
      creditors: 'wallet',
      payables: 'moneyout',
      payments: 'transfer',
    },
  },
  {
    name: 'Inventory',
    key: 'inventory',
    icon: 'package',
    pages: {
      stock: 'package',
      inventoryregister: 'tag',
      grn: 'download',
      gdn: 'send',
      lowstock: 'alert',
      reorder: 'packageplus',
      stockadj: 'sliders',
      transfers: 'pin',
      mfg: 'factory',
      wip: 'cog',
      rentalassets: 'key',
    },
  },
  {
    name: 'Accounting & Banking',
    key: 'accounting',
    icon: 'landmark',
    pages: {
      cashbook: 'landmark',
      cashregisters: 'banknote',
      recon: 'checks',
      coa: 'layers',
      accountsregister: 'folder',
      journal: 'pen',
      journalvoucher: 'fileplus',
      ledger: 'notebook',
      expenses: 'card',
      recurringexpenses: 'rotate',
      recurring: 'calclock',
      budgets: 'target',
      assets: 'building',
      assetsregister: 'list',
      payroll: 'idcard',
      payrollops: 'calculator',
      consolidation: 'network',
      statementnotes: 'notebook',
    },
  },
  {
    name: 'Pharmacy',
    key: 'pharmacy',
    icon: 'pill',
    pages: { pharmacylots: 'pill', pharmacyexpiry: 'clock' },
  },
  {
    name: 'System & Settings',
    key: 'system',
    icon: 'settings',
    pages: {
      settings: 'settings',
      setup: 'briefcase',
      systemsettings: 'server',
      sync: 'sync',
      offlinedownload: 'download',
      conflicts: 'merge',
      audit: 'shield',
      users: 'usercog',
      controls: 'lock',
      integrations: 'plug',
      capabilities: 'sparkles',
    },
  },
];

/**
 * An id listed in two groups would raise no error here: the later group's icon would silently
 * replace the earlier one. With a Map, an id such as "constructor" finds nothing inherited and
 * falls through to the dot, while "grn" gives "download".
 */
const icons = new Map(MENU_GROUPS.flatMap(({ pages }) => Object.entries(pages)));

/** A dot for a page that the menu doesn't know. */
export const iconOf = (id: string): MenuIcon => icons.get(id) ?? 'dot';
