import { ifTold, OPERATOR, PRICE } from './facts.ts';
import { type Language, type Page, SIGN_UP } from './page.ts';
import { breadcrumbs } from './template.ts';

/** What pages are put together from. Each gives markup and takes texts as markup. */

export const button = (address: string, text: string, kind: 'primary' | 'secondary' = 'primary', more = '') =>
  `<a class="btn btn-${kind}" href="${address}"${more && ` ${more}`}>${text}</a>`;

const some = (wanted: string | undefined, markup: string) => (wanted ? markup : '');

interface Opening {
  readonly eyebrow?: string;
  readonly title: string;
  readonly lead?: string;
  /** Buttons, and lines such as a date. */
  readonly more?: string;
}

/** The head of a page that isn't the home page. */
export const opening = (page: Page, { eyebrow, title, lead, more = '' }: Opening) => `
      <section class="opening wrap">
        ${breadcrumbs(page)}
        ${some(eyebrow, `<p class="eyebrow">${eyebrow}</p>`)}
        <h1>${title}</h1>
        ${some(lead, `<p class="lead">${lead}</p>`)}
        ${more}
      </section>`;

interface Section {
  readonly id?: string;
  readonly title: string;
  readonly lead?: string;
  /** `tinted` sets it off from its neighbours; `text` is as wide as lines are read with ease. */
  readonly look?: 'tinted' | 'text';
}

export const section = ({ id, title, lead, look }: Section, ...content: readonly string[]) => `
      <section class="band${look ? ` band-${look}` : ''}"${id ? ` id="${id}"` : ''}>
        <div class="wrap">
          <h2>${title}</h2>
          ${some(lead, `<p class="lead">${lead}</p>`)}
          ${content.join('\n          ')}
        </div>
      </section>`;

export type Card = readonly [title: string, text: string, address?: string];

/** Short texts side by side. One with an address is a link as a whole. */
export const cards = (all: readonly Card[]) => `<ul class="cards">${all
  .map(
    ([title, text, address]) => `
            <li class="card">
              <h3>${address ? `<a href="${address}">${title}</a>` : title}</h3>
              <p>${text}</p>
            </li>`,
  )
  .join('')}
          </ul>`;

/** What to do, in its order, each with a picture if it has one. */
export const steps = (
  all: readonly (readonly [title: string, text: string, picture?: string])[],
) => `<ol class="steps">${all
  .map(
    ([title, text, picture = '']) => `
            <li><h3>${title}</h3><p>${text}</p>${picture}</li>`,
  )
  .join('')}
          </ol>`;

/** Questions that open their answers. Search engines read them, too. */
export const questions = (
  all: readonly (readonly [question: string, answer: string])[],
) => `<div class="questions" itemscope itemtype="https://schema.org/FAQPage">${all
  .map(
    ([question, answer]) => `
            <details itemprop="mainEntity" itemscope itemtype="https://schema.org/Question">
              <summary itemprop="name">${question}</summary>
              <div itemprop="acceptedAnswer" itemscope itemtype="https://schema.org/Answer"><div itemprop="text">${answer}</div></div>
            </details>`,
  )
  .join('')}
          </div>`;

/** The parts of a long text, each with an address of its own, and a list of them before. */
export const chapters = (
  all: readonly (readonly [id: string, title: string, text: string])[],
) => `<ul class="contents">${all
  .map(
    ([id, title]) => `
            <li><a href="#${id}">${title}</a></li>`,
  )
  .join('')}
          </ul>${all
            .map(
              ([id, title, text]) => `
          <h2 id="${id}">${title}</h2>
          ${text}`,
            )
            .join('')}`;

const FREE = {
  en: ['Nothing to pay in the application.', 'What it costs'],
  ur: ['ایپ کے کوئی پیسے نہیں۔', 'قیمت'],
} as const;

/** What it costs, with the way to the page of prices. */
export function priceLine(language: Language): string {
  const [free, more] = FREE[language];
  return `${ifTold('price', `<bdi>${PRICE}</bdi> ·`, free)} <a href="/pricing.html">${more}</a>`;
}

/** Who answers for this server, as far as its settings say. */
export const WHO_RUNS_IT = ifTold(
  'operator',
  `This server is run by <strong>${OPERATOR}</strong>.`,
  'This is somebody’s own server. Whoever gave you its address runs it and answers for it.',
);

interface LegalPage extends Pick<Page, 'path' | 'name' | 'title' | 'description' | 'modified'> {
  /** Where it isn't the description. */
  readonly lead?: string;
  readonly text: string;
}

/** A text that binds people: it says since when it holds. */
export const legalPage = ({ lead, text, ...page }: LegalPage): Page => ({
  ...page,
  language: 'en',
  priority: 0.3,
  body(shown) {
    const day = new Date(page.modified).toLocaleDateString('en-GB', { dateStyle: 'long', timeZone: 'UTC' });
    const more = `<p class="note">Last updated ${day}</p>`;
    return `
      ${opening(shown, { title: page.title, lead: lead ?? page.description, more })}
      <div class="prose wrap">
${text}
      </div>`;
  },
});

interface Screen {
  readonly language?: Language;
  /** For what is seen first. Other pictures load when somebody comes near. */
  readonly isFirst?: boolean;
  /** What phones get instead: by itself that of their own size. Of a picture that they don't show, one that they have already. */
  readonly onPhones?: string;
}

const addressOf = (name: string, language: Language) => `/assets/screens/${name}${language === 'ur' ? '-ur' : ''}`;

/** A picture of the application in the reader's own colours. What there is stands in `screens.ts`. */
export function screen(
  name: string,
  alt: string,
  { language = 'en', isFirst = false, onPhones = name.replace('-desktop', '-phone') }: Screen = {},
): string {
  const address = addressOf(name, language);
  const spare = onPhones === name ? '' : addressOf(onPhones, language);
  const [look, width, height] = name.endsWith('-phone') ? ['phone', 390, 844] : ['desktop', 1280, 800];
  return `<picture class="screen screen-${look}">${some(
    spare,
    `
            <source srcset="${spare}-dark.png" media="(max-width: 600px) and (prefers-color-scheme: dark)" width="390" height="844" />
            <source srcset="${spare}.png" media="(max-width: 600px)" width="390" height="844" />`,
  )}
            <source srcset="${address}-dark.png" media="(prefers-color-scheme: dark)" />
            <img src="${address}.png" width="${width}" height="${height}" alt="${alt}"${isFirst ? '' : ' loading="lazy" decoding="async"'} />
          </picture>`;
}

const CALL = {
  en: {
    title: 'Make your first bill today.',
    text: 'It takes an email address and a few minutes.',
    start: 'Get started',
  },
  ur: { title: 'پہلا بل آج ہی بنائیں۔', text: 'بس ای میل اور چند منٹ چاہئیں۔', start: 'شروع کریں' },
} as const;

/** Ends a page with the one thing to do next. */
export const callToAction = (
  language: Language = 'en',
  { title, text }: { title: string; text: string } = CALL[language],
  [address, action]: readonly [string, string] = [SIGN_UP, CALL[language].start],
) => `
      <section class="band call">
        <div class="wrap">
          <h2>${title}</h2>
          <p class="lead">${text}</p>
          ${button(address, action)}
        </div>
      </section>`;
