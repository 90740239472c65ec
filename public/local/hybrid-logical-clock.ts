import { decodeHlc, encodeHlc, Hlc, MAX_DRIFT_MS } from '../../packages/shared/hlc.ts';

const NODE = /^[A-Za-z0-9_-]{4,64}$/;

/** The engine's clock for those who write stamps as text. */
export class HybridLogicalClock {
  readonly #clock: Hlc;

  constructor(nodeId: string) {
    if (typeof nodeId !== 'string' || !nodeId) throw new Error('HLC requires a non-empty nodeId string');
    if (!NODE.test(nodeId)) {
      throw new Error(`Invalid HLC nodeId (must be 4-64 chars, alphanumeric/_/-): ${nodeId}`);
    }
    this.#clock = new Hlc(nodeId, Date.now());
  }

  now(): string {
    return encodeHlc(this.#clock.now());
  }

  /** Takes in another device's stamp; false when the text is none. */
  observe(stamp: string): boolean {
    const remote = HybridLogicalClock.parse(stamp);
    if (!remote) return false;
    if (remote.physical > Date.now() + MAX_DRIFT_MS) {
      throw new Error('[HLC] Remote clock is more than 5 minutes ahead; refusing to advance local clock');
    }
    this.#clock.update(remote);
    return true;
  }

  /** Goes on after a stamp that this device gave in an earlier run, whatever the wall clock says now. */
  resumeAfter(stamp: string): void {
    const earlier = decodeHlc(stamp);
    if (earlier) this.#clock.resumeAfter(earlier);
  }

  static parse(stamp: string): { physical: number; logical: number; nodeId: string } | null {
    const read = decodeHlc(stamp);
    return read && NODE.test(read.node) ? { physical: read.physical, logical: read.logical, nodeId: read.node } : null;
  }
}
