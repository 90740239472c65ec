import { PassThrough, type Readable } from 'node:stream';
import { newToken } from '../store/secrets.ts';
import { listen } from './listeners.ts';

/** Tickets that nobody has used yet, with the business and the moment at which each ends. */
const tickets = new Map<string, { readonly tenantId: string; readonly ends: number }>();

const TICKET_HOLDS_MS = 30_000;
/** Proxies and phones close a line on which nothing moves. */
const SIGN_OF_LIFE_MS = 25_000;

/** Opens one stream, once: an address with a ticket gives nothing away when it is seen later. */
export function issueTicket(tenantId: string, now: Date): string {
  for (const [ticket, { ends }] of tickets) if (ends <= now.getTime()) tickets.delete(ticket);
  const ticket = newToken();
  tickets.set(ticket, { tenantId, ends: now.getTime() + TICKET_HOLDS_MS });
  return ticket;
}

/** A stream of events that says when something changed, not what; nothing for a ticket that doesn't hold. */
export function openEvents(ticket: string, now: Date): Readable | undefined {
  const known = tickets.get(ticket);
  tickets.delete(ticket);
  if (!known || known.ends <= now.getTime()) return undefined;
  const stream = new PassThrough();
  stream.write(': open\n\n');
  const stop = listen(known.tenantId, () => stream.write('event: change\ndata: {}\n\n'));
  const pulse = setInterval(() => stream.write(': still here\n\n'), SIGN_OF_LIFE_MS).unref();
  stream.once('close', () => {
    stop();
    clearInterval(pulse);
  });
  return stream;
}
