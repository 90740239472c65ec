import { monthDays } from '../../../packages/shared/calendar-day.ts';
import { nameGiven } from './clause.ts';
import { blankCommand } from './command.ts';
import { saidMonth } from './days.ts';
import { PhrasesLeft } from './phrases-left.ts';
import type { Answer, Sentence } from './sentence.ts';
import { alone } from './words.ts';

/** Things that a business uses for years: bought, taken into the register, worn for a month, and sold or thrown away. */
export const readAsset = (sentence: Sentence): Answer =>
  readWear(sentence) ?? readRegistered(sentence) ?? readPurchase(sentence) ?? readDisposal(sentence);

const ASK_WAY = 'Say whether it was paid in cash or by bank, or is on credit.';
const ASK_PROCEEDS =
  'Say whether the money came in cash or by bank. An asset that is sold on credit needs a journal entry.';
const ASK_MONTH_ALONE =
  'Say the month alone, for example "depreciation for november". The amount follows from the cost and the life of the asset.';

// How long it lasts

const SPAN = '(?<count>\\d{1,3}(?:\\.5)?) (?<unit>years?|yrs?|saa?l|baras|سال|months?|mahin[ae]y?|مہینے|ماہ)';
const LIVES = [
  `(?:(?:and|aur|it|which|that|expected|with|an?|jo|ye|yeh) )*(?:(?:will|should|would|can|to) )?(?:lasts?|be used|(?:useful |expected )?life(?: span)?)(?: (?:of|is|for|about))* ${SPAN}`,
  `(?:(?:aur|jo|ye|yeh|جو|یہ) )*${SPAN} (?:tak |keliye )?(?:chal\\S*(?: (?:g[aei]|jay\\S*))*|چل\\S*(?: گ[ایے])?|(?:ki |ka )?(?:useful )?(?:life|umar|umr|عمر))`,
].map(alone);
const YEAR = 12;

/** Without "will last 5 years", which would sound as if the thing hadn't been bought yet. */
export const withoutLife = (text: string): string => LIVES.reduce((rest, words) => rest.replace(words, ' '), text);

/** How many months an asset lasts. */
function lifeIn(left: PhrasesLeft, ...others: readonly RegExp[]): string | null {
  const { count, unit = '' } = left.take(...LIVES, ...others) ?? {};
  return count ? String(Number(count) * (/^[mم]/.test(unit) ? 1 : YEAR)) : null;
}

// Words of all these sentences

/** The word "asset", unless it is part of a name: "Asset Traders". */
const ASSET = alone(
  'as (?:an? |our )?(?:fixed )?assets?|(?:an? |our |the )*fixed assets?|assets? ke t[ao]u?r par|(?<=^|^(?:(?:please|i|we|the|an?|new|old|our|nay[ai]|add|register|enter|record|create|bought|purchased|sold|sell|dispose|disposed|of|write|wrote|off|scrap|scrapped) )+)assets?(?: (?:named|called))?|assets?(?= (?:for |rs )?\\d|$)',
);
const CREDIT = alone('(?:on )?(?:credit|udh?a+r)(?: (?:par|mein))?');
const FROM = '(?:(?:paid|received) )?(?:from|by|in|into|through|via|with|out of) (?:(?:the|my|our|shop) )*';
const WAY = '(?: (?:transfer|account|payment))?(?: (?:se|mein|paid|received|par))*';
/** The banks that are known by name. In "freezer bank se liya" the word before "bank" is what was bought. */
const BANKS =
  '(?:hbl|ubl|mcb|abl|nbp|bop)(?: bank)?|(?:meezan|allied|al ?falah|faysal|askari|habib|js|soneri|punjab|national|islami|sindh) bank';
const MONEY_OF = [
  `${FROM}(?<source>petty cash|(?!the |my |our )\\p{L}+ bank)${WAY}`,
  `(?<source>${BANKS})${WAY}`,
  `(?:${FROM})?(?<source>petty cash|cash|naqa?d|bank|cheque|online|card|jazz ?cash|easy ?pa[iy]sa)${WAY}`,
].map(alone);

/** The business's own money, by its name or as cash or bank. */
function moneyIn(left: PhrasesLeft): string | null {
  const source = left.take(...MONEY_OF)?.source ?? null;
  if (source && /^naqa?d$/.test(source)) return 'cash';
  return source && /^(?:cheque|online|card)$/.test(source) ? 'bank' : source;
}

// Bought

const BOUGHT = alone(
  '(?:(?:have|has|just) )*(?:bought|buy|purchased?|acquired?)|(?:khareed|kharid)\\S*(?: liy[ae])?|liy[ae]|li|mangw\\S*|lagw\\S*|banw\\S*',
);
/** These mean buying only where the sentence says how long the thing lasts. "Got 5000 for it" means that it was sold. */
const PAID_FOR = alone('paid|spent|got(?= (?:an?|the|new|our) )');
const OWN_USE = alone(
  '(?:for|in) (?:the |our |my )?(?:shop|office|business|store|restaurant|factory|kitchen|own use|use)(?: use)?|(?:apn[ie] |mer[ie] )?(?:shop|dukaa?n|office|daftar|دکان|دفتر) (?:keliye|mein)',
);
const TAX = alone('(?:with|plus|and|\\+) (?<percent>\\d+(?:\\.\\d+)?) ?(?:%|percent) ?(?:sales )?(?:tax|gst|vat)');
const SELLERS = ['from (?<party>[^|]+?)(?= \\||$)', '(?<party>\\S+_|[^|]+?) se'].map(alone);

/**
 * Reads the purchase of an asset: the sentence says how long it lasts, or calls it an asset. Other purchases may be goods for
 * sale.
 */
