import { isDecimal } from '../../../packages/shared/exact-text.ts';
import type { Minor } from '../../shared/money.ts';
import { publish } from '../../shared/publish.ts';
import { cutPercent, exactMinor } from '../values/exact-minor.ts';

/** What the owner aims at. */
export interface DirectorTargets {
  cashDays: number;
  grossMarginPct: number;
  overduePct: number;
  budgetPct: number;
  /** How far off a target is still amber, in per cent of the target. */
  amberPct: number;
  /** From this amount on, an entry is shown to the owner: decimal text in the business's currency. */
  largeEntry: string;
}

/** On target, just off it, off it, or no figure. What can't be read is never green. */
export type Light = 'g' | 'a' | 'r' | 'n';

/** The arithmetic of the director view. Null stands for a figure that there isn't. */
export interface DirectorMetrics {
  readonly DEFAULTS: Readonly<DirectorTargets>;
  /** The business setting that holds each target. */
  readonly KEYS: Readonly<Record<keyof DirectorTargets, string>>;
  targets(settings?: Readonly<Record<string, unknown>> | null): DirectorTargets;
  light(value: number | null | undefined, target: number, higherBetter: boolean, amberPct?: number): Light;
  ratioPct(part: Minor, whole: Minor): number | null;
  /** For how many days the cash lasts at the spending of the last 30. */
  cashCoverDays(cashMinor: Minor, expenses30Minor: Minor): number | null;
  grossMarginPct(revenueMinor: Minor, cogsMinor: Minor): number | null;
}

declare global {
  var ZarlenDirector: DirectorMetrics | undefined;
}

const DEFAULTS: Readonly<DirectorTargets> = Object.freeze({
  cashDays: 30,
  grossMarginPct: 18,
  overduePct: 15,
  budgetPct: 100,
  amberPct: 10,
  largeEntry: '100000',
});

const KEYS = Object.freeze({
  cashDays: 'director_target_cash_days',
  grossMarginPct: 'director_target_gross_margin_pct',
  overduePct: 'director_target_overdue_pct',
  budgetPct: 'director_target_budget_pct',
  amberPct: 'director_amber_pct',
  largeEntry: 'director_large_entry',
});

export const directorMetrics: DirectorMetrics = {
  DEFAULTS,
  KEYS,

  targets(settings) {
    const typed = (name: keyof DirectorTargets) => String(settings?.[KEYS[name]] ?? '').trim();
    const number = (name: Exclude<keyof DirectorTargets, 'largeEntry'>) => {
      const text = typed(name);
      return text !== '' && Number.isFinite(Number(text)) ? Number(text) : DEFAULTS[name];
    };
    const largeEntry = typed('largeEntry');
    return {
      cashDays: number('cashDays'),
      grossMarginPct: number('grossMarginPct'),
      overduePct: number('overduePct'),
      budgetPct: number('budgetPct'),
      amberPct: number('amberPct'),
      largeEntry: isDecimal(largeEntry) ? largeEntry : DEFAULTS.largeEntry,
    };
  },

  light(value, target, higherBetter, amberPct = DEFAULTS.amberPct) {
    if (typeof value !== 'number' || !Number.isFinite(value)) return 'n';
    const band = (Math.abs(target) * amberPct) / 100;
    if (higherBetter ? value >= target : value <= target) return 'g';
    return (higherBetter ? value >= target - band : value <= target + band) ? 'a' : 'r';
  },

  ratioPct,

  cashCoverDays(cashMinor, expenses30Minor) {
    const cash = exactMinor(cashMinor);
    const spent = exactMinor(expenses30Minor);
    if (spent <= 0n) return null;
    return cash <= 0n ? 0 : Number((cash * 30n) / spent);
  },

  grossMarginPct: (revenueMinor, cogsMinor) => ratioPct(exactMinor(revenueMinor) - exactMinor(cogsMinor), revenueMinor),
};

export const installDirectorMetrics = () => publish('ZarlenDirector', directorMetrics);

function ratioPct(part: Minor, whole: Minor): number | null {
  const [share, all] = [exactMinor(part), exactMinor(whole)];
  return all <= 0n ? null : cutPercent(share, all, 2);
}
