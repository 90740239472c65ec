/*
 * Turns a Page into a complete HTML document. documentOf joins head, header, the page's own body,
 * footer and scripts, and for Urdu rewrites some links in the finished text. The parts are plain
 * functions from the page to a string and keep no state; wording comes from WORDS and NAMES by the
 * page's language. Texts go into the markup as they are, without escaping, so whatever a page
 * supplies must already be valid markup.
 */
import { product } from '../../package.json';
import { type Apk, ifTold, ORIGIN, PRICE, SUPPORT_EMAIL } from './facts.ts';
import { HOME, type Language, NAMES, type Page, SIGN_UP } from './page.ts';

/** What all pages of the website share: head, header, footer, and what search engines read. */

export const NAME = product.name;
const ICON = '/assets/korvel-icon.png';

/**
 * Both languages need the same keys, since the functions below read WORDS[language] without a
 * fallback.
 */
const WORDS = {
  en: {
    skip: 'Skip to content',
    menu: 'Open navigation',
    main: 'Main',
    logIn: 'Log in',
    start: 'Get started',
    breadcrumb: 'Breadcrumb',
    home: 'Home',
    footer: 'Footer',
    tagline: 'The book for small shops, with or without internet.',
    apk: 'Download for Android (APK)',
    support: 'Support:',
  },
  ur: {
    skip: 'سیدھا مضمون پر جائیں',
    menu: 'مینو کھولیں',
    main: 'مینو',
    logIn: 'سائن اِن',
    start: 'شروع کریں',
    breadcrumb: 'آپ یہاں ہیں',
    home: 'ہوم',
    footer: 'مزید صفحے',
    tagline: 'چھوٹی دکانوں کا کھاتہ، انٹرنیٹ ہو یا نہ ہو۔',
    apk: 'اینڈرائیڈ ایپ (APK)',
    support: 'رابطہ:',
  },
} as const;

/**
 * What a page loads if it names no scripts itself. A page's own list replaces this one and isn't
 * added to it, so it must repeat site-nav to keep the menu button.
 */
const COMMON_SCRIPTS = ['site-nav', 'site-privacy'];

/**
 * The apk is optional: it is handed on to the body, and without it the footer has no download
 * link.
 */
export function documentOf(page: Page, apk?: Apk): string {
  const { language } = page;
  const markup = `<!doctype html>
<html lang="${language}"${language === 'ur' ? ' dir="rtl"' : ''}>
  <head>
${headOf(page)}
  </head>
  <body>
    <a class="skip-link" href="#content">${WORDS[language].skip}</a>
${headerOf(page)}
    <main id="content">
${page.body(page, apk)}
    </main>
${footerOf(page, apk)}
${scriptsOf(page)}
  </body>
</html>
`;
  // Done on the whole document, so that links in the body, menu and footer are all covered and no
  // part has to think of it.
  return language === 'ur' ? inUrdu(markup) : markup;
}

