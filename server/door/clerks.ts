import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { availableParallelism, totalmem } from 'node:os';
import { type Errand, isStranger, openLines } from './lines.ts';

/** An errand that a clerk does: `begin` gets the port at which the clerk is asked. */
export interface Order extends Errand {
  begin(port: number): void;
  /** Whether so much was sent with it that it takes long, also the first time. */
  readonly isLarge?: boolean;
  /** Whether nobody waits for it any more. */
  isGone(): boolean;
  /** No answer will come. `isTooMuch`: it would have taken too much time or memory. */
  fail(isTooMuch: boolean): void;
}

export interface Clerks {
  /** Has an errand done once it is its turn. False if too many of the same person's wait already. */
  send(order: Order): boolean;
  /** It is to take no longer than some seconds. */
  keepBrief(order: Order): void;
  /** The answer is there, so the clerk is free for the next. */
  done(order: Order): void;
  /** The clerk answers no more. */
  end(order: Order): void;
  close(): Promise<void>;
}

export interface ClerkTerms {
  /** Starts a process that says its port as its first message. */
  start(name: string): ChildProcess;
  /** Clears up after one that has ended. `isSuspect`: by itself, so the book that it had in hand may be the reason. */
  clearAfter(name: string, isSuspect: boolean): void;
  /** Hears what a clerk has to say, but for its port. */
  hear(message: unknown): void;
}

interface Clerk {
  readonly child: ChildProcess;
  /** 0 until it can be asked. */
  port: number;
  order: Order | undefined;
  since: number;
  /** After so long its errand is given up. */
  mostMs: number;
  /** Up to when its time is counted. */
  counted: number;
  /** Why it is being ended. */
  reason: string;
  /** Whether that is the fault of what it had in hand. */
  hadTooMuch: boolean;
}

const GB = 1024 ** 3;
/** The machine's, or less where the system gives this server no more. */
const MEMORY = Math.min(totalmem(), process.constrainedMemory() || Number.POSITIVE_INFINITY);
/** How many clerks there may be for what is short, and how many more for what takes long. */
const SHORT = Math.max(2, Math.min(4, Math.floor(availableParallelism() / 2), Math.round(MEMORY / GB) - 1));
const LONG = Math.floor(SHORT / 2);
const MOST = SHORT + LONG;
/** So many are there before somebody waits. */
const READY = 2;
/** What takes longer than this is long. */
const LONG_MS = 500;
/** What took longer than this is expected to take as long the next time. A sale on a slow machine isn't. */
const KNOWN_MS = 2000;
/** Whoever has used more time lately leaves a clerk to the others. */
const MUCH_MS = 5000;
/** What somebody is taken to have used who ends a clerk again. The first time it may have been another's fault. */
const ENDED_MS = 10_000;
/** How long a business waits for the clerk who knows its book, before another one takes it. */
const MOVED_MS = 25;
/** If somebody has waited for so long, one more clerk is hired. */
const LATE_MS = 250;
/** To restore the books of years takes some minutes on a busy machine. */
const LONGEST_MS = 30 * 60_000;
/** To read a typed or spoken instruction takes some hundredths of this; on a busy machine with 50,000 goods, a quarter. */
const BRIEF_MS = 4000;
/** When all clerks take longer than this and somebody waits, one of them gives way. */
const GIVES_WAY_MS = 5000;
const MOST_MEMORY = Math.min(1.5 * GB, MEMORY / 3);
const LOOK_MS = 50;
/** A clerk that isn't needed for so long gives its memory back. */
const UNUSED_MS = 10 * 60_000;
/** One that takes longer to start, or to close its books, would keep others from being hired. */
const STARTS_MS = 2 * 60_000;
/** Between two that end before they can be asked. */
const REST_MS = 1000;
const MOST_KNOWN = 10_000;
const CLOSING_MS = 10_000;

