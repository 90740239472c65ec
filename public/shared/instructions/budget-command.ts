/*
 * Reads sentences with a word for "budget" as a monthly limit for one account, or as work on a
 * whole version: copying it, approving it, or choosing how spending is watched. `readVersion` has
 * to be tried first, because `readLimit` answers nearly everything, giving null only for some
 * sentences about money that moved. Both settle the month before looking at the other words,
 * usually through `comingMonth`, since a budget mostly lies ahead.
 */
import { blankCommand, type Command } from './command.ts';
import { monthsFrom, namedMonth, saidMonth } from './days.ts';
import { PhrasesLeft } from './phrases-left.ts';
import type { Answer, Sentence } from './sentence.ts';
import { accountWords } from './word-order.ts';
import { alone } from './words.ts';

const ASK_MONTHLY = 'A budget is set month by month: say how much it is for one month.';

/**
 * Takes the little words behind "budget" along, so that "for" or "ka" doesn't end up in the name
 * of the account.
 */
const BUDGET = alone(
  '(?:the |our |my |an? )?(?:budg?[ei]?ts?|budjets?|baj[ae]?t|بجٹ)(?: (?:version|ka|ki|ke|of|for|mein|ko))*',
);
const MONTHLY = alone('(?:(?:a|per|every|each|har|/) ?)month|monthly|ma+ha+na|ma+hwa+r|ماہانہ|ہر مہینے');
const OTHERWISE = alone(
  '(?:(?:a|per|every|each|har|fi) ?)(?:year|week|day|saal|hafta|haftay|din)|yearly|weekly|daily|annual(?:ly)?|salana|سالانہ',
);
const SET = alone(
  'set|make|create|add|new|keep|put|fix|limit|cap|allow|plan|increase|raise|reduce|lower|change|update|rakh\\S*|bana\\S*|kar\\S*(?: do)?|رکھ\\S*|بنا\\S*|to|from',
);

const APPROVED = alone(
  '(?:please )?(?:activate|approve|confirm|start using|lagu|chalu|manzoor)(?: (?:karo|kar|kardo))*',
);
const COPIED = /^(?:please )?(?:copy|repeat|revise|reuse|use)\b/;
/**
 * The first match wins, so "warn at 80% and block" for a budget gives "block".
 */
const WATCHED: readonly (readonly [mode: string, words: RegExp])[] = [
  ['block', /\b(?:block|refuse|stop|rok)\b/],
  ['warn', /\b(?:warn(?:ings?)?|alert|remind)\b/],
  ['track', /\b(?:track|only watch)\b/],
];

/** Words for money that moved, for example to a "budget hotel". */
const MOVES = /\b(?:paid|received|spent|sold|sales?|bought|ordered|returned|diy[ae]|mil[ae])\b/;
const LOOKS = /^(?:please )?(?:show|open|view|see|check|what|how|dikh\S*)\b|\bdikh\S*$/;

/** A limit for an account and month, or the work on a version of the budget. */
export function readBudget({ original, text, today }: Sentence): Answer {
  const isAbout = text.search(BUDGET) >= 0;
  if (!isAbout) return null;
  return readVersion(text, today) ?? readLimit({ original, text, today });
}

function readVersion(text: string, today: string): Command | null {
  if (COPIED.test(text)) {
    // Splits at the last of these words only. "Copy budget for march to april" is cut at "to", not
    // at "for".
    const [from = '', to = ''] = text.split(/\b(?:to|for|in|as)\b(?!.*\b(?:to|for|in|as)\b)/);
    // The budget that is copied may well be over, so its month is taken as said. Only the target
    // is moved ahead to a coming month.
    const [source, target] = [saidMonth(from, today).month, comingMonth(to, today).month];
    return { ...blankCommand('budget.revise'), administration: { month: source, target_month: target } };
  }
  // On 10 November 2026, "july" stays in 2026, while "march" is more than six months back and
  // means 2027.
  const { text: undated, month } = nearMonth(text, today);
  const left = new PhrasesLeft(undated);
  if (left.take(APPROVED)) {
    left.take(BUDGET);
    // Approval applies to the version as a whole. If other words are left, such as an account,
    // this gives null and `readBudget` goes on to `readLimit`.
    return left.name('') === '' ? { ...blankCommand('budget.activate'), administration: { month } } : null;
  }
  const mode = WATCHED.find(([, words]) => words.test(text))?.[0];
  if (!mode) return null;
  const percent = /\b(\d{1,3}) ?(?:%|percent|fisad)/.exec(text)?.[1] ?? null;
  return { ...blankCommand('budget.controls'), administration: { month, control_mode: mode, warn_percent: percent } };
}

/** "Budget for rent 50000 a month" */
function readLimit({ original, text, today }: Sentence): Answer {
  const { text: undated, month } = comingMonth(text, today);
  const left = new PhrasesLeft(undated);
  left.take(BUDGET);
  left.take(MONTHLY);
  // An amount for a year or a week isn't converted; the user is asked for the monthly one.
  if (left.take(OTHERWISE)) return ASK_MONTHLY;
  const total = left.amount();
  // Takes out one word at a time until none is left, as "set" and "to" may both occur. What
  // remains is the account.
  while (left.take(SET));
  const name = left.name(original);
  // The sentence names no account, or only asks to see the budget.
  if (name === undefined || LOOKS.test(text)) return MOVES.test(text) ? null : blankCommand('budget.create');
  // The ending "ye" is turned into "ya" before the account is looked up, so "kiraye" is read as
  // "kiraya".
  return {
    ...blankCommand('budget.create'),
    total,
    administration: { account_name: accountWords(name.toLowerCase().replace(/ye$/, 'ya')) || null, month },
  };
}

/** The month that a sentence names. Without a year, one that is over means that of next year. */
function comingMonth(text: string, today: string, isComing = (_: string): boolean => true): Month {
  const { text: rest, month } = saidMonth(text, today);
  // A year counts only if `saidMonth` used it up, which shows by its being gone from the rest.
  const hasYear = YEAR.test(text) && !YEAR.test(rest);
  // On 10 November 2026, a plain "march" read as 2026-03 is over and becomes 2027-03. A month that
  // `namedMonth` doesn't find in the text stays as it is. Months compare correctly as text because
  // year and month have fixed widths.
  const isPast = month !== null && month < today.slice(0, 7) && !hasYear && namedMonth(text, today).month !== null;
  return { text: rest, month: isPast && isComing(month) ? monthsFrom(`${month}-01`, 12) : month };
}

/** As `comingMonth`, but the last six months keep their year: a version may be approved late. */
const nearMonth = (text: string, today: string): Month =>
  comingMonth(text, today, (month) => month < monthsFrom(today, -6));

const YEAR = /\b20\d\d\b/;
type Month = ReturnType<typeof saidMonth>;
