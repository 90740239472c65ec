import type { IncomingHttpHeaders } from 'node:http';

const NAME = 'zarlen_session';

/** The longest that browsers keep a cookie; the server ends an unused session much earlier. */
const KEPT_SECONDS = 400 * 86_400;

/** No script reads it, no other site sends it, and it goes to the API alone. */
const KIND = 'Path=/api; HttpOnly; SameSite=Strict';

/** A cookie that was given on an encrypted connection is never sent on another one. */
export const sessionCookie = (token: string, isEncrypted: boolean): string =>
  `${NAME}=${token}; Max-Age=${KEPT_SECONDS}; ${KIND}${isEncrypted ? '; Secure' : ''}`;

export function readCookie(header: string | undefined): string | undefined {
  for (const pair of header?.split(';') ?? []) {
    const [name, value] = pair.trim().split('=', 2);
    if (name === NAME && value) return value;
  }
  return undefined;
}

export const bearerOf = ({ authorization = '' }: IncomingHttpHeaders) => /^Bearer (.+)$/i.exec(authorization)?.[1];
export const tokenOf = (headers: IncomingHttpHeaders) => bearerOf(headers) ?? readCookie(headers.cookie);
