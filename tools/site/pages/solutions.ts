/*
 * Describes the page that sorts the offer by kind of business. The entries of SOLUTIONS each
 * become a section with cards and two buttons, while the trades, roles and choices are lists of
 * cards that fill one section each. Data stands above and layout below, so a new solution is one
 * more entry in the list, and body turns the entries into markup in the order in which they stand.
 */
import { type Page, SIGN_UP } from '../page.ts';
import { button, type Card, callToAction, cards, opening, section } from '../parts.ts';

/**
 * One kind of business with a section of its own. The lead and title go to section() unchanged, so
 * they are markup, not plain text.
 */
interface Solution {
  /**
   * The anchor of the section on this page. It is kept apart from the segment because the two can
   * differ: the anchor freelancers goes with the segment freelance.
   */
  readonly id: string;
  /** What the sign-up and the features filter call it. */
  readonly segment: string;
  readonly title: string;
  readonly lead: string;
  /**
   * Passed to cards() as they are. The ones below have no address, so their titles are plain
   * headings; the links of a solution are its two buttons.
   */
  readonly points: readonly Card[];
}

/**
 * The place in this list also decides the background: the first and third entries are tinted, the
 * second isn't.
 */
const SOLUTIONS: readonly Solution[] = [
  {
    id: 'retail',
    segment: 'retail',
    title: 'Shops and wholesale',
    lead: 'From the counter to the khata.',
    points: [
      ['Sell quickly', 'Tap the goods or scan them. Put a bill on hold and serve the next customer.'],
      ['Collect what you are owed', 'Khata by customer, with statements and a reminder for WhatsApp.'],
      ['Buy in time', 'See what runs low, order it, and enter what came.'],
      ['More than one place', 'Shop and godown each have their own count.'],
    ],
  },
  {
    id: 'manufacturing',
    segment: 'manufacturing',
    title: 'Manufacturing',
    lead: 'Know what a piece has cost you before you name its price.',
    points: [
      ['What goes in', 'A bill of materials for each product.'],
      ['What you need', 'Material for the orders you have, less what is there.'],
      ['What it cost', 'Production moves raw material into finished goods, at cost.'],
      ['Who made it', 'Attendance, advances and pay for your people.'],
    ],
  },
  {
    id: 'freelancers',
    segment: 'freelance',
    title: 'Freelancers and agencies',
    lead: 'Less time on paper.',
    points: [
      ['Offer, then invoice', 'An accepted quotation becomes the invoice.'],
      ['Hours that are paid', 'Time and costs by project, and what is left to invoice.'],
      ['Month after month', 'Set an invoice up once, and draft each next one from it.'],
      ['Who has paid', 'Open invoices by age, and a reminder for each.'],
    ],
  },
];

/** Trades with pages of their own. */
const TRADES: readonly Card[] = [
  [
    'Restaurants',
    'Take the order at the table, cook it from the kitchen’s list, make the bill.',
    '/features.html?for=restaurant#all-features',
  ],
  [
    'Workshops',
    'Note what is wrong, add parts and work, hand it over with the invoice.',
    '/features.html?for=workshop#all-features',
  ],
  [
    'Pharmacies',
    'Take in each batch with its expiry, sell the oldest first. For medicines without a prescription.',
    '/features.html?for=pharmacy#all-features',
  ],
  ['Rentals', 'Agree on days and deposit, hand out, take back, charge.', '/features.html?for=rental#all-features'],
];

/**
 * Each text goes on from its title as one sentence, which is why it begins with a small letter.
 */
const ROLES: readonly Card[] = [
  ['The owner', 'sees everything, and decides who sees what.'],
  ['The cashier', 'sells and takes payments, and doesn’t see your profit.'],
  ['The accountant', 'finds the same sale as a balanced entry.'],
];

/**
 * What somebody picks when they begin, shown just to be read: without addresses these cards lead
 * nowhere.
 */
const CHOICES: readonly Card[] = [
  ['What you do', 'Retail and trading, manufacturing, or services.'],
  ['Where you are', 'Pakistan, the Gulf or the United Kingdom, with currency and year end to match.'],
  ['How you read', 'English, Urdu or Arabic. Your daily work also in Sindhi, Punjabi and Pashto.'],
];

export const solutions: Page = {
  path: '/solutions.html',
  language: 'en',
  name: 'Solutions',
  title: 'Accounting software by kind of business',
  description:
    'How shops, wholesalers, manufacturers, freelancers, restaurants, workshops, pharmacies and rentals keep their books with Zarlen.',
  modified: '2026-12-31',
  priority: 0.8,
  // The spread adds look only for an even index, as spreading false adds nothing. With three
  // solutions the looks run tinted, plain, tinted, then plain for the trades, tinted for the roles
  // and plain for the choices, so no two neighbours match. A fourth solution would be plain beside
  // the plain trades. The segment is appended to SIGN_UP with an ampersand, so that address must
  // already contain a query; it is written as an entity because button() puts the address into the
  // markup unescaped. In the second button the query has to come before the anchor, or the browser
  // would take it as part of the anchor.
  body: (page) =>
    [
      opening(page, {
        title: 'Made for the work you do.',
        lead: 'A shop, a factory or an agency: the same book, with what your work needs.',
      }),
      ...SOLUTIONS.map(({ id, segment, title, lead, points }, at) =>
        section(
          { id, title, lead, ...(at % 2 === 0 && { look: 'tinted' }) },
          cards(points),
          `<div class="actions">
            ${button(`${SIGN_UP}&amp;segment=${segment}`, 'Start with this')}
            ${button(`/features.html?for=${segment}#all-features`, 'All that is in it', 'secondary')}
          </div>`,
        ),
      ),
      section(
        {
          title: 'And for these trades',
          lead: 'Turn on the tools of your trade after the sign-up, under Capabilities.',
        },
        cards(TRADES),
      ),
      section(
        {
          look: 'tinted',
          title: 'One sale, seen by each',
          lead: 'Everybody works in the same book, each with their own part of it.',
        },
        cards(ROLES),
      ),
      section({ title: 'You choose at the start' }, cards(CHOICES)),
      callToAction('en', { title: 'See how it goes.', text: 'Four steps from a new account to your first report.' }, [
        '/guides.html',
        'How it works',
      ]),
    ].join(''),
};
