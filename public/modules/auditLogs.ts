/*
 * Runs the screen of the audit log. It draws the form with the filters this tab has kept, then a
 * register reads and draws the trail whenever it is loaded. Form and pager don't pass anything to
 * the register: they set `filters` and `wanted`, which its `read` looks up, and then load it. What
 * came back is kept in `shown`, from which the next turn of the page is counted.
 */
import { serveActions } from '../components/actions.ts';
import { definePage, type Page } from '../components/page.ts';
import { openRegister } from '../components/register.ts';
import { part } from '../core/part.ts';
import { tell } from '../core/phrases.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { sessionKeys } from '../shared/storage-keys.ts';
import { failureMarkup, pagesMarkup, TRAIL, trailMarkup } from './audit/markup.ts';
import {
  type Facets,
  NO_FILTERS,
  PAGE_SIZE,
  readFacets,
  readTrail,
  type TrailFilters,
  type TrailPage,
} from './audit/trail.ts';

/** Who did what in the business, and when: by what, by whom and in which days. */
export const auditLogsPage = definePage(async (page) => {
  const { root } = page;
  const kept = keptFilters();
  let filters = kept.read();
  root.innerHTML = trailMarkup(await facetsOf(page), filters, globalThis.__ZARLEN_ME__?.userId);

  const note = part(root, '[data-from-copy]');
  const pages = part(root, '[data-trail-pages]');
  /** Where the shown page begins. One that couldn't be read leaves it. */
  let shown: Pick<TrailPage, 'offset' | 'limit' | 'count'> = { offset: 0, limit: PAGE_SIZE, count: 0 };
  // What the next reading asks for, while `shown` is what the last successful one brought. They
  // differ during a reading and after a failed one.
  let wanted = 0;

  const trail = openRegister<TrailPage>(page, part(root, '[data-trail]'), {
    read: () => readTrail(page, filters, wanted),
    draw: TRAIL.draw,
    empty: () => ({ icon: 'shield', title: 'No audit log entries found.' }),
    failure(place, error) {
      // The pager stays in reach after a failure, so the person can turn to another page, counted
      // from the last one that was read.
      pages.hidden = false;
      page.toast(['Failed to load audit logs: {reason}', { reason: reasonOf(error) }], 'error');
      TRAIL.drawMessage(place, failureMarkup(error));
    },
    about(found) {
      // Without a result the earlier place is kept, and the pager is hidden below.
      shown = found ?? shown;
      // It would count entries that aren't there yet.
      pages.hidden = !found;
      pages.innerHTML = pagesMarkup(shown);
      note.hidden = !found?.isFromCopy;
      if (found?.isFromCopy) tell(note, [FROM_COPY, { count: found.limit }]);
    },
  });
  const turn = async (offset: number) => {
    // Set before the load, because `read` takes it from there.
    wanted = offset;
    await trail.load();
  };

  part(root, 'form').addEventListener('submit', (event) => {
    event.preventDefault();
    const typed = new FormData(event.target as HTMLFormElement);
    // New filters make another list, in which the old offset means nothing; hence the return to
    // the first page.
    filters = filtersOf((name) => typed.get(name));
    kept.write(filters);
    void turn(0);
  });
  serveActions(page, pages, {
    // Never before the start: from offset 30 with a limit of 50 it goes to 0, not to -20.
    before: () => turn(Math.max(0, shown.offset - shown.limit)),
    after: () => turn(shown.offset + shown.limit),
  });
  await trail.load();
});

const FROM_COPY =
  'Filtered on this device from the saved copy of the latest {count} entries. Reconnect to search the whole log.';

const filtersOf = (read: (name: string) => unknown): TrailFilters => {
  // Takes the known names alone and makes a trimmed text of each value. A field that is missing
  // from the form, or from what an earlier visit left, becomes empty.
  const chosen = Object.keys(NO_FILTERS).map((name) => [name, String(read(name) ?? '').trim()]);
  return { ...NO_FILTERS, ...Object.fromEntries(chosen) };
};

/** They stay with this tab, for this person in this business. */
function keptFilters() {
  const { session } = browserPlatform().storage;
  const key = sessionKeys.auditFilters(globalThis.ZarlenTenantSession?.context() ?? { tenantId: '', userId: '' });
  return {
    read() {
      // What was kept may be absent or no object at all, and `Reflect.get` throws on such a value.
      const left = session.readJson(key);
      return filtersOf((name) => (left instanceof Object ? Reflect.get(left, name) : ''));
    },
    write: (filters: TrailFilters) => void session.write(key, JSON.stringify(filters)),
  };
}

/** Reads by what the trail can be filtered. If that fails, the trail is shown all the same. */
async function facetsOf(page: Page): Promise<Facets> {
  try {
    return readFacets(await page.get('/audit-logs/facets'));
  } catch {
    // Should the page have been left meanwhile, this is where it ends; otherwise the lists stay
    // empty and the trail can still be read.
    page.assertActive();
    return { entityTypes: [], actions: [], userIds: [], emails: new Map() };
  }
}
