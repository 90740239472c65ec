import type { Page } from '../page.ts';
import { opening, section } from '../parts.ts';

export const about: Page = {
  path: '/about.html',
  language: 'en',
  name: 'About',
  title: 'About Zarlen',
  description: 'What Zarlen is for, and why it works without internet.',
  modified: '2026-12-30',
  priority: 0.5,
  body: (page, facts) =>
    [
      opening(page, facts, {
        title: 'Books for those who have no time for books.',
        lead: 'Zarlen is made for small businesses, first of all in Pakistan.',
      }),
      section(
        { title: 'Why it works offline', look: 'text' },
        '<p>A shop can’t close because the line is down. So the book lies on the owner’s device, and the server gets what is new as soon as there is a connection.</p>',
      ),
    ].join(''),
};
