/*
 * Checks that posting a webhook message settles with an outcome for each kind of odd answer: a
 * switch of protocols, a body cut short, text that is no HTTP, and a hang-up. The wanted answer
 * travels URL-encoded in the path of the request, and the raw server decodes it and writes it back
 * as it stands.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test, vi } from 'vitest';
import { postPublicly } from '../../server/integrations/deliver-webhooks.ts';

/** What receivers say to the first line of a request, before they hang up or don't. */
const receiver = createServer().on('connection', (line) =>
  line.once('data', (request) => {
    const [, answer = ''] = /^POST \/(\S*)/.exec(String(request)) ?? [];
    line.write(decodeURIComponent(answer));
    if (!answer) line.destroy();
  }),
);
await new Promise<void>((ready) => void receiver.listen(0, '127.0.0.1', ready));
afterAll(() => void receiver.close());

// Over https such a receiver would need a certificate, and a public address.
vi.mock('node:https', async () => {
  // vi.mock is hoisted above the imports, so the receiver's port is looked up inside request, at
  // call time, when listen has finished.
  const { request } = await import('node:http');
  return {
    request: (
      { pathname }: URL,
      { lookup: _, agent: __, ...options }: object & { lookup: unknown; agent: unknown },
      heard: () => void,
    ) => request(`http://127.0.0.1:${(receiver.address() as AddressInfo).port}${pathname}`, options, heard),
  };
});

test.each([
  [
    'HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n',
    { error: expect.any(String) },
  ],
  ['HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf', { status: 200 }],
  ['what?\r\n\r\n', { error: expect.any(String) }],
  ['', { error: expect.any(String) }],
])('a message has its outcome, whatever the receiver says: %j', async (answer, outcome) => {
  expect(await postPublicly(`https://203.0.112.9/${encodeURIComponent(answer)}`, {}, '{}')).toEqual(outcome);
});
