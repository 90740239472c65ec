import { isRecord } from '../../../packages/shared/record.ts';
import type { BusinessSettings } from '../../shared/shell-records.ts';
import { businessKey, businessKeys } from '../../shared/storage-keys.ts';
import type { Shell } from './context.ts';

/** They are saved with the book; but a browser without a PIN keeps none. Prices follow the tax rule instead. */
const KEPT = ['grn', 'gdn', 'raw', 'wip', 'fin', 'taxZero'] as const satisfies readonly (keyof BusinessSettings)[];

const keyOf = () => {
  const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
  return tenantId && businessKey(businessKeys.switches, tenantId);
};

export function keepSwitches({ S, platform }: Shell): void {
  const key = keyOf();
  if (key) platform.storage.local.write(key, JSON.stringify(Object.fromEntries(KEPT.map((name) => [name, S[name]]))));
}

/** Belongs before the book is read, whose own are newer. */
export function readSwitches({ S, platform }: Shell): void {
  const key = keyOf();
  const kept = key && platform.storage.local.readJson(key);
  if (!isRecord(kept)) return;
  for (const name of KEPT) if (typeof kept[name] === 'boolean') S[name] = kept[name];
}
