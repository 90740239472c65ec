/** Those who wait for the book of the business that is active. */
export interface BookWaits {
  /** Ends with the reading, or at once when the business goes: a slow storage must hold up no sign-out. */
  waitFor(reading: Promise<boolean>): Promise<boolean>;
  /** As `waitFor`, for the reading that has begun. */
  opened(): Promise<boolean> | null;
  /** Ends once somebody tells that the lists can be used. */
  listed(): Promise<void>;
  tellListed(): void;
  /** The business goes. */
  drop(): void;
}

export function createBookWaits(): BookWaits {
  let opening: Promise<boolean> | null = null;
  let stopWaiting = () => {};
  let whenListed: (() => void)[] = [];

  return {
    waitFor(reading) {
      const gone = new Promise<boolean>((end) => {
        stopWaiting = () => end(false);
      });
      opening = Promise.race([reading, gone]);
      return opening;
    },
    opened: () => opening,
    listed: () => new Promise((resolve) => whenListed.push(resolve)),
    tellListed() {
      for (const tell of whenListed) tell();
      whenListed = [];
    },
    drop() {
      stopWaiting();
      opening = null;
      whenListed = [];
    },
  };
}
