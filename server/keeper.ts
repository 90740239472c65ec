import { fork } from 'node:child_process';

/**
 * Runs the server in a process of its own and starts it again, on the same port, when that ends unasked. One shop's
 * damaged book or a lack of memory would stop the tills of all others until somebody comes.
 */
export function keepRunning(program: string, argument: string): void {
  let isAsked = false;
  const start = (port = process.env.ZARLEN_PORT) => {
    let reached = '';
    const server = fork(program, [argument], { env: { ...process.env, ...(port && { ZARLEN_PORT: port }) } });
    server.once('message', (taken) => {
      reached = String(taken);
    });
    server.once('exit', (code) => {
      // One that never came so far has said why.
      if (isAsked || code === 0 || !reached) process.exit(code ?? 1);
      console.error('The server ended unexpectedly and is starting again.');
      start(reached);
    });
    stop = () => server.connected && server.disconnect();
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
