import { html } from '../../../core/markup.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';

/** What the blocks of the daily pages, which draw themselves, have in common. */
export interface DailyControlFunctions {
  /**
   * Gives a check that is true while the host is on the page, nothing newer was begun in it, and the business, the person
   * and the connection are those of now.
   */
  dailyWriteGuard(host: Element): () => boolean;
  /** The markup of a button whose action its page serves. */
  dailyButton(label: string, action: string, value?: string): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends DailyControlFunctions {}
}

export function installDailyControls({ S }: Shell): DailyControlFunctions {
  const latest = new WeakMap<Element, object>();
  return {
    dailyWriteGuard(host) {
      const own = {};
      latest.set(host, own);
      const owner = businessOwner(() => [S.cur, S.online]);
      return () => host.isConnected && latest.get(host) === own && owner.holds();
    },
    dailyButton: (label, action, value = '') =>
      html`<button type="button" class="btn" data-daily="${action}" data-value="${value}" data-i18n="${label}">${label}</button>`,
  };
}
