import { isRecord } from '../../../packages/shared/record.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { gotNoAnswer } from '../../shared/api-error.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { RESET_CONFIRMATION } from '../../shared/reset-confirmation.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { SyncBuckets } from '../../shared/shell-queue.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import { businessKeys } from '../../shared/storage-keys.ts';

interface QueueNeeds {
  pendingCount(): number | null;
  syncBuckets(): SyncBuckets;
}

interface FreshNeeds extends QueueNeeds {
  readonly S: Pick<ShellSettings, 'online'>;
  assertCanonicalRestoreQueueClear(): void;
  toast(phrase: Phrase, ms?: number): void;
}

/** Clears the business's books on the server, so that the owner can begin again. Nothing on this device is cleared. */
export type StartFreshOnServer = () => Promise<void>;

declare global {
  var DodevaVhellStartFreshOnServer: ShellFunctionModule<FreshNeeds, StartFreshOnServer> | undefined;
}

/** How long an outcome of two sentences stands. */
export const OUTCOME_MS = 10_000;

const CHANGED = 'Something has changed meanwhile. Nothing was cleared; try again.';
const UNCERTAIN = 'It isn’t known whether the books were cleared. Open the pages again and look before you go on.';

const freshModule = (platform: Pick<Platform, 'storage'>) =>
  shellFunctionModule(
    { S: true, assertCanonicalRestoreQueueClear: true, pendingCount: true, syncBuckets: true, toast: true },
    (needs: FreshNeeds) =>
      async function startFreshOnServer() {
        const { toast } = needs;
        const refusal = refusalOf(needs);
        const { ZarlenUploader: uploader, ZarlenTenantSession: session } = globalThis;
        const business = session?.context()?.tenantId;
        if (refusal || !uploader || !session) return toast(refusal ?? SIGN_IN);

        const generation = session.generation();
        const isSame = () => session.context()?.tenantId === business && session.generation() === generation;
        const block = oldBooksBlocker(platform);

        let wasSent = false;
        try {
          // Also of somebody who proved it a moment ago: no other button does so much.
          const isProved = await globalThis.DodevaVtepUp?.ask((path, body) => uploader.post(path, body));
          if (!isProved) return toast('Not done: the password was not confirmed.');
          await openBookForReplacement(isSame, CHANGED);
          needs.assertCanonicalRestoreQueueClear();
          if (!isShellQueueEmpty(needs)) {
            throw new Error('Something on this device isn’t uploaded yet. Sync first, then start fresh.');
          }
          toast('Clearing the server books…');
          wasSent = true;
          const answer = await uploader.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
          block();
          if (!isSame()) return;
          const rows = removedRows(answer);
          toast(
            ['The books are cleared ({rows} rows). Now rebuild this device, so that it gets the new ones.', { rows }],
            OUTCOME_MS,
          );
        } catch (error) {
          if (wasSent && !isServerRefusal(error)) {
            block();
            if (isSame()) toast(UNCERTAIN, OUTCOME_MS);
          } else {
            toast(reasonOf(error, say('Could not clear the books. Local records were kept.')));
          }
        }
      },
  );

export const installStartFreshOnServer = (platform: Pick<Platform, 'storage'>) =>
  publish('DodevaVhellStartFreshOnServer', freshModule(platform));

/**
 * What stops the use of this device's books once the server's were replaced, or may have been. It concerns the business
 * that is open now, whichever is open by then.
 */
export function oldBooksBlocker({ storage: { local } }: Pick<Platform, 'storage'>): () => void {
  const session = globalThis.ZarlenTenantSession;
  const business = session?.context()?.tenantId;
  const marker = session?.key(businessKeys.recoveryRequired);
  return () => {
    if (marker) local.write(marker, '1');
    if (session?.context()?.tenantId === business) globalThis.ZarlenUploader?.markEpochChanged();
  };
}

/** The server said that it left its books alone. No answer says that, and neither does one that can't be read. */
export const isServerRefusal = (error: unknown): boolean =>
  isRecord(error) && Number(error.status) >= 400 && !gotNoAnswer(error);

/** Whether it is known that nothing waits in the shell's book. */
export function isShellQueueEmpty({ pendingCount, syncBuckets }: QueueNeeds): boolean {
  if (pendingCount() !== 0) return false;
  const { blocked, unsupported } = syncBuckets();
  return blocked.length === 0 && unsupported === 0;
}

/** Only an open device book can say that nothing waits in it. */
export async function openBookForReplacement(isCurrent: () => boolean, changed: string): Promise<void> {
  const open = globalThis.__zarlenBootCanonicalDatabase;
  if (!open) throw new Error('Device accounting book is unavailable.');
  const isOpen = await open();
  if (!isOpen || !isCurrent()) throw new Error(changed);
}

const SIGN_IN = 'Sign in first: fresh start clears the books on the server';

function refusalOf(needs: FreshNeeds): string | undefined {
  const { ZarlenUploader: uploader, ZarlenTenantSession: session } = globalThis;
  if (!needs.S.online) {
    return 'This needs a connection: it clears the books on the server, too';
  }
  if (!uploader?.isAuthenticated()) return SIGN_IN;
  if (uploader.isEpochBlocked()) return 'The books were cleared already. Now rebuild this device.';
  const business = session?.context()?.tenantId;
  if (!business || uploader.session()?.tenantId !== business)
    return 'Open the correct business before clearing its books';
  if (isShellQueueEmpty(needs)) return undefined;
  return 'Something on this device isn’t uploaded yet. Sync first, then start fresh.';
}

/** How many rows the server removed. Fails on an answer that proves nothing. */
function removedRows(answer: unknown): number {
  const { data_epoch, rows_removed } = isRecord(answer) ? answer : {};
  const rows = Number(rows_removed ?? Number.NaN);
  if (Number.isSafeInteger(data_epoch) && Number.isSafeInteger(rows)) return rows;
  throw new Error('The server did not confirm the reset.');
}