function readPurchase({ original, text }: Sentence): Answer {
  const left = new PhrasesLeft(text);
  const life = lifeIn(left);
  // A thing that lasts less than a year is an expense, not an asset.
  if (life ? Number(life) < YEAR : !left.take(ASSET)) return null;
  if (!left.take(BOUGHT, ...(life ? [PAID_FOR] : []))) return null;
  left.take(OWN_USE);
  const isOwed = left.take(CREDIT) !== null;
  // Only a purchase on credit becomes a bill, which has a line for the tax.
  const tax = isOwed ? (left.take(TAX)?.percent ?? null) : null;
  const source = isOwed ? null : moneyIn(left);
  const total = left.amount();
  const party = left.take(...SELLERS)?.party;
  const name = left.name(original);
  if (name === undefined) return null;
  if (party && !isOwed && !source) return ASK_WAY;
  return {
    ...blankCommand(isOwed ? 'asset.credit' : 'asset.acquire'),
    total,
    ...(tax && { tax_percent: tax }),
    party_name: isOwed && party ? nameGiven(original, party) : null,
    asset: { name: name || null, useful_life_months: life, source_name: source },
  };
}

// Taken into the register

const ENTERED = /^(?:please )?(?:add|register|enter|record|create|new|nay[ai]|put)(?= )/;
const RESIDUAL = alone(
  '(?:(?:with|and) )?(?:an? )?(?:residual|scrap|salvage)(?: value)?(?: (?:of|is))? (?:rs )?(?<amount>\\d[\\d,]*)',
);
const COST = alone('(?:bought|purchased|that|which|costs?|costing|in the register|to the register|register mein)');

const REGISTER = /^(?:(?:show|open|view|see|the|my|our) )*fixed assets?(?: (?:register|list|dikh\S*))?$/;

/** "Register asset freezer 85000 life 5 years" */
function readRegistered({ original, text }: Sentence): Answer {
  const left = new PhrasesLeft(text);
  if (!left.take(ASSET)) return null;
  if (!left.take(ENTERED)) return REGISTER.test(text) ? blankCommand('asset.create') : null;
  const life = lifeIn(left, alone(SPAN));
  const residual = left.take(RESIDUAL)?.amount?.replaceAll(',', '') ?? null;
  const total = left.amount();
  left.take(COST);
  const name = left.name(original);
  if (name === undefined || /\baccount\b/i.test(name)) return null;
  return {
    ...blankCommand('asset.create'),
    total,
    asset: { name: name || null, useful_life_months: life, residual },
  };
}

// Worn

const WEAR =
  /(?<=^|\s)(?:(?:run|post|record|calculate|charge|book|enter) )?(?:the )?(?:monthly )?(?:depreciat\S*|ghis\S*|فرسودگی|ڈیپریسی\S*(?: ایشن)?)(?: (?:run|post|karo|kar|of|on|for|lagao|nikalo|expense))*/;

function readWear({ original, text, today }: Sentence): Answer {
  if (/\b(?:reversed?|undo|void|wapis)\b/.test(text)) return null;
  const { text: undated, month } = saidMonth(text, today);
  const left = new PhrasesLeft(undated);
  if (!left.take(WEAR)) return null;
  if (left.amount()) return ASK_MONTH_ALONE;
  left.take(ASSET);
  const end = monthDays(month)?.end ?? null;
  return {
    ...blankCommand('asset.depreciate'),
    date: end && end > today ? today : end,
    asset: { name: left.name(original) || null },
  };
}

// Sold or thrown away

const SOLD = alone('(?:have |has )?(?:sold|sell|disposed?)(?: of| off)?|bech\\S*(?: d(?:iy[ae]|i))?|farokht');
const GONE = alone(
  '(?:scrap(?:ped)?|writ(?:e|ten)|wrote|threw|thrown)(?: (?:off|away|out))?|phenk\\S*(?: d(?:iy[ae]|i))?',
);
const BUYERS = ['to (?<party>[^|]+?)(?= \\||$)', '(?<party>\\S+_|[^|]+?) ko'].map(alone);
const PLACE = /^(?:shop|counter|store|office|till|dukaa?n|restaurant|factory)$/i;
const USED = alone('(?:the |our |my |hamar[aie] )?(?:old|used|puran[aie]|پران[ایے])');

/** The sale or scrapping of something on the asset register, or of what the sentence calls an asset. */
function readDisposal({ original, text, assets = [] }: Sentence): Answer {
  const left = new PhrasesLeft(text);
  const isCalled = left.take(ASSET) !== null;
  if (!isCalled && assets.length === 0) return null;
  const isSold = left.take(SOLD) !== null;
  if (!isSold && !left.take(GONE)) return null;
  const isOwed = left.take(CREDIT) !== null;
  const source = moneyIn(left);
  const total = left.amount();
  const buyer = left.take(...BUYERS);
  const isUsed = left.take(USED) !== null;
  const name = left.name(original);
  // "Shop sold 45000" means the day's sales.
  if (!isCalled && !isUsed && PLACE.test(name ?? '')) return null;
  // "5 bags" are goods, not an asset.
  if (name === undefined || !(isAmong(name, assets) || (isCalled && !/^\d/.test(name)))) return null;
  if (isOwed || (buyer && isSold && !source)) return ASK_PROCEEDS;
  return {
    ...blankCommand('asset.dispose'),
    total: total ?? (isSold ? null : '0'),
    asset: { name: name || null, source_name: source },
  };
}

/** "Fridge" fits an asset called "haier fridge". */
const isAmong = (name: string, assets: readonly string[]): boolean =>
  assets.some((asset) =>
    name
      .toLowerCase()
      .split(' ')
      .every((word) => asset.split(' ').includes(word)),
  );
