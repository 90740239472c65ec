import type { Page } from 'playwright-core';

/** From now on the device's storage says what was left unfinished only once `shown` is on the page. */
export const answerAfter = (page: Page, shown: string): Promise<void> =>
  page.evaluate((selector) => {
    const drafts = ZarlenCommandDrafts;
    if (!drafts) throw new Error('Nothing keeps drafts');
    const loadCommandState: typeof drafts.loadCommandState = async (id) => {
      while (!document.querySelector(selector)) await new Promise((resolve) => setTimeout(resolve, 50));
      return drafts.loadCommandState(id);
    };
    Object.defineProperty(globalThis, 'ZarlenCommandDrafts', { value: { ...drafts, loadCommandState } });
  }, shown);
