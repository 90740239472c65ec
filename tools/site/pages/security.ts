/*
 * Describes the page about how books are protected: first what protects them, then the limits,
 * then questions, and last a call to set a PIN. The minutes until the lock come from the
 * application's own inactivity module, so the text changes with that constant. The address of the
 * guide comes from guideAddress(), and the way to report a fault depends on whether a support
 * address is told. The other statements are fixed text and have to be kept in step with the
 * application by hand.
 */
import { INACTIVE_MINUTES } from '../../../public/services/session/inactivity.ts';
import { ifTold } from '../facts.ts';
import { guideAddress } from '../guides.ts';
import type { Page } from '../page.ts';
import { callToAction, cards, opening, questions, section } from '../parts.ts';
import { SUPPORT_LINK } from '../template.ts';

/**
 * Like each page here that is written out as an object, it sets its language itself; legalPage()
 * fills that in for the legal texts. The modified day is a fixed string, so an edit to the wording
 * doesn't move it.
 */
export const security: Page = {
  path: '/security.html',
  language: 'en',
  name: 'Security',
  title: 'How your books are protected',
  description: 'What protects your books, what doesn’t, and what you can do yourself.',
  modified: '2026-12-31',
  priority: 0.6,
  // Three shapes of content go in here. cards() wraps each text in a paragraph, so those are bare
  // sentences; questions() doesn't, so its answers bring their own tags; the list of limits is
  // finished markup handed to section() directly. JavaScript builds both answers about a fault
  // before ifTold() is called, so SUPPORT_LINK is read even where the other answer is shown. The
  // anchors data-handling and backup lie on other pages and must exist there for the links to land
  // at the right place. The third argument of callToAction() replaces its default: the button
  // opens the application instead of the sign-up.
  body: (page) =>
    [
      opening(page, {
        title: 'Your books are yours.',
        lead: 'What protects them, what doesn’t, and what you can do yourself.',
      }),
      section(
        { title: 'What protects them', look: 'tinted' },
        cards([
          [
            'A PIN on your phone',
            `Without it the books there can’t be read. After ${INACTIVE_MINUTES} minutes without a touch they lock.`,
          ],
          [
            'A book for each business',
            'Yours is a file of its own on the server. Other businesses have no way into it.',
          ],
          ['Staff see their part', 'A cashier sells, and doesn’t see your profit. The server checks that each time.'],
          [
            'Corrections stay in sight',
            'A posted mistake is taken back by an entry of its own. You see who did what, and when.',
          ],
          [
            'Passwords that nobody knows',
            'The server can check yours, but not read it. Who guesses too often has to wait.',
          ],
          [
            'A second step, if you like',
            'Then the password alone opens nothing: the sign-in also asks for a code from your phone.',
          ],
        ]),
      ),
      section(
        { title: 'What doesn’t', look: 'text', lead: 'No lock does everything. It is better to know.' },
        `<ul>
            <li><strong>Whoever runs the server can read the books on it.</strong> Use one that belongs to you, or to somebody whom you would hand your khata.</li>
            <li><strong>An unlocked phone is open to whoever holds it.</strong> Tap “Lock app” before you hand it to somebody.</li>
            <li><strong>Six digits keep out the curious, not an expert with much time.</strong> A longer PIN does.</li>
            <li><strong>A copy that you save is as open as a paper khata.</strong> Under “Business settings” you can save one with a password.</li>
            <li><strong>A copy that you save opens only in the business it was taken from.</strong> It doesn’t bring back a lost server: for that, whoever runs the server keeps a copy of its data folder.</li>
            <li><strong>What waits on a phone is only there.</strong> If it is lost before it had a connection, so are the entries that it hadn’t sent.</li>
          </ul>`,
      ),
      section(
        { title: 'What people ask', look: 'text' },
        questions([
          [
            'Where do my books lie?',
            '<p>On the server whose address you open, and on your own devices. Your staff’s phones keep none.</p>',
          ],
          [
            'Do those who make Zarlen see them?',
            '<p>The software sends them nothing. Only who runs your server has the books there.</p>',
          ],
          [
            'My phone was stolen. What now?',
            `<p>Sign in on another device and sign out everywhere else. <a href="/help.html#data-handling">The help says how.</a> The PIN keeps the books on the stolen phone closed.</p>`,
          ],
          [
            'Is the line between my phone and the server safe?',
            '<p>If the address begins with https, nobody on the way can read along. Your browser shows a lock beside it.</p>',
          ],
          [
            'How do I make a copy?',
            `<p>In a minute, and you should do it each week. <a href="${guideAddress('free-pos-and-accounting-app-for-pakistani-shops', 'en')}#backup">Here is how.</a></p>`,
          ],
          [
            'I have found a fault by which others could see my books.',
            ifTold(
              'supportEmail',
              `<p>Please write to ${SUPPORT_LINK} before you tell others.</p>`,
              '<p>Please tell whoever runs your server before you tell others.</p>',
            ),
          ],
        ]),
      ),
      callToAction(
        'en',
        { title: 'Set your PIN today.', text: 'It takes a minute, and your books lock by themselves.' },
        ['/app.html', 'Open Zarlen'],
      ),
    ].join(''),
};
