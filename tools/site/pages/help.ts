/*
 * Builds the help page from tables of topics, questions and recovery cases, with fixed texts for
 * staff and for support. The topic cards and the support text are worked out once, when the module
 * loads; the shortcut list and the page around them are put together when body runs. There the
 * sections are joined first, and the whole string then passes through withNames, so the button
 * names in square brackets are handled in one place for every section. The recovery table feeds
 * both the list of links and the headings they lead to.
 */
import { SHORTCUTS } from '../../../public/services/dialogs/keyboard-shortcuts.ts';
import { ifTold } from '../facts.ts';
import { guideAddress } from '../guides.ts';
import { WHERE_THINGS_ARE, withNames } from '../names.ts';
import type { Page } from '../page.ts';
import { type Card, cards, opening, questions, section } from '../parts.ts';
import { SUPPORT_LINK } from '../template.ts';

/**
 * Slug of the first-month guide. The topic cards use it with 'en' and the note under the page's
 * opening with 'ur', so it has to name the guide in both languages.
 */
const MONTH = 'free-pos-and-accounting-app-for-pakistani-shops';
/**
 * Makes a link to one part of the English first-month guide: inMonth('staff') is its address
 * followed by #staff. Eight of the twelve topic cards are made this way, so their fragments have
 * to stay in step with the ids in that guide. TOPICS calls this while the module loads, which is
 * why this function and MONTH must both stand above it.
 */
const inMonth = (part: string) => `${guideAddress(MONTH, 'en')}#${part}`;

/** What a new owner does, in its order. */
const TOPICS: readonly Card[] = [
  ['The first sale', 'From a new account to a bill, in a few minutes.', inMonth('first-sale')],
  ['The price list', 'Bring it from Excel, or let it grow at the till.', inMonth('price-list')],
  ['Where you begin', 'What is in the drawer, at the bank and on khata today.', inMonth('where-you-begin')],
  ['Khata', 'Give udhar, get it back, and know who owes what.', guideAddress('managing-customer-udhar', 'en')],
  [
    'Reminders',
    'Ask for your money on WhatsApp, in a friendly way.',
    guideAddress('payment-reminders-on-whatsapp', 'en'),
  ],
  ['The cash in the evening', 'Count, compare, and what to do if it doesn’t agree.', inMonth('evening')],
  ['Expenses', 'Rent, electricity, tea, and what isn’t an expense.', guideAddress('tracking-shop-expenses', 'en')],
  ['Stock', 'What came, what is left, what to order.', guideAddress('stock-management-for-small-shops', 'en')],
  ['Staff', 'An account for whoever helps at the counter.', inMonth('staff')],
  ['A second phone, or a computer', 'The same books on both.', inMonth('another-device')],
  ['A copy of your own', 'Your whole book as one file.', inMonth('backup')],
  ['The month is over', 'What you earned, and what you owe.', inMonth('month-end')],
];

/**
 * Pairs of question and answer, shown in this order. The question is plain text, while the answer
 * is HTML that brings its own paragraphs and lists. Names in square brackets are buttons or pages
 * of the app; keep the brackets when changing an answer, since the whole page goes through
 * withNames later. Some answers give one name for the phone and another for the computer, such as
 * [Today's sales] and [Today Sales], and both have to follow the app.
 */
