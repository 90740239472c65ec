import { isRecord } from '../../../../packages/shared/record.ts';
import { isBusinessType } from '../../../services/taxes/shell-learn-server-tax-rate.ts';
import { keptTaxLocations, keptTaxRates } from '../../../services/taxes/shell-tax-state.ts';
import type { BusinessSettings } from '../../../shared/shell-records.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/** They are saved with the book; but a browser without a PIN keeps none. */
const SWITCHES = ['grn', 'gdn', 'raw', 'wip', 'fin', 'taxZero'] as const satisfies readonly (keyof BusinessSettings)[];

const keyOf = () => {
  const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
  return tenantId && businessKey(businessKeys.switches, tenantId);
};

/** With what the server said of the business: until it answers again, nothing else may be shown or charged. */
export function keepSwitches({ S, platform }: Shell): void {
  const key = keyOf();
  if (!key) return;
  const { biz, bizUnsent, gst, gstUnsent, gstChosenOn, taxExcl, taxLocationPolicy, taxReviewedRates } = S;
  const switches = Object.fromEntries(SWITCHES.map((name) => [name, S[name]]));
  const learned = { biz, gst, taxExcl, taxLocationPolicy, taxReviewedRates };
  platform.storage.local.write(key, JSON.stringify({ ...switches, ...learned, bizUnsent, gstUnsent, gstChosenOn }));
}

/** Takes over the switches that were kept. Call it before the book is read: those in the book are newer, and replace them. */
export function readSwitches({ S, platform }: Shell): void {
  const key = keyOf();
  const kept = key && platform.storage.local.readJson(key);
  if (!isRecord(kept)) return;
  for (const name of SWITCHES) if (typeof kept[name] === 'boolean') S[name] = kept[name];
  const { biz, gst, gstChosenOn, taxExcl, taxLocationPolicy, taxReviewedRates } = kept;
  const isRate = typeof gst === 'number' && typeof taxExcl === 'boolean';
  // What the server hasn't heard yet may have been chosen before anything was learned. The mark never comes without its value.
  if (kept.bizUnsent === true && isBusinessType(biz)) Object.assign(S, { biz, bizUnsent: true });
  if (kept.gstUnsent === true && isRate) Object.assign(S, { gst, taxExcl, gstUnsent: true, gstChosenOn });
  if (!isBusinessType(biz) || !isRate) return;
  try {
    const rules = {
      taxLocationPolicy: keptTaxLocations({ history: taxLocationPolicy }),
      taxReviewedRates: keptTaxRates(taxReviewedRates),
    };
    Object.assign(S, { biz, gst, taxExcl, ...rules });
  } catch {
    // Nothing had been learned by then.
  }
}
