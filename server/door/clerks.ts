import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { availableParallelism, totalmem } from 'node:os';
import { type Errand, isStranger, openLines } from './lines.ts';

/** An errand that a clerk does: `begin` gets the port at which the clerk is asked. */
export interface ClerksErrand extends Errand {
  /** By which the same errand is known again: what took long once will take long the next time, too. */
  readonly what: string;
  /** When it came. */
  readonly since: number;
  /** What tells before the first time how long it takes: whole books were sent, or much, or it may read a large book. */
  readonly size?: 'whole books' | 'much' | 'large book' | undefined;
  begin(port: number): void;
  /** Whether nobody waits for it any more. */
  isGone(): boolean;
  /** No answer will come. `isTooMuch`: it would have taken too much time or memory. */
  fail(isTooMuch: boolean): void;
}

export interface Clerks {
  /** Has an errand done once it is its turn. False if too many of the same person's wait already. */
  send(errand: ClerksErrand): boolean;
  /** It is to take no longer than some seconds. */
  keepBrief(errand: ClerksErrand): void;
  /** The answer is there, so the clerk is free for the next. */
  done(errand: ClerksErrand): void;
  /** The clerk answers no more. */
  end(errand: ClerksErrand): void;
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
  errand: ClerksErrand | undefined;
  since: number;
  /** After so long its errand is given up. */
  mostMs: number;
  /** Why it is being ended. */
  reason: string;
}

const GB = 1024 ** 3;
/** The machine's, or less where the system gives this server no more. */
const MEMORY = Math.min(totalmem(), process.constrainedMemory() || Number.POSITIVE_INFINITY);
/** How many clerks there may be: from three to six. */
const MOST = Math.floor(1.5 * Math.max(2, Math.min(4, availableParallelism() / 2, Math.round(MEMORY / GB) - 1)));
/** So many must do nothing long before something long begins, or what only may be. So one is always left for what is short, or half. */
const NEEDED = { long: Math.ceil(MOST / 2) + 1, perhapsLong: 2 };
/** So many are there before somebody waits. */
const READY = 2;
/** What takes longer than this is long. */
const LONG_MS = 500;
/** What took longer than this is expected to take as long the next time. A sale on a slow machine isn't. */
const KNOWN_MS = 2000;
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
/** Why a clerk is ended over what somebody asked. */
const TOO_MUCH = 'it took too much';

