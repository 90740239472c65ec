/** When a device made a change, in an order that holds even where its wall clock steps back. */
export interface HlcStamp {
  /** Milliseconds since 1970 UTC. */
  physical: number;
  /** Counts the stamps of one millisecond. */
  logical: number;
  /** The device. */
  node: string;
}

/** A stamp from elsewhere may be this far ahead of this device's clock, and no further. */
export const MAX_DRIFT_MS = 300_000;
export const LOGICAL_MAX = 0xffff;

const STAMP_TEXT = /^([0-9a-f]{1,16}):([0-9a-f]{1,4}):([A-Za-z0-9_-]{1,64})$/;

export class ClockDriftError extends Error {
  override readonly name = 'ClockDriftError';

  constructor(driftMs: number) {
    super(
      `Remote clock is ${Math.round(driftMs / 1000)}s ahead of local time, beyond the 300s tolerance. Refusing to advance the local clock — accepting it would let a device with a wrong clock dominate ordering for every other device.`,
    );
  }
}

/** The clock of one open book: every stamp it gives is later than all it gave before. */
export class Hlc {
  readonly #node: string;
  #physical: number;
  #logical: number;

  constructor(node: string, physical = 0, logical = 0) {
    if (!node) throw new Error('HLC requires a node id (the device client_id)');
    this.#node = node;
    this.#physical = physical;
    this.#logical = logical;
  }

  /** The stamp of a change made here and now. */
  now(wallMs: number = Date.now()): HlcStamp {
    return wallMs > this.#physical ? this.#set(wallMs, 0) : this.#set(this.#physical, this.#logical + 1);
  }

  /** Takes in a stamp from another device, so that what is stamped here afterwards sorts after it. */
  update(remote: Pick<HlcStamp, 'physical' | 'logical'>, wallMs: number = Date.now()): HlcStamp {
    const drift = remote.physical - wallMs;
    if (drift > MAX_DRIFT_MS) throw new ClockDriftError(drift);
    const physical = Math.max(this.#physical, remote.physical, wallMs);
    const seen = [
      ...(physical === this.#physical ? [this.#logical] : []),
      ...(physical === remote.physical ? [remote.logical] : []),
    ];
    return this.#set(physical, seen.length ? Math.max(...seen) + 1 : 0);
  }

  /** Goes on after a stamp that this device gave in an earlier run, whatever the wall clock says now. */
  resumeAfter({ physical, logical }: Pick<HlcStamp, 'physical' | 'logical'>): void {
    const isLater = physical > this.#physical || (physical === this.#physical && logical > this.#logical);
    if (isLater) this.#set(physical, logical);
  }

  current(): HlcStamp {
    return { physical: this.#physical, logical: this.#logical, node: this.#node };
  }

  #set(physical: number, logical: number): HlcStamp {
    const overflows = logical > LOGICAL_MAX;
    this.#physical = overflows ? physical + 1 : physical;
    this.#logical = overflows ? 0 : logical;
    return this.current();
  }
}

/** The text of a stamp: of fixed width, so that the order of the texts is the order of the stamps. */
export function encodeHlc({ physical, logical, node }: HlcStamp): string {
  return `${physical.toString(16).padStart(12, '0')}:${logical.toString(16).padStart(4, '0')}:${node}`;
}

/** Reads a stamp of any width that was ever written; null for anything else. */
export function decodeHlc(text: string): HlcStamp | null {
  const [, physical, logical, node] = STAMP_TEXT.exec(text) ?? [];
  if (!physical || !logical || !node) return null;
  return { physical: Number.parseInt(physical, 16), logical: Number.parseInt(logical, 16), node };
}
