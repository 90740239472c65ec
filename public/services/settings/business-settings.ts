import { isRecord } from '../../../packages/shared/record.ts';
import type { MoneyLook } from '../../core/fmt.ts';
import { type Settings, state } from '../../core/state.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { businessKey, businessKeys, localKeys } from '../../shared/storage-keys.ts';

/** Call it after every reading and saving of the business's settings: what they change on this device takes effect. */
export function adoptSettings({ page, storage }: Pick<Platform, 'page' | 'storage'>, answer: Settings): void {
  const look = isHostedAccess() ? codeOf(answer) : moneyLookOf(answer);
  state.settings = { ...answer, ...look };
  const key = lookKey();
  if (key) storage.local.write(key, JSON.stringify(look));
  // It belongs to the business, and may have been changed on another device.
  storage.local.write(localKeys.ecoMode, String(answer.eco_mode === '1'));
  send(page, 'zarlen:business-settings', answer);
}

/** How amounts were written last on this device, for pages that are drawn before the server has answered. */
export function keptMoneyLook({ storage }: Pick<Platform, 'storage'>): Partial<MoneyLook> {
  const key = lookKey();
  const kept = key && storage.local.readJson(key);
  if (!isRecord(kept)) return {};
  const { currency_symbol, currency_format } = kept;
  const isLook = typeof currency_symbol === 'string' && typeof currency_format === 'string';
  return isLook ? { currency_symbol, currency_format } : {};
}

/** None for staff: they read amounts with the code, whatever the owner has chosen. */
function lookKey(): string | undefined {
  if (isHostedAccess()) return undefined;
  const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
  return tenantId && businessKey(businessKeys.moneyLook, tenantId);
}

/** How the owner wants amounts of the home currency written. As long as nobody has chosen, they begin with its code. */
export const moneyLookOf = (answer: Settings): MoneyLook =>
  answer.currency_format === 'symbol_first'
    ? codeOf(answer)
    : { currency_symbol: answer.currency_symbol ?? '', currency_format: answer.currency_format ?? 'prefix_space' };

const codeOf = ({ functional_currency: code = '' }: Settings) => ({
  currency_symbol: code,
  currency_format: 'prefix_space',
});
