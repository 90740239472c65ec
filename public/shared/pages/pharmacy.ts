/*
 * Two framed screens of the pharmacy module; neither names `reads`, so each opens for whoever may
 * GET its own path.
 */
import type { PageRows } from '../pages.ts';

export const PHARMACY = {
  pharmacylots: {
    path: '/batches',
    label: 'Pharmacy lots',
    icon: 'pill',
    module: 'pharmacy',
    staff: { place: 12.2, icon: 'archive', short: 'Lots' },
  },
  pharmacyexpiry: {
    path: '/expiry',
    label: 'Medicine expiry',
    icon: 'clock',
    module: 'pharmacy',
    staff: { place: 12.4, icon: 'history', short: 'Expiry' },
  },
} as const satisfies PageRows;
