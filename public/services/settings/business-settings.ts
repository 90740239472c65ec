import type { MoneyLook } from '../../core/fmt.ts';
import { type Settings, state } from '../../core/state.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** Call it after every reading and saving of the business's settings: what they change on this device takes effect. */
export function adoptSettings({ page, storage }: Pick<Platform, 'page' | 'storage'>, answer: Settings): void {
  state.settings = { ...answer, ...(isHostedAccess() ? codeOf(answer) : moneyLookOf(answer)) };
  // It belongs to the business, and may have been changed on another device.
  storage.local.write(localKeys.ecoMode, String(answer.eco_mode === '1'));
  send(page, 'zarlen:business-settings', answer);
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
