/*
 * Fills the create sheet with the buttons that fit the role, the type of business and the layout.
 * On each run buildActions reads the needs afresh, picks the tiles for the simple or the full
 * layout, and replaces what stood in the sheet before. The tile lists hold plain data, and
 * tileMarkup turns them into buttons whose data attributes say what to open. A change of role,
 * modules or connection shows only after another run.
 */
import { html, safeHtml } from '../core/markup.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { publish } from '../shared/publish.ts';
import type { ShellSettings } from '../shared/shell-records.ts';
import { icons } from './shell-assets/icons.ts';
import type { FormKind } from './shell-form-runtime.ts';
import { type ShellFunctionModule, shellFunctionModule } from './shell-function-module.ts';

interface BuildActionsNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly S: ShellSettings;
  dailyMayCreate(key: string): boolean;
  dailyRole(): string;
  merchantHasModule(id: string): boolean;
  moduleIsEnabled(id: string): boolean;
  phoneSimple(): boolean;
}

declare global {
  /** Fills the create sheet with what the signed-in role may begin in this business. */
  var DodevaVhellBuildActions: ShellFunctionModule<BuildActionsNeeds, () => void> | undefined;
}

/** What a tile opens: a form, or a page of the shell. */
type Opens = { readonly form: FormKind } | { readonly go: string };
/**
 * A tile has either a form or a page to go to, and tileMarkup relies on that to choose the
 * attribute.
 */
type Tile = Opens & { readonly label: string; readonly icon: string };

/** Who writes journal entries by hand. */
export const BOOKKEEPERS = ['owner', 'admin', 'manager', 'accountant'];

const JOURNAL: Tile = { label: 'Journal Entry', icon: icons.book, form: 'jv' };
const SPOKEN: Tile = { label: 'AI / Voice Entry', icon: icons.mic, form: 'aientry' };

/** Each with what it needs of the business. */
const MORE_ACTIONS: readonly (Tile & {
  /**
   * Only names that needsOf returns are allowed, so a misspelled need fails to compile.
   */
  readonly need?: keyof ReturnType<typeof needsOf>;
  readonly noAccountant?: true;
})[] = [
  { label: 'POS Sale', icon: icons.store, go: 'pos', need: 'pos', noAccountant: true },
  { label: 'Receive Stock', icon: icons.inn, form: 'grn', need: 'grn', noAccountant: true },
  { label: 'Goods Dispatch', icon: icons.truck, form: 'gdn', need: 'gdn', noAccountant: true },
  { label: 'New Account', icon: icons.book, form: 'account' },
  { label: 'Stock item', icon: icons.box, form: 'item', need: 'stock', noAccountant: true },
  { label: 'Value stock', icon: icons.scale, form: 'itemcost', noAccountant: true },
  { label: 'Fixed Asset', icon: icons.archive, form: 'asset', noAccountant: true },
  { label: 'Employee', icon: icons.users, form: 'employee', noAccountant: true },
];

/**
 * The keys repeat the members of BuildActionsNeeds one for one; a new need has to be entered in
 * both.
 */
const buildActionsModule = shellFunctionModule(
  {
    $: true,
    S: true,
    dailyMayCreate: true,
    dailyRole: true,
    merchantHasModule: true,
    moduleIsEnabled: true,
    phoneSimple: true,
  },
  (needs: BuildActionsNeeds) =>
    function buildActions(): void {
      const { $, S } = needs;
      const [grid, entries] = [$('#qgrid'), $('#entryTiles')];
      // Without the create sheet on the page there is nothing to fill, and the run ends quietly.
      if (!grid || !entries) return;
      const isSimple = needs.phoneSimple();
      entries.innerHTML = isSimple ? '' : entryTilesHtml(needs);
      grid.innerHTML = isSimple ? simpleActionsHtml(needs) : dailyActions(needs) + bookkeeping(needs);
      // Has to come after the grid is filled, since it looks at the result: no tile at all means
      // that this role may begin nothing here.
      if (!grid.firstChild) tell(grid, 'Your role has no create actions here.');
      // The question fits the simple layout and those who got entry tiles. Everybody else reads
      // "Quick add".
      tell($('#createSheet h4'), isSimple || entries.firstChild ? 'What happened?' : 'Quick add');
      tell(
        $('#createSub'),
        S.online
          ? 'Connected — new records post to the server straight away.'
          : 'Offline — records save locally and upload automatically when you reconnect.',
      );
    },
);

export const installBuildActions = () => publish('DodevaVhellBuildActions', buildActionsModule);

/**
 * Goods received follow the type of business first: service never has them, retail has them even
 * with S.grn off, and any other type goes by S.grn. Goods dispatched need both the inventory
 * module and S.gdn.
 */
function needsOf({ S, merchantHasModule }: BuildActionsNeeds) {
  const stock = merchantHasModule('inventory');
  return {
    pos: merchantHasModule('pos'),
    stock,
    grn: S.biz !== 'service' && (S.biz === 'retail' || S.grn),
    gdn: stock && S.gdn,
  };
}

/**
 * Spread into a tile, this supplies its go: the till where the pos module is there, otherwise the
 * page for a new sale.
 */
const saleOf = ({ merchantHasModule }: BuildActionsNeeds): Opens => ({
  go: merchantHasModule('pos') ? 'pos' : 'salesnew',
});

