import type { Shell } from '../context.ts';

/** Until a request of uncertain outcome is cleared up, the next one of its kind is refused: its list is always in reach. */
export function installPendingSubmissions({ platform }: Shell) {
  import('../../../services/reviews/pending-submissions.ts')
    .then(({ installRecoveryUI }) => {
      // The staff's front end may have taken the page over meanwhile; it has the list in a bar of its own.
      if (globalThis.DodevaVhell?.owns) installRecoveryUI(platform);
    })
    .catch((error: unknown) => console.warn('[recovery] did not start:', error));
  return {};
}
