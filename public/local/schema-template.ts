import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import { IMAGES } from './image-store-browser.ts';

/** The empty book of a release, from which new books of any business start without building their schema again. */
interface SchemaTemplateRecord {
  release: string;
  bytes: Uint8Array;
}

const SCHEMA_TEMPLATE_KEY = 'schema-template';

export interface TemplateStore {
  images: IndexedStore;
  release: string;
}

/** Null when there is none of this release; never fails. */
export async function readSchemaTemplate({ images, release }: TemplateStore): Promise<Uint8Array | null> {
  const record: unknown = await images
    .transact(IMAGES, 'readonly', (transaction) => answerOf(transaction.objectStore(IMAGES).get(SCHEMA_TEMPLATE_KEY)))
    .catch(() => null);
  return isRecord(record) && record.release === release && record.bytes instanceof Uint8Array ? record.bytes : null;
}

/** For a book that was laid out before it belonged to anybody: it lies in the store unsealed. */
export function keepSchemaTemplate(bytes: Uint8Array, { images, release }: TemplateStore): Promise<void> {
  const record: SchemaTemplateRecord = { release, bytes };
  return images.transact(IMAGES, 'readwrite', (transaction) => {
    transaction.objectStore(IMAGES).put(record, SCHEMA_TEMPLATE_KEY);
  });
}
