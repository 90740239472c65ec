import type { Page } from '../page.ts';
import { cards, opening, section } from '../parts.ts';

export const security: Page = {
  path: '/security.html',
  language: 'en',
  name: 'Security',
  title: 'Security and your data',
  description: 'Who can open your books, where they lie, and how you take them along.',
  modified: '2026-12-30',
  priority: 0.6,
  body: (page, facts) =>
    [
      opening(page, facts, {
        title: 'Your books are yours.',
        lead: 'Who can open them, where they lie, and how you take them along.',
      }),
      section(
        { title: 'In short' },
        cards([
          [
            'A book for each business',
            'Every business has a file of its own on the server. Others have no way into it.',
          ],
          ['A PIN on each device', 'What your device keeps is encrypted, and locks when you leave it alone.'],
          ['Rights for each role', 'The server checks them with each request, not only the screen.'],
          ['Your own copy', 'Save the whole book as a file, under a password if you like.'],
        ]),
      ),
    ].join(''),
};
