import type { PageRows } from '../pages.ts';

export const PHARMACY = {
  pharmacylots: { path: '/batches', label: 'Pharmacy lots', icon: 'pill', module: 'pharmacy' },
  pharmacyexpiry: { path: '/expiry', label: 'Medicine expiry', icon: 'clock', module: 'pharmacy' },
} as const satisfies PageRows;
