/*
 * Builds the markup of the voice entry sheet once, as strings at load time, and holds the example
 * sentences for its three languages. One language list drives the types, the examples and the
 * chips. The status, the guess, the suggestions, the saved note and the example list start empty
 * and the review button starts disabled; no listener is attached here, so the ids and data
 * attributes are what other code has to go by.
 */
import { icons } from '../shell-assets/icons.ts';
import { answers, button, card, mainButton, sheet } from '../shell-assets/parts.ts';

/** The markup of the quick voice entry, and the sentences that it proposes. */

const VOICE_LANGUAGES = ['en', 'ur', 'roman'] as const;
/**
 * Derived from the list, so a language added there fails to compile until the examples and the
 * chips have an entry for it too.
 */
export type VoiceLanguage = (typeof VOICE_LANGUAGES)[number];

/** Whole entries, as people say them. */
export const QV_EXAMPLES: Readonly<Record<VoiceLanguage, readonly string[]>> = {
  en: [
    'Received 5000 cash from Ahmed',
    'Paid Bilal 2000 by bank',
    'Electricity bill 8500 paid',
    'Deposited 50000 in bank',
    'Sold 5 cement to Ahmed for 25000 on credit',
  ],
  roman: [
    'Ahmed se 5000 cash mile',
    'Bilal ko 2000 jazzcash kiye',
    'Bijli ka bill 8500 diya',
    'Kamrel ko 15000 tankhwah di',
    'Ahmed ko 5 cement 25000 mein udhaar beche',
  ],
  ur: [
    'احمد سے 5000 نقد ملے',
    'بلال کو 2000 دیے',
    'بجلی کا بل 8500 دیا',
    'آصف کو 15000 تنخواہ دی',
    'احمد کو 5 سیمنٹ 25000 میں ادھار بیچے',
  ],
};

/**
 * Each value is the rest of the button's opening tag plus its label, which is why it begins with
 * an attribute or the closing bracket. Urdu needs this: it adds its language and keeps its label
 * out of translation. A value without the bracket would break the button.
 */
const CHIPS: Readonly<Record<VoiceLanguage, string>> = {
  en: '>EN',
  ur: ' lang="ur" data-no-i18n>اردو',
  roman: '>Roman',
};

/**
 * The first language starts chosen: it alone has the class `on`, a true `aria-checked` and
 * tabindex 0, while the others get -1, so the Tab key reaches the group once. Code that moves the
 * choice has to change all three together.
 */
const chips = VOICE_LANGUAGES.map(
  (language, at) =>
    `<button type="button" class="qv-chip${at === 0 ? ' on' : ''}" role="radio" aria-checked="${at === 0}"
      tabindex="${at === 0 ? 0 : -1}" data-qvlang="${language}"${CHIPS[language]}</button>`,
).join('');

/**
 * The values of the two capture options are those of `CaptureSource`, which decides between
 * listening here and by the server; renaming one means renaming the other.
 */
export const voiceSheet = sheet(
  'qvSheet',
  {
    title: 'Quick voice entry',
    titleId: 'qvTitle',
    name: 'Voice or typed entry',
    lead: `<div class="qv-chips" role="radiogroup" aria-label="Entry language">${chips}</div>`,
  },
  `<button type="button" class="qv-mic" id="qvMic" aria-label="Start recording">${icons.mic}</button>
  <div class="qv-wave idle" id="qvWave" aria-hidden="true">${'<i></i>'.repeat(12)}</div>
  <p class="qv-status" id="qvStatus" role="status" aria-live="polite"></p>
  <div class="fld">
    <label for="qvSource">Speech capture</label>
    <select id="qvSource" data-no-draft>
      <option value="device" data-i18n="Device / browser, where supported">Device / browser, where supported</option>
      <option value="external" data-i18n="The server writes it down">The server writes it down</option>
    </select>
  </div>
  <p class="hint" id="qvEngine"></p>
  ${card(
    `<label class="qv-lbl" for="qvText" id="qvLabel">Your entry</label>
    <textarea id="qvText" rows="2" dir="auto" data-no-voice aria-label="Your entry for review" aria-describedby="qvGuess"></textarea>
    <p class="qv-note">Example only: Paid Ahmed 1000 from petty cash for entertainment</p>
    <div class="qv-guess" id="qvGuess"></div>
    <section id="qvSuggestions" aria-live="polite"></section>
    <p class="qv-note" id="qvSaved" role="status"></p>`,
  )}
  <div id="qvExamples">
    <span class="qv-lbl" id="qvExamplesLabel">Try saying</span>
    <div class="qv-example-list" role="group" aria-labelledby="qvExamplesLabel"></div>
  </div>
  ${answers(mainButton('Review draft', 'id="qvGo" disabled'), button('Cancel', 'data-close'))}
  <p class="qv-note">In the next step you check everything. Nothing is saved from here.</p>
  ${button('Use manual entry', 'id="qvManual"')}`,
);
