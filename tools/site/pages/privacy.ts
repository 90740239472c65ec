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
        `<p>One cookie keeps you signed in. Nothing else needs one, and these public pages read none.</p>
          <p>When you open one of them, the server adds one to a count: for that day, that page, and the site whose link brought you. It keeps nothing about you: no name, no address of your device, no list of what you looked at.</p>
          <p>Say “Don’t count my visits” in the notice at the foot of the page and this browser sends nothing more. The same holds if your browser asks sites not to track you.</p>`,
      ),
    ].join(''),
};