function dailyActions(needs: BuildActionsNeeds): string {
  const { dailyMayCreate, moduleIsEnabled, merchantHasModule } = needs;
  // The key is what dailyMayCreate is asked about. The third part is true when the business lacks
  // the module; left out, it counts as not off.
  const tiles: readonly (readonly [key: string, tile: Tile, isOff?: boolean])[] = [
    ['sale', { label: 'New sale', icon: icons.receipt, ...saleOf(needs) }],
    ['rcpt', { label: 'Receive money', icon: icons.inn, form: 'rcpt' }],
    ['purchase', { label: 'Purchase', icon: icons.truck, go: 'quickpurchase' }, !moduleIsEnabled('purchasing')],
    ['pay', { label: 'Pay supplier', icon: icons.out, form: 'pay' }],
    ['expense', { label: 'Expense', icon: icons.wallet, go: 'quickexpense' }],
    ['customer', { label: 'Add customer', icon: icons.users, form: 'customer' }],
    ['supplier', { label: 'Add supplier', icon: icons.store, form: 'supplier' }],
    ['stock', { label: 'Inventory item', icon: icons.box, form: 'item' }, !merchantHasModule('inventory')],
  ];
  return tiles.map(([key, tile, isOff]) => (isOff || !dailyMayCreate(key) ? '' : tileMarkup(tile))).join('');
}

function bookkeeping(needs: BuildActionsNeeds): string {
  const role = needs.dailyRole();
  if (!BOOKKEEPERS.includes(role)) return '';
  const has = needsOf(needs);
  // A row has to pass both tests. For an accountant only New Account is left, the one row without
  // noAccountant; an owner without the pos module loses POS Sale but keeps Employee.
  const rows = MORE_ACTIONS.filter(
    ({ need, noAccountant }) => (!need || has[need]) && !(noAccountant && role === 'accountant'),
  );
  return html`${safeHtml(tileMarkup(JOURNAL) + tileMarkup(SPOKEN))}
    <details class="more-actions"><summary>${inMarkup('More actions')}</summary>
      <div class="qgrid">${safeHtml(rows.map((row) => tileMarkup(row)).join(''))}</div>
    </details>`;
}

/** For those who keep the book: the six things that happen to money, in English and Urdu. */
function entryTilesHtml(needs: BuildActionsNeeds): string {
  // The role alone decides here; dailyMayCreate is not asked.
  if (!BOOKKEEPERS.includes(needs.dailyRole())) return '';
  const tiles: readonly (readonly [urdu: string, tile: Tile])[] = [
    ['رقم ادا کی', { label: 'Paid money', icon: icons.out, form: 'payout' }],
    ['رقم وصول کی', { label: 'Received money', icon: icons.inn, form: 'payin' }],
    ['فروخت', { label: 'Sale', icon: icons.receipt, ...saleOf(needs) }],
    ['خریداری', { label: 'Purchase', icon: icons.truck, go: 'billsserver' }],
    ['منتقلی', { label: 'Transfer', icon: icons.swap, form: 'xfer' }],
    ['دیگر اندراج', { label: 'Other entry', icon: icons.edit, form: 'jv' }],
    ['آسان اندراج', { label: 'AI Entry', icon: icons.mic, form: 'aientry' }],
  ];
  return tiles.map(([urdu, tile]) => tileMarkup(tile, 'entry-tile', urdu)).join('');
}

/** The simple layout, in the words of the shop. */
function simpleActionsHtml(needs: BuildActionsNeeds): string {
  const { $, dailyMayCreate, moduleIsEnabled } = needs;
  const tiles: readonly (readonly [key: string, tile: Tile, isOff?: boolean])[] = [
    ['sale', { label: 'I sold', icon: icons.receipt, ...saleOf(needs) }],
    ['purchase', { label: 'I bought stock', icon: icons.truck, go: 'quickpurchase' }, !moduleIsEnabled('purchasing')],
    ['rcpt', { label: 'I received money', icon: icons.inn, form: 'rcpt' }],
    ['pay', { label: 'I paid money', icon: icons.out, form: 'pay' }],
    ['expense', { label: 'Shop expense', icon: icons.wallet, go: 'quickexpense' }],
  ];
  const shown = tiles.map(([key, tile, isOff]) => {
    if (isOff || !dailyMayCreate(key)) return '';
    return tileMarkup(tile, key === 'sale' ? 'q simple primary' : 'q simple');
  });
  const voice = $('#zarlenMic');
  // offsetParent is null while the microphone or an element around it has display: none, so "Say
  // it" is offered only where there is a visible microphone.
  const speaks = voice !== null && voice.offsetParent !== null;
  const say = html`<button type="button" class="q simple" data-say-it>${safeHtml(icons.mic)}<b>${inMarkup('Say it')}</b></button>`;
  return shown.join('') + (speaks ? say : '');
}

function tileMarkup(tile: Tile, kind = 'q', urdu = ''): string {
  // JOURNAL becomes data-sheet="jv", and POS Sale becomes data-go="pos". The attribute name passes
  // through safeHtml because it is part of the markup, while the target is handed over as a plain
  // value.
  const [action, target] = 'form' in tile ? ['data-sheet', tile.form] : ['data-go', tile.go];
  const second = urdu && html`<small lang="ur" data-no-i18n>${urdu}</small>`;
  return html`<button type="button" class="${kind}" ${safeHtml(action)}="${target}">
    ${safeHtml(tile.icon)}<b>${inMarkup(tile.label)}</b>${safeHtml(second)}
  </button>`;
}
