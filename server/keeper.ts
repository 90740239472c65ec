import { fork } from 'node:child_process';

/** How often a server says that it is there. */
const SIGN_MS = 1000;
const LOOK_MS = 5000;
/**
 * After so many looks in a row, a minute, a silent server is ended. Work that is long but honest doesn't take as long, or has a
 * thread of its own. A machine that slept finds one look without a sign.
 */
const MOST_SILENT = 12;
/** How long a server may take to close its books when it is asked to end. */
const CLOSING_MS = 30_000;

/**
 * Runs the server in a process of its own and starts it again, on the same port, when that ends unasked or answers no more. One
 * shop's damaged book or a lack of memory would stop the tills of all others until somebody comes.
 */
export function keepRunning(program: string, argument: string): void {
  let isAsked = false;
  const start = (port = process.env.ZARLEN_PORT) => {
    let [reached, silent] = ['', 0];
    const server = fork(program, [argument], { env: { ...process.env, ...(port && { ZARLEN_PORT: port }) } });
    const end = () => server.kill('SIGKILL');
    server.on('message', (taken) => {
      silent = 0;
      // From now on it gives signs. What it does before may take as long as it likes.
      reached ||= String(taken);
    });
    const watch = setInterval(() => {
      if (reached) silent += 1;
      if (silent === MOST_SILENT) end();
    }, LOOK_MS);
    server.once('exit', (code) => {
      clearInterval(watch);
      // A server that never came to answer has said why, and would only fail again.
      if (isAsked || code === 0 || !reached) process.exit(code ?? 1);
      console.error('The server ended unexpectedly and is starting again.');
      start(reached);
    });
    stop = () => {
      clearInterval(watch);
      setTimeout(end, CLOSING_MS);
      if (server.connected) server.disconnect();
    };
  };
  let stop: () => unknown = () => {};
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => {
      isAsked = true;
      stop();
    });
  }
  start();
}

/** Tells whoever keeps this server running that it can be reached at this port, and from then on that it still answers. */
export function reportTo(keeper: Pick<NodeJS.Process, 'connected' | 'send'>, port: string): void {
  // It may be gone before this process has heard of it.
  const tell = () => keeper.connected && keeper.send?.(port, undefined, undefined, () => {});
  tell();
  setInterval(tell, SIGN_MS).unref();
}
