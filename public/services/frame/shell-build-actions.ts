/*
 * Fills the create sheet: the entry tiles in #entryTiles, the other actions in #qgrid, and its
 * title and note. buildActions reads role, modules and settings anew at each call and replaces the
 * whole content. The simple layout shows one short list; in the full one, dailyActions leaves out
 * what entryTiles has already, and bookkeeping leaves out what either of them shows. Tiles only
 * carry a data attribute that names a form or a page; no click is handled here.
 */
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { publish } from '../../shared/publish.ts';
import { keepsBooks } from '../../shared/roles.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import type { FormKind } from '../forms/shell-form-runtime.ts';
import { icons } from '../shell-assets/icons.ts';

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
 * The label is the phrase shown and also one of the two things by which isNotAmong recognises a
 * double, so renaming a tile can make another one appear or vanish.
 */
type Tile = Opens & { readonly label: string; readonly icon: string };

/** Money that comes in falls into the till, and what is paid leaves it. The kit names the arrows for goods. */
export const moneyIcons = { in: icons.out, out: icons.inn };
const { in: RECEIVED, out: PAID } = moneyIcons;

const JOURNAL: Tile = { label: 'Journal Entry', icon: icons.book, form: 'jv' };
const SPOKEN: Tile = { label: 'AI / Voice Entry', icon: icons.mic, form: 'aientry' };

/** Each with what it needs of the business. */
const MORE_ACTIONS: readonly (Tile & {
  /**
   * A key of what needsOf returns, so a misspelt one doesn't compile. A row without it depends on
   * no module or setting.
   */
  readonly need?: keyof ReturnType<typeof needsOf>;
  /**
   * Keeps the row from the role accountant, for whom New Account is the only row of this list that
   * can be left.
   */
  readonly noAccountant?: true;
})[] = [
  { label: 'POS Sale', icon: icons.store, go: 'pos', need: 'pos', noAccountant: true },
  { label: 'New Purchase', icon: icons.inn, form: 'grn', need: 'grn', noAccountant: true },
  { label: 'Goods Dispatch', icon: icons.truck, form: 'gdn', need: 'gdn', noAccountant: true },
  { label: 'New Account', icon: icons.book, form: 'account' },
  { label: 'Stock item', icon: icons.box, form: 'item', need: 'stock', noAccountant: true },
  { label: 'Value stock', icon: icons.scale, form: 'itemcost', noAccountant: true },
  { label: 'Fixed Asset', icon: icons.archive, form: 'asset', need: 'assets', noAccountant: true },
  { label: 'Employee', icon: icons.users, form: 'employee', need: 'employees', noAccountant: true },
];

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
      if (!grid || !entries) return;
      const isSimple = needs.phoneSimple();
      // Has to be filled before the title is chosen below, which looks at whether it has a child.
      entries.innerHTML = isSimple ? '' : entryTilesHtml(needs);
      grid.innerHTML = isSimple ? simpleActionsHtml(needs) : tilesMarkup(dailyActions(needs)) + bookkeeping(needs);
      // Without a tile the markup is an empty string and the grid has no child. In the full layout
      // this doesn't happen to roles that keep books, as bookkeeping then returns at least its
      // More actions block.
      if (!grid.firstChild) tell(grid, 'Your role can’t enter anything here.');
      tell($('#createSheet h4'), isSimple || entries.firstChild ? 'What happened?' : 'Quick add');
      tell(
        $('#createSub'),
        S.online
          ? 'Connected — new records post to the server straight away.'
          : 'Offline: what you enter is kept here and uploaded later.',
      );
    },
);

export const installBuildActions = () => publish('DodevaVhellBuildActions', buildActionsModule);

function needsOf({ S, merchantHasModule, moduleIsEnabled }: BuildActionsNeeds) {
  const stock = merchantHasModule('inventory');
  return {
    pos: merchantHasModule('pos'),
    stock,
    grn: moduleIsEnabled('purchasing') && S.biz !== 'service' && (S.biz === 'retail' || S.grn),
    gdn: stock && S.gdn,
    // What nobody could open again, and no month's run would count, isn't entered.
    assets: moduleIsEnabled('advanced-accounting'),
    employees: moduleIsEnabled('payroll'),
  };
}

/**
 * Returns only the target, to be spread into tiles with different labels, so that the sale tile of
 * each layout leads to the same place.
 */
const saleOf = ({ merchantHasModule }: BuildActionsNeeds): Opens => ({
  go: merchantHasModule('pos') ? 'pos' : 'salesnew',
});

function dailyActions(needs: BuildActionsNeeds): readonly Tile[] {
  const { dailyMayCreate, moduleIsEnabled, merchantHasModule } = needs;
  const tiles: readonly (readonly [key: string, tile: Tile, isOff?: boolean])[] = [
    ['sale', { label: 'New sale', icon: icons.receipt, ...saleOf(needs) }],
    ['rcpt', { label: 'Receive money', icon: RECEIVED, form: 'rcpt' }],
    ['purchase', { label: 'Purchase', icon: icons.truck, go: 'quickpurchase' }, !moduleIsEnabled('purchasing')],
    ['pay', { label: 'Pay supplier', icon: PAID, form: 'pay' }],
    ['expense', { label: 'Expense', icon: icons.wallet, go: 'quickexpense' }],
    ['customer', { label: 'Add customer', icon: icons.users, form: 'customer' }],
    ['supplier', { label: 'Add supplier', icon: icons.store, form: 'supplier' }],
    ['stock', { label: 'Inventory item', icon: icons.box, form: 'item' }, !merchantHasModule('inventory')],
  ];
  // For those who keep books, New sale is dropped because Sale has the same target, and Purchase
  // because the label is the same, although one leads to quickpurchase and the other to
  // billsserver. Receive money stays, as rcpt and payin are different forms. For other roles
  // entryTiles is empty and nothing is dropped.
  const isNew = isNotAmong(entryTiles(needs));
  return tiles.filter(([key, tile, isOff]) => !isOff && dailyMayCreate(key) && isNew(tile)).map(([, tile]) => tile);
}

