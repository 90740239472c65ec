/*
 * Draws the integrations page from four server readings, each with its own section. load() starts
 * them together, waits for all of them and then fills the sections in one go; a reading that fails
 * becomes a message in its place and leaves the others alone. It runs on opening, on refresh and
 * when the connection comes or goes, and is handed to the dialogs that create or revoke a key. A
 * shared counter decides which of several overlapping loads may draw.
 */
import { serveActions } from '../components/actions.ts';
import { definePage, fromServer } from '../components/page.ts';
import { part } from '../core/part.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { html, isOffline } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { refuse } from '../services/answers/answer-reading.ts';
import {
  readCredentials,
  readDeliveries,
  readEndpoints,
  readIntegrationHealth,
} from '../services/integration-management-contract.ts';
import { ApiError } from '../shared/api-error.ts';
import { listen } from '../shared/events.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { guideMarkup, serveGuide } from './integrations/guide.ts';
import {
  add,
  drawCredentials,
  drawDeliveries,
  drawEndpoints,
  healthMarkup,
  pageMarkup,
  type SectionName,
} from './integrations/markup.ts';
import { openNewKey } from './integrations/new-key.ts';
import { openRevocation } from './integrations/revoke-key.ts';

/** What other software may read here, and what it is told: only the server knows, so there is nothing offline. */
export const integrationsPage = definePage(async (page) => {
  const { root, signal } = page;
  root.innerHTML = pageMarkup(guideMarkup());
  serveGuide(page);

  const state = part(root, '[data-state]');
  const placeOf = (name: SectionName) => part(root, `[data-section="${name}"]`);
  let newest = 0;

  /** Gives what draws a section, of its answer or of why there is none. */
  async function read<Told>(
    path: string,
    reader: (answer: unknown) => Told,
    draw: (place: HTMLElement, told: Told) => void,
  ) {
    // Failures are caught here and returned as something to draw. If one were thrown on,
    // Promise.all in load() would reject and the other three sections would stay unfilled.
    try {
      if (isOffline()) refuse('Reconnect to load current integration records.');
      const told = reader(await page.get(path));
      return { isRead: true, draw: (place: HTMLElement) => draw(place, told) };
    } catch (error) {
      const reason = failureOf(error);
      return {
        isRead: false,
        draw(place: HTMLElement) {
          add(place, html`<p class="report-error" role="alert">${inMarkup(reason)}</p>`);
        },
      };
    }
  }

  async function load(): Promise<void> {
    if (!page.active()) return;
    newest += 1;
    // Each load keeps its own number. When a later one has begun, the earlier finds the numbers
    // unequal after its wait and draws nothing, so old answers can't cover newer ones.
    const own = newest;
    tell(state, 'Loading current integration records…');
    // Read once, so that the keys are all judged expired or active by the same moment.
    const now = browserPlatform().clock.now();
    // The readings start as this object is built and run side by side. `satisfies` makes the
    // compiler ask for one per section.
    const sections = Object.entries({
      health: read('/integrations/health', readIntegrationHealth, (place, counts) => {
        add(place, healthMarkup(counts));
      }),
      credentials: read('/integrations/credentials', readCredentials, (place, rows) =>
        drawCredentials(place, rows, now),
      ),
      endpoints: read('/webhooks', readEndpoints, drawEndpoints),
      deliveries: read('/webhooks/deliveries?limit=20', readDeliveries, drawDeliveries),
    } satisfies Record<SectionName, unknown>);
    const found = await Promise.all(sections.map(async ([name, reading]) => [name, await reading] as const));
    if (own !== newest || !page.active()) return;
    for (const [name, { draw }] of found) {
      const place = placeOf(name as SectionName);
      place.removeAttribute('data-coming');
      // Keeps the heading and drops the rest, because the drawing functions append: without this a
      // refresh would pile up rows.
      place.replaceChildren(part(place, 'h2'));
      draw(place);
    }
    // One successful section is enough for the note. If all four failed, their own messages say so
    // and this line is emptied.
    const isAnyRead = found.some(([, { isRead }]) => isRead);
    tell(state, isAnyRead ? 'Last loaded server data. Refresh for current status.' : '');
  }

  serveActions(page, root, {
    create: () => openNewKey(page, load),
    refresh: load,
    revoke: (id) => openRevocation(page, id, load),
  });
  // Going offline loads as well, so that the sections don't go on showing records as current. The
  // signal removes both listeners.
  for (const event of ['online', 'offline'] as const) listen(window, event, () => void load(), { signal });
  await load();
}, fromServer);

/**
 * 401 and 403 have fixed words. For anything else the reason of the error is used, or a general
 * sentence if that is empty.
 */
function failureOf(error: unknown): string {
  const status = error instanceof ApiError ? error.status : undefined;
  if (status === 403) return 'Access restricted for your role';
  return status === 401 ? 'Sign in again' : reasonOf(error) || 'Integration data unavailable';
}
