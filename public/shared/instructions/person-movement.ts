import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { NUMBER } from './amounts.ts';
import { isCost } from './word-order.ts';
import { alone } from './words.ts';

/**
 * Money between the business and a named person, as in "Bilal paid 5000" or "bilal ko 5000 diye". It changes that person's
 * balance and is neither income nor an expense. The word "paid" alone doesn't tell the direction, only who gave to whom.
 */
export interface PersonMovement {
  /** `receipt`: the person paid the business. */
  kind: 'receipt' | 'payment';
  /** The person's name in lower case. */
  person: string;
  amount: string;
  method: WayToPay | null;
}

const MOVE_GIVE = `refund kiye|refund kiya|refund kar diye|diye|diya|di|dye|diay|de diye|de diya|de di|bhej diye|bhej diya|bhej di|wapis kiye|wapis kiya|wapas kiye|wapas kiya
wapis kar diye|wapas kar diye|lauta diye|lotaye|lautaye|bheje|bheja|bhejay|ada kiye|ada kiya|ada kie|payment ki|payment kar di
payment kiya|paid`;
const MOVE_RECEIVE = `mil gaye|mil gaya|mil gayi|mil gae|aa gaye|aa gaya|a gaye|a gaya|mile|mila|mili|milay|miley|wapis liye|wapas liye|wapis mile|wapas mile|liye|liya|li|wasool
vasool|wusool|receive|received|aaye|aye|aya|aaya|aayi|aa gayi`;
/** The person has it now. */
const MOVE_TAKE = 'liye|liya|li|le liye|le liya|uthaye|uthaya';
const MOVE_GET = 'mil gaye|mil gaya|mil gayi|mile|mila|mili|milay|miley';
/** "The shop got 5000", "just got 5000": the business has it. */
const NOT_US = String.raw`(?!(?:(?:the|our|my|meri|ha?mari|apni)\s+)?(?:dukaa?n|shop|store|business|company|karobar|office|account)\b|(?:just|also|have|already|finally|then|now)\b|(?:(?:ہماری|میری)\s+)?(?:دکان|کاروبار)\s)`;
const MOVE_AUX = 'huay|hue|huye|hua|hui|kiye|kiya|kie|hain|hai|hen|gaye|gaya|gayi|diye|diya|de|kar|di';

const either = (words: string) => `(?:${words.replaceAll('\n', '|').replaceAll(' ', String.raw`\s+`)})`;
const ending = (verbs: string, auxiliaries: string) => String.raw`${either(verbs)}(?:\s+${either(auxiliaries)})*`;
const shape = (text: string) =>
  new RegExp(
    `^${text.replaceAll(' ', String.raw`\s+`).replace('A', `(?<amount>${NUMBER})`).replace('P', '(?<person>.+?)')}$`,
    'i',
  );

