import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isStored } from '../../local/unconfirmed-saves.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { isDocumentId } from '../document-identity.ts';
import { bookHolds, checkStockBook, isOfflineStockRefusal, stockPolicyMissing } from './offline-stock-policy.ts';

/** A stock draft: a sale or purchase as it was asked for, kept in the book for review. Nothing posts it by itself. */
export interface OfflineStockDraft {
  version: 1;
  path: string;
  body: Readonly<Record<string, unknown>>;
  /** Why it is kept, as a sentence for the person. */
  reason: string;
  state: 'outcome_unconfirmed' | 'draft_not_posted';
}

export interface OfflineStockDrafts {
  /**
   * Keeps a purchase before it is posted. What it gives is called when the purchase was refused and nothing posted: unless
   * it had been kept for review before, it is forgotten, for the person still has the form.
   */
  prepareOfflineStockIntent(book: LocalBook, path: string, body: unknown): Promise<() => void>;
  /**
   * Keeps a document that was refused because of its stock and gives the refusal back, which then says so. Any other
   * error is thrown again.
   */
  retainOfflineStockDraft(
    book: LocalBook | null | undefined,
    path: string,
    body: unknown,
    error: unknown,
  ): Promise<Error>;
  /** The drafts of this person whose documents are not in the book, in no order. */
  offlineStockDrafts(book: LocalBook): OfflineStockDraft[];
  /** Forgets a draft that its person has dealt with in another way. */
  discardStockDraft(book: LocalBook, id: string): Promise<void>;
}

const MAX_DRAFT = 256_000;

export function createOfflineStockDrafts({ page }: Pick<Platform, 'page'>): OfflineStockDrafts {
  async function keep(
    book: LocalBook | null | undefined,
    path: string,
    body: unknown,
    { reason, state }: Pick<OfflineStockDraft, 'reason' | 'state'>,
  ): Promise<() => void> {
    checkStockBook(book);
    if (!isRecord(body) || !isDocumentId(body.id)) {
      throw stockPolicyMissing('The original document identity is missing. Keep the form open.');
    }
    const owner = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__]);
    if (globalThis.ZarlenDB?.db?.getLocalDatabase() !== book) {
      throw stockPolicyMissing('Draft storage is unavailable. Keep the form open.');
    }
    const text = JSON.stringify({ version: 1, path, body, reason, state } satisfies OfflineStockDraft);
    if (text.length > MAX_DRAFT) {
      throw stockPolicyMissing('This draft is too large for recovery storage. Keep the form open.');
    }
    const key = `${prefixOf(book)}${body.id}`;
    const wasKept = book.raw().get('SELECT 1 FROM settings WHERE key = ?', [key]) !== undefined;
    book.raw().run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [key, text]);
    if (!(await isStored(book))) {
      throw stockPolicyMissing('Saving this draft on the device could not be confirmed. Keep the form open.');
    }
    owner.verify();
    checkStockBook(book);
    send(page, 'zarlen:stock-drafts-changed');
    return () => {
      if (wasKept) return;
      book.raw().run('DELETE FROM settings WHERE key = ?', [key]);
      send(page, 'zarlen:stock-drafts-changed');
    };
  }

  return {
    prepareOfflineStockIntent: (book, path, body) =>
      keep(book, path, body, {
        state: 'outcome_unconfirmed',
        reason:
          'Original request retained before posting. Check this document identity and pending sync before changing or retrying its terms.',
      }),
    async retainOfflineStockDraft(book, path, body, error) {
      if (!isOfflineStockRefusal(error)) throw error;
      await keep(book, path, body, { state: 'draft_not_posted', reason: error.message });
      error.message = `Saved as a draft on this device; no sale or purchase was posted. ${error.message}`;
      return Object.assign(error, { draftSaved: true });
    },
    offlineStockDrafts(book) {
      checkStockBook(book);
      return book
        .raw()
        .all("SELECT value FROM settings WHERE key > ?1 AND key < ?1 || '~'", [prefixOf(book)])
        .map(({ value }): OfflineStockDraft => JSON.parse(String(value)))
        .filter(({ path, body }) => !bookHolds(book, /\/purchases\/?$/.test(path) ? 'purchases' : 'sales', body.id));
    },
    async discardStockDraft(book, id) {
      checkStockBook(book);
      book.raw().run('DELETE FROM settings WHERE key = ?', [`${prefixOf(book)}${id}`]);
      send(page, 'zarlen:stock-drafts-changed');
      await isStored(book);
    },
  };
}

const DRAFT = 'offline-stock-draft-v1';

const prefixOf = ({ identity }: LocalBook) => `${JSON.stringify([DRAFT, identity.tenantId, identity.userId])}:`;

/** The drafts of everybody who has worked on this device, as they are stored; a posted document has none. */
export const storedStockDrafts = (db: SqliteLike): SqlRow[] =>
  db.all(
    `SELECT key, value FROM settings WHERE key > ?1 AND key < ?1 || '~'
       AND NOT EXISTS (SELECT 1 FROM purchases WHERE id = value ->> '$.body.id')
       AND NOT EXISTS (SELECT 1 FROM sales WHERE id = value ->> '$.body.id') ORDER BY key`,
    [`["${DRAFT}",`],
  );
