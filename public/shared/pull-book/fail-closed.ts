/** Stops a download: what can't be applied now must come again, and the feed only sends again what wasn't passed. */
export class FailClosed extends Error {
  readonly syncFailClosed = true;
  /** The last change of the server that was taken over before. */
  readonly cursor: number;

  constructor(message: string, cursor: number) {
    super(`[pull-book] ${message}`);
    this.cursor = cursor;
  }
}
