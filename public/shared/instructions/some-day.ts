import { LAST, namedDays } from './days.ts';
import { BEFORE, VERBS } from './grammar-words.ts';

/** Words for a time of which nobody can tell the day: "last week", "mid december", "on eid". */

const MONTH =
  '(?:jan(?:uary)?|feb(?:ruary)?|march|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)';
const FEAST =
  "(?:(?:ch?hoti|bari|meethi|bakra?) )?(?:eid(?:[- ]?(?:ul|al)[- ]?[a-z]+)?|ramzaa?n|ramadh?an|m[ou]harram|ashura|shab[- ]e[- ][a-z]+|chaa?nd raa?t|christmas|easter|diwali|holi|new year(?:'s)?(?: (?:day|eve))?|عید|رمضان|محرم|عاشورہ|چاند رات|کرسمس)";
const PART = '(?:mid|middle|early|late|end|start|beginning)(?: of)?(?: (?:the|this|last))*';
const MANY = '(?:haft[aeoy]+|mahin[aeoy]+|mah|saa?l|ہفتے|ہفتہ|مہینے|مہینہ|ماہ|سال)';
const MEIN = '(?:mein|men|میں)';

/** "Rent for last month", but not "at the end of last month" */
const BILLED = '(?:for|(?<!(?:weeks?|days?|half|mid|middle|early|late|end|start|beginning) )of) (?:the )?';
const THIS = `(?:is|اس) ${MANY}(?: ${MEIN})?(?! (?:k[aie]y?|کا|کی|کے)(?:\\s|$))`;

/** These may also say what was paid for, as in "last week rent 5000". The word behind them decides. */
const ENGLISH = [
  `(?<!${BILLED})(?:last|previous|earlier|(?:earlier )?this) (?:week|month|year)`,
  // "Rent for next month" may be paid today.
  '(?<!(?:for|of) )(?:next|coming) (?:week|month|year)',
  String.raw`\S+ (?:weeks?|months?|years?) (?:ago|back|earlier)|the other day|recently|some time ago`,
  `(?:on |at |over )?(?:the |last )*weekend`,
  `(?:(?:in|at|by|around) )?(?:the )?${PART} (?:${MONTH}|week|month|year)|(?:at|by|on) (?:the )?(?:month|year)[- ]end`,
  `(?:in|during|last) ${MONTH}`,
  `(?:on|at|before|after|during|since|around) (?:the )?${FEAST}`,
].join('|');
const URDU = [
  String.raw`${LAST} ${MANY}(?: ${MEIN})?(?! (?:k[aie]y?|کا|کی|کے)(?:\s|$))`,
  String.raw`\S+ ${MANY} (?:peh?le|qabl|پہلے|قبل)`,
  THIS,
  `(?:${MANY}|${MONTH}) (?:k[aei]|کے) (?:shuru|start|aa?khir|end|beech|darmiyaa?n|شروع|آخر|درمیان)(?: ${MEIN})?`,
  `${MONTH} ${MEIN}`,
  `${FEAST} (?:par|پر|ko|کو|${MEIN}|(?:se|سے) (?:peh?le|پہلے)|(?:k[aei]|کے) (?:baad|din|moq[ae]y?|بعد|دن|موقع)|wal[ei] din)`,
].join('|');
const PERIOD = new RegExp(
  `(?<=^|\\s)(?:(?:${BILLED}(?:last|previous|this)|(?<!(?:earlier|later|of) )this) (?:week|month|year)|${THIS})(?=$|[\\s,])`,
);
/** Takes out the time that a cost is for: last month's rent may be paid today. */
export const withoutPeriod = (sentence: string): string => sentence.replace(PERIOD, ' ').replace(/\s+/g, ' ').trim();
const SOME_DAY = new RegExp(`(?<=^|\\s)(?:(${URDU})|(${ENGLISH}))(?=$|[\\s,])(?:,? (\\S+))?`);

/** The words themselves. Takes a plain sentence. */
export function someDayIn(sentence: string): string | null {
  const [, urdu, english, next = ''] = SOME_DAY.exec(sentence) ?? [];
  const isTime = !next || VERBS.has(next) || BEFORE.has(next) || /^(?:\d|(?:i|we|rs|cash|bank)$)/.test(next);
  return urdu ?? (english && isTime ? english : null);
}

/** A plain sentence without its "kal", "on monday" or "last month", and whether that is another day than today. */
export function withoutDay(sentence: string): { text: string; isOther: boolean } {
  const past = sentence.replace(/(?<=^|\s)tomorrow(?=$|[\s,.])/g, 'yesterday');
  // Read on two different days: a date such as "the 1st" can't be today on both.
  const isOther = ['2001-01-01', '2001-01-02'].some((day) => namedDays(past, day).days.some((named) => named !== day));
  const text = withoutPeriod(namedDays(past, '2001-01-01').text);
  const vague = someDayIn(text);
  return {
    text: vague ? text.replace(vague, ' ').replace(/\s+/g, ' ').trim() : text,
    isOther: isOther || vague !== null,
  };
}
