import type { TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Settings } from '../../core/state.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import { definiteRefusal } from '../../shared/api-error.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { BusinessSettings, ReviewedTaxRate, ShellSettings, TaxLocation } from '../../shared/shell-records.ts';
import type { Uploader } from '../../shared/uploader.ts';
import type { OfflineSalesDesk } from '../offline/offline-sales.ts';
import type { SalesConfiguration } from '../offline/offline-sales-caches.ts';
import { enabledModules } from '../session/enabled-modules.ts';
import {
  hasZeroTaxCode,
  isStdReviewMissing,
  keptTaxLocations,
  keptTaxRates,
  percentOf,
  stdRuleInForce,
  stdRuleToReview,
} from './shell-tax-state.ts';

/** Whose answer counts: whatever changes the tax meanwhile raises the number, and what is being read then is out of date. */
export interface RateSeqState {
  rateSeq: number;
}

export interface TaxLearnState {
  /** Until the next try, in milliseconds. */
  taxLearnDelay: number;
}

export const FIRST_TAX_LEARN_DELAY = 2_000;

interface LearnNeeds {
  readonly S: ShellSettings;
  readonly RATE_SEQ_STATE: RateSeqState;
  readonly TAX_LEARN_STATE: TaxLearnState;
  /** What the director view measures against. */
  readonly DIRECTOR_STATE: { directorSettings?: Readonly<Record<string, unknown>> | null };
  adoptSettings(settings: Settings): void;
  /** Draws what depends on the type of business, and the switches. */
  apply(): void;
  ensureZeroTaxCode(): Promise<boolean>;
  gstUI(): void;
  isoToday(): string;
  persistNow(current?: () => boolean, changed?: Iterable<unknown>): Promise<boolean>;
  retryTaxLearn(): void;
  /** `isSaved`: the caller saves it. */
  setServerStd(percent: number | null, isSaved?: boolean): void;
  setZeroCode(isKnown: boolean, isSaved?: boolean): void;
  stdRateInForce(rates: readonly TaxRateRow[], today: string): number | null;
}

/**
 * Reads from the server how the business is taxed and of which type it is, keeps it in the device book for sales without a
 * connection, and takes it over into the shell. Undefined when it can't start.
 */
export type LearnServerTaxRate = () => Promise<unknown> | undefined;

declare global {
  var DodevaVhellLearnServerTaxRate: ShellFunctionModule<LearnNeeds, LearnServerTaxRate> | undefined;
}

const learnModule = shellFunctionModule(
  {
    S: true,
    RATE_SEQ_STATE: true,
    TAX_LEARN_STATE: true,
    DIRECTOR_STATE: true,
    adoptSettings: true,
    apply: true,
    ensureZeroTaxCode: true,
    gstUI: true,
    isoToday: true,
    persistNow: true,
    retryTaxLearn: true,
    setServerStd: true,
    setZeroCode: true,
    stdRateInForce: true,
  },
  (needs: LearnNeeds) =>
    function learnServerTaxRate() {
      giveToBook();
      const uploader = globalThis.ZarlenUploader;
      if (!needs.S.online || !uploader) return undefined;
      if (uploader.isAuthenticated()) return learn(needs, uploader);
      needs.retryTaxLearn();
      return undefined;
    },
);

export const installLearnServerTaxRate = () => publish('DodevaVhellLearnServerTaxRate', learnModule);

/** Readings overtake each other. What an earlier one brings then is older: a month that was closed since would be open again. */
const readings = { begun: 0, kept: 0 };

/** What the server said before the device book was open. */
let early: { readonly answers: SalesConfiguration; readonly isOwned: () => boolean } | undefined;

/** The till has told totals by it already: as soon as the book is open, it must not sell by what it kept before. */
function giveToBook(): void {
  const { __ZarlenOfflineSales: sales, __ZARLEN_V6_LOCAL__: book } = globalThis;
  if (!early || !sales || !book) return;
  const { answers, isOwned } = early;
  early = undefined;
  try {
    if (isOwned()) sales.cacheContext(answers);
  } catch (error) {
    console.warn('[shell] the device book did not take the tax rules:', messageOf(error));
  }
}