const QUESTIONS = [
  [
    'I entered something wrong. How do I change it?',
    `<p>What is saved isn’t changed but taken back, so that everybody can see what happened. Was only a price, a number or a name wrong? Tap [Enter it rightly] there: the form opens with what you had entered, and what you save takes its place.</p>
     <ul>
       <li>A sale of this minute: [Reverse] stands above the till.</li>
       <li>A sale of today: at Home tap [Today's sales], on a computer [Today Sales], then [Reverse] beside the bill.</li>
       <li>An expense: [More], [Expenses], [Reverse].</li>
     </ul>`,
  ],
  [
    'A customer brings something back.',
    `<p>At Home tap [Today's sales], on a computer [Today Sales]. All your bills are there. Tap [Return] beside the right one, and say what came back and how many.</p>`,
  ],
  [
    'I forgot my password.',
    `<p>At the sign-in tap [Forgot password?] and enter one of the recovery codes that you saved when you created the account. Then choose a new password.</p>
     <p>Your staff have no codes. You give them a new password: [More], [Settings], [Users & Roles], [Edit].</p>`,
  ],
  [
    'I forgot the PIN.',
    '<p>Tap [Forgot the PIN?], then [Delete and download again], and prove who you are with your password. The books come from the server again. What this phone hadn’t sent yet is lost, so try to remember the PIN first.</p>',
  ],
  [
    'My two phones show different figures.',
    '<p>One of them hasn’t sent everything. Open [More], [Sync & backup] on both: it says how many records wait. With a connection they go by themselves, or with [Upload now].</p>',
  ],
  [
    'I can’t find a page that somebody told me about.',
    '<p>A phone shows at first only what a shop needs each day. Choose [Professional] under [More], and everything is there, as it is on a computer. Restaurants, workshops, pharmacies and rentals switch their own pages on under [More], [Settings], [Capabilities].</p>',
  ],
  [
    'Is my backup enough if everything is lost?',
    '<p>It brings your book back into the business it was taken from, and into no other. If the server itself is lost, its people, sign-ins and businesses come back only from a copy of its data folder: ask whoever runs it to keep one.</p>',
  ],
  ['How do I change the language?', '<p>Under [More], [Language]. What you have entered stays as it is.</p>'],
  [
    'Can I print receipts?',
    '<p>Yes, on any printer that your phone or computer knows. After a sale tap [Print receipt]. Without a printer, [Save PDF] gives you a file that you can send.</p>',
  ],
] as const;

/** For when something hangs. Other pages may lead to each of them. */
const RECOVERY = [
  [
    'uncertain-submission',
    'It isn’t known whether something was saved',
    `<p>The connection broke just when you saved. Don’t enter it a second time. A button at the top of the page counts such entries: tap it, then [Ask the server]. If the entry is there, it stays. If it isn’t, it is sent once.</p>`,
  ],
  [
    'tax-setup',
    'The till asks for tax rates',
    `<p>Your business is registered for sales tax, and no rate holds today. The till doesn’t guess one. Tap [Open tax settings], choose your province, compare the rates with your papers, and save. Your bill is still there.</p>
     <p>If you aren’t registered after all, change it above on the same page, under [Tax registration].</p>`,
  ],
  [
    'data-handling',
    'A phone is lost, sold or broken',
    `<p>Sign in on another device, open [More], [Sync & backup] and tap [Sign out everywhere else]. The books come to the new device from the server.</p>
     <p>Before you sell a phone, look there that nothing waits to be uploaded. Then sign out, and clear the browser’s data.</p>`,
  ],
  [
    'voice-and-search',
    'The microphone or the search doesn’t find what you mean',
    `<p>The microphone needs your permission, a browser that understands speech, such as Chrome, and usually a connection. You can type whatever you could say.</p>
     <p>The search finds names, phone numbers and bill numbers, also parts of them. Nothing there? Try fewer letters.</p>`,
  ],
] as const;

/**
 * Kept apart from the questions because it describes the menu as staff see it: the same task can
 * have another path here than for the owner. A return, for example, starts at [Returns] here, but
 * at [Today's sales] in the answer above. It is HTML with bracketed names, like the answers.
 */
const AT_THE_COUNTER = `<p>Everything begins in your menu. On a phone it opens with the three lines at the top. What isn’t there isn’t for your role.</p>
          <ul>
            <li>Sell: [POS]. Tap the goods, enter what the customer gives you, and tap [Complete Sale].</li>
            <li>Sell on khata: at the till tap [Credit customer], choose who it is, then [Complete Sale].</li>
            <li>Somebody pays what they owe: [Customers], the name, [Receive payment].</li>
            <li>Something comes back: [Returns], [Process Return]. The owner or a manager may have to approve it first.</li>
            <li>A bill was wrong: at the till tap [Invoices], open the bill and tap [Enter it rightly], or [Reverse sale] if there was no such sale. The owner or a manager may have to approve that, too.</li>
            <li>Another [Language], or [Change Password]: at the foot of the menu. If you forgot the password, the owner gives you a new one.</li>
          </ul>`;

