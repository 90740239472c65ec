import { newRequestId } from '../../services/reviews/held-form.ts';

/** Gives the same key for as long as the same words are sent: what is tried again after a lost answer isn't written twice. */
export function keyOfWording(): (body: object) => string {
  let sent = '';
  let key = '';
  return (body) => {
    const words = JSON.stringify(body);
    if (words !== sent) [sent, key] = [words, newRequestId()];
    return key;
  };
}
