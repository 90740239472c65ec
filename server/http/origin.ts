import type { IncomingHttpHeaders } from 'node:http';
import { refuse } from './refusal.ts';

/**
 * Who may change something: this server's own pages, programs that are no browser, and the phone application, whose
 * pages have an origin of their own and which sends its token itself. A page of anybody else is refused.
 */
export function checkOrigin(headers: IncomingHttpHeaders, phoneOrigins: readonly string[]): void {
  const { origin, host } = headers;
  const site = headers['sec-fetch-site'];
  if (origin !== undefined && phoneOrigins.includes(origin)) return;
  const own = origin === undefined || origin === `http://${host}` || origin === `https://${host}`;
  if (own && (site === undefined || site === 'same-origin' || site === 'none')) return;
  refuse(403, 'CROSS_ORIGIN', 'This request came from another site and was refused.');
}

/** What lets the phone's pages read the answers, without cookies; nothing for any other origin. */
export function phoneAccess(headers: IncomingHttpHeaders, phoneOrigins: readonly string[]): Record<string, string> {
  const { origin } = headers;
  if (origin === undefined || !phoneOrigins.includes(origin)) return {};
  return {
    'access-control-allow-origin': origin,
    'access-control-allow-methods': 'GET, HEAD, POST, PUT, PATCH, DELETE',
    'access-control-allow-headers': PHONE_HEADERS,
    'access-control-expose-headers': 'Date, Server-Timing, Content-Disposition, X-Costs',
    'access-control-max-age': '600',
    vary: 'Origin',
  };
}

const PHONE_HEADERS = [
  'Authorization',
  'Content-Type',
  'Content-Encoding',
  'Idempotency-Key',
  'X-Client-Platform',
  'X-Command-Review-Id',
  'X-Last-Invoice',
  'X-Confirm-Future-Date',
  'X-Expected-Tenant',
  'X-Expected-User',
  'X-Kept-Tenant',
  'X-Kept-User',
  'X-Request-ID',
  'X-Waited-Ms',
].join(', ');
