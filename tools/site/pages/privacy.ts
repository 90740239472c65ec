import type { Page } from '../page.ts';
import { opening, section } from '../parts.ts';

export const privacy: Page = {
  path: '/privacy.html',
  language: 'en',
  name: 'Privacy',
  title: 'Privacy policy',
  description: 'What Zarlen keeps about you and your business, and where.',
  modified: '2026-12-30',
  priority: 0.3,
  body: (page, facts) =>
    [
      opening(page, facts, { title: 'Privacy policy', more: '<p class="note">Last updated 30 December 2026</p>' }),
      section(
        { title: 'What is kept', look: 'text' },
        '<p>The server that you sign in to keeps your account, and what you and your staff enter into your books. Whoever runs that server is responsible for it.</p>',
      ),
      section(
        { id: 'visit-counts', title: 'Cookies and visit counts', look: 'text' },
        '<p>One cookie keeps you signed in. Nothing else needs one.</p>',
      ),
    ].join(''),
};
