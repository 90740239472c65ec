import { type OfflineEngine, offlineEngine } from '../../packages/database/engine.ts';
import { publish } from '../shared/publish.ts';

declare global {
  var ZarlenV6OfflineEngine: OfflineEngine | undefined;
  /** The class with which the book factory opens a business's book. */
  var ZarlenV6LocalDatabase: OfflineEngine['LocalDatabase'] | undefined;
}

export function installOfflineEngine(): OfflineEngine {
  publish('ZarlenV6LocalDatabase', offlineEngine.LocalDatabase);
  return publish('ZarlenV6OfflineEngine', offlineEngine);
}
