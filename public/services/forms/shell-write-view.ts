import { ownerSnapshot } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';

/** For whom and into what a write goes. */
export interface WriteState {
  session: unknown;
  tenantId: unknown;
  userId: unknown;
  generation: unknown;
  currency: unknown;
  book: unknown;
  uploader: unknown;
}

/** Gives a check that is true while the state is the very same as when it was taken. */
export interface WriteView {
  capture(state: () => WriteState): () => boolean;
}

declare global {
  var DodevaVhellWriteView: WriteView | undefined;
}

const writeView: WriteView = {
  capture(state) {
    return ownerSnapshot(() => {
      const { session, tenantId, userId, generation, currency, book, uploader } = state();
      return [session, tenantId, userId, generation, currency, book, uploader];
    }).holds;
  },
};

export const installWriteView = () => publish('DodevaVhellWriteView', writeView);
