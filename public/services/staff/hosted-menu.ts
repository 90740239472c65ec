import type { IconName } from '../../core/icons.ts';
import { say } from '../../core/phrases.ts';
import { meantBy, PAGE_WORDS } from '../../shared/page-words.ts';
import { opensWith, PAGES, type PageId, type PagePath, TRADE_PAGES } from '../../shared/pages.ts';
import { worksAtCounter } from '../../shared/roles.ts';
import { moduleForRoute } from '../module-routes.ts';
import { enabledModules } from '../session/enabled-modules.ts';

/** The menu of the hosted front end, and what of it a role and a business get to see. */

interface Entry {
  readonly path: string;
  readonly label: string;
  readonly icon: IconName;
}

/** The pages' rows as they read for staff. */
const STAFF_PAGES = Object.values(PAGES).flatMap(({ path, staff, ...page }) =>
  path && staff ? [{ path, ...page, ...staff }] : [],
);

export const NAV: readonly Entry[] = STAFF_PAGES.filter(({ place }) => place).sort(
  ({ place: one = 0 }, { place: other = 0 }) => one - other,
);

/** Never for those who stand at the counter, whatever else their rights say. */
export const CASHIER_RESTRICTED_PATHS: ReadonlySet<string> = new Set(
  STAFF_PAGES.filter(({ notAtCounter }) => notAtCounter).map(({ path }) => path),
);

const pageAt = (path: string) => STAFF_PAGES.find((page) => page.path === path);

/** Those too that staff come to from another page only. */
const rightsAt = (path: string) => pageAt(path) ?? Object.values(PAGES).find((page) => page.path === path);

/** In the bottom bar of a phone. */
const TILL_BAR: readonly PagePath[] = ['/pos', '/sales/new', '/cashbook', '/inventory'];
const OFFICE_BAR: readonly PagePath[] = ['/dashboard', '/pos', '/sales/new', '/reorder', '/ledger'];

/** While the shell draws the page, nothing of the hosted front end may. */
export const shellOwnsPage = () => globalThis.DodevaVhell?.owns === true;

const isAtCounter = () => worksAtCounter(globalThis.__ZARLEN_ME__?.role);

export const isClosedToCounter = (path: string) => isAtCounter() && CASHIER_RESTRICTED_PATHS.has(path);

/** Whether this version of Zarlen has the page. What it lacks is offered nowhere. */
export const hasScreen = (path: string): boolean => Object.hasOwn(globalThis.ZarlenModules?.routes ?? {}, path);

/** Whether the address names a page that the person has. */
export function isOffered(hash: string): boolean {
  const [path = ''] = hash.replace(/^#/, '').split('?');
  return (
    !isEntrance(hash) && hasScreen(path) && opensWithModules(path) && !isClosedToCounter(path) && roleMayOpen(path)
  );
}

/** The pages on which somebody gets in. */
export const isEntrance = (hash: string): boolean => /^#\/(login|signup)\b/.test(hash);

/** Some may see no figures of the business, and some businesses sell without a till: they begin with their trade's page. */
export function firstPage(): string {
  const homes = isAtCounter() ? (['/pos', '/sales/new'] as const) : (['/dashboard'] as const);
  return `#${homes.find(isOffered) ?? bottomEntries()[0]?.path ?? offeredEntries()[0]?.path ?? homes[0]}`;
}

/** Whether the business uses the module of the page. As long as nobody knows, it does. */
export function routeIsEnabled(path: string): boolean {
  const module = moduleForRoute(path);
  return !module || (enabledModules()?.includes(module) ?? true);
}

/** Whether the page opens as far as its module goes: that of some is switched on there. */
export const opensWithModules = (path: string): boolean => routeIsEnabled(path) || pageAt(path)?.offersModule === true;

/** Whether the role's rights open the page. A slow policy never empties the menu. */
export function roleMayOpen(path: string): boolean {
  const page = rightsAt(path);
  const access = globalThis.ZarlenBusinessAccess;
  const policy = access?.snapshot();
  return !page || !access || !policy || opensWith({ may: access.may, permissions: policy.permissions }, page);
}

export const offeredEntries = () =>
  NAV.filter(({ path }) => hasScreen(path) && routeIsEnabled(path) && !isClosedToCounter(path) && roleMayOpen(path));

/** The pages that somebody may mean who types this, those first that are called so. */
export function pagesFor(text: string): readonly Entry[] {
  const term = text.trim().toLocaleLowerCase();
  const offered = STAFF_PAGES.filter(({ path }) => isOffered(path) && routeIsEnabled(path));
  const isNamed = ({ label }: Entry) => Number(`${label} ${say(label)}`.toLocaleLowerCase().includes(term));
  return meantBy(text, offered, ({ path, label }) => [label, say(label), ...namesAt(path)].join(' ')).toSorted(
    (one, other) => isNamed(other) - isNamed(one),
  );
}

/** One screen may be several pages of the shell. */
const namesAt = (path: string) =>
  Object.entries(PAGES).flatMap(([id, page]) =>
    page.path === path ? [page.label, PAGE_WORDS[id as PageId] ?? ''] : [],
  );

/** What a thumb reaches in one row, with the "+" for a new record. */
const BAR_PLACES = 5;
const TRADE_PATHS = new Set(TRADE_PAGES.map((page) => PAGES[page].path));

/**
 * The bar of a phone: first what the trade works with all day, then the usual pages, as far as the person has them, then the
 * rest of their menu. Nobody needs one for the one page that there is.
 */
export function bottomEntries(): readonly Entry[] {
  const menu = offeredEntries().map(({ path }) => path);
  const trade = menu.filter((path) => TRADE_PATHS.has(path as PagePath));
  const usual = (isAtCounter() ? TILL_BAR : OFFICE_BAR).filter((path) => isOffered(path));
  const places = usual.includes('/sales/new') ? BAR_PLACES : BAR_PLACES - 1;
  const paths = [...new Set([...trade.slice(0, 2), ...usual, ...trade, ...menu])].slice(0, places);
  const pages = paths.flatMap((path) => pageAt(path) ?? []);
  return pages.length > 1 ? pages.map(({ short, ...page }) => ({ ...page, label: short ?? page.label })) : [];
}