async function learn(needs: LearnNeeds, uploader: Uploader): Promise<unknown> {
  const { RATE_SEQ_STATE, TAX_LEARN_STATE } = needs;
  const owner = businessOwner();
  const { rateSeq } = RATE_SEQ_STATE;
  const { biz, taxExcl } = needs.S;
  let purchaseRules: Promise<void>;
  let isNews: boolean;
  readings.begun += 1;
  const reading = readings.begun;
  const isLatest = () => owner.holds() && RATE_SEQ_STATE.rateSeq === rateSeq;
  try {
    const answers = await readConfiguration(uploader);
    if (!owner.holds() || reading < readings.kept) return undefined;
    readings.kept = reading;
    const rulesBefore = rulesOfDevice();
    await keepForOfflineSales(uploader, answers, owner.holds);
    if (!owner.holds()) return undefined;
    const rates = keptTaxRates(answers.rates);
    const locations = keptTaxLocations(answers.location);
    TAX_LEARN_STATE.taxLearnDelay = FIRST_TAX_LEARN_DELAY;
    if (!isLatest()) return undefined;
    const settings = isRecord(answers.settings) ? answers.settings : {};
    const before = JSON.stringify(needs.S);
    // What was chosen here meanwhile is newer.
    const isChosenHere = needs.S.bizUnsent || needs.S.biz !== biz;
    if (!isChosenHere && isBusinessType(settings.business_type)) needs.S.biz = settings.business_type;
    needs.DIRECTOR_STATE.directorSettings = settings;
    needs.adoptSettings(settings);
    takeOver(needs, rates, locations, settings.gst_rate);
    if (needs.S.biz !== biz || needs.S.taxExcl !== taxExcl) needs.apply();
    isNews = JSON.stringify(needs.S) !== before;
    // Mostly nothing has changed, and the till would be drawn for nothing.
    if (isNews || rulesOfDevice() !== rulesBefore) needs.gstUI();
    purchaseRules = keepPurchaseRules(uploader, answers.rates, isLatest);
  } catch (error) {
    console.warn('[shell] tax rules could not be read:', messageOf(error));
    if (isLatest()) needs.retryTaxLearn();
    return undefined;
  }
  // Whoever waits for the new rules may be about to buy. They are settings, so no record has to be looked at.
  // They are saved with the goods of a new device, where these are still coming.
  const isSavedNow = isNews && !globalThis.ZarlenFirstGoods?.underWay();
  const save = () => owner.holds() && needs.persistNow(owner.holds, []);
  // The till has just been drawn anew, and on a new device the first save takes as long.
  await Promise.all([isSavedNow && nextTurn().then(save), purchaseRules]);
  return globalThis.__zarlenZeroTaxCode || needs.ensureZeroTaxCode();
}

async function readConfiguration(uploader: Uploader): Promise<SalesConfiguration> {
  const [rates, location, settings, periods, periodPolicy] = await Promise.all(
    ['/tax/rates', '/tax/location', '/settings', '/fiscal-periods', '/fiscal-periods/policy'].map((path) =>
      uploader.get(path),
    ),
  );
  return { rates, location, settings, periods, periodPolicy };
}

/** The shell must never know more than the device book, by which the engine tests a sale. */
async function keepForOfflineSales(uploader: Uploader, answers: SalesConfiguration, isOwned: () => boolean) {
  const { __ZarlenOfflineSales: sales, __ZARLEN_V6_LOCAL__: book } = globalThis;
  early = undefined;
  if (!sales || !book) {
    early = { answers, isOwned };
    return;
  }
  sales.cacheContext(answers);
  await sales.refreshStockPolicy();
  if (!isOwned()) return;
  await storeBook('Reviewed tax settings could not be saved to this device.');
  if (!isOwned() || !fullBookAllowed(globalThis.ZarlenTenantSession?.context()?.role)) return;
  void keepCatalogue(uploader, sales, book);
}

