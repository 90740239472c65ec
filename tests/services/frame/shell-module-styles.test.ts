/*
 * Checks how the styles of a module are kept to its own screen: a list is split into selectors,
 * and each gets the module's scope or is dropped as an empty text.
 */
import { expect, test } from 'vitest';
import { MODULE_SCOPE, scopeSelector, splitSelectors } from '../../../public/services/frame/shell-module-styles.ts';

test.for([
  ['.a, body, [data-theme="dark"] .b', ['.a', 'body', '[data-theme="dark"] .b']],
  [':is(.a, .b) > [title="x, y"], [title="a\\", b"]', [':is(.a, .b) > [title="x, y"]', '[title="a\\", b"]']],
  ['.a,', ['.a', '']],
] as const)('the list %s has its selectors', ([list, selectors]) => {
  // A comma within parentheses, brackets or quotes splits nothing, and an escaped quote doesn't
  // end its string.
  expect(splitSelectors(list)).toEqual(selectors);
});

test.for([
  ['.btn > .icon', `${MODULE_SCOPE} .btn > .icon`],
  ['bodyguard', `${MODULE_SCOPE} bodyguard`],
  ['body.menu-open .backdrop', `body.menu-open ${MODULE_SCOPE} .backdrop`],
  ['[dir="rtl"] .icon', `[dir="rtl"] ${MODULE_SCOPE} .icon`],
  [':root[data-theme="dark"] .card', `:root[data-theme="dark"] ${MODULE_SCOPE} .card`],
  [':root', ''],
  [':root[data-theme="dark"]', ''],
  ['body > .app', ''],
  ['body:not(:has(#print-area > *)) #print-area', ''],
])('%s holds inside a module screen as "%s"', ([selector = '', scoped]) => {
  // Conditions on the page itself stay before the scope, since body and :root stand outside the
  // module; behind it they would match nothing.
  expect(scopeSelector(selector)).toBe(scoped);
});
