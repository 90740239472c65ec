/*
 * Describes the page for an address that doesn't exist, with two buttons and three linked cards as
 * ways onward.
 */
import type { Page } from '../page.ts';
import { button, cards, section } from '../parts.ts';

export const notFound: Page = {
  path: '/404.html',
  language: 'en',
  name: 'Not found',
  title: 'Page not found',
  description: 'There is no page at this address.',
  modified: '2026-12-31',
  tells: [],
  // The links start with a slash, so they lead to the same place whatever path the browser shows;
  // relative ones would break below a deeper path. A third element in a card turns its title into
  // a link.
  body: () => `
      <section class="opening wrap">
        <p class="eyebrow">Error 404</p>
        <h1>That page isn’t here.</h1>
        <p class="lead">The link may be old or mistyped. Nothing in your books is affected.</p>
        <div class="actions">
          ${button('/', 'Go to the home page')}
          ${button('/app.html', 'Open the app', 'secondary')}
        </div>
      </section>
      ${section(
        { title: 'Perhaps this helps' },
        cards([
          ['View features', 'What Zarlen does.', '/features.html'],
          ['Get help', 'Answers for the first weeks.', '/help.html'],
          ['See pricing', 'What it costs.', '/pricing.html'],
        ]),
      )}`,
};
