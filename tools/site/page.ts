import type { Apk } from './facts.ts';

export type Language = 'en' | 'ur';

/** A row of the page table. */
export interface Page {
  /** As in an address: `/features.html`. */
  readonly path: string;
  readonly language: Language;
  /** The same page in the other language. */
  readonly twin?: string;
  /** What menus, breadcrumbs and lists call it. */
  readonly name: string;
  /** The product's name follows it in the window's title, unless it stands there. */
  readonly title: string;
  /** One sentence, for search engines and shared links. */
  readonly description: string;
  /** The day of the last change. */
  readonly modified: string;
  /** Its weight in the sitemap, which leaves out pages without one. */
  readonly priority?: number;
  /** `public/scripts` that add to the page. Without a list, those that all pages have. */
  readonly scripts?: readonly string[];
  /** What search engines are told besides the page itself. */
  readonly tells?: readonly ('organization' | 'application')[];
  /** In place of the common menu. */
  readonly menu?: readonly (readonly [address: string, text: string])[];
  /** Set for guides. */
  readonly isArticle?: true;
  /** Everything between the header and the footer. */
  body(page: Page, apk?: Apk): string;
}

/** The pages that menus name in both languages. */
export const NAMES = {
  '/features.html': { en: 'Features', ur: 'سہولتیں' },
  '/solutions.html': { en: 'Solutions', ur: 'آپ کا کاروبار' },
  '/guides.html': { en: 'How it works', ur: 'طریقہ' },
  '/help.html': { en: 'Help', ur: 'مدد' },
  '/security.html': { en: 'Security', ur: 'حفاظت' },
  '/pricing.html': { en: 'Pricing', ur: 'قیمت' },
  '/about.html': { en: 'About', ur: 'تعارف' },
  '/privacy.html': { en: 'Privacy', ur: 'پرائیویسی' },
  '/terms.html': { en: 'Terms', ur: 'شرائط' },
} as const;

export const HOME = { en: '/', ur: '/ur.html' } as const;

export const SIGN_UP = '/app.html?auth=signup';
