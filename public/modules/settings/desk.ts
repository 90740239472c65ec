import type { Page } from '../../components/page.ts';
import { state } from '../../core.ts';
import { validators } from '../../services/response-validators.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { SettingsDesk } from './card.ts';

export async function openDesk(page: Page): Promise<SettingsDesk> {
  const take = (answer: unknown, name: string) => {
    state.settings = validators.requiredObject(answer, name, ['business_name']);
  };
  take(await page.get('/settings'), 'GET /settings');
  return {
    page,
    now: () => state.settings,
    value: (name) => String(state.settings[name] ?? ''),
    save: async (changes) => take(await page.put('/settings', changes), 'PUT /settings'),
  };
}

/** Stands in a card where the person's role may not see what it shows. */
export const NOT_FOR_ROLE = 'Not available for your role';

/** What a card shows beside the settings. Nothing where the role may not see it; any other failure fails the page. */
export async function readUnlessRefused<Value>(
  page: Page,
  path: string,
  read: (answer: unknown) => Value,
): Promise<Value | undefined> {
  try {
    return read(await page.get(path));
  } catch (error) {
    if (error instanceof ApiError && error.status === 403) return undefined;
    throw error;
  }
}
