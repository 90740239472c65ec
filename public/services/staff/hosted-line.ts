import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { createChangeStream } from '../sync/change-stream.ts';
import { shellOwnsPage } from './hosted-menu.ts';

/** Keeps the server's line of news open. What came while it wasn't open is asked for when it opens. */
export function followServer(
  platform: Pick<Platform, 'page' | 'random' | 'timers'>,
  Line = globalThis.EventSource,
): void {
  const { page } = platform;
  const tell = () => send(page, 'zarlen:approvals-changed');
  // With another role comes another menu.
  const rightsChanged = () => globalThis.ZarlenBusinessAccess?.changed();
  const opened = () => {
    tell();
    rightsChanged();
  };
  const heard = { opened, approvalsChanged: tell, rightsChanged, changed() {}, taxChanged() {}, lost() {} };
  const line = createChangeStream(platform, heard, Line);
  const follow = () => (shellOwnsPage() ? line.close() : line.open());
  listen(page, 'zarlen:tenant-active', follow);
  listen(page, 'zarlen:session-cleared', line.close);
  follow();
}
