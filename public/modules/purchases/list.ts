import { type ShowFailure, unavailable } from '../../components/register.ts';
import type { IconName } from '../../core/icons.ts';
import { say } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { ApiError } from '../../shared/api-error.ts';

export const PAGE_SIZE = '30';

/** A purchase that is posted at once is no bill of its own. */
export const BOUGHT_AT_ONCE = { href: '#/purchases', text: 'Goods that were bought are under Purchases' } as const;

/** Says why a list can't be shown. A role that may not see it is offered no retry. */
export const failureOf =
  (icon: IconName, title: string): ShowFailure =>
  (place, error, retry) => {
    if (!(error instanceof ApiError && error.status === 403)) return unavailable(icon, title)(place, error, retry);
    place.innerHTML = ui.empty({ icon, title: say('Not available for your role') });
  };
