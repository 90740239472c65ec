import { part } from '../core/part.ts';
import { mountOfflineCommands } from '../services/offline-commands-panel.ts';
import { refusedKind } from '../services/reviews/kept-form.ts';
import { listen } from '../shared/events.ts';
import type { Page } from './page.ts';

/**
 * Shows in the page's `[data-offline]`, below its head, what was changed here without a connection and still waits. Once the
 * server has it, the list is read again. The kinds are those of `offline-commands-routes.ts`, each with the action of the button
 * that opens its form: what the server refused is corrected there.
 */
export function showOfflineChanges(
  { root, signal }: Pick<Page, 'root' | 'signal'>,
  kinds: Readonly<Record<string, string | null>>,
  reload: () => unknown,
): void {
  const formOf = (kind: string) => {
    const button = kinds[kind] && root.querySelector<HTMLButtonElement>(`[data-act="${kinds[kind]}"]:enabled`);
    return button ? () => button.click() : undefined;
  };
  mountOfflineCommands(part(root, '[data-offline]'), {
    kinds: Object.keys(kinds),
    open: ({ kind }) => formOf(kind),
    signal,
  });
  formOf(refusedKind() ?? '')?.();
  let refused = 0;
  const follow = ({ done, review }: { done: number; review: number }) => {
    // Reads the list again after a refusal, too: people who have to choose between two changes must see that of the server.
    if (done > 0 || review > refused) reload();
    refused = review;
  };
  listen(window, 'zarlen:offline-commands-replayed', follow, { signal });
}
