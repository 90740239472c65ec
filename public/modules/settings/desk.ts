/*
 * Loads the business settings for a page and hands its cards one shared object to read and save
 * them through. The first read and later saves pass through the same step, which checks the
 * answer, keeps it as current and adopts it on the platform, so cards see what the server
 * answered, not what was typed.
 */
import type { Page } from '../../components/page.ts';
import type { Settings } from '../../core/state.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { validators } from '../../services/response-validators.ts';
import { adoptSettings } from '../../services/settings/business-settings.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { SettingsDesk } from './card.ts';
import { mayChangeSettings } from './read-only.ts';

export async function openDesk(page: Page): Promise<SettingsDesk> {
  let now: Settings = {};
  const take = (answer: unknown, name: string) => {
    now = validators.requiredObject(answer, name, ['business_name']);
    adoptSettings(browserPlatform(), now);
  };
  take(await page.get('/settings'), 'GET /settings');
  return {
    page,
    mayChange: mayChangeSettings(),
    now: () => now,
    // A missing setting reads as '' and a number as text: 1 becomes '1', which the switches
    // compare with.
    value: (name) => String(now[name] ?? ''),
    save: async (changes) => take(await page.put('/settings', changes), 'PUT /settings'),
  };
}

/** What a card shows beside the settings. Nothing where the role may not see it; any other failure fails the page. */
export async function sectionRead<Value>(
  page: Page,
  path: string,
  read: (answer: unknown) => Value,
): Promise<Value | undefined> {
  const access = globalThis.ZarlenBusinessAccess;
  if (access?.snapshot() && !access.may('GET', path)) return undefined;
  try {
    return read(await page.get(path));
  } catch (error) {
    if (error instanceof ApiError && error.status === 403) return undefined;
    throw error;
  }
}