/** The first that fits the whole sentence decides. P is the person, A the amount. */
const MOVE_RULES: readonly (readonly [PersonMovement['kind'], RegExp])[] = [
  [
    'receipt',
    shape(
      'P (?:has )?(?:paid|gave|sent|transferred|deposited|returned|repaid|refunded) (?:(?:me|us|the shop|to me|to us) )?A',
    ),
  ],
  ['receipt', shape('(?:(?:i|we) )?(?:received|receive|got|collected|collect) A from P')],
  ['payment', shape('(?:(?:i|we) )?(?:paid|gave|sent|transferred) to P A')],
  ['payment', shape('(?:i|we) (?:paid|gave|sent|transferred) P A')],
  ['payment', shape(String.raw`(?:paid|gave|sent|refund|refunded|repaid) (?!supplier\b)P A`)],
  ['payment', shape('(?:(?:i|we) )?(?:paid|gave|sent|transferred|returned|repaid|refunded) A to P')],
  ['payment', shape('A (?:paid|given|sent|transferred|refunded|repaid) to P')],
  ['receipt', shape('(?:(?:i|we) )?(?:received|got|collected) from P A')],
  ['receipt', shape('A (?:received|collected) from P')],
  ['payment', shape(`${NOT_US}P ne (?:(?:mujh|hum|ham) se )?A ${ending(MOVE_TAKE, MOVE_AUX)}`)],
  ['payment', shape(`${NOT_US}P ko A ${ending(MOVE_GET, MOVE_AUX)}`)],
  ['receipt', shape(`P se A ${ending(MOVE_RECEIVE, MOVE_AUX)}`)],
  ['receipt', shape(`A P se ${ending(MOVE_RECEIVE, MOVE_AUX)}`)],
  ['receipt', shape(`P ne A ${ending(MOVE_GIVE, MOVE_AUX)}`)],
  ['payment', shape(`P ko A ${ending(MOVE_GIVE, MOVE_AUX)}`)],
  ['payment', shape(`A P ko ${ending(MOVE_GIVE, MOVE_AUX)}`)],
  [
    'receipt',
    shape(
      `P سے A ${ending('مل گئے|مل گیا|آ گئے|آگئے|ملے|ملا|ملی|لیے|لئے|لیا|وصول|آئے', 'ہوئے|ہوئی|ہوا|کیے|کئے|کیا|ہیں|ہے')}`,
    ),
  ],
  ['payment', shape(`${NOT_US}P نے (?:(?:مجھ|ہم) سے )?A ${ending('لیے|لئے|لیا|لے لیے', 'ہیں|ہے')}`)],
  ['receipt', shape(`P نے A ${ending('دیے|دیئے|دیا|دی|بھیجے|بھیج دیے|واپس کیے|واپس کیا|ادا کیے', 'ہیں|ہے')}`)],
  ['payment', shape(`${NOT_US}P کو A ${ending('مل گئے|مل گیا|ملے|ملا', 'ہیں|ہے')}`)],
  [
    'payment',
    shape(
      `P کو A ${ending('دیے|دیئے|دیا|دی|بھیجے|بھیج دیے|بھیج دیا|واپس کیے|واپس کیا|ادا کیے|ادا کیا', 'ہیں|ہے|گئے')}`,
    ),
  ],
  ['payment', shape(`${NOT_US}P (?:has )?(?:received|got|took|collected) A from (?:us|me)`)],
  ['payment', shape(`${NOT_US}P (?:got|took) A`)],
  ['receipt', shape('A from P')],
  ['receipt', shape('from P A')],
  ['payment', shape('A to P')],
  ['payment', shape('to P A')],
];

/** Names for the business itself. "Maine dukan se 5000 liye" takes its own money, not somebody's payment. */
export const OWN_SHOP =
  /^(?:(?:the|our|my|meri|ha?mari|apni) )?(?:dukaa?n|shop|store|business|company|karobar|gall[ae]|counter|till|drawer|دکان)$/i;

/** Words that no person's name contains. */
const NOT_A_PERSON = new Set(
  `rent kiraya kiraye kiraaya bill bills bijli electricity gas water salary salaries tankhwah tankhah wages charge charges expense expenses kharch kharcha fuel petrol diesel tea chai lunch office utility utilities internet phone mobile transport freight bank item items sale sales purchase stock maal withdraw deposit loan qarz tax vat gst savings petty till galla galle drawer i we me us to
کرایہ بل بجلی تنخواہ خرچ بینک قرض ٹیکس مال`.split(/\s/),
);

/** Whether a word stands for a cost or an account, not a person. */
export const isCostWord = (word: string): boolean =>
  NOT_A_PERSON.has(word) || isCost(word) || FEES.test(word) || WORKER.test(word);

/** Services that are paid for as they come. */
export const FEES =
  /\b(?:fees?|zakat|donations?|charity|chanda|sadqa|sadaqa|khairaa?t|fare|parking|toll|courier|postage|delivery|carriage|cartage|labou?r|mazdoori|diha[rd]i|lunch|dinner|breakfast|nashta|snacks|refreshments?|coffee|taxi|ric?ks?haw?|mileage|insurance|subscriptions?|licen[cs]e|software|printing|packaging|packing|loading|unloading|maintenance|servicing|repairs?|cleaning|ads?|advert\w*|marketing|hosting|website|domain|tips?|stationary|accountancy|fines?(?! [a-z])|penalty|jurmana|traffic challan|newspaper|electric|broadband|wi-?fi|telephone|(?:council|road|property) tax|business rates)\b/;

/** People who are paid for their work or given alms: they have no balance unless they are on the list of suppliers. */
export const WORKER =
  /^(?:the |an? )?(?:(?:window|office|shop) )?(?:accountant|solicitor|lawyer|plumber|electrician|mechanic|carpenter|painter|mistri|mazdoor|mazdooron|cleaner|sweeper|chowkidar|driver|labourers?|laborers?|workers?|(?:safai|koor[ae]|pani|paani|akhbar) wal[aey]+|(?:a |the )?(?:charity|masjid|mosque|madrassa|madrasa|faqeer|faqir|beggar)s?|مسجد|فقیر|مزدور|مستری|چوکیدار|ڈرائیور)$/;

