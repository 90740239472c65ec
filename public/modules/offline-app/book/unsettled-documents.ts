import { isRecord } from '../../../../packages/shared/record.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { listen } from '../../../shared/events.ts';
import type { UnsettledDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Documents that were sent and may have been posted. A browser without a PIN keeps no book that would remember them. */
export interface UnsettledDocumentFunctions {
  /** Keeps them. Call it after every change of them, and before one is sent. It waits for no storage that gives no answer. */
  keepUnsettled(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends UnsettledDocumentFunctions {}
}

const LONGEST_KEEP_MS = 2_000;

export function installUnsettledDocuments({ D, platform }: Shell): UnsettledDocumentFunctions {
  const keeper = createDraftKeeper('unsettled-documents', () => (D.unsettled?.length ? D.unsettled : undefined));

  async function read(): Promise<void> {
    try {
      const kept = await keeper.load();
      const known = D.unsettled ?? [];
      const isNew = ({ of }: UnsettledDocument) => !known.some((document) => document.of === of);
      if (Array.isArray(kept)) D.unsettled = [...known, ...kept.filter(isUnsettled).filter(isNew)];
    } catch (error) {
      console.warn('[documents] what was sent on the last visit could not be read:', error);
    }
  }
  listen(platform.page, 'zarlen:book-ready', () => void read());

  return {
    keepUnsettled: () => Promise.race([keeper.keep(), platform.timers.wait(LONGEST_KEEP_MS)]),
  };
}

const isUnsettled = (value: unknown): value is UnsettledDocument =>
  isRecord(value) && typeof value.of === 'string' && typeof value.path === 'string' && isRecord(value.body);
