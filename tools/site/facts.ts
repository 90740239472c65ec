import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { version } from '../../package.json';
import type { SiteFacts } from '../../server/http/site-facts.ts';

/** The place of what only the operator of a server knows: the server writes it there when it starts. */
const placeOf = (fact: keyof SiteFacts) => `{{${fact}}}`;

/** Where people open the pages, without a slash at the end. */
export const ORIGIN = placeOf('site');
export const OPERATOR = placeOf('operator');
export const PRICE = placeOf('price');
export const SUPPORT_EMAIL = placeOf('supportEmail');

/** What a page says if the operator has told this, and what otherwise. It stands between elements, never within a tag. */
export const ifTold = (fact: keyof SiteFacts, text: string, otherwise = ''): string =>
  `<!--${fact}: ${text}-->${otherwise}<!--/${fact}-->`;

/** The phone application, if it lies in `public/downloads`. */
export interface Apk {
  readonly version: string;
  readonly size: string;
  readonly digest: string;
}

export function readApk(): Apk | undefined {
  try {
    const file = readFileSync('public/downloads/zarlen.apk');
    const digest = createHash('sha256').update(file).digest('hex');
    return { version, size: `${(file.length / 1e6).toFixed(1)} MB`, digest };
  } catch {
    return undefined;
  }
}
