import { answerOf } from '../../platform/indexed-store.ts';
import type { Platform } from '../../platform/platform.ts';
import { publish } from '../../shared/publish.ts';
import { createSealedStore, type RecordOwner, recordOwner, type SealedRecord } from './sealed-store.ts';

/** Kept until somebody discards them: what is in them may already be posted, or somebody comes back for it. */
const RETAINED = [
  'local-journal-intent',
  'local-payment-intent',
  'offline-sale-draft',
  'sale-form-draft',
  'counter-held-bills',
  'till-open-bill',
  'entry-form',
  'unsettled-documents',
  'unsent-records',
  'unsent-lists',
  'stock-count',
  'stock-change-form',
  'stock-transfer-form',
  'purchase-form',
  'purchase-order-form',
  'purchase-receipt-form',
  'bom-form',
  'product-form',
  'production-form',
  'customer-order-form',
  'sales-order-form',
  'restaurant-order-form',
  'restaurant-kept-order-form',
  'medicine-lot-form',
  'rental-agreement-form',
  'journal-form',
  'withholding-form',
  'expense-form',
  'bill-form',
  'quotation-form',
  'statement-note-form',
  'recurring-schedule-form',
  'consolidation-group-form',
  'consolidation-paper-form',
] as const;

/**
 * After `handoff:` comes the id under which a reviewed draft was handed to its form, after `trade:` what the forms
 * of a trade's page are about; those are retained, too.
 */
export type CommandStateId =
  (typeof RETAINED)[number] | 'instruction-plan' | 'voice-input' | `handoff:${string}` | `trade:${string}`;

/**
 * Unfinished work that must outlive a crash or a reload and must never be posted twice: encrypted on this device for the
 * person and the business that are signed in. What needn't be retained is gone after 24 hours.
 */
export interface CommandDrafts {
  /**
   * With a document id, the draft of another document is never replaced, unless `replaces` names that very document.
   */
  saveCommandState(id: CommandStateId, value: unknown, documentId?: string, replaces?: string): Promise<void>;
  /** Undefined when there is none. */
  loadCommandState(id: CommandStateId): Promise<unknown>;
  /** With a document id, the draft of another document stays. */
  discardCommandState(id: CommandStateId, documentId?: string): Promise<void>;
}

declare global {
  var ZarlenCommandDrafts: CommandDrafts | undefined;
}

interface DraftRecord extends SealedRecord {
  documentId?: string;
  /** Milliseconds since 1970. */
  expires: number;
}

const LIFE_MS = 86_400_000;
const FOR_GOOD = Number.MAX_SAFE_INTEGER;
const MAX_DRAFTS = 10;
const MAX_CHARACTERS = 256_000;
/** What waits for the server grows with every sale, and is nowhere else. */
const UNLIMITED: readonly CommandStateId[] = ['unsent-records', 'unsent-lists'];

