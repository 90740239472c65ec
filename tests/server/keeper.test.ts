/*
 * Runs the keeper and the server's reports to it against fake timers and fake child processes, to
 * find out how long a silence is borne. A report travels from reportTo through send to the message
 * event of the first fake server.
 */
import { fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { keepRunning, reportTo } from '../../server/keeper.ts';

vi.mock('node:child_process', () => ({ fork: vi.fn() }));

test('a server that answers no more is started again at its port, and one that is busy for half a minute is left alone', () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Keeps the keeper from adding its handlers to the process that runs the tests.
  vi.spyOn(process, 'on').mockReturnValue(process);
  const servers: (EventEmitter & { kill(): void })[] = [];
  vi.mocked(fork).mockImplementation(() => {
    // A killed server reports its exit at once, as the keeper may wait for that before it starts
    // another.
    const server = Object.assign(new EventEmitter(), { kill: () => server.emit('exit', null) });
    servers.push(server);
    return server as never;
  });
  keepRunning('server.js', 'serve');
  // To start may take long.
  vi.advanceTimersByTime(600_000);
  const keeper = { connected: true, send: (port: string) => servers[0]?.emit('message', port) ?? false };
  reportTo(keeper, '4180');
  vi.advanceTimersByTime(600_000);
  // A server that hangs is played by a lost connection, which stops its reports.
  keeper.connected = false;
  vi.advanceTimersByTime(30_000);
  keeper.connected = true;
  vi.advanceTimersByTime(5000);
  expect(servers).toHaveLength(1);
  keeper.connected = false;
  vi.advanceTimersByTime(65_000);
  expect(servers).toHaveLength(2);
  expect(vi.mocked(fork).mock.lastCall?.[2]?.env).toMatchObject({ ZARLEN_PORT: '4180' });
  vi.useRealTimers();
});
