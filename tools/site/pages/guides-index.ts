/*
 * Builds the page that leads a newcomer from opening an account to the guides. Its body runs from
 * four illustrated steps through four everyday events to the lists of English and Urdu guides, and
 * ends with a way to the help centre and the call to action. Two of the event cards open a guide
 * of their own, while the other two jump to a part of the long first-month guide.
 */
import { guideAddress, guideCards } from '../guides.ts';
import type { Page } from '../page.ts';
import { callToAction, cards, opening, screen, section, steps } from '../parts.ts';

/**
 * Adds a fragment to the address of the English first-month guide: first('evening') gives that
 * address followed by #evening. The part has to match an id in the guide, or the browser opens the
 * guide without jumping to it. help.ts keeps the same slug in a constant of its own, so a renamed
 * guide needs a change in both places.
 */
const first = (part: string) => `${guideAddress('free-pos-and-accounting-app-for-pakistani-shops', 'en')}#${part}`;

export const guidesIndex: Page = {
  path: '/guides.html',
  language: 'en',
  name: 'How it works',
  title: 'How to keep a shop’s khata, stock and cash',
  description: 'From a new account to your first figures, and guides for what a small shop does every day.',
  modified: '2026-12-31',
  priority: 0.7,
  // The page itself is English, so the Urdu list needs a wrapper with its own language and
  // direction; without it the heading would be laid out from left to right and could be read aloud
  // as English.
  body: (page) =>
    [
      opening(page, {
        title: 'From nothing to your first figures.',
        lead: 'Four steps. You can do them today, between two customers.',
      }),
      section(
        { title: 'How you begin', look: 'tinted' },
        steps([
          [
            'Create an account',
            'Your email address, a password, the name of your shop.',
            screen('signup-phone', 'The first step of the sign-up, with name, email address and password'),
          ],
          [
            'Sell something',
            'Type its name and price, or tap what you have entered. Take the money.',
            screen('pos-phone', 'A bill in the making at the till'),
          ],
          [
            'Write down who owes you',
            'Name and amount. From then on the khata keeps itself.',
            screen('khata-phone', 'The list of customers with what each of them owes'),
          ],
          [
            'Look in the evening',
            'Home says what you sold, what you earned, and what is in the drawer.',
            screen('dashboard-phone', 'The first page with the figures of the day'),
          ],
        ]),
      ),
      section(
        { title: 'How it goes on', lead: 'Four things that happen in every shop.' },
        cards([
          [
            'Goods arrive',
            'Enter them once. The shelf is full again, and you know what you owe.',
            guideAddress('stock-management-for-small-shops', 'en'),
          ],
          [
            'Somebody takes udhar',
            'It is on their khata before they are out of the door.',
            guideAddress('managing-customer-udhar', 'en'),
          ],
          [
            'The drawer doesn’t agree',
            'Find what wasn’t written down, and begin tomorrow with the right amount.',
            first('evening'),
          ],
          ['The month is over', 'One report says what was left, who owes you and whom you owe.', first('month-end')],
        ]),
      ),
      section({ id: 'guides', title: 'Guides', look: 'tinted' }, guideCards('en')),
      `<div lang="ur" dir="rtl">${section({ id: 'urdu', title: 'اردو میں' }, guideCards('ur'))}</div>`,
      section(
        { title: 'Something else?', look: 'text' },
        '<p><a href="/help.html">The help centre</a> answers what comes up in the first weeks.</p>',
      ),
      callToAction(),
    ].join(''),
};
