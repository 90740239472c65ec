import { randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { TOO_LARGE } from '../http/refusal.ts';
import { hasRoom, needBytes, ROOM_LEFT } from '../store/room.ts';

/** Something that was sent, whole. */
export interface Held {
  readonly length: number;
  content(): Buffer | Readable;
  drop(): void;
}

export interface Hold {
  /** Takes in all that comes. `who` sends or gets it; `giveUp` ends that. */
  take(stream: Readable, who: string, most: number, giveUp: () => void): Promise<Held>;
}

/** What is longer lies in a file until it is wanted. */
const SHORT = 256 * 1024;
/** What a request takes up beside its content. */
const ASIDE = 16 * 1024;
const MOST_MEMORY = 256 * 1024 ** 2;
const LONGEST_IN_MEMORY = 32 * 1024 ** 2;

interface Lot {
  readonly who: string;
  readonly giveUp: () => void;
  bytes: number;
}

/**
 * Holds what people send until it is whole, and what they get until they have fetched it: who does that slowly keeps no clerk. If it
 * becomes too much, whoever has the most loses what they began first.
 */
export function openHold(folder: string): Hold {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lots = new Set<Lot>();
  let [inMemory, inFiles] = [0, 0];

  function add(lot: Lot, bytes: number): void {
    if (!lots.has(lot)) return;
    lot.bytes += bytes;
    inMemory += bytes;
    while (inMemory > MOST_MEMORY) giveUpOne();
  }
  function remove(lot: Lot): void {
    if (lots.delete(lot)) inMemory -= lot.bytes;
  }
  function giveUpOne(): void {
    const byWho = new Map<string, number>();
    for (const { who, bytes } of lots) byWho.set(who, (byWho.get(who) ?? 0) + bytes);
    const [greedy] = [...byWho].reduce((most, one) => (one[1] > most[1] ? one : most));
    const first = [...lots].find(({ who }) => who === greedy) as Lot;
    first.giveUp();
  }

  return {
    async take(stream, who, most, giveUp) {
      const path = join(folder, randomUUID());
      const parts: Buffer[] = [];
      // Nobody works on an answer any more.
      const times = most === Number.POSITIVE_INFINITY ? 1 : ROOM_LEFT;
      let [length, written] = [0, 0];
      let file: FileHandle | undefined;
      const drop = () => {
        remove(lot);
        parts.length = 0;
        if (!file) return;
        inFiles -= written;
        written = 0;
        rmSync(path, { force: true });
      };
      const lot = {
        ...{ who, bytes: 0 },
        giveUp() {
          drop();
          giveUp();
        },
      };
      lots.add(lot);
      add(lot, ASIDE);
      const write = async (piece: Buffer) => {
        written += piece.length;
        inFiles += piece.length;
        await file?.write(piece);
      };
      try {
        // Whoever sends too much reads the answer to that, on the same line.
        for await (const piece of stream.iterator({ destroyOnReturn: false })) {
          length += piece.length;
          if (length > most) throw TOO_LARGE;
          // On a full disk people must still be able to read and to sell.
          if (
            !file &&
            (length <= SHORT || (length <= LONGEST_IN_MEMORY && !hasRoom(folder, times * inFiles + length)))
          ) {
            parts.push(piece);
            add(lot, piece.length);
            continue;
          }
          needBytes(path, times * inFiles);
          file ??= await open(path, 'wx', 0o600);
          for (const part of parts.splice(0)) await write(part);
          add(lot, ASIDE - lot.bytes);
          await write(piece);
        }
      } catch (error) {
        drop();
        throw error;
      } finally {
        await file?.close();
      }
      return { length, content: () => (file ? createReadStream(path) : Buffer.concat(parts)), drop };
    },
  };
}
