import type { ModulePage } from './module-page.ts';
import { ACCOUNTING } from './pages/accounting.ts';
import { INVENTORY } from './pages/inventory.ts';
import { OVERVIEW } from './pages/overview.ts';
import { PHARMACY } from './pages/pharmacy.ts';
import { PURCHASES } from './pages/purchases.ts';
import { SALES } from './pages/sales.ts';
import { SYSTEM } from './pages/system.ts';

/**
 * The name, place, needs and readers of a page. Menus, search and addresses all read this one row.
 * The rows stand in the files of `pages/`, one for each group of the shell's menu and in its order:
 *
 *   reorder: { path: '/reorder', label: 'Reorder', icon: 'packageplus', module: 'inventory', for: leads, … }
 *
 * A new page takes such a row, a line in `modules/page-routes.ts` and the file in `modules` that draws it.
 */
export interface PageRow extends Partial<Omit<ModulePage, 'id' | 'label' | 'grp' | 'hidden'>> {
  /** The page's address behind the #. Without one only the shell has the page. */
  readonly path?: string;
  readonly label: string;
  /** The page opens without its module, which is switched on there. */
  readonly offersModule?: true;
  /** The page's picture in the shell's menu. Without one only code opens it there. */
  readonly icon?: string;
  /** Few people need it in a week: it stands behind the "More" of its group. */
  readonly rare?: true;
  /** Which roles find it in the shell. Absent: all. */
  readonly for?: (role: string | null | undefined) => boolean;

  /** What it reads first; of several paths one is enough. Absent: its own path. An empty list: it opens for everybody. */
  readonly reads?: string | readonly string[];
  /** The path that it writes to, for a page that is only there for writing. */
  readonly posts?: string;
  /** The permission that the server asks for it besides. */
  readonly permission?: string;

  /** The shell draws it itself, from the book on the device; only staff get the screen of the path. */
  readonly ownInShell?: true;
  readonly staff?: StaffEntry;
}

/** How staff who work against the server find a page. */
interface StaffEntry {
  /** Where it stands in their menu. Without a place it isn't there. */
  readonly place?: number;
  readonly icon: string;
  /** The page's name in their menu, if it is another one. */
  readonly label?: string;
  /** The read that decides about their menu, if it isn't that of the shell. */
  readonly reads?: string;
  /** The page's name in the bar of a phone. Empty: a button without one. */
  readonly short?: string;
  /** Closed to people who sell at the counter, whatever their rights say. */
  readonly notAtCounter?: true;
}

export type PageRows = Readonly<Record<string, PageRow>>;

const ROWS = { ...OVERVIEW, ...SALES, ...PURCHASES, ...INVENTORY, ...ACCOUNTING, ...PHARMACY, ...SYSTEM };

export type PageId = keyof typeof ROWS;
type Row = (typeof ROWS)[PageId];

/** The paths of the screens, as they stand in the address behind the #. */
export type PagePath = Exclude<Extract<Row, { path: string }>['path'], ''> | '/login' | '/signup';

export interface PageFacts extends PageRow {
  readonly path?: PagePath | '';
  readonly icon?: Extract<Row, { icon: string }>['icon'];
  readonly staff?: StaffEntry & Pick<Extract<Row, { staff: StaffEntry }>['staff'], 'icon'>;
}

export const PAGES: Readonly<Record<PageId, PageFacts>> = ROWS;

const GROUPS = [
  { name: 'Overview', key: 'overview', icon: 'home', pages: OVERVIEW },
  { name: 'Pharmacy', key: 'pharmacy', icon: 'pill', pages: PHARMACY },
  { name: 'Sales & Customers', key: 'sales', icon: 'receipt', pages: SALES },
  { name: 'Purchases & Suppliers', key: 'purchases', icon: 'cart', pages: PURCHASES },
  { name: 'Inventory', key: 'inventory', icon: 'package', pages: INVENTORY },
  { name: 'Accounting & Banking', key: 'accounting', icon: 'landmark', pages: ACCOUNTING },
  { name: 'System & Settings', key: 'system', icon: 'settings', pages: SYSTEM },
] as const;

const entriesOf = (pages: PageRows) => Object.entries(pages) as [PageId, PageFacts][];

/** The shell's menu: its groups, and the ids of their pages. */
export const MENU_GROUPS = GROUPS.map(({ pages, ...group }) => ({
  ...group,
  pages: entriesOf(pages).flatMap(([id, { icon }]) => (icon ? [id] : [])),
}));

/** The screens of the book server that the shell shows inside its own frame. */
export const MODULE_PAGES: readonly ModulePage[] = GROUPS.flatMap(({ name: grp, pages }) =>
  entriesOf(pages).flatMap(([id, { path, ownInShell, ...row }]) =>
    path === undefined || ownInShell ? [] : [{ id, path, grp, hidden: !row.icon, offlineCopy: true, ...row }],
  ),
);

const TRADES: readonly (string | undefined)[] = [
  'restaurant',
  'workshop',
  'rental',
  'pharmacy',
  'appointments',
  'projects',
];

/** Pages with which a trade works all day. They stay in menus that are kept short. */
export const TRADE_PAGES = entriesOf(ROWS).flatMap(([id, { icon, module }]) =>
  icon && TRADES.includes(module) ? [id] : [],
);

/** A page by its id in the shell. */
export const pageOf = (id: string): PageFacts | undefined =>
  Object.hasOwn(PAGES, id) ? PAGES[id as PageId] : undefined;

/** What somebody may do: single requests and, where the server lists them, the permissions. */
export interface HeldRights {
  may(method: 'GET' | 'POST', path: string): boolean;
  readonly permissions?: readonly string[] | undefined;
}

/** Whether these rights open a page. */
export function opensWith({ may, permissions }: HeldRights, { path, reads, posts, permission }: PageRow): boolean {
  const asked = [reads ?? (path || [])].flat();
  const isAllowed = posts ? may('POST', posts) : asked.length === 0 || asked.some((read) => may('GET', read));
  return isAllowed && (!permission || !permissions || permissions.includes(permission));
}
