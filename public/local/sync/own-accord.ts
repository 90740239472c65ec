import type { Platform } from '../../platform/platform.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** Whether the book may sync without being asked: somebody is signed in, and neither works offline nor saves power. */
export const syncsByItself = ({ network, storage }: Pick<Platform, 'network' | 'storage'>): boolean =>
  network.online() &&
  globalThis.ZarlenUploader?.isAuthenticated() === true &&
  !globalThis.__ZARLEN_OWNER_OFFLINE__ &&
  storage.local.read(localKeys.ecoMode) !== 'true';

/** Whether it may then also send. Otherwise what was entered waits until the person sends it. */
export const uploadsByItself = ({ storage }: Pick<Platform, 'storage'>): boolean =>
  storage.local.read(localKeys.autoUpload) !== 'off';
