import { isRecord } from '../../../../packages/shared/record.ts';
import { REVIEW_MISSING } from '../../../services/taxes/shell-gst-ui.ts';
import { keptTaxRates, percentOf, stdRuleInForce, stdRuleToReview } from '../../../services/taxes/shell-tax-state.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import { send } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { ReviewedTaxRate } from '../../../shared/shell-records.ts';
import { keepSwitches } from '../book/kept-switches.ts';
import type { Shell } from '../context.ts';

/** Brings a standard tax rate that the owner chose here to the server. */
export interface TaxRateChoiceFunctions {
  /** Sets it from today on. Without a connection it waits, marked `gstUnsent`, and goes with the next learning. */
  syncTaxRateToServer(percent: number): void;
  /** Sends the rate that waits, if there is one. */
  sendWaitingRate(): void;
  /** Takes the server's rate in place of one that it refused. */
  adoptServerTaxRate(today: string): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends TaxRateChoiceFunctions {}
}

const SENT_LATER = 'The new tax rate is kept on this device. The server gets it when you are connected again.';
const ALREADY_TAXED =
  "Documents today were already taxed at {rate}%, so this change didn't save. Sales stay at {rate}%; set the new rate from tomorrow.";
const REPLACED =
  'A newer tax rate of {rate}% holds for this business, so the {picked}% that you chose on this device was not set.';
const NOT_FOR_PURCHASES =
  'The new rate holds for sales, but was not set for purchases: {reason} Set it under Country taxes.';
const NOT_SAVED =
  'The tax rate did not save on the server. Check Settings → Tax before the next sale: the server refuses sales billed at a rate it has not accepted.';

export function installTaxRateChoice(shell: Shell): TaxRateChoiceFunctions {
  const { S, callIfThere } = shell;
  /** Posts that are under way; the waiting rate is among them. */
  let posts = 0;

  /** A browser that keeps no book knows after a reload, too, what it still has to send. */
  function markUnsent(isUnsent: boolean): void {
    S.gstUnsent = isUnsent;
    keepSwitches(shell);
  }

  function syncTaxRateToServer(percent: number): void {
    if (!(percent >= 0 && percent <= 100)) return;
    S.gstChosenOn = shell.isoToday();
    markUnsent(true);
    bring(percent);
  }

  function bring(percent: number): void {
    if (!S.online || !globalThis.ZarlenUploader?.isAuthenticated()) {
      shell.toast(SENT_LATER);
      return;
    }
    posts += 1;
    void sendRate(percent, shell.isoToday(), businessOwner()).finally(() => {
      posts -= 1;
    });
  }

  async function sendRate(percent: number, today: string, owner: OwnerSnapshot): Promise<void> {
    const post = (tax_code: string, mode: string) =>
      shell.postCanonical('/tax/rates', { tax_code, rate_percent: String(percent), mode, valid_from: today });
    let saved: object;
    try {
      saved = await post('STD', S.taxExcl ? 'exclusive' : 'inclusive');
      accept(percent, saved, owner);
    } catch (failure) {
      if (owner.holds()) await settle(failure, today);
      return;
    }
    if (!owner.holds()) return;
    // An earlier rule holds again: a rate that was set today by mistake was taken back, and with it the one for purchases.
    const isBack = 'valid_from' in saved && String(saved.valid_from) < today;
    try {
      // What suppliers charge comes on top of their prices.
      if (!isBack) await post('STDP', 'exclusive');
    } catch (failure) {
      if (!owner.holds()) return;
      if (!isTaken(failure)) shell.toast([NOT_FOR_PURCHASES, { reason: warn('STDP', failure) }]);
    }
    // The till learns of the new rules, and the settings page offers them for review.
    if (owner.holds()) send(shell.platform.page, 'zarlen:tax-rule-reviewed');
  }

  function accept(percent: number, answer: object, owner: OwnerSnapshot): void {
    if (!owner.holds()) return;
    const { review_required, review_state }: Readonly<Record<string, unknown>> = isRecord(answer) ? answer : {};
    markUnsent(false);
    S.taxReviewBlocked = review_required === true && review_state !== 'recorded';
    shell.setServerStd(S.taxReviewBlocked ? null : percent);
    if (S.taxReviewBlocked) shell.toast(REVIEW_MISSING);
  }

  async function settle(failure: unknown, today: string): Promise<void> {
    if (isTaken(failure)) {
      await adoptServerTaxRate(today);
      return;
    }
    const reason = warn('STD', failure);
    if (!definiteRefusal(failure)) {
      shell.toast(SENT_LATER);
      return;
    }
    shell.toast(['The tax rate was not changed: {reason}', { reason }]);
    useRate(S.serverStd ?? S.gst);
  }

  /** A rule that began after the day of the choice: set since, or planned before. Neither would have given way to it then. */
  function newerRule(): ReviewedTaxRate | undefined {
    const [rules, today] = [S.taxReviewedRates ?? [], shell.isoToday()];
    const rule = stdRuleInForce(rules, today) ?? stdRuleToReview(rules, today);
    const isSame = rule && percentOf(rule.rate_ppm) === S.gst && (rule.mode === 'exclusive') === S.taxExcl;
    return rule && !isSame && S.gstChosenOn && rule.valid_from > S.gstChosenOn ? rule : undefined;
  }

  function useRate(percent: number): void {
    S.gst = percent;
    markUnsent(false);
    shell.persist();
  }

  async function adoptServerTaxRate(today: string): Promise<void> {
    const owner = businessOwner();
    const picked = S.gst;
    // The server has refused the chosen rate for good. It isn't sent again, even if the present one can't be read now.
    markUnsent(false);
    const rule = await readRuleInForce(today);
    if (!owner.holds()) return;
    if (!rule) {
      shell.persist();
      shell.toast(NOT_SAVED);
      return;
    }
    const rate = percentOf(rule.rate_ppm);
    shell.setServerStd(rate);
    useRate(rate);
    const isAsPicked = rate === picked && (rule.mode === 'exclusive') === S.taxExcl;
    if (!isAsPicked) shell.toast([ALREADY_TAXED, { rate: String(rate) }]);
    shell.learnTaxAfresh();
  }

  /** The standard rule of today; undefined when there is none, or nobody knows. */
  async function readRuleInForce(today: string): Promise<ReviewedTaxRate | undefined> {
    try {
      return stdRuleInForce(keptTaxRates(await globalThis.ZarlenUploader?.get('/tax/rates')), today);
    } catch {
      return undefined;
    }
  }

  return {
    syncTaxRateToServer,
    sendWaitingRate() {
      if (!S.gstUnsent || posts > 0) return;
      const newer = newerRule();
      if (!newer) return bring(S.gst);
      const [rate, picked] = [percentOf(newer.rate_ppm), S.gst];
      S.taxExcl = newer.mode === 'exclusive';
      useRate(rate);
      shell.toast([REPLACED, { rate: String(rate), picked: String(picked) }]);
      callIfThere('gstUI');
    },
    adoptServerTaxRate,
  };
}

/** Whether a rate was refused because another one of its code starts on that day already. */
const isTaken = (failure: unknown) => failure instanceof Object && 'status' in failure && failure.status === 409;

function warn(code: string, failure: unknown): string {
  const reason = reasonOf(failure, String(failure));
  console.warn(`[shell] could not set the ${code} tax rate on the server:`, reason);
  return reason;
}
