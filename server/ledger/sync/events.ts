import { PassThrough, type Readable } from 'node:stream';
import { newToken } from '../../store/secrets.ts';
import type { Session, Sessions } from '../../store/sessions.ts';
import { listen } from './listeners.ts';

/** Tickets that nobody has used yet, with the session that asked and the moment at which each ends. */
const tickets = new Map<string, { readonly session: Session; readonly ends: number }>();

const TICKET_HOLDS_MS = 30_000;
/** Proxies and phones close a line on which nothing moves, and a page that hears nothing opens another one. */
const SIGN_OF_LIFE_MS = 25_000;
const SIGN_OF_LIFE = 'event: alive\ndata: {}\n\n';

/** Opens one stream, once: an address with a ticket gives nothing away when it is seen later. */
export function issueTicket(session: Session, now: Date): string {
  for (const [ticket, { ends }] of tickets) {
    if (ends > now.getTime()) break;
    tickets.delete(ticket);
  }
  const ticket = newToken();
  tickets.set(ticket, { session, ends: now.getTime() + TICKET_HOLDS_MS });
  return ticket;
}

/** More than somebody has tabs. The oldest makes room: its end may have gone unheard on a line that broke. */
const MOST_OF_SESSION = 50;

/** The open streams of one session in one business: a change asks once for all of them whether it still holds. */
const lines = new Map<string, Line>();

interface Line {
  add(stream: PassThrough): void;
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
  stream.write(SIGN_OF_LIFE);
  const { session } = known;
  const name = `${session.id} ${session.tenantId}`;
  const line =
    lines.get(name) ??
    openLine(
      session,
      () => holds(session),
      () => lines.delete(name),
    );
  lines.set(name, line);
  line.add(stream);
  return stream;
}

function openLine({ tenantId }: Session, holds: () => boolean, close: () => void): Line {
  const streams = new Set<PassThrough>();
  const say = (words: string) => {
    const isHeld = holds();
    for (const stream of streams) isHeld ? stream.write(words) : end(stream);
  };
  const stop = listen(tenantId, (news) => say(`event: ${news}\ndata: {}\n\n`));
  const pulse = setInterval(() => say(SIGN_OF_LIFE), SIGN_OF_LIFE_MS).unref();
  const end = (stream: PassThrough) => {
    stream.end();
    if (!streams.delete(stream) || streams.size > 0) return;
    stop();
    clearInterval(pulse);
    close();
  };
  return {
    add(stream) {
      streams.add(stream);
      stream.once('close', () => end(stream));
      const [oldest] = streams;
      if (oldest && streams.size > MOST_OF_SESSION) end(oldest);
    },
  };
}
