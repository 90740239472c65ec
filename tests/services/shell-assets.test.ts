/*
 * Renders the shell's markup once for a release and searches the text with patterns, without a
 * DOM. The list of ids gathered at the start is what labels and navigation entries are checked
 * against.
 */
import { expect, test } from 'vitest';
import { shellMarkup } from '../../public/services/shell-assets/markup.ts';

const markup = shellMarkup('6.7.6');
const all = (pattern: RegExp) => [...markup.matchAll(pattern)].map(([, found = '']) => found);
const ids = all(/ id="([^"]*)"/g);

test('each part of the shell is found by an id of its own', () => {
  // Keeps an id whose first position is not its own, which means a repeat.
  expect(ids.filter((id, at) => ids.indexOf(id) !== at)).toEqual([]);
  const named = all(/ (?:for|aria-labelledby)="([^"]*)"/g);
  expect(named.filter((id) => !ids.includes(id))).toEqual([]);
});

test('entries lead to pages that are there, or to those that a module brings', () => {
  const broughtByModules = [
    'lowstock',
    'payrollops',
    'billsserver',
    'salesnew',
    'journalvoucher',
    'conflicts',
    'goodslist',
  ];
  const targets = new Set(all(/ data-go="([^"]*)"/g));
  // The lists must match exactly, so an entry without a page has to be added above, and one that
  // gains its page has to be taken out.
  expect([...targets].filter((page) => !ids.includes(`p-${page}`)).sort()).toEqual(broughtByModules.sort());
});

test('nothing stands in the markup that the policy of the page refuses', () => {
  expect(markup).not.toMatch(/<(script|style)|\s(on\w+|style)=|javascript:/);
});

test.for([
  ['6.7.6', 'v6.7.6'],
  ['6.7.6 (beta)', 'v6.7.6beta'],
  ['1"><script>', 'v1script'],
  [undefined, 'v'],
] as const)('release %s is shown as %s', ([version, label]) => {
  expect(shellMarkup(version)).toContain(`<span data-no-i18n>${label}</span>`);
  expect(shellMarkup(version)).toContain(`>${label} · Synced</small>`);
});

test('a choice that is shown in another language still sends the same value', () => {
  const choices = all(/<option([^>]* data-i18n=[^>]*)>/g);
  // Without this minimum, a pattern that matches nothing would let the next check pass.
  expect(choices.length).toBeGreaterThan(20);
  expect(choices.filter((attributes) => !attributes.includes(' value="'))).toEqual([]);
});
