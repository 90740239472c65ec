import type { Page } from 'playwright-core';

/**
 * From now on the device's storage says what was left unfinished only once `shown` is on the page, and which sale is open only when it
 * is asked again.
 */
export const answerAfter = (page: Page, shown: string): Promise<void> =>
  page.evaluate((selector) => {
    const drafts = ZarlenCommandDrafts;
    if (!drafts) throw new Error('Nothing keeps drafts');
    const busy = new Set(['till-open-bill', 'offline-sale-draft']);
    const loadCommandState: typeof drafts.loadCommandState = async (id) => {
      while (!document.querySelector(selector)) await new Promise((resolve) => setTimeout(resolve, 50));
      if (busy.delete(id)) throw new Error('The storage is busy');
      return drafts.loadCommandState(id);
    };
    Object.defineProperty(globalThis, 'ZarlenCommandDrafts', { value: { ...drafts, loadCommandState } });
  }, shown);
