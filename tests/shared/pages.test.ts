/*
 * Holds the page table against the staff menu and the server's access rules, so that a page cannot
 * be listed with a clashing path or with requests that its own module does not permit.
 */
import { expect, test } from 'vitest';
import { BY_ID } from '../../packages/accounting-core/modules.ts';
import { PAGES, type PageRow } from '../../public/shared/pages.ts';
import { checkAccess } from '../../server/business/access.ts';

const pages = Object.entries(PAGES);

test('staff come by a path to one page, which has a place of its own in their menu', () => {
  const theirs = pages.flatMap(([, { path, staff }]) => (staff ? [{ path, place: staff.place }] : []));
  for (const fact of ['path', 'place'] as const) {
    // A page without a place is left out here, so several may lack one.
    const facts = theirs.flatMap((page) => page[fact] ?? []);
    expect(facts.filter((one, at) => facts.indexOf(one) !== at)).toEqual([]);
  }
});

test('the server serves every page to a business that uses no other module than that of the page', () => {
  // The business has just the core, the page's module and what that depends on. A page with posts
  // is tried by that POST alone; otherwise by its reads, or by its path if it lists none.
  const isServed = ({ path, module = 'core', reads = path || [], posts }: PageRow) => {
    const modules = ['core', module, ...(BY_ID.get(module)?.dependencies ?? [])];
    const tenant = { book: { get: () => undefined, all: () => modules.map((id) => ({ id })) } };
    const asks = posts ? [['POST', posts] as const] : [reads].flat().map((read) => ['GET', read] as const);
    return asks.every(([method, request]) => {
      try {
        checkAccess(tenant as never, 'owner', method, request, {});
        return true;
      } catch {
        return false;
      }
    });
  };
  // The desk still shows what runs out; an order is refused with the name of the module that it needs.
  expect(pages.filter(([, page]) => !isServed(page)).map(([id]) => id)).toEqual(['reorder']);
});
