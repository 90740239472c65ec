const KEPT_LINES = 50;

declare global {
  /** The last lines of the start, oldest first. The failure screen shows them. */
  var __BOOT_LOG__: string[] | undefined;
  /** Writes a line of the start to the console and keeps it for the failure screen. */
  var logBoot: ((message: string) => void) | undefined;
  var __INDEX_HTML_LOADED__: boolean | undefined;
}

/** Starts the list of start-up lines afresh and returns the function that adds to it. */
export function startLogRing(): (message: string) => void {
  const lines: string[] = [];
  globalThis.__BOOT_LOG__ = lines;
  return (message) => {
    console.log(message);
    lines.push(message);
    if (lines.length > KEPT_LINES) lines.shift();
  };
}
