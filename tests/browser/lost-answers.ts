import type { Page } from 'playwright-core';

/** The server takes the first such write, and its answer never comes. Gives what was sent, for a look at the repeats. */
export async function cutFirstAnswer(page: Page, path: string | RegExp, method = 'POST'): Promise<(string | null)[]> {
  const sent: (string | null)[] = [];
  await page.route(path, async (route) => {
    if (route.request().method() !== method) return route.continue();
    sent.push(route.request().postData());
    if (sent.length > 1) return route.continue();
    await route.fetch();
    return route.abort();
  });
  return sent;
}
