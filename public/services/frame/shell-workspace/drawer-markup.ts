/*
 * Writes the fixed frame of the side drawer as one string of HTML, from the close button down to
 * the foot with the state of the sync. The lists of pages and the menu groups are mapped through
 * small templates and joined into it. Other code finds the elements by their ids, classes and data
 * attributes, for instance `#workspaceNavClose`, so a name changed here has to change there too.
 */
import { MENU_GROUPS } from '../../../shared/pages.ts';
import { glyph, iconOf } from './icons.ts';
import { named, word } from './words.ts';

/**
 * The page is an id for attributes and icons, the label the untranslated text. They needn't agree:
 * 'invoices' reads 'Sales' and 'parties' reads 'Khata'.
 */
type Way = readonly [page: string, label: string];

/** Fixed ways to the pages of every day. */
const TILES: readonly Way[] = [
  ['dashboard', 'Dashboard'],
  ['invoices', 'Sales'],
  ['stock', 'Stock'],
  ['parties', 'Khata'],
  ['reports', 'Reports'],
  ['settings', 'Settings'],
];

/** Offered when nothing matches a search. */
const SUGGESTIONS: readonly Way[] = [
  ['stock', 'Stock'],
  ['parties', 'Khata'],
  ['sync', 'Sync & Backup'],
];

/**
 * The menu from top to bottom, still without its entries and what the shell writes into it. Nothing from outside passes
 * through here, so nothing is escaped.
 */
export const drawerMarkup = () => `
  <div class="workspace-head">
    <button type="button" class="tb-btn" id="workspaceNavClose" ${named('Close navigation')}>${glyph('x')}</button>
  </div>
  <button type="button" class="biz-chip workspace-biz-switch" aria-haspopup="dialog">
    ${glyph('store')}<span class="sr-only" data-i18n="Choose business">Choose business</span>
    ${glyph('chevron', { size: 16, kind: 'workspace-chevron' })}
  </button>
  ${search()}
  <button type="button" class="btn" id="workspaceProfessional" data-i18n="Switch to Professional view" hidden></button>
  <div class="workspace-pins" role="group" ${named('Quick access')}>${TILES.map(tile).join('')}</div>
  <nav class="workspace-nav-list" ${named('Screens')}>${MENU_GROUPS.map(group).join('')}</nav>
  <div class="workspace-empty" role="status" hidden>
    <p>${word('No screens match')} “<bdi></bdi>”</p>
    <p>${word('Try')} ${SUGGESTIONS.map(suggestion).join(' ')}</p>
  </div>
  <div class="workspace-foot">
    <i aria-hidden="true"></i>
    <p><b data-i18n="Online">Online</b><span hidden> · </span><span></span></p>
    <button type="button" class="btn" id="workspaceSyncNow" aria-busy="false" data-i18n="Sync now">Sync now</button>
    <p class="workspace-version"></p>
  </div>`;

/**
 * The label finds its field through the id, so `for` and `id` have to change together. The clear
 * button and the line of matches start hidden, as nothing has been typed yet.
 */
const search = () => `
  <div class="workspace-search">
    <label class="sr-only" for="workspaceMenuSearch" data-i18n="Search navigation">Search navigation</label>
    ${glyph('search', { size: 18 })}
    <input type="search" id="workspaceMenuSearch" autocomplete="off" enterkeyhint="go" aria-controls="side"
      placeholder="Search menu…" data-i18n-placeholder="Search menu…">
    <button type="button" class="workspace-search-clear" ${named('Clear search')} hidden>
      ${glyph('x', { size: 18 })}
    </button>
  </div>
  <p class="workspace-matches" role="status" hidden><b></b> <span></span></p>`;

/**
 * The icon is looked up by the page, so a tile needs no more than its id and label; `data-pin`
 * keeps the page it stands for.
 */
const tile = ([page, label]: Way) =>
  `<button type="button" class="workspace-pin" data-pin="${page}">${glyph(iconOf(page))}${word(label)}</button>`;

/**
 * The label is all that the button holds, so the translation key can sit on the button itself. In
 * a tile, which has a glyph too, `word` writes the label apart.
 */
const suggestion = ([page, label]: Way) =>
  `<button type="button" class="workspace-menu-suggestion" data-suggest="${page}" data-i18n="${label}">${label}</button>`;

/**
 * `data-group-name` keeps the untranslated name, which stays the same when the visible one is
 * translated. The count is left empty here, and the button for the rest begins as not expanded.
 */
const group = ({ name, key, icon }: (typeof MENU_GROUPS)[number]) => `
  <details class="workspace-group" data-group="${key}" data-group-name="${name}">
    <summary>
      ${glyph(icon, { size: 16 })}<span class="workspace-group-name" data-i18n="${name}">${name}</span>
      <span class="workspace-group-count" aria-hidden="true"></span>
      ${glyph('chevron', { size: 16, kind: 'workspace-chevron' })}
    </summary>
    <button type="button" class="workspace-rest" aria-expanded="false">
      ${word('More')}${glyph('chevron', { size: 16, kind: 'workspace-chevron' })}
    </button>
  </details>`;
