/*
 * Writes the plain texts that machines fetch: the sitemap, the rules for crawlers, a summary for
 * language models and the contact for security reports. Page names, descriptions and dates come
 * from PAGES, so a changed row there reaches these texts by itself, while the key facts are
 * written out here by hand. The security text reads the clock and expires on the last day of the
 * following year, so it has to be written anew before then.
 */
import { type Apk, ifTold, ORIGIN, SUPPORT_EMAIL } from './facts.ts';
import { PAGES } from './pages.ts';
import { NAME } from './template.ts';

/** What search engines, language models and finders of faults read. */

export function sitemap(): string {
  // Compared with undefined, so that a page with priority 0 would still be listed.
  const listed = PAGES.filter(({ priority }) => priority !== undefined);
  // Dates written year first sort correctly as text. map() has made a new array, so sort() leaves
  // PAGES in its order.
  const newest =
    listed
      .map(({ modified }) => modified)
      .sort()
      .at(-1) ?? '';
  // The application has no row in PAGES, so it is added here with the date of the page changed
  // last. toFixed(1) writes 1 as 1.0.
  const rows = [...listed, { path: '/app.html', modified: newest, priority: 0.9 }].map(
    ({ path, modified, priority = 0 }) =>
      `  <url><loc>${ORIGIN}${path}</loc><lastmod>${modified}</lastmod><priority>${priority.toFixed(1)}</priority></url>`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">
${rows.join('\n')}
</urlset>
`;
}

export const ROBOTS = `User-agent: *
Allow: /
Disallow: /api/

Sitemap: ${ORIGIN}/sitemap.xml
`;

export function llmsText(apk?: Apk): string {
  // Callers wrap this in an arrow function: handed to map() directly, it would take the index as
  // `about`, and index 0 would drop the first description.
  const link = (path: string, about = true) => {
    const page = PAGES.find((one) => one.path === path);
    return `- [${page?.name ?? path}](${ORIGIN}${path})${about ? `: ${page?.description ?? ''}` : ''}`;
  };
  // Guides keep the order that they have in PAGES.
  const guides = (language: string) =>
    PAGES.filter((page) => page.isArticle && page.language === language).map(({ path }) => link(path, false));
  // The row for the Android application brings its own line break, so a blank line stands before
  // the next heading with or without it.
  return `# ${NAME}

> ${NAME} is bookkeeping, point of sale and stock for small businesses. It works with or without a connection, in six languages.

It is made first for shops in Pakistan. Modules for workshops, restaurants, pharmacies, rentals, manufacturing, projects and payroll belong to it.

Key facts:

- Working offline: owners and accountants keep the whole book on their device, sealed with a PIN; entries upload when the connection returns
- Languages: English, Urdu and Arabic; daily work also in Sindhi, Punjabi and Pashto
- Counter: barcodes, held bills, discounts, receipts, payment in cash or on khata
- Stock: several places, counts, transfers, what runs low
- Khata: what each customer owes, since when, statements and reminders
- Accounting: double entry; trial balance, profit and loss, balance sheet, cash flow
- Staff: roles, each with its own rights
- Data: every business has a book of its own on the operator's server; owners take it away as a file
- Contact: ${ifTold('supportEmail', SUPPORT_EMAIL, `${ORIGIN}/help.html`)}

## Main pages

${['/', '/features.html', '/solutions.html', '/pricing.html', '/help.html', '/security.html', '/ur.html'].map((path) => link(path)).join('\n')}
${apk ? `- [Android application](${ORIGIN}/downloads/zarlen.apk): version ${apk.version}, ${apk.size}\n` : ''}
## Guides

${guides('en').join('\n')}

## Guides in Urdu

${guides('ur').join('\n')}

## Optional

${['/about.html', '/terms.html', '/privacy.html'].map((path) => link(path, false)).join('\n')}
`;
}

/** Whoever finds a fault by which books could be read or changed writes here. */
export const securityText = (): string => `Contact: ${ifTold(
  'supportEmail',
  `mailto:${SUPPORT_EMAIL}`,
  `${ORIGIN}/security.html`,
)}
Expires: ${new Date(Date.UTC(new Date().getUTCFullYear() + 1, 11, 31)).toISOString()}
Preferred-Languages: en, ur
Canonical: ${ORIGIN}/.well-known/security.txt
`;
