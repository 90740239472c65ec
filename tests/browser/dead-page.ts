import type { Page } from 'playwright-core';

/** From now on no save of the book ends: each answer asks the store again. The body is marked `data-saving` once one has begun. */
export const stallSaves = (page: Page) =>
  page.evaluate(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (value, key) {
      if (this.transaction.db.name !== 'dodevav-canonical') return put.call(this, value, key);
      const goOn = () => {
        this.count().onsuccess = goOn;
      };
      goOn();
      document.body.dataset.saving = '';
      return put.call(this, value, key);
    };
  });

/** Ends the page as a dead battery would. */
export async function kill(page: Page): Promise<void> {
  const line = await page.context().newCDPSession(page);
  const dead = page.waitForEvent('crash');
  line.send('Page.crash').catch(() => {});
  await dead;
  await page.close();
}