function bookkeeping(needs: BuildActionsNeeds): string {
  const role = needs.dailyRole();
  if (!keepsBooks(role)) return '';
  const has = needsOf(needs);
  // Compares with what is really shown, not with all that could be: Stock item is left out while
  // Inventory item is among the daily tiles, but can appear where dailyMayCreate refuses the key
  // stock.
  const isNew = isNotAmong([...entryTiles(needs), ...dailyActions(needs)]);
  const rows = MORE_ACTIONS.filter(
    (row) => (!row.need || has[row.need]) && !(row.noAccountant && role === 'accountant') && isNew(row),
  );
  return html`${safeHtml(tilesMarkup([JOURNAL, SPOKEN].filter(isNew)))}
    <details class="more-actions"><summary>${inMarkup('More actions')}</summary>
      <div class="qgrid">${safeHtml(tilesMarkup(rows))}</div>
    </details>`;
}

/** For those who keep the book: the six things that happen to money, in English and Urdu. */
function entryTiles(needs: BuildActionsNeeds): readonly (Tile & { readonly urdu: string })[] {
  if (!keepsBooks(needs.dailyRole())) return [];
  return [
    { urdu: 'رقم ادا کی', label: 'Paid money', icon: PAID, form: 'payout' },
    { urdu: 'رقم وصول کی', label: 'Received money', icon: RECEIVED, form: 'payin' },
    { urdu: 'فروخت', label: 'Sale', icon: icons.receipt, ...saleOf(needs) },
    { urdu: 'خریداری', label: 'Purchase', icon: icons.truck, go: 'billsserver' },
    { urdu: 'منتقلی', label: 'Transfer', icon: icons.swap, form: 'xfer' },
    { urdu: 'دیگر اندراج', label: 'Other entry', icon: icons.edit, form: 'jv' },
    { urdu: 'آسان اندراج', label: 'AI Entry', icon: icons.mic, form: 'aientry' },
  ];
}

const entryTilesHtml = (needs: BuildActionsNeeds) =>
  entryTiles(needs)
    .map((tile) => tileMarkup(tile, 'entry-tile', tile.urdu))
    .join('');

/** Leaves out tiles that have the name or the target of another one. */
function isNotAmong(tiles: readonly Tile[]): (tile: Tile) => boolean {
  // A form and a page are compared by name alone, so a form and a page both called item would
  // count as one target.
  const targetOf = (tile: Tile) => ('form' in tile ? tile.form : tile.go);
  return (tile) => !tiles.some((other) => other.label === tile.label || targetOf(other) === targetOf(tile));
}

/** The simple layout, in the words of the shop. */
function simpleActionsHtml(needs: BuildActionsNeeds): string {
  const { $, dailyMayCreate, moduleIsEnabled } = needs;
  const tiles: readonly (readonly [key: string, tile: Tile, isOff?: boolean])[] = [
    ['sale', { label: 'I sold', icon: icons.receipt, ...saleOf(needs) }],
    ['purchase', { label: 'I bought stock', icon: icons.truck, go: 'quickpurchase' }, !moduleIsEnabled('purchasing')],
    ['rcpt', { label: 'I received money', icon: RECEIVED, form: 'rcpt' }],
    ['pay', { label: 'I paid money', icon: PAID, form: 'pay' }],
    ['expense', { label: 'Shop expense', icon: icons.wallet, go: 'quickexpense' }],
  ];
  // A tile that isn't allowed becomes an empty string, so the joined text is empty if nothing is
  // left, and buildActions can say so.
  const shown = tiles.map(([key, tile, isOff]) => {
    if (isOff || !dailyMayCreate(key)) return '';
    return tileMarkup(tile, key === 'sale' ? 'q simple primary' : 'q simple');
  });
  // This layout shows no such button, but hidden it is only from whoever may not use it.
  const speaks = $('#zarlenMic')?.hidden === false;
  // Added only if the microphone button exists and isn't hidden; a missing one gives undefined
  // above, which isn't false.
  const say = html`<button type="button" class="q simple" data-say-it>${safeHtml(icons.mic)}<b>${inMarkup('Say it')}</b></button>`;
  return shown.join('') + (speaks ? say : '');
}

const tilesMarkup = (tiles: readonly Tile[]) => tiles.map((tile) => tileMarkup(tile)).join('');

function tileMarkup(tile: Tile, kind = 'q', urdu = ''): string {
  // A tile has either a form or a page, and that picks the attribute: the form pay is put in
  // data-sheet, the page pos in data-go.
  const [action, target] = 'form' in tile ? ['data-sheet', tile.form] : ['data-go', tile.go];
  const second = urdu && html`<small lang="ur" data-no-i18n>${urdu}</small>`;
  return html`<button type="button" class="${kind}" ${safeHtml(action)}="${target}">
    ${safeHtml(tile.icon)}<b>${inMarkup(tile.label)}</b>${safeHtml(second)}
  </button>`;
}
