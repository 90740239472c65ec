import type { Page } from '../page.ts';
import { opening, section } from '../parts.ts';

export const terms: Page = {
  path: '/terms.html',
  language: 'en',
  name: 'Terms',
  title: 'Terms of use',
  description: 'What you can expect of Zarlen, and what it expects of you.',
  modified: '2026-12-30',
  priority: 0.3,
  body: (page, facts) =>
    [
      opening(page, facts, { title: 'Terms of use', more: '<p class="note">Last updated 30 December 2026</p>' }),
      section(
        { title: 'Your books', look: 'text' },
        '<p>What you enter belongs to you. You answer for what is right in it, and for your tax returns.</p>',
      ),
    ].join(''),
};
