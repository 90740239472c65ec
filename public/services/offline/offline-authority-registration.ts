import type { OfflineEngine } from '../../../packages/database/engine.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { getV6OfflineCreate, type OfflineCreate, registerV6OfflineAuthority } from '../document-identity.ts';
import { createV6OfflineCreate, type OfflineWriters } from './offline-authority.ts';

declare global {
  /** The engine's operations for the open book, once it is registered. */
  var __ZARLEN_V6_OPS__: OfflineEngine | null | undefined;
}

/** Puts the authority over the device book in force, in place of any other. The book is asked for at every create. */
export function attachV6OfflineAuthority(
  getLocal: () => LocalBook | null | undefined,
  writers: OfflineWriters,
): OfflineCreate {
  const create = createV6OfflineCreate(getLocal, writers);
  registerV6OfflineAuthority(create);
  return create;
}

/** True when the device book can take documents: registers the authority if there is none and a book is open. */
export function ensureV6OfflineAuthority(): boolean {
  if (isHostedAccess()) return false;
  if (getV6OfflineCreate()) return true;
  const operations = resolveV6Ops();
  if (!operations || !resolveV6LocalDatabase()) return false;
  attachV6OfflineAuthority(resolveV6LocalDatabase, operations);
  return true;
}

/** The engine is part of the page, so there is nothing to wait for; callers may wait all the same. */
export const ensureV6OfflineAuthorityAsync = async (): Promise<boolean> => ensureV6OfflineAuthority();

export const resolveV6Ops = (): OfflineEngine | undefined =>
  globalThis.__ZARLEN_V6_OPS__ ?? globalThis.ZarlenV6OfflineEngine;

/** The engine's side of the open book. */
export function resolveV6LocalDatabase(): LocalBook | undefined {
  return [globalThis.__ZARLEN_V6_LOCAL__, globalThis.ZarlenDB?.db?.getLocalDatabase()].find(isV6PackageLocalDatabase);
}

/** Tells the engine's book from the older one, which must never take documents. */
export function isV6PackageLocalDatabase(book: unknown): book is LocalBook {
  const operations = ['mutate', 'pending', 'acknowledge', 'assertUsable', 'raw'];
  return book instanceof Object && operations.every((name) => typeof Reflect.get(book, name) === 'function');
}
