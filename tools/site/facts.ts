import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { version } from '../../package.json';
import { esc } from '../../public/shared/escape.ts';
import { readSupport } from '../../server/http/support-settings.ts';
import { PlainError } from '../plain-error.ts';

/** What only the operator of a server knows. Each text is ready for markup. */
export interface Facts {
  /** Where people open the pages, without a slash at the end. */
  readonly origin: string;
  readonly supportEmail?: string;
  /** What the operator asks for the use of the application, in one line. */
  readonly price?: string;
  /** Who runs the server, and where. */
  readonly operator?: string;
  /** The phone application, if it lies in `public/downloads`. */
  readonly apk?: { readonly version: string; readonly size: string; readonly digest: string };
}

export function readFacts(settings: NodeJS.ProcessEnv = process.env): Facts {
  const { ZARLEN_SITE, ZARLEN_PORT, ZARLEN_PRICE, ZARLEN_OPERATOR, ZARLEN_PLACE } = settings;
  const { supportEmail } = supportIn(settings);
  const apk = readApk();
  const site = ZARLEN_SITE || `http://127.0.0.1:${ZARLEN_PORT || 4180}`;
  if (!URL.canParse(site)) throw new PlainError('ZARLEN_SITE takes an address, such as https://books.example.');
  return {
    origin: new URL(site).origin,
    ...(supportEmail && { supportEmail: esc(supportEmail) }),
    ...(ZARLEN_PRICE && { price: esc(ZARLEN_PRICE) }),
    ...(ZARLEN_OPERATOR && { operator: esc([ZARLEN_OPERATOR, ZARLEN_PLACE].filter(Boolean).join(', ')) }),
    ...(apk && { apk }),
  };
}

function supportIn(settings: NodeJS.ProcessEnv) {
  try {
    return readSupport(settings);
  } catch (error) {
    throw new PlainError(error instanceof Error ? error.message : String(error));
  }
}

function readApk(): Facts['apk'] {
  try {
    const file = readFileSync('public/downloads/zarlen.apk');
    const digest = createHash('sha256').update(file).digest('hex');
    return { version, size: `${(file.length / 1e6).toFixed(1)} MB`, digest };
  } catch {
    return undefined;
  }
}
