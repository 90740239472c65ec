/*
 * Checks saleReferenceLoads, which reads a list from the server and from the device side by side.
 * openForm starts one load and leaves both reads open; a test then answers them in the order it
 * wants and compares the states in shown with the value that is left. It has to settle first, so
 * that the reads have been asked for before it answers them.
 */
import { describe, expect, test } from 'vitest';
import { saleReferenceLoads } from '../../public/services/sale-reference-load.ts';
import { fakePlatform } from '../fakes/platform.ts';

const { settle } = fakePlatform();

/** A form that reads one list. The test answers for the server and for the device. */
function openForm() {
  // Reads stand in the order they were asked, so index 1 is the one after a retry or a resume.
  const asked: { server: Answer[]; device: Answer[] } = { server: [], device: [] };
  const ask = (where: Answer[]) => new Promise<unknown>((give, refuse) => where.push({ give, refuse }));
  const page = { isShown: true };
  const shown: string[] = [];
  const loads = saleReferenceLoads<{ customers: string[] }>({
    read: (_, { signal }) => {
      // Goes into the same log as the states, which shows that the old read is cancelled before
      // the new one reports loading.
      signal.addEventListener('abort', () => shown.push('cancelled'));
      return ask(asked.server);
    },
    deviceRead: () => ask(asked.device),
    current: () => page.isShown,
    changed: ({ status, source, error, refreshError }) => {
      shown.push([status, source, error?.message, refreshError?.message].filter(Boolean).join(', '));
    },
  });
  const answer = async (where: keyof typeof asked, value: unknown, at = 0) => {
    // An answer to a read that was never asked for is dropped silently, and the expectations have
    // to reveal it.
    if (value instanceof Error) asked[where][at]?.refuse(value);
    else asked[where][at]?.give(value);
    await settle();
  };
  const readList = (value: unknown) => {
    if (!Array.isArray(value)) throw new Error('No list');
    return value.map(String);
  };
  // Not awaited, as the load waits for answers that the test has yet to give.
  void loads.load('customers', '/customers', readList);
  return { page, shown, loads, answer };
}

interface Answer {
  give(value: unknown): void;
  refuse(reason: Error): void;
}

const failed = (status: number) => Object.assign(new Error(`Status ${status}`), { status });

describe('the device may stand in for the server', () => {
  type Step = ['server' | 'device', unknown];
  // Each row gives the answers in order, the states after loading, and the final value. A 503
  // leaves the device's list in use, whereas a 401 or a damaged answer takes it away, and after a
  // 403 a later one from the device isn't let in.
  test.each<[string, Step[], string[], string[] | null]>([
    [
      'until it answers',
      [
        ['device', ['Ali']],
        ['server', ['Sara']],
      ],
      ['ready, device', 'ready, server'],
      ['Sara'],
    ],
    [
      'but never after it',
      [
        ['server', ['Sara']],
        ['device', ['Ali']],
      ],
      ['ready, server'],
      ['Sara'],
    ],
    [
      'while it fails',
      [
        ['device', ['Ali']],
        ['server', failed(503)],
      ],
      ['ready, device', 'ready, device, Status 503'],
      ['Ali'],
    ],
    [
      'after it failed',
      [
        ['server', failed(503)],
        ['device', ['Ali']],
      ],
      ['error, Status 503', 'ready, device, Status 503'],
      ['Ali'],
    ],
    [
      'but not when it refuses access',
      [
        ['device', ['Ali']],
        ['server', failed(401)],
      ],
      ['ready, device', 'error, Status 401'],
      null,
    ],
    [
      'nor after that',
      [
        ['server', failed(403)],
        ['device', ['Ali']],
      ],
      ['error, Status 403'],
      null,
    ],
    [
      'nor for a damaged answer',
      [
        ['device', ['Ali']],
        ['server', {}],
      ],
      ['ready, device', 'error, No list'],
      null,
    ],
    [
      'and may fail unseen',
      [
        ['device', {}],
        ['server', ['Sara']],
      ],
      ['ready, server'],
      ['Sara'],
    ],
  ])('%s', async (_, steps, states, value) => {
    const { loads, shown, answer } = openForm();
    await settle();
    for (const [where, what] of steps) await answer(where, what);
    expect(shown).toEqual(['loading', ...states]);
    expect([loads.value('customers'), loads.ready('customers')]).toEqual([value, value !== null]);
  });
});

test("a late answer of the device doesn't replace a list of the server that the form objects to", async () => {
  const { loads, answer } = openForm();
  await settle();
  await answer('server', ['Sara']);
  // The form itself marks the list as wrong. The slot now looks like a load that failed, which the
  // device could otherwise fill in for.
  Object.assign(loads.slot('customers') ?? {}, { status: 'error', error: new Error('Ali is gone') });
  await answer('device', ['Ali']);
  expect(loads.value('customers')).toEqual(['Sara']);
});

test('a retry takes the place of the read before it', async () => {
  const { loads, shown, answer } = openForm();
  await settle();
  void loads.retry('customers');
  await settle();
  // The cancelled read answers first and must leave no trace; the single ready state belongs to
  // the second read.
  await answer('server', ['old']);
  await answer('server', ['new'], 1);
  expect(shown).toEqual(['loading', 'cancelled', 'loading', 'ready, server']);
  expect(loads.value('customers')).toEqual(['new']);
});

test('a hidden form reads again when it is shown, a closed one never', async () => {
  const { page, loads, shown, answer } = openForm();
  await settle();
  page.isShown = false;
  loads.pause();
  await answer('server', ['late']);
  // Read from the slot because pausing adds no line to shown.
  expect(loads.slot('customers')?.status).toBe('paused');
  page.isShown = true;
  loads.resume();
  await settle();
  await answer('server', ['Ali'], 1);
  expect(shown).toEqual(['loading', 'cancelled', 'loading', 'ready, server']);
  loads.close();
  // After closing, the log gains the cancellation and nothing else: the retry doesn't even report
  // loading.
  await loads.retry('customers');
  expect(shown.slice(4)).toEqual(['cancelled']);
});
