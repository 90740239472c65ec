import type { Page } from 'playwright-core';

export const toast = (page: Page, text: string | RegExp) =>
  page.locator('#toast.on').filter({ hasText: text }).waitFor();

/** The next time the book is stored, it fails. */
export const failNextSave = (page: Page) =>
  page.evaluate(() => {
    const book = globalThis.ZarlenDB?.db;
    if (!book) throw new Error('No book is open');
    const { flush } = book;
    book.flush = async () => {
      book.flush = flush;
      return false;
    };
  });