/** Processes that do one errand at a time each, so that whatever one does to its process is felt by nobody else. */
export function openClerks({ start, clearAfter, hear }: ClerkTerms): Clerks {
  const clerks = new Set<Clerk>();
  const now = () => performance.now();
  const lines = openLines<Order>(now);
  /** What took long the last time. */
  const long = new Set<string>();
  /** Whose errands were in hand when clerks ended. */
  const seenAtEnds = new Set<string>();
  /** Who last had the book of a business in hand, and so knows it. */
  const home = new Map<string, Clerk>();
  let hired = 0;
  let restsUntil = 0;
  let isClosed = false;

  const all = (is: (clerk: Clerk) => boolean) => [...clerks].filter(is);
  const doing = (order: Order) => [...clerks].find((one) => one.order === order);
  const isFree = ({ port, order }: Clerk) => port > 0 && !order;

  function hire(): void {
    hired += 1;
    const name = `clerk-${hired}`;
    const child = start(name);
    const clerk: Clerk = {
      child,
      port: 0,
      order: undefined,
      since: now(),
      mostMs: LONGEST_MS,
      counted: 0,
      reason: '',
      hadTooMuch: false,
    };
    clerks.add(clerk);
    child.on('message', (message) => {
      if (clerk.port > 0) hear(message);
      else {
        clerk.port = Number(message);
        letNext();
      }
    });
    const leave = () => {
      clerks.delete(clerk);
      for (const [business, own] of home) if (own === clerk) home.delete(business);
      const { order, reason, port } = clerk;
      clearAfter(name, !isClosed && !reason);
      if (port === 0) restsUntil = now() + REST_MS;
      if (order) {
        console.error(`A clerk ended over ${order.what}${reason && `: ${reason}`}.`);
        release(clerk, order);
        if (seenAtEnds.has(order.person)) lines.count(order, ENDED_MS);
        if (seenAtEnds.size > MOST_KNOWN) seenAtEnds.clear();
        seenAtEnds.add(order.person);
        order.fail(clerk.hadTooMuch);
      }
      letNext();
    };
    child.once('exit', leave);
    child.once('error', (error) => {
      console.error(error);
      // The system had no room for one more process, so there is none that could end.
      if (child.pid === undefined) leave();
    });
  }

  const isKnownAsLong = ({ isLarge, what }: Order) => isLarge || long.has(what);
  const isLong = ({ order, since }: Clerk) => !!order && (isKnownAsLong(order) || now() - since > LONG_MS);

  const isAtHome = ({ business }: Order) => {
    const own = home.get(business);
    return own !== undefined && isFree(own);
  };
  /** Whether it may begin with one of those who are free, of whom there are so many. */
  const fitsWith = (order: Order, free: number) => {
    const { business, person, since } = order;
    const own = home.get(business);
    if (own && !isFree(own) && !isLong(own) && now() - since < MOVED_MS) return false;
    const isKnown = isKnownAsLong(order);
    // A crowd that signs in takes no place of these.
    if (isKnown && all((one) => isLong(one) && !isStranger(one.order as Order)).length >= LONG) return false;
    // The last who is free is left for what is short, and to those who are signed in and have asked for little.
    const isMuch = isKnown || isStranger(order) || lines.isServing(person) || lines.usedBy(person) > MUCH_MS;
    if (!isMuch || free > 1) return true;
    // While there is only one, after the others have ended, nobody waits for a second.
    return !isKnown && all(({ port }) => port > 0).length === 1;
  };
  const fits = (order: Order) => fitsWith(order, all(isFree).length);
  const needsOneMore = (order: Order) => now() - order.since > LATE_MS && fitsWith(order, all(isFree).length + 1);

  /** Hires one more if too few are there for what is short, or somebody has waited. */
  function keep(): void {
    const isFull = clerks.size === MOST || all(({ port }) => port === 0).length > 0;
    if (isClosed || isFull || now() < restsUntil) return;
    const quick = all((one) => !isLong(one)).length;
    if (quick >= READY && (quick >= SHORT || !lines.hasNext(needsOneMore))) return;
    try {
      hire();
    } catch (error) {
      console.error(error);
      restsUntil = now() + REST_MS;
    }
  }

  function letNext(): void {
    while (all(isFree).length > 0) {
      // A clerk who has none of their own takes over from the others.
      const order = lines.next((one) => isAtHome(one) && fits(one)) ?? lines.next(fits);
      if (!order) break;
      if (order.isGone()) {
        lines.end(order);
        order.fail(false);
      } else give(order);
    }
  }

  function give(order: Order): void {
    const own = home.get(order.business);
    const clerk = own && isFree(own) ? own : (all(isFree).reduce(freerOf) as Clerk);
    if (home.size > MOST_KNOWN) home.clear();
    home.set(order.business, clerk);
    clerk.order = order;
    clerk.since = now();
    clerk.mostMs = LONGEST_MS;
    clerk.counted = clerk.since;
    try {
      order.begin(clerk.port);
    } catch (error) {
      // Something about it can't be sent on. The clerk has heard nothing of it.
      console.error(error);
      release(clerk, order);
      order.fail(false);
    }
  }

  function release(clerk: Clerk, order: Order): void {
    clerk.order = undefined;
    count(clerk, order);
    if (long.size > MOST_KNOWN) long.clear();
    if (now() - clerk.since > KNOWN_MS) long.add(order.what);
    else long.delete(order.what);
    clerk.since = now();
    lines.end(order);
  }

  function count(clerk: Clerk, order: Order): void {
    lines.count(order, now() - clerk.counted);
    clerk.counted = now();
  }

  function end(clerk: Clerk, reason: string, hadTooMuch = false): void {
    if (clerk.reason) return;
    clerk.reason = reason;
    clerk.hadTooMuch = hadTooMuch;
    clerk.child.kill('SIGKILL');
  }

  const look = setInterval(() => {
    for (const clerk of clerks) {
      const { order, since, port, child } = clerk;
      const took = now() - since;
      if (order) {
        count(clerk, order);
        if (took > LONG_MS) lines.letPass(order);
        if (took > clerk.mostMs) end(clerk, 'it took too long', true);
        if (took > LONG_MS && memoryOf(child) > MOST_MEMORY) end(clerk, 'it took too much memory', true);
      } else if (port > 0 && took > UNUSED_MS && clerks.size > READY) {
        // It closes its books by itself.
        clerk.port = 0;
        clerk.since = now();
        clerk.reason = 'nobody needed it';
        child.disconnect();
      } else if (port === 0 && took > STARTS_MS) child.kill('SIGKILL');
    }
    letNext();
    keep();
    const stuck = all(({ order, since }) => order !== undefined && now() - since > GIVES_WAY_MS);
    // The last to begin loses the least.
    if (stuck.length === MOST && lines.hasNext((order) => isStranger(order) || fits(order))) {
      end(stuck.reduce(laterOf), 'others waited', true);
    }
  }, LOOK_MS);

  keep();
  return {
    send(order) {
      const isTaken = lines.add(order);
      // Whoever waited before still does: among thousands, each would have all looked at anew.
      if (isTaken && fits(order)) letNext();
      return isTaken;
    },
    keepBrief(order) {
      const clerk = doing(order);
      if (clerk) clerk.mostMs = BRIEF_MS;
    },
    done(order) {
      const clerk = doing(order);
      if (clerk) release(clerk, order);
      letNext();
    },
    end(order) {
      const clerk = doing(order);
      // It may have ended by itself, which is noted of its book.
      setTimeout(() => clerk?.order === order && end(clerk, 'it answered no more'), REST_MS);
    },
    async close() {
      isClosed = true;
      clearInterval(look);
      const ended = [...clerks].map(({ child }) => new Promise((resolve) => child.once('exit', resolve)));
      // Each closes its books once it hears nothing more from here.
      for (const { child } of clerks) if (child.connected) child.disconnect();
      const limit = setTimeout(() => [...clerks].map((clerk) => end(clerk, 'the server is closing')), CLOSING_MS);
      await Promise.all(ended);
      clearTimeout(limit);
    },
  };
}

/** Who has had nothing to do for longest. */
const freerOf = (one: Clerk, other: Clerk) => (one.since <= other.since ? one : other);
const laterOf = (one: Clerk, other: Clerk) => (one.since > other.since ? one : other);

/** How many bytes of memory a process has, where the system tells. */
function memoryOf({ pid }: ChildProcess): number {
  try {
    return Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) * 1024;
  } catch {
    return 0;
  }
}
