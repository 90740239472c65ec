import { PassThrough, type Readable } from 'node:stream';
import { newToken } from '../../store/secrets.ts';
import type { Session, Sessions } from '../../store/sessions.ts';
import { listen } from './listeners.ts';

/** Tickets that nobody has used yet, with the session that asked and the moment at which each ends. */
const tickets = new Map<string, { readonly session: Session; readonly ends: number }>();

const TICKET_HOLDS_MS = 30_000;
/** Proxies and phones close a line on which nothing moves. */
const SIGN_OF_LIFE_MS = 25_000;

/** Opens one stream, once: an address with a ticket gives nothing away when it is seen later. */
export function issueTicket(session: Session, now: Date): string {
  for (const [ticket, { ends }] of tickets) if (ends <= now.getTime()) tickets.delete(ticket);
  const ticket = newToken();
  tickets.set(ticket, { session, ends: now.getTime() + TICKET_HOLDS_MS });
  return ticket;
}

/**
 * A stream of events that says when something changed, not what; nothing for a ticket that doesn't hold. It ends with the
 * session, or when that moves to another business.
 */
export function openEvents(ticket: string, now: Date, { holds }: Sessions): Readable | undefined {
  const known = tickets.get(ticket);
  tickets.delete(ticket);
  if (!known || known.ends <= now.getTime()) return undefined;
  const stream = new PassThrough();
  stream.write(': open\n\n');
  const { session } = known;
  const say = (words: string) => (holds(session) ? stream.write(words) : stream.end());
  const stop = listen(session.tenantId, (news) => say(`event: ${news}\ndata: {}\n\n`));
  const pulse = setInterval(() => say(': still here\n\n'), SIGN_OF_LIFE_MS).unref();
  stream.once('close', () => {
    stop();
    clearInterval(pulse);
  });
  return stream;
}
