/*
 * Builds the features page as one Page object whose body joins its parts into a single HTML
 * string. Three illustrated stories come first, then the catalogue, the English guide cards and
 * the closing call to action. The stories are plain data kept apart from the markup that repeats
 * for each of them.
 */
import { guideCards } from '../guides.ts';
import type { Page } from '../page.ts';
import { callToAction, opening, screen, section } from '../parts.ts';
import { catalogue } from './catalogue.ts';

/**
 * Each row holds title, text, picture name and alt text; body unpacks them by position, and row
 * order is page order.
 */
const STORIES = [
  [
    'The till',
    'Goods on the left, the bill on the right. A scanner types for you, and a bill waits while you serve somebody else.',
    'pos-desktop',
    'The till on a computer: goods as tiles, a bill with its total beside them',
  ],
  [
    'The first page',
    'What today brought, who owes you and what is in the drawer and at the bank.',
    'dashboard-desktop',
    'The first page on a computer with sales, profit and what is owed',
  ],
  [
    'The books',
    'Each figure leads to its entries, and each entry to its bill.',
    'trial-balance-desktop',
    'A trial balance in which debits and credits agree',
  ],
] as const;

export const features: Page = {
  path: '/features.html',
  language: 'en',
  name: 'Features',
  title: 'Till, khata, stock and accounting: all features',
  description:
    'All that Zarlen does for a small business, by what you do: till, khata, stock, purchases, books, staff and reports.',
  modified: '2026-12-31',
  priority: 0.8,
  scripts: ['site-nav', 'features-catalog', 'site-privacy'],
  // Titles and texts go into the markup unescaped, so an ampersand or angle bracket in a story has
  // to be written as an entity.
  body: (page) =>
    [
      opening(page, {
        title: 'One book for all of it.',
        lead: 'Begin with the till and the khata. The rest is there when you need it.',
      }),
      `
      <section class="band wide-picture">
        ${STORIES.map(
          ([title, text, picture, alt]) => `<div class="wrap">
          <h2>${title}</h2>
          <p class="lead">${text}</p>
          ${screen(picture, alt)}
        </div>`,
        ).join('\n        ')}
      </section>`,
      catalogue(),
      section({ id: 'guides', title: 'How it is done' }, guideCards('en')),
      callToAction(),
    ].join(''),
};
