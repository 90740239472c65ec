import { PassThrough, type Readable } from 'node:stream';
import type { People } from '../../store/people.ts';
import type { Secrets } from '../../store/secrets.ts';
import type { Session } from '../../store/sessions.ts';
import { listen } from './listeners.ts';

type Listener = Pick<Session, 'id' | 'tenantId'>;

/** What a ticket says to a server: for whom it opens a stream, and until when. To everybody else it says nothing. */
interface Ticket extends Listener {
  readonly ends: number;
}

/** Tickets that were used here and would still hold. */
const used = new Map<string, number>();

const TICKET_HOLDS_MS = 30_000;
/** Proxies and phones close a line on which nothing moves, and a page that hears nothing opens another one. */
const SIGN_OF_LIFE_MS = 25_000;
const SIGN_OF_LIFE = 'event: alive\ndata: {}\n\n';

/** Opens one stream, once: an address with a ticket gives nothing away when it is seen later. */
export const issueTicket = ({ id, tenantId }: Listener, now: Date, secrets: Secrets): string =>
  secrets.seal(JSON.stringify({ id, tenantId, ends: now.getTime() + TICKET_HOLDS_MS } satisfies Ticket));

function takeTicket(text: string, now: Date, secrets: Secrets): Listener | undefined {
  for (const [ticket, ends] of used) if (ends <= now.getTime()) used.delete(ticket);
  try {
    const ticket: Ticket = JSON.parse(secrets.open(text));
    if (used.has(text) || !(ticket.ends > now.getTime())) return undefined;
    used.set(text, ticket.ends);
    return ticket;
  } catch {
    // Somebody made it up.
    return undefined;
  }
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
export function openEvents(ticket: string, now: Date, { sessions, secrets }: People): Readable | undefined {
  const session = takeTicket(ticket, now, secrets);
  if (!session) return undefined;
  const stream = new PassThrough();
  stream.write(SIGN_OF_LIFE);
  const name = `${session.id} ${session.tenantId}`;
  const line =
    lines.get(name) ??
    openLine(
      session,
      () => sessions.holds(session),
      () => lines.delete(name),
    );
  lines.set(name, line);
  line.add(stream);
  return stream;
}

function openLine({ tenantId }: Listener, holds: () => boolean, close: () => void): Line {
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