export function createCommandDrafts(platform: Platform): CommandDrafts {
  const { clock } = platform;
  const store = createSealedStore<DraftRecord>(platform, {
    database: 'korvel-command-drafts-v1',
    records: 'drafts',
    isLive,
    errors: {
      busy: () => new Error('Draft storage is busy. Close other tabs and retry.'),
      keyMissing: () =>
        new Error('The saved command key is unavailable. Re-enter the instruction; no action was repeated.'),
      unreadable: (cause) =>
        new Error('The saved command draft could not be verified. Re-enter it; no action was repeated.', { cause }),
      aborted: 'Draft storage aborted',
    },
  });
  /** The saves under way, by draft. */
  const saving = new Map<string, Promise<void>>();

  /** A record without a readable date counts as live, so that nothing is lost on its account. */
  function isLive({ expires }: DraftRecord): boolean {
    return !(expires <= clock.now());
  }

  async function write(id: CommandStateId, { scope, session }: RecordOwner, draft: NewDraft): Promise<void> {
    session.verify();
    const sealed = await store.seal(scope, id, draft.text);
    session.verify();
    await store.transact('readwrite', async (records) => {
      const all: DraftRecord[] = await answerOf(records.getAll());
      const earlier = all.find(({ key }) => key === sealed.key);
      const { documentId, replaces, expires } = draft;
      if (
        documentId &&
        earlier &&
        earlier.documentId !== documentId &&
        !(replaces && earlier.documentId === replaces)
      ) {
        throw new Error('Another offline ticket is already saved. Reconcile it before replacing the draft.');
      }
      const others = all.filter((record) => record.scope === scope && record !== earlier);
      // Those that are kept for good have a place of their own.
      const counted = others.filter((record) => isLive(record) && record.expires !== FOR_GOOD);
      if (expires !== FOR_GOOD && counted.length >= MAX_DRAFTS) {
        // Nothing shows the drafts that were handed to a form and left there, so nobody could discard one to make room.
        const [left] = counted.filter(({ key }) => key.includes('|handoff:')).sort((a, b) => a.expires - b.expires);
        if (left) records.delete(left.key);
      }
      for (const record of others) if (!isLive(record)) records.delete(record.key);
      records.put({ ...sealed, ...(documentId && { documentId }), expires } satisfies DraftRecord);
    });
    session.verify();
  }

  return {
    async saveCommandState(id, value, documentId, replaces) {
      const owner = ownerOf(id);
      const saved_at = clock.now();
      const text = JSON.stringify({ version: 1, saved_at, value });
      if (text.length > MAX_CHARACTERS && !UNLIMITED.includes(id)) {
        throw new Error('The command draft is too large to recover safely.');
      }
      const expires = isRetained(id) ? FOR_GOOD : saved_at + LIFE_MS;

      const key = `${owner.scope}|${id}`;
      const earlier = saving.get(key) ?? Promise.resolve();
      const save = earlier.catch(() => {}).then(() => write(id, owner, { text, documentId, replaces, expires }));
      saving.set(key, save);
      try {
        await save;
      } finally {
        if (saving.get(key) === save) saving.delete(key);
      }
    },

    async loadCommandState(id) {
      const { scope, session } = ownerOf(id);
      const key = `${scope}|${id}`;
      await saving.get(key);
      session.verify();
      const record = await store.transact('readonly', (records) => answerOf<DraftRecord | undefined>(records.get(key)));
      session.verify();
      if (!record) return undefined;
      const draft = await store.open(record, (text) => JSON.parse(text));
      session.verify();
      return isCurrent(id, draft, clock.now()) ? draft.value : undefined;
    },

    async discardCommandState(id, documentId) {
      const { scope, session } = ownerOf(id);
      const key = `${scope}|${id}`;
      await saving.get(key);
      session.verify();
      await store.transact('readwrite', async (records) => {
        const record = await answerOf<DraftRecord | undefined>(records.get(key));
        session.verify();
        if (documentId && record && record.documentId !== documentId) {
          throw new Error('Another saved offline ticket must not be discarded.');
        }
        records.delete(key);
      });
      session.verify();
    },
  };
}

export const installCommandDrafts = (platform: Platform) =>
  publish('ZarlenCommandDrafts', createCommandDrafts(platform));

interface NewDraft {
  text: string;
  documentId: string | undefined;
  replaces: string | undefined;
  expires: number;
}

function ownerOf(id: CommandStateId): RecordOwner {
  if (!isRetained(id) && !/^(instruction-plan|voice-input|handoff:[\da-f-]{36})$/.test(id)) {
    throw new Error('Unsupported command recovery identity.');
  }
  const owner = recordOwner();
  if (!owner) throw new Error('Sign in to recover command drafts.');
  return owner;
}

const isRetained = (id: CommandStateId) => /^trade:[a-z-]+$/.test(id) || RETAINED.some((retained) => retained === id);

function isCurrent(id: CommandStateId, { version, saved_at }: Record<string, unknown>, now: number): boolean {
  if (version !== 1 || !Number.isSafeInteger(saved_at)) return false;
  // A device whose clock was set back must still find what may be posted already.
  if (isRetained(id)) return true;
  return Number(saved_at) <= now && now < Number(saved_at) + LIFE_MS;
}