const FIXED = /\b(?:(?:supplier|customer) (?:payment|collection)|(?:pay|paid) supplier)\b/i;
const WALLET = 'jazz ?cash|easy ?pa[iy]sa|sada ?pay|nayapay|جاز ?کیش|ایزی ?پیسہ';
export const WALLET_SENT = alone(`(?:${WALLET}) (?:kiye hain|kiye|kiya|kie|kar diye|kar diya)`);
const WALLET_SENT_URDU = alone(`(?:${WALLET}) (?:کیے|کیا|کر دیے)`);
export const WALLET_NAMED = alone(`(?:(?:by|via|through|from) )?(?:${WALLET})(?: (?:se|سے|account|wallet))?`);

/** "JazzCash", where the money went through a wallet. */
export const walletIn = (text: string): string | null => alone(WALLET).exec(text)?.[0] ?? null;

const BANK = alone(
  '(?:(?:by|through|via|from|in|into) )?(?:bank transfer|online transfer|bank account|bank (?:se|mein|men|me)|bank|cheque|online)|بینک سے|بینک',
);
const CASH = alone('(?:(?:in|by|from) )?cash|naqd|naqad|naqdi|نقد|کیش');
const RUPEES = alone(String.raw`rs\.?|pkr|rupees?|rupaye?|روپے|روپیہ|روپیے`);
const ELSEWHERE = alone('into|in|mein|men|for|میں');
/** Words for "me" and "us". They are left out, because the other side is always the business. */
const OURSELVES = alone(
  'maine|mene|main ne|mein ne|ham ne|hum ne|hamne|humne|mujhe|mujhay|hamen|hamein|humein|hamko|humko|mujhko|(?:ham|hum|mujh) ko|میں نے|ہم نے|مجھے|ہمیں|(?:ہم|مجھ) کو',
);

/** Phrases that only say which debt was paid: "for old balance", "against invoice 22". They are left out. */
const OWED = [
  /\sback(?=\s|$)/,
  /\s(?:for|against|towards?|on) (?:(?:his|her|their|the|old|previous|outstanding|remaining) )*(?:balance|dues?|debts?|khata|udhaa?r|account|(?:invoice|bill)(?: (?:no\.? ?)?[a-z/-]*\d[a-z\d/-]*)?)$/,
  /(?<=\s)(?:(?:puran[aei]|pichl[aei]) )?(?:udhaa?r|khat[ae]|hisaa?b|balance|baqaya)(?: (?:ke|ka|ki|mein se|mein))? (?=\d)/,
  /(?<=\s)(?:(?:پرانے|پرانا|پچھلے) )?(?:ادھار|کھاتے|حساب|بیلنس|بقایا)(?: (?:کے|کا|کی|میں سے|میں))? (?=\d)/,
];
/** "Kamrel ka udhaar 500 aaya" */
const THEIR_DEBT =
  /^(\D+?) (?:ka|ki|ke) (?:udhaa?r|baqaya|payments?) (\d\S*) (?=(aa|aya|aye|mil|wasool|vasool|wusool)|di|ada |de )/;
const PASSIVE =
  /^(\D+?) (?:(?:(?:has|have|had) )?been|was|were|is|are|am|got) (?:paid|given|sent|refunded|repaid|transferred(?!.* to )) (?=(?:(?:rs|pkr) )?\d)(.*)$/i;
const US = /^(?:i|we|(?:(?:the|our|my) )?(?:shop|store|business|company))$/i;
/** "The invoice was paid" doesn't say who got the money. */
const DEBT = /\b(?:invoice|balance|dues?|khata)$/i;

/** "Money was transferred 5000 to bank": the subject isn't a person, and is left out. */
const MONEY_ITSELF =
  /^(?:the )?(?:money|funds|amount) (?:(?:has been|have been|was|were|is) )?(?=(?:transferred|moved|sent|paid|given|deposited|withdrawn|received|collected) )/i;

/** "Ali just paid", "gave Ali his 5000" */
const BESIDE =
  / (?:(?:just|already|also|finally|came and)(?= (?:paid|gave|sent|returned|transferred|deposited) )|(?:his|her|their|my|our)(?= (?:(?:rs|pkr) )?\d))/g;