async function storeBook(otherwise: string): Promise<void> {
  if ((await globalThis.ZarlenDB?.db?.flush()) !== true) throw new Error(otherwise);
}

function takeOver(needs: LearnNeeds, rates: ReviewedTaxRate[], locations: TaxLocation[], signUpRate: unknown): void {
  const { S, stdRateInForce } = needs;
  const today = needs.isoToday();
  const isFirst = !S.taxReviewedRates;
  const knownMode = stdRuleInForce(S.taxReviewedRates ?? [], today)?.mode;
  Object.assign(S, { taxLocationPolicy: locations, taxReviewedRates: rates });
  S.taxReviewBlocked = isStdReviewMissing(rates, today);
  const hasZeroCode = hasZeroTaxCode(rates, today);
  if (S.zeroTaxCode !== hasZeroCode || globalThis.__zarlenZeroTaxCode !== hasZeroCode) {
    needs.setZeroCode(hasZeroCode, true);
  }

  const percent = stdRateInForce(rates, today);
  if (S.serverStd !== percent) needs.setServerStd(percent, true);
  // One that waits for its review is what the owner has set, and doesn't replace what is in use.
  const rule = stdRuleInForce(rates, today) ?? (isFirst ? stdRuleToReview(rates, today) : undefined);
  // What the owner has chosen since for the next rate stays.
  if (rule && rule.mode !== knownMode) S.taxExcl = rule.mode === 'exclusive';
  if (!S.gstUnsent) {
    if (rule) S.gst = percentOf(rule.rate_ppm);
    else if (!S.taxReviewBlocked) S.gst = Number.parseFloat(String(signUpRate)) || 0;
  }
}

/** By these the device book tests a sale. Undefined while it has none, or isn't open. */
function rulesOfDevice(): string | undefined {
  try {
    const context = globalThis.__ZarlenOfflineSales?.context();
    return context && JSON.stringify({ ...context, syncedAt: undefined });
  } catch {
    return undefined;
  }
}

/** Gives a check that is true while the same book is open and readable. */
function sameBook(book: LocalBook): () => boolean {
  const owner = businessOwner();
  return () => owner.holds() && globalThis.__ZARLEN_V6_LOCAL__ === book && !globalThis.ZarlenBookLock?.locked();
}

/** Accounts with their currencies, and the services at their prices of today, which no download brings. */
async function keepCatalogue(uploader: Uploader, sales: OfflineSalesDesk, book: LocalBook): Promise<void> {
  const isCurrent = sameBook(book);
  try {
    const [accounts, services] = await Promise.all([
      uploader.get('/accounts'),
      enabledModules()?.includes('services') ? uploader.get('/services').catch(unlessRefused) : undefined,
    ]);
    if (!isCurrent()) return;
    sales.cacheAccounts(accounts);
    if (services !== undefined) sales.cacheServices(services);
    await storeBook('Offline catalogue storage was not confirmed');
    if (isCurrent()) sales.catalogueError = undefined;
  } catch (error) {
    if (isCurrent()) sales.catalogueError = messageOf(error);
  }
}

/** Whoever may not see the services needs the accounts all the same. */
function unlessRefused(error: unknown): undefined {
  if (!definiteRefusal(error)) throw error;
}

/** By these the engine taxes purchases. When they can't be read or are no catalogue, it goes on with those it has. */
async function keepPurchaseRules(uploader: Uploader, rates: unknown, isLatest: () => boolean): Promise<void> {
  const { __ZARLEN_V6_LOCAL__: book, ZarlenV6OfflineEngine: engine } = globalThis;
  if (!book || !engine) return;
  const isCurrent = sameBook(book);
  try {
    const codes = await uploader.get('/tax/codes');
    if (!isLatest() || !isCurrent()) return;
    engine.cachePurchaseTaxRules(book, codes, rates);
    await globalThis.ZarlenDB?.db?.flush();
  } catch (error) {
    console.warn('[shell] purchase tax rules were not renewed:', messageOf(error));
  }
}

export const isBusinessType = (type: unknown): type is BusinessSettings['biz'] =>
  type === 'retail' || type === 'manufacturing' || type === 'service';
