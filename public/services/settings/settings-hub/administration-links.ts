/*
 * Repeats the administration entries of the shell's menu as grouped buttons on a settings screen.
 * The menu stays the one source: each refresh reads which entries it offers, and a button passes
 * its press on to the entry it was made from. Changes in the menu and two session events trigger a
 * refresh, until the signal ends both.
 */
import { element } from '../../../core/element.ts';
import { say } from '../../../core/phrases.ts';
import { listen } from '../../../shared/events.ts';

/** The last one takes every page that the others don't name. */
const ADMIN_SECTIONS: readonly (readonly [title: string, ...pages: string[]])[] = [
  ['Your business', 'settings', 'setup', 'capabilities', 'systemsettings'],
  ['People and security', 'users', 'controls', 'audit'],
  ['Data and sync', 'sync', 'conflicts'],
  ['Developer tools', 'integrations'],
  ['More'],
];

interface Link {
  readonly entry: HTMLButtonElement;
  readonly page: string;
  readonly name: string;
  /** How the page opens, such as "online". */
  readonly tag: string;
}

/** Ways to the administration screens: those of the shell's menu, which alone knows what the person may open. */
export function mountAdministrationLinks(host: HTMLElement, bar: HTMLElement, signal: AbortSignal): void {
  const side = document.querySelector('#zarlenRoot #side');
  // On the staff's pages the shell's menu exists as well, but leads nowhere.
  if (!side || globalThis.DodevaVhell?.owns === false) return;
  const region = element('nav', { class: 'settings-links', 'aria-label': 'Settings and Administration', hidden: '' });
  bar.after(region);
  let drawn = '';

  function refresh(): void {
    const links = globalThis.ZarlenTenantSession?.context() ? readMenu() : [];
    region.hidden = links.length === 0;
    // Changes in the menu often leave the links as they were. Comparing this text avoids replacing
    // the buttons then, which would take the focus from one in use.
    const signature = links.map(({ page, name, tag }) => [page, name, tag].join('\n')).join('\0');
    if (region.hidden || signature === drawn) return;
    drawn = signature;
    const sections = ADMIN_SECTIONS.map(([title, ...pages], at) => {
      const isLast = at === ADMIN_SECTIONS.length - 1;
      // A page such as "audit" goes to the section that names it; one that no section names goes
      // to the last, so no offered entry is dropped.
      const own = links.filter(({ page }) => (isLast ? !isNamed(page) : pages.includes(page)));
      return { title, buttons: own.map(buttonFor) };
    });
    region.replaceChildren(
      ...sections
        .filter(({ buttons }) => buttons.length > 0)
        .map(({ title, buttons }) =>
          element('section', {}, element('h2', { 'data-i18n': title }, say(title)), ...buttons),
        ),
    );
  }

  function readMenu(): Link[] {
    const heading = side?.querySelector('[data-i18n="Administration"]');
    // The group is found by its attribute or else through its heading. With neither, the list is
    // empty and the region stays hidden.
    const group = side?.querySelector('[data-group="system"]') ?? heading?.closest('.workspace-group');
    const entries = [...(group?.querySelectorAll<HTMLButtonElement>('.nav') ?? [])];
    // Leaves out the entry of the page this host lies in, which would only lead back here.
    return entries.filter((entry) => isOffered(entry) && host.closest(`#p-${entry.dataset.go}`) === null).map(linkOf);
  }

  function buttonFor({ entry, name, tag }: Link): HTMLElement {
    const texts = [element('span', { 'data-i18n': name }, say(name))];
    if (tag) texts.push(element('small', { 'data-i18n': tag }, say(tag)));
    const button = element('button', { type: 'button', class: 'btn' }, ...texts);
    button.addEventListener('click', () => {
      // Checked again at the press, because the session or the entry may have changed since the
      // button was drawn.
      if (host.isConnected && globalThis.ZarlenTenantSession?.context() && isOffered(entry)) entry.click();
    });
    return button;
  }

  const watcher = new MutationObserver(refresh);
  // These are the attributes isOffered reads; a new condition there needs its attribute here, or
  // the links won't follow it.
  const attributeFilter = ['data-business-hidden', 'disabled', 'style', 'class', 'data-workspace-available'];
  watcher.observe(side, { subtree: true, childList: true, attributes: true, attributeFilter });
  signal.addEventListener('abort', () => watcher.disconnect());
  for (const event of ['zarlen:tenant-reset', 'zarlen:session-cleared'] as const) {
    listen(window, event, refresh, { signal });
  }
  refresh();
}

const isNamed = (page: string) => ADMIN_SECTIONS.some(([, ...pages]) => pages.includes(page));

/** `hidden` says nothing here: a search in the menu hides entries as well. */
function isOffered({ isConnected, dataset, disabled, classList, style }: HTMLButtonElement): boolean {
  // The two marks work in opposite ways: an entry without the availability mark isn't offered,
  // while one without the business mark isn't withheld.
  const isWithheld = classList.contains('hide') || style.display === 'none' || dataset.businessHidden === 'true';
  return isConnected && dataset.workspaceAvailable === 'true' && !disabled && !isWithheld;
}

function linkOf(entry: HTMLButtonElement): Link {
  const label = entry.querySelector<HTMLElement>('.nl');
  const tag = entry.querySelector<HTMLElement>('.mod-tag');
  // The translation key comes before the visible text, since buttonFor both translates it and
  // stores it as the key. An empty key falls through to the text as well.
  return {
    entry,
    page: entry.dataset.go ?? entry.dataset.workspaceAction ?? '',
    name: label?.dataset.i18n || label?.textContent || '',
    tag: tag?.dataset.i18n || tag?.textContent || '',
  };
}
