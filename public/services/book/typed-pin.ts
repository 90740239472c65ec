import { pinKeyOf, type WrappedKey } from './book-lock-key.ts';

/** Makes the key of a PIN while somebody still types it, which takes longest in trying it. */
export interface TypedPin {
  /** Too short a PIN has none yet. */
  note(pin: string, isWhole: boolean): void;
  /** Forgets what was typed. Gives what makes the key of the PIN that is tried, or has it already. */
  take(): (pin: string, wrapped: WrappedKey) => Promise<CryptoKey>;
}

interface Made {
  readonly pin: string;
  readonly salt: string;
  readonly pinKey: Promise<CryptoKey>;
}

/** `wrappedKey`: the book's key, as it is stored now. */
export function createTypedPin(wrappedKey: () => WrappedKey | undefined): TypedPin {
  let typing: string | null = null;
  /** The latest that has a key, or is about to. */
  let typed: Made | null = null;
  let isMakingKey = false;

  /** A browser makes one key after the other: with one for each letter of a long PIN, its person would wait for all of them. */
  async function makeKeys(): Promise<void> {
    isMakingKey = true;
    for (let wrapped = wrappedKey(); wrapped && typing && typing !== typed?.pin; wrapped = wrappedKey()) {
      const pinKey = pinKeyOf(wrapped, typing);
      typed = { pin: typing, salt: wrapped.salt, pinKey };
      await pinKey.catch(() => {});
    }
    isMakingKey = false;
  }

  return {
    note(pin, isWhole) {
      typing = isWhole ? pin : null;
      if (!typing) typed = null;
      if (!isMakingKey) void makeKeys();
    },
    take() {
      const made = typed;
      typing = null;
      typed = null;
      return (pin, wrapped) => (made?.pin === pin && made.salt === wrapped.salt ? made.pinKey : pinKeyOf(wrapped, pin));
    },
  };
}
