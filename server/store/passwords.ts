import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

/** Hashes passwords with scrypt. Each hash names its own parameters, so they can be raised without a migration. */
export interface Passwords {
  hash(password: string): Promise<string>;
  /**
   * Whether the password is the hashed one. Without a hash it takes its time, too: an unknown address answers no faster than a
   * known one.
   */
  matches(password: string, hash: string | undefined): Promise<boolean>;
}

/** Two to the 15th, three times: the work that is recommended for scrypt, in 32 MB. */
export const PASSWORD_COST = { log2: 15, parallel: 3 };

export function createPasswords({ log2, parallel } = PASSWORD_COST): Passwords {
  const hash = async (password: string) => {
    const salt = randomBytes(16);
    const key = await derive(password, salt, 32, { N: 2 ** log2, r: 8, p: parallel });
    return ['scrypt', log2, 8, parallel, salt.toString('base64url'), key.toString('base64url')].join('$');
  };
  const nobody = hash(randomBytes(16).toString('hex'));

  return {
    hash,
    async matches(password, known) {
      const [, n, r, p, salt = '', key = ''] = (known ?? (await nobody)).split('$');
      const expected = Buffer.from(key, 'base64url');
      const options = { N: 2 ** Number(n), r: Number(r), p: Number(p) };
      const actual = await derive(password, Buffer.from(salt, 'base64url'), expected.length, options);
      return timingSafeEqual(actual, expected) && known !== undefined;
    },
  };
}

const derive = (password: string, salt: Buffer, length: number, options: ScryptOptions): Promise<Buffer> => {
  const maxmem = 256 * Number(options.N) * Number(options.r);
  return deriveKey(password.normalize('NFC'), salt, length, { ...options, maxmem });
};

const deriveKey = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt);
