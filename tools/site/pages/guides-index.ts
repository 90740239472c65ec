import { guideCards } from '../guides.ts';
import type { Page } from '../page.ts';
import { callToAction, opening, section, steps } from '../parts.ts';

export const guidesIndex: Page = {
  path: '/guides.html',
  language: 'en',
  name: 'How it works',
  title: 'How it works',
  description: 'From a new account to your first report, and guides for what a small shop does every day.',
  modified: '2026-12-30',
  priority: 0.7,
  body: (page, facts) =>
    [
      opening(page, facts, { title: 'From nothing to your first report.', lead: 'Four steps. You can do them today.' }),
      section(
        { title: 'How you begin', look: 'tinted' },
        steps([
          ['Create an account', 'Your email address, a password, the name of your shop.'],
          ['Enter a few goods', 'Name and price are enough. Bring a list along if you have one.'],
          ['Make a bill', 'Tap the goods, take the money or write it on khata.'],
          ['Look at the evening', 'The first page says what you sold and what you earned.'],
        ]),
      ),
      section({ id: 'guides', title: 'Guides' }, guideCards('en')),
      `<div lang="ur" dir="rtl">${section({ title: 'اردو میں' }, guideCards('ur'))}</div>`,
      section(
        { title: 'Something else?' },
        '<p><a href="/help.html">The help centre</a> answers what comes up in the first weeks.</p>',
      ),
      callToAction(),
    ].join(''),
};
