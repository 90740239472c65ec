import { type ItemTax, itemTax, type TaxRules } from '../../../../packages/accounting-core/item-tax.ts';
import { isConcernedByTax, type TaxRateRow, taxLocationOn } from '../../../../packages/accounting-core/tax-review.ts';
import { countryOf, salesTaxIn } from '../../../../packages/shared/countries.ts';
import {
  FIRST_TAX_LEARN_DELAY,
  type RateSeqState,
  type TaxLearnState,
} from '../../../services/taxes/shell-learn-server-tax-rate.ts';
import { percentOf, stdRateInForce, usualRates } from '../../../services/taxes/shell-tax-state.ts';
import type { TaxCountryEntry } from '../../../services/taxes/tax-country-catalogue.ts';
import { listen } from '../../../shared/events.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { administers } from '../../../shared/roles.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import { keepSwitches } from '../book/kept-switches.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** How this business taxes what it sells, as the server said it last. */
export interface TaxStateFunctions {
  /**
   * How an item is taxed on a day (today, if none is named), by the rules by which the engine tests a sale. `ppm` is null where
   * no single rule covers the day: nothing can be sold then.
   */
  taxOf(item: Pick<StockItem, 't'>, day?: string): ItemTax;
  /** The rules by which items are taxed now. */
  taxRules(): TaxRules;
  /** An item's tax of today as a percentage, for labels and forms. Where no rule says it, the rate that is set on this device. */
  rateFor(item: Pick<StockItem, 't'>): number;
  /** The standard percentage that the server applies today; null while nobody knows. */
  serverStdRate(): number | null;
  setServerStd(percent: number | null, isSaved?: boolean): void;
  /** The business has its tax code for zero-rated items, or not. */
  setZeroCode(isKnown: boolean, isSaved?: boolean): void;
  ensureZeroTaxCode(): Promise<boolean>;
  stdRateInForce(rates: readonly TaxRateRow[], day: string): number | null;
  /** The country of the tax location in force today. */
  taxCountryToday(): string | null;
  /** False for a shop that isn't registered and has recorded no rate: tax would only be in its way. */
  asksForTax(): boolean;
  /** What the country of today calls its sales tax. */
  taxNameToday(): string;
  /** The percentages that are usual in the country of today. */
  countryGstRates(): number[];
  /** Reads the tax rules from the server; undefined when it can't start. */
  learnServerTaxRate(): Promise<unknown> | undefined;
  /** Reads the tax rules after a change that makes what is being read out of date. */
  learnTaxAfresh(): void;
  retryTaxLearn(): void;
  /** Asks on Home whether the shop is registered, as long as nobody has said it. Call it once its rules are known. */
  remindOfRegistration(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TaxStateFunctions {}
  interface ShellStates {
    readonly RATE_SEQ_STATE: RateSeqState;
    readonly TAX_LEARN_STATE: TaxLearnState;
  }
}

declare global {
  /** The usual taxes of each country, once the settings page has asked for them. */
  var __ZarlenTaxCatalogue: { TAX_COUNTRY_CATALOGUE: Readonly<Record<string, TaxCountryEntry>> } | undefined;
}

const UNCONFIRMED = 'taxUnconfirmed';
const LONGEST_TAX_LEARN_DELAY = 60_000;

export function installTaxState(shell: Shell): TaxStateFunctions {
  const { S, RATE_SEQ_STATE, TAX_LEARN_STATE, callIfThere, platform } = shell;
  const { page, timers } = platform;
  let stopRetry: (() => void) | null = null;
  RATE_SEQ_STATE.rateSeq = 0;
  TAX_LEARN_STATE.taxLearnDelay = FIRST_TAX_LEARN_DELAY;

  // What holds today

  /** The rules, read once for a drawing: it asks for each of its items. */
  function rules(): TaxRules {
    const cache = callIfThere('readCache');
    if (!cache) return readRules();
    cache.taxRules ??= readRules();
    return cache.taxRules;
  }

  /** The device book's copy decides a sale; the shell's own stands in where no book is open. */
  function readRules(): TaxRules {
    try {
      const context = globalThis.__ZarlenOfflineSales?.context();
      if (context) return { locations: context.location.history, rates: context.rates };
    } catch {
      // Nothing has been copied yet, or the book is locked.
    }
    return { locations: S.taxLocationPolicy, rates: S.taxReviewedRates };
  }

  const isZeroRated = ({ t }: Pick<StockItem, 't'>) => S.taxZero && t === 0;
  const taxOf = (item: Pick<StockItem, 't'>, day = shell.isoToday()) => itemTax(isZeroRated(item), day, rules());
  const taxCountryToday = () => taxLocationOn(S.taxLocationPolicy, shell.isoToday())?.country_code || null;
  const asksForTax = () => isConcernedByTax(S.taxLocationPolicy, S.taxReviewedRates, shell.isoToday());
  const country = () => globalThis.__ZarlenTaxCatalogue?.TAX_COUNTRY_CATALOGUE[taxCountryToday() ?? ''];

  function setServerStd(percent: number | null, isSaved = false): void {
    S.serverStd = percent;
    shell.persist(isSaved ? [] : undefined);
  }

  function setZeroCode(isKnown: boolean, isSaved = false): void {
    globalThis.__zarlenZeroTaxCode = isKnown;
    S.zeroTaxCode = isKnown;
    shell.persist(isSaved ? [] : undefined);
  }

  // Learning from the server

  const learn = shellForwarder(() => globalThis.DodevaVhellLearnServerTaxRate, shell, {
    apply: () => callIfThere('apply'),
    gstUI: () => callIfThere('gstUI'),
  });

  /** A rate that was set ahead begins on its day, whether the server can be asked then or not. */
  function beginKnownRate(): void {
    const percent = stdRateInForce(S.taxReviewedRates ?? [], shell.isoToday());
    if (percent !== null && !S.gstUnsent) S.gst = percent;
  }

  function learnServerTaxRate(): Promise<unknown> | undefined {
    if (!S.online) beginKnownRate();
    return learn()?.then((hasZeroCode) => {
      const hasLearned = hasZeroCode !== undefined;
      if (hasLearned) {
        keepSwitches(shell);
        shell.sendWaitingRate();
        callIfThere('goOnWithBill');
        remindOfRegistration();
      }
      return hasZeroCode;
    });
  }

  /** Who wasn't sure at sign-up sells without tax, and may owe it. */
  function remindOfRegistration(): void {
    const place = taxLocationOn(S.taxLocationPolicy, shell.isoToday());
    const isOpen = place?.registration_status === 'unconfigured' && countryOf(place.country_code).salesTax !== null;
    if (!isOpen) shell.$(`#${UNCONFIRMED}`)?.remove();
    else if (administers(globalThis.ZarlenTenantSession?.context()?.role)) {
      showOnDashboard(shell, {
        id: UNCONFIRMED,
        text: 'Is your business registered to charge its customers tax? Until you say so, you sell without tax.',
        action: { label: 'Answer now', run: () => shell.openTaxReviews() },
      });
    }
  }
  onRelease(page, 'session', () => shell.$(`#${UNCONFIRMED}`)?.remove());

  function learnTaxAfresh(): void {
    globalThis.ZarlenUploader?.forgetKeptReads();
    RATE_SEQ_STATE.rateSeq += 1;
    void learnServerTaxRate();
  }

  function retryTaxLearn(): void {
    if (stopRetry || !S.online) return;
    const { taxLearnDelay } = TAX_LEARN_STATE;
    TAX_LEARN_STATE.taxLearnDelay = Math.min(taxLearnDelay * 2, LONGEST_TAX_LEARN_DELAY);
    stopRetry = timers.after(taxLearnDelay, () => {
      stopRetry = null;
      void learnServerTaxRate();
    });
  }

  listen(page, 'zarlen:tenant-reset', () => {
    stopRetry?.();
    stopRetry = null;
    TAX_LEARN_STATE.taxLearnDelay = FIRST_TAX_LEARN_DELAY;
  });
  listen(page, 'zarlen:tax-location-changed', () => {
    setServerStd(null);
    setZeroCode(false);
    learnTaxAfresh();
  });
  listen(page, 'zarlen:tax-rule-reviewed', learnTaxAfresh);
  // The device book keeps the settings, too, for the time without a connection.
  listen(page, 'zarlen:settings-save', ({ phase }) => {
    if (phase === 'saved') learnTaxAfresh();
  });
  listen(page, 'zarlen:offline-sales-ready', () => void learnServerTaxRate());
  // Meanwhile somebody may have changed them on another device.
  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'visible') learnTaxAfresh();
  });
  listen(page, 'online', () => {
    // The rest of the shell hears of the connection in the same moment.
    timers.after(0, () => void learnServerTaxRate());
  });

  return {
    taxOf,
    taxRules: rules,
    rateFor(item) {
      const { ppm } = taxOf(item);
      if (ppm !== null) return percentOf(ppm);
      return isZeroRated(item) ? 0 : S.gst;
    },
    serverStdRate: () => S.serverStd ?? null,
    setServerStd,
    setZeroCode,
    ensureZeroTaxCode: async () => globalThis.__zarlenZeroTaxCode === true,
    stdRateInForce,
    taxCountryToday,
    asksForTax,
    taxNameToday: () => country()?.tax_name || salesTaxIn(taxCountryToday()),
    countryGstRates: () => usualRates(country()),
    learnServerTaxRate,
    learnTaxAfresh,
    retryTaxLearn,
    remindOfRegistration,
  };
}
