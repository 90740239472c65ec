/*
 * Describes the landing page as a plain object: its address and texts as fields, and its markup as
 * a string that body builds when called. The menu entries are anchors into that same markup, so
 * each needs an element with the matching id there.
 */
import { type Page, SIGN_UP } from '../page.ts';
import { button, callToAction, cards, priceLine, screen, section } from '../parts.ts';

/** For whoever comes from an advertisement or a printed code: the least that one must know. */
export const landing: Page = {
  path: '/landing.html',
  language: 'en',
  name: 'Zarlen',
  title: 'Zarlen — the book for your shop',
  description: 'Bills, khata, stock and profit on your phone, with or without internet.',
  modified: '2026-12-31',
  scripts: ['site-privacy'],
  menu: [
    ['#features', 'What it does'],
    ['#security', 'Safety'],
    ['#access', 'Begin'],
  ],
  tells: [],
  // The ids features and security come from section(), while access sits on a wrapping div because
  // callToAction() takes no id. The screen name ends in -phone, so screen() sets 390 by 844 and
  // adds no separate sources for phones; isFirst leaves out lazy loading, since this picture is in
  // view at once. The security section gets no content and shows just its title and lead.
  body: () => `
      <section class="hero">
        <div class="wrap">
          <div class="hero-words">
            <h1>The shop’s book, on your phone.</h1>
            <p class="lead">Bills, khata, stock and profit. With or without internet.</p>
            <div class="actions">${button(SIGN_UP, 'Open your book')}</div>
            <p class="note">${priceLine('en')}</p>
          </div>
          <div class="hero-screens">
            ${screen('dashboard-phone', 'The first page with the figures of the day', { isFirst: true })}
          </div>
        </div>
      </section>
      <section class="local" aria-label="In short">
        <ul class="wrap"><li>Six languages</li><li>Works offline</li><li>No card needed</li></ul>
      </section>
      ${section(
        { id: 'features', title: 'Four things, every day' },
        cards([
          ['Sell', 'Tap or scan, take cash or write khata.'],
          ['Collect', 'See who owes you, and send the reminder.'],
          ['Restock', 'See what runs low before it is gone.'],
          ['Know', 'What you earned, each evening.'],
        ]),
      )}
      ${section({
        id: 'security',
        look: 'tinted',
        title: 'Locked with a PIN',
        lead: 'Without it nobody reads the book on your phone, and staff see only their part.',
      })}
      <div id="access">${callToAction()}</div>`,
};
