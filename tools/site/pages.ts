import { guidePages } from './guides.ts';
import type { Page } from './page.ts';
import { about } from './pages/about.ts';
import { features } from './pages/features.ts';
import { guidesIndex } from './pages/guides-index.ts';
import { help } from './pages/help.ts';
import { homeEnglish, homeUrdu } from './pages/home.ts';
import { landing } from './pages/landing.ts';
import { notFound } from './pages/not-found.ts';
import { pricing } from './pages/pricing.ts';
import { privacy } from './pages/privacy.ts';
import { security } from './pages/security.ts';
import { solutions } from './pages/solutions.ts';
import { terms } from './pages/terms.ts';

/** All pages of the website, in the order of the sitemap. */
export const PAGES: readonly Page[] = [
  homeEnglish,
  homeUrdu,
  features,
  solutions,
  guidesIndex,
  ...guidePages('en'),
  ...guidePages('ur'),
  help,
  security,
  pricing,
  about,
  privacy,
  terms,
  landing,
  notFound,
];
