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
  /** In memory. */
  bytes: number;
  /** Of an answer, on the disk. It can be asked for again. */
  stored: number;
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
    while (inMemory > MOST_MEMORY) giveUpOne('bytes');
  }
  function remove(lot: Lot): void {
    if (lots.delete(lot)) inMemory -= lot.bytes;
  }
  /** False if it is the asker who has the most, or nobody has any. */
  function giveUpOne(of: 'bytes' | 'stored', asker?: string): boolean {
    const byWho = new Map<string, number>();
    for (const lot of lots) byWho.set(lot.who, (byWho.get(lot.who) ?? 0) + lot[of]);
    const [greedy] = [...byWho].reduce((most, one) => (one[1] > most[1] ? one : most));
    const first = [...lots].find((lot) => lot.who === greedy && lot[of] > 0);
    if (greedy === asker || !first) return false;
    first.giveUp();
    return true;
  }

  return {
    async take(stream, who, most, giveUp) {
      const path = join(folder, randomUUID());
      const parts: Buffer[] = [];
      const isAnswer = most === Number.POSITIVE_INFINITY;
      // Nobody works on an answer any more.
      const times = isAnswer ? 1 : ROOM_LEFT;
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
        ...{ who, bytes: 0, stored: 0 },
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
        if (isAnswer) lot.stored = written;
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
          while (isAnswer && !hasRoom(folder, inFiles) && giveUpOne('stored', who));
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
