/*
 * Draws what surrounds the pages: the top bar, the side menu, the account drawer and the bottom
 * bar, each as a string from a function of its own. The menu comes from a table of groups, while
 * the drawer and the bottom bar list their entries in place through small helpers. Entries name
 * their target page in `data-go`, and counts start as a dash in an element with an id. The helpers
 * stand below their callers, which is fine as long as nothing calls these functions while the
 * module loads.
 */
import { esc } from '../../core/markup.ts';
import { PAGES, type PageId } from '../../shared/pages.ts';
import { icons } from './icons.ts';
import { lines } from './parts.ts';

/**
 * Holds no label: `menuEntry` looks that up in `PAGES` by the page id.
 */
interface Entry {
  /**
   * Both the key into `PAGES` and the value of `data-go`, so the compiler rejects a page that
   * isn't a `PageId`.
   */
  page: PageId;
  /** What the business must use for the entry to be there. */
  need?: string;
  /** The id of the count at its end. */
  count?: string;
  /**
   * Ready markup, put in unescaped.
   */
  icon: string;
}

/**
 * Groups and entries appear in the order given here. The title is shown to people, but `menu` also
 * compares it with 'Inventory', so renaming that group here alone would lose its wrapper `grpInv`.
 */
const menuGroups: readonly (readonly [title: string, entries: readonly Entry[]])[] = [
  [
    'Overview',
    [
      { page: 'dashboard', icon: icons.dashboard },
      { page: 'reports', count: 'repCount', icon: icons.chart },
    ],
  ],
  [
    'Sales & Purchases',
    [
      { page: 'pos', need: 'pos', icon: icons.store },
      { page: 'invoices', icon: icons.receipt },
      { page: 'bills', icon: icons.file },
      { page: 'payments', icon: icons.wallet },
    ],
  ],
  [
    'Inventory',
    [
      { page: 'stock', need: 'stock', icon: icons.box },
      { page: 'grn', need: 'recv', icon: icons.inn },
      { page: 'gdn', need: 'gdn', icon: icons.out },
      { page: 'wip', need: 'wip', icon: icons.refresh },
    ],
  ],
  [
    'Parties & Ledgers',
    [
      { page: 'customers', count: 'tagCust', icon: icons.users },
      { page: 'suppliers', count: 'tagSupp', icon: icons.truck },
      { page: 'debtors', icon: icons.arrowRight },
      { page: 'creditors', icon: icons.arrowLeft },
    ],
  ],
  [
    'Accounting',
    [
      { page: 'coa', icon: icons.adjust },
      { page: 'ledger', icon: icons.book },
      { page: 'journal', icon: icons.edit },
      { page: 'cashbook', icon: icons.wallet },
      { page: 'assets', icon: icons.tag },
      { page: 'payroll', icon: icons.scale },
    ],
  ],
  [
    'System',
    [
      { page: 'sync', icon: icons.cloud },
      { page: 'settings', icon: icons.cog },
    ],
  ],
];

/** What stands around the pages. */
export const topBar = () => `
  <header class="topbar">
    ${barButton('menuBtn', 'Open navigation', icons.menu)}
    ${barButton('backBtn', 'Go back', icons.arrowLeft)}
    <div class="search">
      ${icons.search}<input type="text" placeholder="Search…" data-i18n-placeholder="Search…">
    </div>
    <div class="tb-right">
      <button type="button" class="conn" id="connChip"><i></i><span id="connLbl">Online</span></button>
      ${barButton('bellBtn', 'Notifications', `${icons.bell}<i class="dot"></i>`)}
      <button type="button" class="avatar" id="rmenuBtn">&nbsp;</button>
    </div>
  </header>`;

/**
 * The content is only an icon, so the name reaches screen readers through the label.
 */
const barButton = (id: string, name: string, content: string) =>
  `<button type="button" class="tb-btn" id="${id}" aria-label="${name}">${content}</button>`;

/**
 * Takes the finished label, not the bare version, and puts it in unescaped. `shellMarkup` has by
 * then cut it down to letters, digits, dots, plus and minus signs, so version 1.2.3 reads "v1.2.3
 * · Synced". Only the inventory group gets an element of its own around it, by which it can be
 * reached as a whole.
 */
export const menu = (release: string) => `
  <div class="side" id="side" role="navigation" aria-label="Main navigation" data-i18n-aria-label="Main navigation" tabindex="-1">
    <div class="brand">
      <span class="logo brand-mark">ZL</span>
      ${lines('Zarlen', `${release} · Synced`, { line: 'brandSub' })}
    </div>
    <div class="biz-chip">
      ${lines('Retail / Trading', 'POS + Inventory enabled', { title: 'bizName', line: 'bizSub' })}
    </div>
    ${menuGroups
      .map(([title, entries]) => {
        const group = `<div class="grp-t">${title}</div>${entries.map(menuEntry).join('')}`;
        return title === 'Inventory' ? `<div id="grpInv">${group}</div>` : group;
      })
      .join('')}
  </div>`;

