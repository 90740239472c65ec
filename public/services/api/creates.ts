import { isRecord } from '../../../packages/shared/record.ts';
import { clearStickyDocumentId, isDocumentCreatePath, stampCreateBody } from '../document-identity.ts';

/** Gives a new document its id in the caller's own record, so that the same record sent again is the same document. */
export function stampBody(path: string, body: unknown): void {
  if (isRecord(body)) stampCreateBody(path, body);
}

/** Call it after the answer that confirms the document: the next one like it is another document. */
export function confirmCreated(path: string, body: unknown): void {
  if (isDocumentCreatePath(path)) clearStickyDocumentId(body);
}