/** Processes that do one errand at a time each, so that whatever one does to its process is felt by nobody else. */
export function openClerks({ start, clearAfter, hear }: ClerkTerms): Clerks {
  const clerks = new Set<Clerk>();
  const now = () => performance.now();
  /** How long each errand takes, by the last few times. */
  const known = new Map<string, number>();
  const lines = openLines<ClerksErrand>((errand) => needed(errand) > 0);
  /** Who last had the book of a business in hand, and so knows it. */
  const home = new Map<string, Clerk>();
  let hired = 0;
  let restsUntil = 0;
  let isClosed = false;

  const all = (is: (clerk: Clerk) => boolean) => [...clerks].filter(is);
  const doing = (errand: ClerksErrand) => [...clerks].find((one) => one.errand === errand);
  const isFree = ({ port, errand }: Clerk) => port > 0 && !errand;

  function hire(): void {
    hired += 1;
    const name = `clerk-${hired}`;
    const child = start(name);
    const clerk: Clerk = { child, port: 0, errand: undefined, since: now(), mostMs: LONGEST_MS, reason: '' };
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
      const { errand, reason, port } = clerk;
      clearAfter(name, !isClosed && !reason);
      if (port === 0) restsUntil = now() + REST_MS;
      if (errand) {
        console.error(`A clerk ended over ${errand.what}${reason && `: ${reason}`}.`);
        release(clerk, errand, KNOWN_MS);
        errand.fail(reason.startsWith(TOO_MUCH));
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

  /** How many clerks must do nothing long before this may begin. However many sign in, they take no place of what is long. */
  function needed(errand: ClerksErrand): number {
    if (isStranger(errand)) return 0;
    const { what, size, business, isWrite } = errand;
    const ms = known.get(what) ?? (size ? KNOWN_MS : 0);
    if (size === 'whole books' || ms > KNOWN_MS) return NEEDED.long;
    // A book has one writer, and whoever comes beside it waits with their clerk.
    const waits =
      isWrite && all(({ errand: one }) => !!one?.isWrite && one !== errand && one.business === business).length > 0;
    return size === 'much' || ms > LONG_MS || waits ? NEEDED.perhapsLong : 0;
  }
  const isLong = ({ errand, since }: Clerk) =>
    !!errand && !isStranger(errand) && (needed(errand) > 0 || now() - since > LONG_MS);
  /** Whether it may begin, with so many clerks. As long as there are fewer than needed, all must be there for it. */
  const fits = (errand: ClerksErrand, there = all(({ port }) => port > 0).length) =>
    there - all(isLong).length >= Math.min(needed(errand), there);

  /** Hires one more if too few are there for what is short, or somebody has waited. */
  function keep(): void {
    const isFull = clerks.size === MOST || all(({ port }) => port === 0).length > 0;
    if (isClosed || isFull || now() < restsUntil) return;
    const isLate = (errand: ClerksErrand) => now() - errand.since > LATE_MS && fits(errand, MOST);
    if (all((one) => !isLong(one)).length >= READY && !lines.hasNext(isLate)) return;
    try {
      hire();
    } catch (error) {
      console.error(error);
      restsUntil = now() + REST_MS;
    }
  }

  function letNext(): void {
    while (all(isFree).length > 0) {
      const errand = lines.next((one) => fits(one));
      if (!errand) break;
      // What it was to be asked with may be dropped already.
      if (isOver(errand)) lines.end(errand, 0);
      else give(errand);
    }
  }

  function give(errand: ClerksErrand): void {
    const free = all(isFree).sort(bySince);
    const clerk = free.find((one) => one === home.get(errand.business)) ?? (free[0] as Clerk);
    if (home.size > MOST_KNOWN) home.clear();
    home.set(errand.business, clerk);
    clerk.errand = errand;
    clerk.since = now();
    clerk.mostMs = LONGEST_MS;
    try {
      errand.begin(clerk.port);
    } catch (error) {
      // Something about it can't be sent on. The clerk has heard nothing of it.
      console.error(error);
      release(clerk, errand);
      errand.fail(false);
    }
  }

  function release(clerk: Clerk, errand: ClerksErrand, atLeast = 0): void {
    clerk.errand = undefined;
    const took = Math.max(now() - clerk.since, atLeast);
    // One sale that was slow, by another's fault, makes none of the next wait among backups.
    if (known.size > MOST_KNOWN) known.clear();
    known.set(errand.what, ((known.get(errand.what) ?? 0) * 3 + took) / 4);
    clerk.since = now();
    lines.end(errand, took);
  }

  function end(clerk: Clerk, reason: string): void {
    if (clerk.reason) return;
    clerk.reason = reason;
    clerk.child.kill('SIGKILL');
  }

  const look = setInterval(() => {
    for (const clerk of clerks) {
      const { errand, since, port, child } = clerk;
      const took = now() - since;
      if (errand) {
        if (took > LONG_MS) lines.letPass(errand);
        if (took > clerk.mostMs) end(clerk, `${TOO_MUCH} time`);
        if (took > LONG_MS && memoryOf(child) > MOST_MEMORY) end(clerk, `${TOO_MUCH} memory`);
      } else if (port > 0 && took > UNUSED_MS && clerks.size > READY) {
        // It closes its books by itself.
        clerk.port = 0;
        clerk.since = now();
        clerk.reason = 'nobody needed it';
        child.disconnect();
      } else if (port === 0 && took > STARTS_MS) child.kill('SIGKILL');
    }
    lines.drop(isOver);
    letNext();
    keep();
    const stuck = all(({ errand, since }) => errand !== undefined && now() - since > GIVES_WAY_MS);
    // The last to begin loses the least.
    const last = stuck.sort(bySince)[MOST - 1];
    if (last && lines.hasNext((errand) => fits(errand, MOST))) end(last, `${TOO_MUCH} time while others waited`);
  }, LOOK_MS);

  keep();
  return {
    send(errand) {
      const isTaken = lines.add(errand);
      // Whoever waited before still does: among thousands, each would have all looked at anew.
      if (isTaken && fits(errand)) letNext();
      return isTaken;
    },
    keepBrief(errand) {
      const clerk = doing(errand);
      if (clerk) clerk.mostMs = BRIEF_MS;
    },
    done(errand) {
      const clerk = doing(errand);
      if (clerk) release(clerk, errand);
      letNext();
    },
    end(errand) {
      const clerk = doing(errand);
      // It may have ended by itself, which is noted of its book.
      setTimeout(() => clerk?.errand === errand && end(clerk, 'it answered no more'), REST_MS);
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

/** Whether nobody waits for it any more. Then it is told that no answer will come. */
function isOver(errand: ClerksErrand): boolean {
  const isGone = errand.isGone();
  if (isGone) errand.fail(false);
  return isGone;
}

/** First who has been at the same, or at nothing, for longest. */
const bySince = (one: Clerk, other: Clerk) => one.since - other.since;

/** How many bytes of memory a process has, where the system tells. */
function memoryOf({ pid }: ChildProcess): number {
  try {
    return Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) * 1024;
  } catch {
    return 0;
  }
}
