import { QTY_SCALE } from '../../../../packages/accounting-core/calculators/exact-units.ts';
import { priceWithoutTax } from '../../../../packages/accounting-core/calculators/purchase-line.ts';
import { writeShortDecimal } from '../../../../packages/shared/decimal.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { isCount } from '../../../services/answers/answer-reading.ts';
import { createIdentityCache } from '../../../services/papers/letterhead.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { mostDiscount, type Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { USUAL_DISCOUNT_BPS, worksAtCounter } from '../../../shared/roles.ts';
import { businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/**
 * What cashiers may do to a price. They sell at the staff's till, where `server/ledger/sales/counter-limits.ts` holds them
 * to it. These pages are the owner's: here it judges who became a cashier after they were opened, or isn't known.
 */
export interface CounterPolicyFunctions {
  /** The person may not decide about prices and credit. */
  isCounterRole(): boolean;
  /** Why this person may not sell the bill at that price; null when he may. */
  counterSaleRefusal(totals: Pick<Quote, 'subtotalMinor' | 'discountMinor' | 'lines'>): Phrase | null;
  /** Reads the policy again, and the letterhead with it. Never fails. */
  refreshCounterPolicy(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterPolicyFunctions {}
}

interface CounterPolicy {
  /** Hundredths of a percent of what the goods come to at their prices. */
  maxDiscountBps: number;
  allowBelowCost: boolean;
}

const START: CounterPolicy = { maxDiscountBps: USUAL_DISCOUNT_BPS, allowBelowCost: false };
const WHOLE_BPS = 10_000;

export function installCounterPolicy(shell: Shell): CounterPolicyFunctions {
  const { S, COUNTER_STATE: bill, platform } = shell;
  const { local } = platform.storage;
  const session = () => globalThis.ZarlenTenantSession;

  /** What this business lets its cashiers do. Each business has a policy of its own, so another one's never counts. */
  function policy(): CounterPolicy {
    const kept = session()?.context() && local.readJson(session()?.key(businessKeys.counterPolicy) ?? '');
    const cap = isRecord(kept) ? kept.maxDiscountBps : undefined;
    if (!isRecord(kept) || !isCount(cap) || cap > WHOLE_BPS) return START;
    return { maxDiscountBps: cap, allowBelowCost: kept.allowBelowCost === true };
  }

  async function refreshCounterPolicy(): Promise<void> {
    const [uploader, tenantId] = [globalThis.ZarlenUploader, session()?.context()?.tenantId];
    if (!uploader?.isAuthenticated() || !tenantId || !S.online) return;
    const owner = businessOwner();
    try {
      const settings = await uploader.get('/settings');
      if (!owner.holds() || !isRecord(settings)) return;
      const key = (base: string) => session()?.key(base) ?? '';
      createIdentityCache(local, key, tenantId).save(settings);

      const cap = String(settings.counter_max_discount_bps ?? '').trim();
      const next: CounterPolicy = {
        maxDiscountBps: /^\d+$/.test(cap) ? Math.min(Number(cap), WHOLE_BPS) : policy().maxDiscountBps,
        allowBelowCost: String(settings.counter_allow_below_cost ?? '').trim() === 'true',
      };
      local.write(key(businessKeys.counterPolicy), JSON.stringify(next));
    } catch {
      // What was known before stands.
    }
  }

  function isCounterRole(): boolean {
    const role = globalThis.ZarlenUploader?.session()?.role ?? session()?.context()?.role;
    // Somebody whose role isn't known is held to the limits of the counter.
    return !role || worksAtCounter(role.toLowerCase());
  }

  /** What the goods of the bill cost, and the first one that is priced below that. Figures that can't be read are left out. */
  function costOfGoods() {
    let cost = 0n;
    let below: string | undefined;
    for (const { c, q } of bill.cart) {
      const item = shell.item(c);
      const [unitCost, price] = [shell.toMinor(item?.k ?? 0), shell.toMinor(item?.p ?? 0)];
      const quantity = attempt(() => documentMoney.quantity(q));
      if (!item || unitCost === null || price === null || quantity === undefined) continue;
      const { ppm, mode } = shell.taxOf(item);
      const rule = { taxRatePpm: BigInt(ppm ?? 0), priceMode: mode ?? undefined };
      if (priceWithoutTax(BigInt(price), rule) < unitCost) below ??= item.n;
      cost += (BigInt(unitCost) * quantity) / QTY_SCALE;
    }
    return { cost, below };
  }

  return {
    isCounterRole,
    refreshCounterPolicy,

    counterSaleRefusal(totals) {
      if (!isCounterRole()) return null;
      const { subtotalMinor, discountMinor } = totals;
      const { maxDiscountBps, allowBelowCost } = policy();
      if (discountMinor * BigInt(WHOLE_BPS) > mostDiscount(totals) * BigInt(maxDiscountBps)) {
        const percent = writeShortDecimal(BigInt(maxDiscountBps), 2);
        return ['A cashier can give at most {percent}% off. Ask a manager to ring up this sale', { percent }];
      }
      if (allowBelowCost) return null;
      const { cost, below } = costOfGoods();
      if (below !== undefined) {
        const sentence = '"{item}" is priced below its cost. A cashier cannot sell below cost; ask a manager';
        return [sentence, { item: below }];
      }
      const isBelow = cost > 0n && subtotalMinor - discountMinor < cost;
      return isBelow ? 'This sale is below what the goods cost. A cashier cannot sell below cost; ask a manager' : null;
    },
  };
}
