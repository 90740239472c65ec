import { isPence } from '../../../public/shared/uk/accounts-data.ts';
import { Misfit, record, text } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';

export const sha256Text: Reader<string> = (value) => {
  if (!/^[\da-f]{64}$/.test(String(value))) throw new Misfit('must be a SHA-256 in 64 small letters and digits');
  return String(value);
};

/** Who reviewed something and on what evidence. It stands among the other members of what was reviewed. */
export const reviewProof = record({
  reviewer: text(200, { min: 1 }),
  source_reference: text(500, { min: 1 }),
  evidence_sha256: sha256Text,
});
export type ReviewProof = ReturnType<typeof reviewProof>;

/** Something reviewed, which bears the proof of it among its own members. */
export const reviewed =
  <T>(reader: Reader<T>): Reader<T & ReviewProof> =>
  (value) => ({ ...reader(value), ...reviewProof(value) });

/** A count of pence, without sign or leading zeros. */
export const penceText: Reader<string> = (value) => {
  if (typeof value !== 'string' || !isPence(value)) throw new Misfit('must be an exact amount in pence');
  return value;
};
