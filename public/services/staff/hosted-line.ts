import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { createChangeStream } from '../sync/change-stream.ts';
import { shellOwnsPage } from './hosted-menu.ts';
import { tellPutBack } from './hosted-put-back.ts';

/** Keeps the server's line of news open. What came while it wasn't open is asked for when it opens. */
export function followServer(platform: Pick<Platform, 'clock' | 'page' | 'random' | 'timers'>): void {
  const { page } = platform;
  const tell = () => void tellPutBack(platform).catch(() => {});
  const changed = () => send(page, 'zarlen:remote-change');
  let wasOpen = false;
  const line = createChangeStream(platform, globalThis.EventSource, {
    opened() {
      tell();
      // What the first page shows is as new as the line.
      if (wasOpen) changed();
      wasOpen = true;
    },
    changed,
    taxChanged: changed,
    putBack: tell,
  });
  const follow = () => (shellOwnsPage() ? line.close() : line.open());
  listen(page, 'zarlen:tenant-active', follow);
  listen(page, 'zarlen:session-cleared', line.close);
  follow();
}
