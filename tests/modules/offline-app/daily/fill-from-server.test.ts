// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { ApiError } from '../../../../public/shared/api-error.ts';
import { sendServerWrite } from '../../../../public/shared/events.ts';
import { openShell } from '../shell.ts';

// Checks the one routine that fills an element with what the server says. fill starts it and
// doesn't wait, because the question stays open until answer gives it a word or an error. shown
// then reads the element's text, with ' busy' added while aria-busy is set, so a single string
// tells what a person sees between and after the answers.
afterEach(() => void vi.unstubAllGlobals());

function open() {
  const session = { isAuthenticated: true };
  let say: (answer: string | Error) => void = () => {};
  const read = vi.fn(async () => {
    // Each question replaces say with its own resolve, so a word reaches the latest one. An Error
    // goes through the same door and is thrown afterwards.
    const answer = await new Promise<string | Error>((resolve) => {
      say = resolve;
    });
    if (answer instanceof Error) throw answer;
    return answer;
  });
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => session.isAuthenticated });
  const shell = openShell('<div id="host"></div>', [installDailyGuards]);
  shell.S.online = true;
  const host = shell.$('#host') as HTMLElement;
  const fill = () =>
    shell.fillFromServer(host, {
      offline: 'Dues need a connection.',
      loading: 'Loading dues…',
      failed: 'Could not load dues',
      read,
      draw(answer) {
        if (answer === 'torn') throw new Error('The totals do not agree');
        host.innerHTML = `<b>${answer}</b>`;
      },
    });
  /** What the server says to the latest question. */
  const answer = async (word: string | Error) => {
    // The first wait lets a question get as far as read, the second lets its answer be drawn.
    await shell.platform.settle();
    say(word);
    await shell.platform.settle();
  };
  const shown = () => `${host.textContent}${host.hasAttribute('aria-busy') ? ' busy' : ''}`;
  return { shell, session, host, read, fill, answer, shown };
}

test('what the server says stands there until its next word, and never after a failure', async () => {
  const { fill, answer, shown, host, read } = open();
  void fill();
  expect(shown()).toBe('Loading dues… busy');
  await answer('100');
  expect(shown()).toBe('100');
  void fill();
  // The old figure stays readable while a new one is on its way; only a first question shows the
  // loading text.
  expect(shown()).toBe('100 busy');
  await answer('torn');
  // An error thrown while drawing counts as a failure like one from the server, and the 100 is
  // gone: a figure that couldn't be renewed doesn't stay.
  expect(shown()).toBe('Could not load dues: The totals do not agreeRetry');
  host.querySelector('button')?.click();
  await answer(new ApiError('Not for cashiers', { status: 403, code: 'FORBIDDEN' }));
  // A refusal with 403 comes without Retry, since asking again wouldn't change the role.
  expect([shown(), read.mock.calls.length]).toEqual(['Could not load dues: Not for cashiers', 3]);
});

test('an answer that was overtaken is asked for again, or explained', async () => {
  const { shell, fill, answer, shown } = open();
  void fill();
  sendServerWrite(shell.platform.page);
  await answer('before the payment');
  // The write came after the question, so the answer is dropped and read runs again; the element
  // is still waiting.
  expect(shown()).toBe('Loading dues… busy');
  shell.S.online = false;
  await answer(new TypeError('Failed to fetch'));
  expect(shown()).toBe('Dues need a connection.');
});

test('nobody is asked where nobody is signed in, and an older question no longer answers', async () => {
  const { session, fill, answer, shown, read } = open();
  void fill();
  session.isAuthenticated = false;
  void fill();
  // This answers the first question, which the second fill has replaced even though that one never
  // reached the server.
  await answer('100');
  expect([shown(), read.mock.calls.length]).toEqual(['Sign in to load this from the server.', 1]);
});