/**
 * Writes the shortcuts as a description list, with a div around each pair of keys and effect so
 * that the two can be styled as one row. The pairs come from the app's own shortcut module, so a
 * key changed there changes here at the next build. Both halves go in as HTML without escaping.
 */
const keys = () => `<dl class="keys">${SHORTCUTS.map(
  ([pressed, does]) => `
            <div><dt>${pressed}</dt><dd>${does}</dd></div>`,
).join('')}
          </dl>`;

/**
 * Offers ifTold two wordings under the key supportEmail: one with the support link, and one that
 * sends the reader to whoever gave them the address. The second has to make sense without any
 * contact details. The choice is made at load, and body places the result under the last recovery
 * heading.
 */
const SUPPORT = ifTold(
  'supportEmail',
  `<p>Write to ${SUPPORT_LINK}. Say what you tapped, and what you saw then.</p>`,
  '<p>Ask whoever gave you the address of Zarlen. Say what you tapped, and what you saw then.</p>',
);

/**
 * The section ids in body serve as link targets, so a heading can be reworded freely, but a
 * changed id breaks the links that use it.
 */
export const help: Page = {
  path: '/help.html',
  language: 'en',
  name: 'Help',
  title: 'Help with khata, billing, stock and offline selling',
  description: 'Answers for the first weeks with Zarlen, and what to do when something goes wrong.',
  modified: '2026-12-31',
  priority: 0.6,
  // withNames has to wrap the joined string and not single sections, because bracketed names occur
  // in the questions, the staff text and the recovery texts alike. The recovery list gets one
  // entry more than the table: 'support-information' is added for the links only, since its text
  // comes from SUPPORT and its heading is written by hand below. With four cases in the table the
  // list therefore shows five links, and the id and title of the fifth must be the same in both
  // places. The added pair needs 'as const' to stay a tuple that can be unpacked.
  body: (page) =>
    withNames(
      [
        opening(page, {
          title: 'How can we help?',
          lead: `Words in bold are buttons. ${WHERE_THINGS_ARE.en}`,
          more: `<p class="note"><a href="${guideAddress(MONTH, 'ur')}" lang="ur" hreflang="ur">پہلے مہینے کی پوری مدد اردو میں</a></p>`,
        }),
        section({ id: 'topics', title: 'Your first month', look: 'tinted' }, cards(TOPICS)),
        section({ id: 'questions', title: 'Questions', look: 'text' }, questions(QUESTIONS)),
        section({ id: 'counter', title: 'You work with a staff account', look: 'text' }, AT_THE_COUNTER),
        section(
          { id: 'offline-availability', title: 'Without internet', look: 'text' },
          `<p>On the owner’s phone you sell, take payments, and enter expenses and purchases. Everything is sent by itself later. Staff need a connection to sell, and so do medicines.</p>
          <p><a href="${guideAddress('selling-when-the-internet-drops', 'en')}">What to do before the line drops</a></p>`,
        ),
        section(
          { id: 'recovery', title: 'When something hangs', look: 'text' },
          `<ul class="contents">${[...RECOVERY, ['support-information', 'You need a person'] as const]
            .map(([id, title]) => `<li><a href="#${id}">${title}</a></li>`)
            .join('')}</ul>`,
          ...RECOVERY.map(([id, title, text]) => `<h3 id="${id}">${title}</h3>${text}`),
          `<h3 id="support-information">You need a person</h3>${SUPPORT}
          <p>If they ask how Zarlen runs on your phone, open [More], [Settings] and tap [Review support details]. You see what is in that file before you send it. None of your books are in it.</p>`,
        ),
        section({ id: 'keyboard-shortcuts', title: 'Keys on a computer', look: 'text' }, keys()),
      ].join(''),
      'en',
    ),
};
