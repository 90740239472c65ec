import { isLongPassphrase, SHORTEST_PASSPHRASE } from '../../public/shared/passphrase.ts';
import { refuse } from './refusal.ts';

const REPEATS = Array.from({ length: 10 }, (_, at) => at + 1);

/** Refuses a new passphrase that is easily guessed. Length is what counts; no kind of character is asked for. */
export function checkPassphrase(passphrase: string, ...known: readonly string[]): void {
  const plain = (text: string) => text.toLowerCase().replace(/\s/g, '');
  if (!isLongPassphrase(passphrase)) {
    refuse(422, 'WEAK_PASSWORD', [
      'Choose a passphrase of at least {count} characters.',
      { count: SHORTEST_PASSPHRASE },
    ]);
  }
  if (new Set(plain(passphrase)).size < 5) {
    refuse(422, 'WEAK_PASSWORD', 'Choose a passphrase with more different characters.');
  }
  // One word twice, or a row of keys over and over.
  const isRepeated = (text: string) => REPEATS.some((length) => text.slice(length) === text.slice(0, -length));
  if (isRepeated(plain(passphrase))) {
    refuse(422, 'WEAK_PASSWORD', 'Choose a passphrase that does not repeat itself.');
  }
  if (known.some((text) => plain(text) === plain(passphrase))) {
    refuse(422, 'WEAK_PASSWORD', 'Choose a passphrase that is not your email address or the name of your business.');
  }
}
