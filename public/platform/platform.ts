import type { PhoneBridge } from './phone-bridge.ts';

/**
 * A unit's only door to the world outside it, so that a test can stand behind every door. What tests have as the browser
 * has it (`crypto.subtle`, `indexedDB`) needs no door. What one unit alone uses (the clipboard, the camera, an event
 * stream) is a further argument of that unit.
 */
export interface Platform {
  readonly clock: Clock;
  readonly timers: Timers;
  readonly random: Random;
  readonly storage: { readonly local: KeyValueStore; readonly session: KeyValueStore };
  readonly network: Network;
  /** Null in a browser without cross-tab locks. */
  readonly locks: Locks | null;
  /** Where page events travel. */
  readonly page: {
    readonly window: EventTarget;
    readonly document: EventTarget & { readonly visibilityState: 'visible' | 'hidden' };
  };
  /** Null in a browser. */
  readonly phone: PhoneBridge | null;
}

export interface Clock {
  /** Milliseconds since 1970. Steps when somebody sets the device's clock. */
  now(): number;
  /** The same moment as it is stored: UTC text with milliseconds. */
  iso(): string;
  /** Milliseconds since the page started; only for measuring how long something took. */
  elapsed(): number;
}

type Stop = () => void;

export interface Timers {
  after(ms: number, work: () => void): Stop;
  every(ms: number, work: () => void): Stop;
  /** Ends after the time, or fails with the signal's reason as soon as it aborts. */
  wait(ms: number, signal?: AbortSignal): Promise<void>;
  nextFrame(work: () => void): Stop;
}

export interface Random {
  /** Secure random bytes. */
  bytes(count: number): Uint8Array<ArrayBuffer>;
  /** A new id (UUID version 4). */
  uuid(): string;
  /** From 0 up to, not including, 1. */
  fraction(): number;
}

/** A storage of the browser, which may refuse anything at any time. */
export interface KeyValueStore {
  /** Null: there is no such key. Undefined: the storage refused, so nobody knows. */
  read(key: string): string | null | undefined;
  /** The value of JSON text. Undefined when there is none, it can't be parsed or the storage refused. */
  readJson(key: string): unknown;
  /** False when the storage refused: it is full or switched off. */
  write(key: string, text: string): boolean;
  /** As `write`, but fails with the storage's own error. */
  mustWrite(key: string, text: string): void;
  remove(key: string): boolean;
  /** Undefined when the storage refused. */
  keys(): string[] | undefined;
}

export interface Network {
  /** What the device believes. True doesn't mean that the server can be reached. */
  online(): boolean;
  fetch: typeof fetch;
}

/** Exclusive locks over all tabs of this browser. Whoever takes one calls the returned function to let go. */
export interface Locks {
  /** Null at once when somebody holds the lock. */
  take(name: string): Promise<Stop | null>;
  /** Waits for the lock, or fails with the signal's reason. */
  wait(name: string, signal?: AbortSignal): Promise<Stop>;
}
