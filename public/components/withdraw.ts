import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import type { Place } from './page.ts';

/** Takes back what was declared from a wrong day, such as a rate or a raise, once the person has confirmed it. */
export async function withdraw(place: Place, path: string, changed: () => unknown): Promise<void> {
  const isMeant = await confirmReviewedAction(place.active, {
    title: 'Withdraw this change?',
    message:
      'It goes as if it had never been entered, and what held before it holds again. Once something was posted by it, it stays.',
    confirmText: 'Withdraw',
    danger: true,
  });
  if (!isMeant) return;
  try {
    await place.del(path);
    place.toast('Withdrawn');
  } finally {
    // Without an answer it may be gone all the same.
    await changed();
  }
}
