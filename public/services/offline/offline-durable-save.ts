import type { LocalBook } from '../../../packages/database/open-book.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import { holdUploads, isStored, releaseUploads } from '../../local/unconfirmed-saves.ts';
import { ApiError } from '../../shared/api-error.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { sortedJson } from '../answers/answer-reading.ts';
import { localSaleSaveError } from '../api/device-save.ts';
import { getV6OfflineCreate, type OfflineCreateAnswer } from '../document-identity.ts';
import type { Body } from './offline-body-map-values.ts';
import { dataUnavailable, offlineSalesBook, readSetting } from './offline-sales-book.ts';
import { type DurableDocument, holdsNothingOf, intentKey } from './offline-sales-checks.ts';
import { isOfflineStockRefusal } from './offline-stock-policy.ts';
import type { OfflineStockDrafts } from './offline-stock-policy-drafts.ts';

/** A document on its way into the device book and from there into the device's storage. */
export interface DurableSave {
  readonly book: LocalBook;
  /** Call it after every wait: it fails once the business, the person or the book is another one. */
  verify(): void;
  /** Ends when all that was written earlier is stored: nothing new is begun on a device that can't save. */
  storeEarlier(): Promise<void>;
  /** Fails when the document was posted on other terms. */
  checkTerms(body: Body): void;
  /**
   * Posts the document, or finds it posted on the same terms, and ends when it is stored on this device. `check` is asked
   * about new documents only, in the transaction that posts them; `refused` hears that the book has nothing of it.
   */
  post(path: string, body: Body, check: () => void, refused?: () => void): Promise<OfflineCreateAnswer>;
}

interface Sentences {
  tooLarge: string;
  otherTerms: string;
  /** What the device lacks when it can't post. */
  authority: string;
}

const SAYS: Readonly<Record<DurableDocument, Sentences>> = {
  sale: {
    tooLarge: 'This offline ticket is too large. Keep the draft and save it online.',
    otherTerms: 'This ticket ID belongs to different sale terms. Reopen the original sale; nothing was posted again.',
    authority: 'the local accounting engine',
  },
  purchase: {
    tooLarge: 'This purchase is too large for offline recovery. Keep the original draft and reconnect.',
    otherTerms: 'This purchase identity belongs to different terms. Reconcile the original request before editing.',
    authority: 'the canonical purchase authority',
  },
};

const MAX_TERMS = 256_000;
const STORAGE_IS_FULL = ['QuotaExceededError', 'NS_ERROR_DOM_QUOTA_REACHED'];

/** `more` lists what else must stay as it is until the document is stored. */
export function beginDurableSave(
  document: DurableDocument,
  id: string,
  drafts: OfflineStockDrafts,
  more: () => readonly unknown[] = () => [],
): DurableSave {
  const book = offlineSalesBook();
  const owner: OwnerSnapshot = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__, ...more()]);
  const says = SAYS[document];
  const key = intentKey(book, document, id);
  if (globalThis.ZarlenDB?.db?.getLocalDatabase() !== book) throw dataUnavailable('durable local storage');

  function verify(): void {
    owner.verify();
    offlineSalesBook();
  }

  async function store(isUnposted: () => boolean): Promise<void> {
    let [saved, cause]: [boolean, unknown?] = [false];
    try {
      saved = await isStored(book);
    } catch (error) {
      cause = error;
    }
    verify();
    if (!saved) throw localSaleSaveError({ confirmedUnposted: isUnposted(), cause });
  }

  /** What is kept beside the document, so that its id stands for these terms from then on. */
  function termsOf(body: Body): string {
    // What somebody says of a stock count isn't asked again of what is posted.
    const terms = sortedJson({ ...body, keeps_count: undefined }) ?? '';
    if (terms.length > MAX_TERMS) throw new Error(says.tooLarge);
    const posted = readSetting(book, key);
    if (posted === undefined || posted === terms) return terms;
    throw new ApiError(says.otherTerms, { status: 409, code: 'IDEMPOTENCY_CONFLICT' });
  }

  /** The document, its place in the upload queue and its terms are written together or not at all. */
  function write(path: string, body: Body, check: () => void): OfflineCreateAnswer {
    const create = getV6OfflineCreate();
    if (!create) throw dataUnavailable(says.authority);
    return book.raw().transaction(() => {
      const terms = termsOf(body);
      const isNew = readSetting(book, key) === undefined;
      if (isNew) check();
      const answer = create(path, body);
      if (isNew) book.raw().run('INSERT INTO settings (key, value) VALUES (?, ?)', [key, terms]);
      return answer;
    });
  }

  /** What the caller is told. A ticket of which the book has nothing is refused for good, and may be changed. */
  async function explain(error: unknown, path: string, body: Body, refused?: () => void): Promise<unknown> {
    verify();
    if (isOfflineStockRefusal(error)) return drafts.retainOfflineStockDraft(book, path, body, error);
    if (holdsNothingOf(book, document, id)) refused?.();
    if (error instanceof Error && STORAGE_IS_FULL.includes(error.name)) return localSaleSaveError({ cause: error });
    if (error instanceof CodedError && !('status' in error) && holdsNothingOf(book, document, id)) {
      return Object.assign(error, { status: 409 });
    }
    return error;
  }

  return {
    book,
    verify,
    storeEarlier: () => store(() => holdsNothingOf(book, document, id)),
    checkTerms: (body) => void termsOf(body),
    async post(path, body, check, refused) {
      let answer: OfflineCreateAnswer;
      try {
        answer = write(path, body, check);
        holdUploads(document, id);
      } catch (error) {
        throw await explain(error, path, body, refused);
      }
      await store(() => false);
      releaseUploads(id);
      return answer;
    },
  };
}