function menuEntry({ page, need, count, icon }: Entry) {
  // Marks the same page as the dashboard's own `on`. If the shell is to start on another page,
  // this, that page and the bottom bar have to change together.
  const on = page === 'dashboard' ? ' on' : '';
  // The need isn't always the page id: `grn` asks for `recv`. An entry without a need gets no
  // `data-need` at all, and one without a count gets no tag.
  return `<div class="nav${on}" data-go="${page}"${need ? ` data-need="${need}"` : ''}>
    <span class="ico">${icon}</span>${esc(PAGES[page].label)}${count ? `<span class="tag" id="${count}">—</span>` : ''}
  </div>`;
}

/** The account, what needs attention, and short ways. */
export const accountDrawer = () => `
  <div class="rside" id="rside" aria-label="Account and notifications" tabindex="-1">
    <div class="ruser" data-no-i18n>
      <span class="av">&nbsp;</span>${lines('', '', { title: 'ruName', line: 'ruSub' })}
    </div>
    <div class="rstat live" id="rstat">
      <i></i>${lines('Connected to server', 'All records synced', { title: 'rstatT', line: 'rstatS' })}
    </div>
    <button type="button" class="btn btn--primary" id="rPush">Upload offline records</button>
    <h2 class="rsec">Quick create</h2>
    ${drawerItem('Sales Invoice', 'data-quick="inv"', icons.receipt)}
    ${drawerItem('Purchase Bill', 'data-quick="bill"', icons.file)}
    ${drawerItem('Add Customer', 'data-sheet="customer"', icons.users)}
    ${drawerItem('Add Supplier', 'data-sheet="supplier"', icons.truck)}
    ${drawerItem('New Account', 'data-sheet="account"', icons.book)}
    <div class="attention-list" id="needsAttention" aria-live="polite"></div>
    <h2 class="rsec">Shortcuts</h2>
    ${drawerItem('Reports', 'data-go="reports"', icons.chart, 'rRepN')}
    ${drawerItem('Sync & Backup', 'data-go="sync"', icons.cloud, 'rPend')}
    ${drawerItem('Settings', 'data-go="settings"', icons.cog)}
    ${drawerItem('Log out', 'id="signOut"', icons.unlock)}
  </div>`;

/**
 * The attributes decide what a tap does: open a page, a sheet or a quick form, or, as with signing
 * out, just an id to listen to.
 */
const drawerItem = (label: string, attributes: string, icon: string, count?: string) =>
  `<button type="button" class="ritem" ${attributes}>
    <span class="ico">${icon}</span><span>${label}</span>${count ? `<span class="tag" id="${count}">—</span>` : ''}
  </button>`;

/**
 * The dashboard's quick buttons name `zarlenMic` and `zarlenFab` in `data-press`, so these ids
 * have to change in both places. The sales and parties entries have ids on button and label, which
 * lets both the target and the text be replaced.
 */
export const bottomBar = () => `
  <nav class="botnav" aria-label="Mobile navigation">
    ${barEntry('dashboard', 'Home', icons.home, { on: true })}
    ${barEntry('salesnew', 'Sales', icons.store, { id: 'bnA', labelId: 'bnAL' })}
    <div class="fab-slot">
      <button type="button" class="fab micfab" id="zarlenMic" aria-label="Quick voice entry" title="Quick voice entry">${icons.mic}</button>
      <button type="button" class="fab" id="zarlenFab" aria-label="Quick add" aria-expanded="false">${icons.plus}</button>
    </div>
    ${barEntry('parties', 'Khata', icons.users, { id: 'bnB', labelId: 'bnBL' })}
    ${barEntry('stock', 'Stock', icons.box, { id: 'bnStock' })}
    ${barEntry('more', 'More', icons.dots)}
  </nav>`;

interface BarEntry {
  id?: string;
  labelId?: string;
  on?: boolean;
}

/**
 * Unlike a menu entry, it gets its label from the caller, so the text here can differ from the one
 * in `PAGES`. The options may be left out, as for More, which then has neither ids nor the mark of
 * the current page.
 */
const barEntry = (page: string, label: string, icon: string, { id, labelId, on = false }: BarEntry = {}) =>
  `<button type="button" class="bn${on ? ' on' : ''}"${id ? ` id="${id}"` : ''} data-go="${page}">
    <i class="bnd"></i>${icon}<span${labelId ? ` id="${labelId}"` : ''}>${label}</span>
  </button>`;
