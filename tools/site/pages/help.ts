import type { Page } from '../page.ts';
import { opening, questions, section } from '../parts.ts';

export const help: Page = {
  path: '/help.html',
  language: 'en',
  name: 'Help',
  title: 'Help centre',
  description: 'Answers for the first weeks with Zarlen, and what to do when something goes wrong.',
  modified: '2026-12-30',
  priority: 0.6,
  body: (page, facts) =>
    [
      opening(page, facts, { title: 'How can we help?', lead: 'What comes up in the first weeks.' }),
      section(
        { id: 'questions', title: 'Questions', look: 'text' },
        questions([
          [
            'How do I use it without internet?',
            '<p>Set a PIN for your device while you are connected: Sync &amp; Backup, Book lock. From then on your book opens there without a connection.</p>',
          ],
          ['I forgot my password.', '<p>Choose “Forgot password?” at the sign-in.</p>'],
        ]),
      ),
    ].join(''),
};
