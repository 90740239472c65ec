/*
 * Describes the pricing page, whose opening words depend on whether a price is told and whose
 * other sections are fixed. The body puts together strings from the shared parts, and needs the
 * page itself just for the opening, which draws the breadcrumbs from it.
 */
import { ifTold, PRICE } from '../facts.ts';
import type { Page } from '../page.ts';
import { callToAction, opening, questions, section } from '../parts.ts';

export const pricing: Page = {
  path: '/pricing.html',
  language: 'en',
  name: 'Pricing',
  title: 'What Zarlen costs a shop',
  description: 'What Zarlen costs, and what is in it.',
  modified: '2026-12-31',
  priority: 0.7,
  tells: ['organization', 'application'],
  // Title and lead both hang on the same key, price, so they have to change together: a stated
  // price beside a lead that says there are no plans would contradict itself. Answers bring their
  // own paragraph tags, because questions() puts them into a bare div. The parts are joined with
  // nothing between them, as each starts with its own line break.
  body: (page) =>
    [
      opening(page, {
        title: ifTold('price', PRICE, 'Nothing to pay in the application.'),
        lead: ifTold(
          'price',
          'Everything is in it. There are no parts to buy on top.',
          'No plans, no card, no parts that open only for money.',
        ),
      }),
      section(
        { title: 'Everything is in it', look: 'tinted' },
        `<ul class="checks">
            <li>Till, khata, stock, purchases and expenses</li>
            <li>Double-entry books with all reports</li>
            <li>Restaurants, workshops, pharmacies, rentals, manufacturing, projects and payroll</li>
            <li>As many bills, goods, customers and staff as you have</li>
          </ul>`,
      ),
      section(
        { title: 'Good to know', look: 'text' },
        questions([
          ['Do I need a bank card to begin?', '<p>No. An email address and a password are enough.</p>'],
          ['What else may cost something?', '<p>Your phone, your internet and your printer are your own.</p>'],
          [
            'What if I stop?',
            '<p>Take your whole book along as a file, and your lists and reports, too. Nothing holds them back.</p>',
          ],
        ]),
      ),
      callToAction(),
    ].join(''),
};
