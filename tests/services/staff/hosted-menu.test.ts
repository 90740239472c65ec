/*
 * Checks which pages staff are offered when features are switched off, which page a search text
 * finds, and where a role begins. `menuOf` prepares each case: it works out the allowed keys with
 * the server's own access code and puts them, with the page routes, into globals. Searches and the
 * first page are therefore asked for only after a menu has been built. The globals are removed
 * after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { firstPage, NAV, offeredEntries, pagesFor } from '../../../public/services/staff/hosted-menu.ts';
import { requestCapabilityKeys } from '../../../public/shared/business-capabilities.ts';
import type { Role } from '../../../public/shared/roles.ts';
import { allowedKeys } from '../../../server/business/access.ts';
import { permissionsOf } from '../../../server/business/roles.ts';

afterEach(() => void vi.unstubAllGlobals());

/** The paths of a manager's menu in a business that has switched these features off. */
const menuWithout = (...disabled: string[]): string[] => menuOf('manager', disabled);

function menuOf(role: Role, disabled: readonly string[] = []): string[] {
  // The policy is handed over as JSON text, in the one row that the fake book returns for any
  // query.
  const policy = JSON.stringify({ disabled, role_denied: {} });
  const allowed = allowedKeys({ book: { get: () => ({ policy }) } } as never, role);
  // Every path of the menu gets a route, so an entry can't be absent for want of one.
  vi.stubGlobal('ZarlenModules', {
    routes: Object.fromEntries(['/tax-and-cash', ...NAV.map(({ path }) => path)].map((path) => [path, () => {}])),
  });
  vi.stubGlobal('ZarlenBusinessAccess', {
    snapshot: () => ({ allowed, permissions: permissionsOf(role) }),
    // A page that needs several keys opens only when all are allowed; one that needs none passes,
    // since `every` is true of an empty list.
    may: (method: string, path: string) => requestCapabilityKeys(method, path).every((key) => allowed.includes(key)),
  });
  return offeredEntries().map(({ path }) => path);
}

test.each([
  ['money.bank', ['/cashbook', '/reconciliation']],
  ['sales.invoices', ['/sales', '/invoicing']],
  ['purchases.orders', ['/reorder']],
])('staff aren’t led to pages that can’t open without %s', (feature, gone) => {
  const left = menuWithout(feature);
  // Compares with the full menu, so a page lost beyond the expected ones fails too.
  expect(menuWithout().filter((path) => !left.includes(path))).toEqual(gone);
});

test.each([
  ['/ledger', 'what did I earn', 'munafa', 'منافع'],
  ['/tax-and-cash', 'tax', 'gst', 'ٹیکس'],
  ['/customers', 'who owes me', 'udhaar', 'ادھار'],
  ['/cashbook', 'cash short', 'cash count', 'galla', 'نقدی کی گنتی'],
  ['/expenses', 'rent', 'kharcha', 'کرایہ'],
  ['/reports', 'best selling', 'سب سے زیادہ بکنے والی'],
  ['/stock-adjustments', 'expired', 'write off', 'waste', 'stock count', 'ginti', 'ضائع'],
  ['/payroll', 'salary', 'tankhwah', 'تنخواہ'],
  ['/inventory', 'maal', 'مال'],
  ['/projects', 'theka', 'construction site'],
  ['/contracts', 'tenant', 'کرایہ دار', 'deposit'],
])('staff find %s by what people call it', (path, ...texts) => {
  // Called only for the globals it sets.
  menuWithout();
  const found = (text: string) => pagesFor(text).map((page) => page.path);
  // Collects the texts that miss the first four results, so a failure names them.
  expect(texts.filter((text) => !found(text).slice(0, 4).includes(path))).toEqual([]);
});

test.each([
  ['manager', '#/dashboard'],
  // Who sees no figures begins with the work of the trade.
  ['employee', '#/projects'],
] as const)('in a business with projects the role %s begins at %s', (role, page) => {
  vi.stubGlobal('__ZARLEN_MODULES__', ['inventory', 'services', 'projects']);
  menuOf(role);
  expect(firstPage()).toBe(page);
});
