export interface Language {
  readonly code: string;
  /** The language's own name for itself. */
  readonly label: string;
  readonly dir: 'ltr' | 'rtl';
}

/** The languages that the pages speak, in the order of every language picker. */
export const languages = [
  { code: 'en', label: 'English', dir: 'ltr' },
  { code: 'ur', label: 'اردو', dir: 'rtl' },
  { code: 'sd', label: 'سنڌي', dir: 'rtl' },
  { code: 'pa', label: 'پنجابی', dir: 'rtl' },
  { code: 'ps', label: 'پښتو', dir: 'rtl' },
  { code: 'ar', label: 'العربية', dir: 'rtl' },
] as const satisfies readonly Language[];

export type LanguageCode = (typeof languages)[number]['code'];
/** What needs a word in each of these says so once there is a further one. */
export type Translated = Exclude<LanguageCode, 'en'>;

/** The briefing and the microphones know only Urdu and English. Readers of Pakistan's other languages know Urdu, too. */
export const urduOrEnglish = (code: string | undefined): 'ur' | 'en' =>
  ['ur', 'sd', 'pa', 'ps'].includes(code ?? '') ? 'ur' : 'en';
