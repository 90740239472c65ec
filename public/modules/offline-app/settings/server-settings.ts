import { fmt } from '../../../core/fmt.ts';
import { type Settings, state } from '../../../core/state.ts';
import { offlineSalesContext } from '../../../services/offline/offline-sales-caches.ts';
import { keptLetterhead } from '../../../services/papers/reviewed-letterhead.ts';
import { adoptSettings, keptMoneyLook } from '../../../services/settings/business-settings.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** What the server settles for the whole business. */
export interface ServerSettingsFunctions {
  /** Takes over what the server says of the settings; belongs after every reading of them. */
  adoptSettings(settings: Settings): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ServerSettingsFunctions {}
}

export function installServerSettings({ S, platform, callIfThere }: Shell): ServerSettingsFunctions {
  const { page } = platform;
  function adopt(settings: Settings): void {
    const before = fmt.money(1);
    adoptSettings(platform, settings);
    // Amounts are written in another way now.
    if (fmt.money(1) !== before) callIfThere('bookChanged');
  }
  listen(page, 'zarlen:book-ready', () => {
    try {
      // The book may have been saved before the business got its present name, or its amounts their look.
      adopt({ ...offlineSalesContext().settings, ...keptMoneyLook(platform), business_name: S.tenant });
    } catch {
      // The book has none yet; they come with the first answer.
    }
  });
  listen(page, 'zarlen:business-settings', ({ business_name: name }) => {
    if (typeof name !== 'string' || !name || name === S.tenant) return;
    S.tenant = name;
    callIfThere('apply');
  });
  listen(page, 'zarlen:tenant-reset', () => {
    state.settings = {};
  });
  listen(page, 'zarlen:tenant-active', () => {
    state.settings = { ...state.settings, ...keptMoneyLook(platform) };
  });
  return {
    adoptSettings(settings) {
      adopt(settings);
      // A device that can sell without a connection can give a receipt, too.
      keptLetterhead(platform.storage.local)?.save(settings);
      const { timezone } = settings;
      if (typeof timezone === 'string' && timezone) globalThis.ZarlenUploader?.followTimeZone(timezone);
    },
  };
}
