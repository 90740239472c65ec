/*
 * Gives the support details an empty card, which the shared service fills once it is served.
 */
import { mountSupportDetails } from '../../services/settings/support-details.ts';
import type { SettingsCard } from './card.ts';

/** Brings its own heading. */
export const supportCard: SettingsCard = {
  id: 'supportDetailsHost',
  isForAll: true,
  open: () => ({ markup: '', serve: (card) => mountSupportDetails(card) }),
};
