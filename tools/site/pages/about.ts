/*
 * Describes the page about Zarlen as one row of the page table, with its address, its texts for
 * search engines and a body made from the building blocks in parts.ts. The row is English only and
 * names no twin. It sets no menu of its own either, so the common one applies. Its priority puts
 * it into the sitemap as 0.5.
 */
import { ifTold } from '../facts.ts';
import type { Page } from '../page.ts';
import { callToAction, cards, opening, section } from '../parts.ts';
import { SUPPORT_LINK } from '../template.ts';

/**
 * The path is also the key by which llmsText in listings.ts finds this row. If it changes here
 * alone, that list falls back to the bare old path as the name.
 */
export const about: Page = {
  path: '/about.html',
  language: 'en',
  name: 'About',
  title: 'About Zarlen',
  description: 'What Zarlen is for, why it works without internet, and how it is built.',
  modified: '2026-12-31',
  priority: 0.5,
  // The row itself comes in as `page`, and opening() gets it along with the title and lead. The
  // blocks are joined without anything between them, in the order of reading. section() takes its
  // settings first and then one or more pieces of HTML; the last one has two, the second of which
  // offers either the support address or the help page, as ifTold chooses.
  body: (page) =>
    [
      opening(page, {
        title: 'Books for those who have no time for books.',
        lead: 'Who runs a shop stands in it. The accounts come late in the evening, if at all. Zarlen writes them while you sell.',
      }),
      section(
        { title: 'For whom', look: 'text' },
        '<p>For small businesses, first of all in Pakistan: cloth and grocery, workshops and restaurants, pharmacies, rentals, small factories, and people who work on their own. It speaks of khata and udhar, because they do.</p>',
      ),
      section(
        { title: 'What we hold to', look: 'tinted' },
        cards([
          ['A bill first', 'The first sale takes minutes. Everything else may wait until you need it.'],
          ['Real books', 'Behind each bill stand balanced entries, which any accountant can check.'],
          ['Plain words', 'You needn’t know what a debit is to know what you earned.'],
          ['No lock on the door', 'Your whole book leaves as a file whenever you like.'],
        ]),
      ),
      section(
        { title: 'Why it works without internet', look: 'text' },
        '<p>A shop can’t close because the line is down. So the books lie on the owner’s device, and are complete there. The server gets what is new as soon as there is a connection, works it out once more by the same rules, and passes it on to your other devices.</p>',
      ),
      section(
        { title: 'How it is built', look: 'text' },
        '<p>Zarlen opens in the browser of the phone or computer that you have. Each business has a book of its own on the server. Amounts are kept to the last paisa, and an entry that doesn’t balance isn’t saved. The pages load nothing from elsewhere: no advertising, nobody who looks over your shoulder.</p>',
        ifTold(
          'supportEmail',
          `<p>Do you have a question? Write to ${SUPPORT_LINK}.</p>`,
          '<p>Do you have a question? <a href="/help.html">The help</a> answers what comes up first.</p>',
        ),
      ),
      callToAction(),
    ].join(''),
};