/** Who reads a page in Urdu goes on in Urdu wherever there is some, also on a phone that speaks English. */
const inUrdu = (markup: string) =>
  markup
    .replaceAll('href="/guides.html"', 'href="/guides.html#urdu"')
    .replaceAll('href="/help.html"', 'href="/guides/ur/free-pos-and-accounting-app-for-pakistani-shops.html"')
    .replace(/(?<=href="\/app\.html)(\??)/g, (query) => `?language=ur${query && '&amp;'}`);

function headOf(page: Page) {
  const { path, language, description, twin } = page;
  // The name is added only where the title lacks it, so it never stands there twice. The sharing
  // tags below take the title without this addition.
  const title = page.title.includes(NAME) ? page.title : `${page.title} | ${NAME}`;
  // A twin is the path of the same page in the other language. An English page without one leaves
  // urdu undefined; an Urdu page without one counts as its own English version, but then no
  // alternate links are written, as they need a twin.
  const english = language === 'en' ? path : (twin ?? path);
  const urdu = language === 'ur' ? path : twin;
  const image = previewOf(page);
  // The page for missing addresses gets noindex in place of the canonical link and the sharing
  // tags.
  const isFound = path !== '/404.html';
  // Open Graph tags carry their name in property, the others in name. A raw double quote in the
  // content would end the attribute early.
  const meta = (name: string, content: string) =>
    `<meta ${name.startsWith('og:') ? 'property' : 'name'}="${name}" content="${content}" />`;
  // Conditional lines are spread from arrays, so one that doesn't apply leaves no blank line.
  // Where two twins name each other, both pages write the same three alternate links, as search
  // engines expect, with English as x-default. The canonical link turns /landing.html into the
  // root, while og:url keeps the page's own path.
  return [
    '<meta charset="utf-8" />',
    meta('viewport', 'width=device-width, initial-scale=1'),
    '<meta name="theme-color" content="#f4f7f2" media="(prefers-color-scheme: light)" />',
    '<meta name="theme-color" content="#080809" media="(prefers-color-scheme: dark)" />',
    `<title>${title}</title>`,
    meta('description', description),
    `<link rel="icon" type="image/png" href="${ICON}" />`,
    `<link rel="apple-touch-icon" href="${ICON}" />`,
    '<link rel="stylesheet" href="/styles/site.css" />',
    ...(language === 'ur'
      ? ['<link rel="preload" href="/assets/fonts/NotoNaskhArabic.woff2" as="font" type="font/woff2" crossorigin />']
      : []),
    ...(path === HOME.en || path === HOME.ur ? ['<link rel="manifest" href="/manifest.webmanifest" />'] : []),
    ...(isFound
      ? [
          `<link rel="canonical" href="${ORIGIN}${path === '/landing.html' ? '/' : path}" />`,
          meta('og:type', page.isArticle ? 'article' : 'website'),
          meta('og:site_name', NAME),
          meta('og:title', page.title),
          meta('og:description', description),
          meta('og:url', `${ORIGIN}${path}`),
          meta('og:image', image),
          meta('og:image:width', '1200'),
          meta('og:image:height', '630'),
          meta('og:image:alt', `${NAME} on a phone`),
          ...(language === 'ur' ? [meta('og:locale', 'ur_PK')] : []),
          meta('twitter:card', 'summary_large_image'),
          meta('twitter:title', page.title),
          meta('twitter:description', description),
          meta('twitter:image', image),
          meta('twitter:image:alt', `${NAME} on a phone`),
        ]
      : [meta('robots', 'noindex')]),
    ...(urdu && twin
      ? [
          `<link rel="alternate" hreflang="en" href="${ORIGIN}${english}" />`,
          `<link rel="alternate" hreflang="ur" href="${ORIGIN}${urdu}" />`,
          `<link rel="alternate" hreflang="x-default" href="${ORIGIN}${english}" />`,
        ]
      : []),
  ]
    .map((line) => `    ${line}`)
    .join('\n');
}

/**
 * In an Urdu page the name is marked as English, so that screen readers pronounce it rightly. The
 * image has an empty alt because the name stands beside it.
 */
const brand = (language: Language) => `<a class="brand" href="${HOME[language]}">
        <img class="brand-mark" src="${ICON}" width="38" height="38" alt="" />
        <span${language === 'ur' ? ' lang="en"' : ''}>${NAME}</span>
      </a>`;

/** Another page in the other language: where a reader goes from here. */
const otherLanguage = ({ language, twin }: Page) =>
  language === 'en'
    ? `<a href="${HOME.ur}" lang="ur" hreflang="ur">اردو</a>`
    : `<a href="${twin ?? HOME.en}" lang="en" hreflang="en">English</a>`;

/**
 * Gives pairs of path and text, the same shape as a page's own menu, so headerOf can take either:
 * five in English, four in Urdu.
 */
const menuOf = (language: Language) =>
  (['/features.html', '/solutions.html', '/guides.html', '/help.html', '/security.html'] as const)
    // The last page isn't in Urdu, and the row is full.
    .filter((path) => language === 'en' || path !== '/security.html')
    .map((path) => [path, NAMES[path][language]] as const);

/**
 * Without its script the button would do nothing, so it is left out then. The default must be the
 * one scriptsOf uses.
 */
const opensMenu = ({ scripts = COMMON_SCRIPTS }: Page) => scripts.includes('site-nav');

function headerOf(page: Page) {
  const { language, menu, path: here } = page;
  const words = WORDS[language];
  // A page with its own menu gets just those links and the login: the link to the other language
  // belongs to the usual menu. The link to the page itself is marked as current.
  const links = (menu ?? menuOf(language)).map(
    ([path, text]) => `<a href="${path}"${path === here ? ' aria-current="page"' : ''}>${text}</a>`,
  );
  // Log in stands here twice, in the navigation with the class on-phones and among the actions.
  // The button refers to the navigation by its id, site-nav, so the two must agree.
  return `    <header class="site-header">
      ${brand(language)}
      ${opensMenu(page) ? `<button type="button" class="menu-toggle" aria-label="${words.menu}" aria-expanded="false" aria-controls="site-nav">☰</button>` : ''}
      <nav class="site-nav" id="site-nav" aria-label="${words.main}">
        ${[...links, ...(menu ? [] : [otherLanguage(page)])].join('\n        ')}
        <a class="on-phones" href="/app.html">${words.logIn}</a>
      </nav>
      <div class="header-actions">
        <a class="btn btn-ghost" href="/app.html">${words.logIn}</a>
        <a class="btn btn-primary" href="${SIGN_UP}">${words.start}</a>
      </div>
    </header>`;
}

/** The way from the home page to this one. */
export function breadcrumbs(page: Page): string {
  const { language, path, name, isArticle } = page;
  const words = WORDS[language];
  // The steps before this page: home, and for an article the list of guides as well. The page
  // itself is added below at way.length + 1, so an article has the positions 1, 2 and 3, any other
  // page 1 and 2.
  const way: (readonly [string, string])[] = [
    [HOME[language], words.home],
    ...(isArticle ? [['/guides.html', NAMES['/guides.html'][language]] as const] : []),
  ];
  const items = way.map(
    ([address, text], at) => `
          <li itemprop="itemListElement" itemscope itemtype="https://schema.org/ListItem">
            <a itemprop="item" href="${address}"><span itemprop="name">${text}</span></a>
            <meta itemprop="position" content="${at + 1}" />
          </li>`,
  );
  return `<!-- breadcrumbs -->
      <nav class="breadcrumbs" aria-label="${words.breadcrumb}">
        <ol itemscope itemtype="https://schema.org/BreadcrumbList">${items.join('')}
          <li itemprop="itemListElement" itemscope itemtype="https://schema.org/ListItem" aria-current="page">
            <span itemprop="name">${name}</span>
            <link itemprop="item" href="${ORIGIN}${path}" />
            <meta itemprop="position" content="${way.length + 1}" />
          </li>
        </ol>
      </nav>
      <!-- /breadcrumbs -->`;
}

export const SUPPORT_LINK = `<a href="mailto:${SUPPORT_EMAIL}" data-support-email lang="en" dir="ltr">${SUPPORT_EMAIL}</a>`;

function footerOf(page: Page, apk?: Apk) {
  const { language } = page;
  const words = WORDS[language];
  const paths = Object.keys(NAMES) as (keyof typeof NAMES)[];
  const links = paths.map((path) => `<a href="${path}">${NAMES[path][language]}</a>`);
  // The download becomes the seventh link, after the first six of NAMES. Reordering NAMES
  // therefore changes its neighbours, and with fewer than six entries it would go to the end.
  if (apk) links.splice(6, 0, `<a href="/downloads/zarlen.apk" download data-apk-footer>${words.apk}</a>`);
  const contact = ifTold('supportEmail', `\n      <p>${words.support} ${SUPPORT_LINK}</p>`);
  return `    <footer class="site-footer">
      <div>
        ${brand(language)}
        <p>${words.tagline}</p>${contact}
      </div>
      <nav class="footer-links" aria-label="${words.footer}">
        ${[...links, otherLanguage(page)].join('\n        ')}
      </nav>
${schemaOf(page)}
    </footer>`;
}

/** What others see when somebody shares a link to the page. */
const previewOf = ({ language }: Page) => `${ORIGIN}/assets/og-image${language === 'ur' ? '-ur' : ''}.png`;

/** A price in words is told as such: search engines take no guess for a sum. */
const OFFER = `<div itemprop="offers" itemscope itemtype="https://schema.org/Offer">
            ${ifTold('price', `<meta itemprop="description" content="${PRICE}" />`, '<meta itemprop="price" content="0" /><meta itemprop="priceCurrency" content="PKR" />')}
            <link itemprop="url" href="${ORIGIN}/pricing.html" />
          </div>`;

/** A maker or publisher, as search engines read it. */
export const ORGANIZATION = `
          <meta itemprop="name" content="${NAME}" />
          <link itemprop="url" href="${ORIGIN}/" />`;

/**
 * Data for search engines as microdata, hidden from readers. A page that says nothing in tells
 * describes the organization alone; an empty list gives no block.
 */
function schemaOf(page: Page) {
  const { tells = ['organization'], language, description } = page;
  // The keys are the values that tells may hold. Both blocks are put together at each call, but
  // only those named are written, in the order of tells.
  const blocks = {
    organization: `<!-- organization -->
      <div class="schema-data" hidden itemscope itemtype="https://schema.org/Organization">${ORGANIZATION}
          <link itemprop="logo" href="${ORIGIN}/assets/korvel-icon-512.png" />
          ${ifTold('supportEmail', `<meta itemprop="email" content="${SUPPORT_EMAIL}" />`)}
      </div>
      <!-- /organization -->`,
    application: `<!-- application -->
      <div class="schema-data" hidden itemscope itemtype="https://schema.org/SoftwareApplication">
          <meta itemprop="name" content="${NAME}" />
          <meta itemprop="applicationCategory" content="BusinessApplication" />
          <meta itemprop="operatingSystem" content="Web, Android, iOS" />
          <link itemprop="url" href="${ORIGIN}/" />
          <meta itemprop="inLanguage" content="${language}" />
          <meta itemprop="description" content="${description}" />
          <link itemprop="image" href="${previewOf(page)}" />
          ${OFFER}
      </div>
      <!-- /application -->`,
  };
  return tells.map((one) => `      ${blocks[one]}`).join('\n');
}

/** The server writes the settings script itself, from what the operator chose. */
const scriptsOf = ({ scripts = COMMON_SCRIPTS }: Page) =>
  scripts
    .map((name) => `    <script src="/${name === 'site-config' ? name : `scripts/${name}`}.js" defer></script>`)
    .join('\n');
