import { NUMBER_WORDS } from './number-words.ts';

/** Hours and minutes as people say them of work, and what an hour of it costs. */

export const HOUR = String.raw`(?:hours?|hrs?|ghant(?:[aeiy]+|on)|gantay?|گھنٹ\S+)`;
const MINUTE = `(?:minutes?|mins?|minat|منٹ)`;
const UNITS = `(?:${HOUR}|${MINUTE}|baj[aeiy]+|بجے|din|days?|weeks?|haft[aeiy]+|دن|ہفتے)`;
const FIGURE = String.raw`\d[\d,]*(?:\.\d+)?`;

/** Small number words often mean something else, as "do" for "give". They count only before one of these units. */
const COUNTED = new RegExp(String.raw`(?<=^|\s)(?:(\p{L}+) )?(\p{L}+|\d+) (?=(${UNITS})(?:$|\s))`, 'gu');
const HALF = /^(?:half|aa?dh[aei]|آدھ[اےی])$/;

/** "Sarhe chaar baje" as "4:30 baje", and "do ghante" as "2 ghante". */
export const withCounts = (text: string): string =>
  text
    .replace(new RegExp(String.raw`(?<=^|\s)half an? (?=${HOUR}(?:$|\s))`, 'g'), '0.5 ')
    .replace(COUNTED, (said, before: string | undefined, word: string, unit: string) => {
      const [part, number] = [NUMBER_WORDS.get(before ?? ''), NUMBER_WORDS.get(word)];
      const isPart = part?.kind === 'quarter';
      const quarters = quartersOf(word, number);
      if (quarters === undefined || (/^\d/.test(word) && !isPart)) return said;
      const all = quarters + (isPart ? part.quarters : 0);
      const isClock = /^(?:baj|بج)/.test(unit);
      const count = isClock ? `${Math.floor(all / 4)}:${String((all % 4) * 15).padStart(2, '0')}` : String(all / 4);
      return `${before && !isPart ? `${before} ` : ''}${count} `;
    });

function quartersOf(word: string, number: ReturnType<typeof NUMBER_WORDS.get>): number | undefined {
  if (/^\d/.test(word)) return Number(word) * 4;
  if (HALF.test(word)) return 2;
  if (number?.kind === 'value') return number.value * 4;
  return number?.kind === 'half' ? number.quarters : undefined;
}

const RATE = new RegExp(
  String.raw`(?<=^|\s)(?:at |@ ?|par )?(?:rs )?(${FIGURE}) ?(?:rs |rupees |rupay )?(?:\/ ?|an? |per |fi |par |har |ka |ki )${HOUR}(?: (?:ke )?hisaa?b se)?(?=$|[\s,])`,
);
const LENGTH = new RegExp(
  String.raw`(?<=^|\s)(?:for )?(${FIGURE}) ?(?:(${HOUR})(?: (?:and |aur )?(\d{1,2}) ${MINUTE})?|${MINUTE})(?: (?:of|ka|ki|ke|keliye))?(?=$|[\s,])`,
);
const BARE_RATE = new RegExp(String.raw`(?<=^|\s)(?:rs )?(${FIGURE}) (?:rs |rupees |rupay )?${HOUR}(?=$|[\s,])`);

export interface WorkedTime {
  /** The sentence without them. */
  readonly text: string;
  readonly minutes: string | null;
  /** What an hour is paid. */
  readonly rate: string | null;
}

/** Takes a text that went through `withCounts`. */
export function workedTime(given: string): WorkedTime {
  let text = given;
  const take = (pattern: RegExp) => {
    const found = pattern.exec(text);
    if (found) text = `${text.slice(0, found.index)} ${text.slice(found.index + found[0].length)}`;
    return found;
  };
  const marked = take(RATE);
  const length = take(LENGTH);
  // "2 ghante 1500 ghanta"
  const rate = marked ?? (length && take(BARE_RATE));
  const minutes = length && Number(length[1]?.replaceAll(',', '')) * (length[2] ? 60 : 1) + Number(length[3] ?? 0);
  return {
    text: text.replace(/\s+/g, ' ').trim(),
    minutes: minutes === null ? null : String(Number(minutes.toFixed(2))),
    rate: rate?.[1]?.replaceAll(',', '') ?? null,
  };
}
