import type { Page } from 'playwright-core';

export const toast = (page: Page, text: string | RegExp) =>
  page.locator('#toast.on').filter({ hasText: text }).waitFor();

/** The next time an entry or a payment made without the server is stored, that fails. The book is also stored for other reasons. */
export const failNextSave = (page: Page) =>
  page.evaluate(() => {
    const book = globalThis.ZarlenDB?.db;
    if (!book) throw new Error('No book is open');
    const { flush } = book;
    const waiting = () =>
      Promise.all(
        (['journal', 'payment'] as const).map((kind) => ZarlenLocalJournalRecovery?.pendingLocalJournal(kind)),
      );
    book.flush = async () => {
      if (!(await waiting()).some(Boolean)) return flush.call(book);
      book.flush = flush;
      return false;
    };
  });