/** "Paid 200 cash into the bank", "banked today's takings 200" */
const INTO_BANK =
  /^(?:(?:i|we) )?(?:(?:paid|put) (?=(?:cash )?(?:(?:rs|pkr) )?\d\S*(?: cash)? (?:in)?to (?:the |our |my )?bank\b)|paid in (?=(?:cash )?(?:(?:rs|pkr) )?\d)|banked (?:(?:the|our|my|cash|today'?s) )*(?:takings )?)/i;

/** Writes "Ali was paid 5000" as "i paid Ali 5000". */
export const activeVoice = (text: string): string =>
  text
    .replace(MONEY_ITSELF, '')
    .replace(/^(?:got|was|were) paid (?=(?:(?:rs|pkr) )?\d)/i, 'i was paid ')
    .replace(INTO_BANK, 'deposited ')
    .replace(BESIDE, '')
    .replace(PASSIVE, (all, whom: string, rest: string) => {
      if (US.test(whom)) return `i received ${rest.replace(/ by (?!(?:bank|cash|cheque|online)\b)/i, ' from ')}`;
      return DEBT.test(whom) ? all : `i paid ${whom} ${rest}`;
    });

/** No name contains one of these: they say how the money went, or that it didn't. */
const TOLD_OF_MONEY = /\b(?:as|from|by|via|through|using|against|towards|not|never|se)\b/;
const FROM_OWN = /\bfrom (?:bank|cash|cheque|online)\b/;
const isCostOrFee = (word: string) => isCost(word) || FEES.test(word);
const TITLES = /^(?:supplier|vendor|customer|client|mrs?\.?|ms\.?)\s+/i;
const ON_BEHALF = /\s+(?:kee|ki|کی)\s+(?:taraf|tarf|طرف)$/i;

/** Takes a plain sentence whose number words are read, in its own order. Null when it is about anything else. */
export function personMovement(text: string): PersonMovement | null {
  if (FIXED.test(text)) return null;
  // Wallets are replaced before `CASH` is looked for: "jazz cash" isn't paid in cash.
  let rest = activeVoice(text)
    .replace(/[.۔!?]+$/, '')
    .replace(OURSELVES, ' ')
    .replace(WALLET_SENT, 'bheje')
    .replace(WALLET_SENT_URDU, 'بھیجے')
    .replace(WALLET_NAMED, ' ');
  const without = (words: RegExp): boolean => {
    const before = rest;
    rest = rest.replace(words, ' ');
    return rest !== before;
  };
  const [isBank, isCash] = [without(BANK), without(CASH)];
  without(RUPEES);
  rest = rest
    .replace(/\s+/g, ' ')
    .replace(/[\s,]+$/, '')
    .trim();
  rest = rest.replace(THEIR_DEBT, (_, whose, amount, came) => `${whose} ${came ? 'se' : 'ko'} ${amount} `);
  for (const words of OWED) rest = rest.replace(words, '');
  if ((isBank && isCash) || rest.search(ELSEWHERE) >= 0) return null;
  for (const [kind, pattern] of MOVE_RULES) {
    const { person: phrase = '', amount = '' } = pattern.exec(rest)?.groups ?? {};
    if (!phrase) continue;
    // "Insurance paid 5000" and "5000 from bank" tell what the business itself paid.
    const isOwn =
      phrase.split(' ').every(isCostOrFee) ||
      (kind === 'receipt' ? FROM_OWN.test(text) || OWN_SHOP.test(phrase) : WORKER.test(phrase));
    const person = isOwn || TOLD_OF_MONEY.test(phrase) ? null : personNamed(phrase);
    const method = isBank ? 'bank' : isCash ? 'cash' : null;
    return person === null ? null : { kind, person, amount: amount.replaceAll(',', ''), method };
  }
  return null;
}

/** "Ek customer" may be any of them. */
export const isAnybody = (phrase: string): boolean => ANYBODY.test(phrase);
export const PARTY_WORDS = 'customer|client|gaa?hak|buyer|supplier|vendor';
const ANYBODY = new RegExp(
  `^(?:(?:(?:an?|the|one|some|ek|aik|koi|kisi|do|new|nay[aei]|\\d+|ایک|کوئی|کسی|نئے|نیا) )*(?:(?:${PARTY_WORDS})s?|aa?dmi|band[aey]+|person|man|گاہک|کسٹمر|سپلائر|آدمی)|some(?:body|one)|koi|kisi|کوئی|کسی)$`,
);

export function personNamed(phrase: string): string | null {
  const person = phrase.trim().replace(TITLES, '').replace(ON_BEHALF, '').replace(/\s+/g, ' ').trim();
  const isOther = isAnybody(phrase) || person.split(' ').some((word) => NOT_A_PERSON.has(word.toLowerCase()));
  return !person || person.length > 80 || /\d/.test(person) || isOther ? null : person;
}
