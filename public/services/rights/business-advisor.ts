import type { BusinessAdvisor, HeadSuggestion, TypeAdvice } from '../../shared/business-advisor.ts';
import { publish } from '../../shared/publish.ts';
import { type AdvisorHead, EVERY, HEADS } from './business-advisor/account-heads.ts';
import { TYPES } from './business-advisor/business-types.ts';

/** First and last code for new heads, in steps of ten: clear of what the default chart and the modules use. */
const BANDS: Readonly<Record<AdvisorHead['type'], readonly [number, number]>> = {
  Asset: [1400, 1490],
  Liability: [2300, 2890],
  Equity: [3200, 3890],
  Income: [4300, 4890],
  Expense: [6600, 6890],
};

export const businessAdvisor: BusinessAdvisor = {
  types: TYPES.map(({ id, label, preset }) => ({ id, label, preset })),

  label: (type) => TYPES.find(({ id }) => id === type)?.label ?? null,

  classify(description) {
    const text = plain(description);
    if (!text) return nothing('empty');
    const [best, ...others] = rank(text);
    if (!best) return nothing('unmatched');
    const { id, label, preset, matched } = best;
    // The owner settles a near tie, not the order of the table.
    const alternatives = others
      .filter(({ score }) => score >= best.score - 1)
      .map((other) => ({ type: other.id, label: other.label, matched: other.matched }));
    return { type: id, label, preset, matched, alternatives, reason: null };
  },

  heads(type, chart) {
    const accounts = new Map(chart?.map((account) => [plain(account.name), account]));
    const taken = new Set(chart?.map(({ code }) => String(code)));
    return [...(HEADS.get(type) ?? []), ...EVERY].map((head): HeadSuggestion => {
      const { key, name, type, why, same } = head;
      const holder = [name, ...same].map((one) => accounts.get(plain(one))).find((account) => account);
      if (holder) return { key, name, type, why, present: { code: holder.code, name: holder.name }, code: null };
      return { key, name, type, why, present: null, code: takeCode(type, taken) };
    });
  },
};

/** Loaded at the first question; two that are asked at once share it. */
export const installBusinessAdvisor = () =>
  globalThis.ZarlenBusinessAdvisor ?? publish('ZarlenBusinessAdvisor', businessAdvisor);

const nothing = (reason: 'empty' | 'unmatched'): TypeAdvice => ({ type: null, matched: [], alternatives: [], reason });

/** The kinds of business that the text speaks of, the likeliest first. A phrase says more than a word. */
function rank(text: string) {
  const found = TYPES.flatMap(({ words }) => words.map(plain)).filter((word) => has(text, word));
  // The "store" of a "medical store" doesn't speak for a retail shop.
  const telling = new Set(found.filter((word) => !found.some((other) => other !== word && has(other, word))));
  return TYPES.map((type) => {
    const matched = type.words.filter((word) => telling.has(plain(word)));
    const score = matched.reduce((sum, word) => sum + (plain(word).includes(' ') ? 2 : 1), 0);
    return { ...type, matched, score };
  })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score);
}

function takeCode(type: AdvisorHead['type'], taken: Set<string>): string | null {
  const [first, last] = BANDS[type];
  for (let number = first; number <= last; number += 10) {
    const code = String(number);
    if (taken.has(code)) continue;
    taken.add(code);
    return code;
  }
  return null;
}

/** Words in small letters with single spaces between them, in any script. */
const plain = (text: unknown): string =>
  String(text ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('&', ' and ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** Whether a plain text holds a plain word or phrase, whole. */
const has = (text: string, word: string): boolean => ` ${text} `.includes(` ${word} `);
