import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { worksSignedOut } from '../../shared/opening-books.ts';
import { reachesServer } from './network-manager.ts';

/** Whether the device book stands in for the server now. Asked anew for every request. */
export interface OfflineMode {
  /** The page works against its device book, connection or not. */
  isLocal(): boolean;
  /** Sales go into the device book, and it answers the reads that sales need. */
  sellsOffline(): boolean;
  /** A sales read found no server, so the till doesn't wait for the next one. */
  noteSilence(): void;
  noteAnswer(): void;
}

/** Events that show that the server can be reached again. */
const CONNECTION_IS_BACK = ['online', 'sync:applied', 'zarlen:sync:complete', 'zarlen:device-copy-ready'] as const;

export function createOfflineMode({ clock, network, page }: Platform): OfflineMode {
  /** The sign-in in which the server was silent, and since when. */
  let silence: { generation: number | undefined; since: number } | null = null;

  const noteAnswer = () => {
    silence = null;
  };
  for (const event of CONNECTION_IS_BACK) listen(page, event, noteAnswer);

  function serverIsSilent(): boolean {
    if (!silence || silence.generation !== generation()) return false;
    const { failureCount, lastCheckTime } = globalThis.networkManager ?? {};
    return !(failureCount === 0 && Number(lastCheckTime) > silence.since);
  }

  const isLocal = () => !isHostedAccess() && globalThis.__ZARLEN_LOCAL__ === true;

  return {
    isLocal,
    sellsOffline() {
      if (isHostedAccess()) return false;
      const shell = globalThis.ZarlenOpeningBooks;
      return (
        isLocal() || worksSignedOut() || shell?.isOnline() === false || !reachesServer({ network }) || serverIsSilent()
      );
    },
    noteSilence() {
      silence = { generation: generation(), since: clock.now() };
    },
    noteAnswer,
  };
}

const generation = () => globalThis.ZarlenTenantSession?.generation();
