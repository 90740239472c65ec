// @vitest-environment happy-dom
import { afterEach, describe, expect, test, vi } from 'vitest';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { send, sendServerWrite } from '../../../../public/shared/events.ts';
import { openShell, type TestShell } from '../shell.ts';

// Checks the guards that decide whether work begun on a page may still be shown, and the helpers
// that write days, amounts and quantities. A guard is taken for an element and gives back a
// function; after something has happened, calling that function tells whether the work still
// counts. The formatting tests call their helpers straight from the shell.
afterEach(() => void vi.unstubAllGlobals());

function open() {
  const session = { tenantId: 't1', generation: 1 };
  let context = { tenantId: 't1', userId: 'u1' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => session.generation });
  vi.stubGlobal('__ZARLEN_ME__', { timezone: 'Asia/Karachi' });
  const shell = openShell('<div id="host"></div>', [installDailyControls, installDailyGuards]);
  shell.S.cur = 'PKR';
  const host = shell.$('#host') as HTMLElement;
  const signIn = () => {
    // The generation stays at 1, so the change of business can be seen from the context alone.
    context = { tenantId: 't2', userId: 'u1' };
  };
  return { shell, host, signIn };
}

describe('what was begun on a page', () => {
  type Change = (shell: TestShell, host: HTMLElement, signIn: () => void) => void;

  // A read is spoiled by a write, since its figures may be from before it; a write that is under
  // way is not. The last two rows take a new guard on the same element, and that ends an older one
  // of either kind.
  test.each<[string, Change, read: boolean, write: boolean]>([
    ['nothing happens', () => {}, true, true],
    ['something is written', ({ platform }) => sendServerWrite(platform.page), false, true],
    ['another device changes something', ({ platform }) => send(platform.page, 'zarlen:remote-change'), false, true],
    ['the uploader tells of old work', ({ platform }) => sendServerWrite(platform.page, 'uploader'), true, true],
    ['the connection goes', ({ S }) => Object.assign(S, { online: !S.online }), false, false],
    ['the currency changes', ({ S }) => Object.assign(S, { cur: 'USD' }), false, false],
    ['another business opens', (_shell, _host, signIn) => signIn(), false, false],
    ['its element goes', (_shell, host) => host.remove(), false, false],
    ['more is read there', ({ dailyReadGuard }, host) => void dailyReadGuard(host), false, false],
    ['something is saved there', ({ dailyWriteGuard }, host) => void dailyWriteGuard(host), false, false],
  ])('when %s, is still shown or not', (_when, change, read, write) => {
    // Each guard gets a shell of its own, because the change would otherwise already have happened
    // for the second.
    for (const [guard, expected] of [['dailyReadGuard', read] as const, ['dailyWriteGuard', write] as const]) {
      const { shell, host, signIn } = open();
      const isCurrent = shell[guard](host);
      change(shell, host, signIn);
      expect([guard, isCurrent()]).toEqual([guard, expected]);
    }
  });

  test('outlives the connection where it needs none', () => {
    const { shell, host } = open();
    const isCurrent = shell.dailyWriteGuard(host, true);
    shell.S.online = !shell.S.online;
    expect(isCurrent()).toBe(true);
  });
});

test('a day is shown as it is, a moment on the day that the business has then', () => {
  const { shell } = open();
  // Karachi is five hours ahead of UTC: 18:59:59Z is 23:59:59 on the 5th, and one second later the
  // 6th begins. A day alone, or a time without a zone, keeps the date that it was written with.
  const days = ['2026-03-05', '2026-03-05T18:59:59Z', '2026-03-05T19:00:00.000Z', '2026-03-05 23:00', 'soon <b>'];
  // A '<' that doesn't begin a time tag becomes '?' before the tags are stripped. Markup that
  // slipped through unescaped would therefore be seen here rather than vanish with them.
  expect(
    days.map((day) =>
      shell
        .dailyDate(day)
        .markup.replace(/<(?!\/?time)/g, '?')
        .replace(/<[^>]*>/g, ''),
    ),
  ).toEqual(['2026-03-05', '2026-03-05', '2026-03-06', '2026-03-05', 'soon &lt;b&gt;']);
});

test('amounts are compared exactly, or not at all', () => {
  const { shell } = open();
  // Amounts become whole ten-thousandths: 12.5 is 125000n and -0.0001 is -1n. A fifth decimal
  // would have to be rounded, so '1.23456' is refused below.
  expect(['12.5', '-0.0001', '7', '-0'].map(shell.dailySortMinor)).toEqual([125_000n, -1n, 70_000n, 0n]);
  for (const text of ['1.23456', '1e3', '1,000', ' 5', '', null]) {
    expect(() => shell.dailySortMinor(text), String(text)).toThrow('not an exact decimal');
  }
  // This one counts in hundredths, unlike dailySortMinor: 123456789 is 1,234,567.89. The results
  // of the two can't be mixed.
  expect(shell.dailyMinorDisplay('-123456789')).toBe('-1,234,567.89');
  expect(() => shell.dailyMinorDisplay(null)).toThrow('Statement amount is unavailable');
});

test('quantities lose the zeros that nobody writes', () => {
  const { shell } = open();
  // Zeros are cut behind the decimal point and nowhere else, so '100' stays '100'. A missing
  // quantity becomes empty text.
  expect(['2.0000', '10.10', '0.5000', '3', '100', undefined].map(shell.dailyQuantity)).toEqual([
    ...['2', '10.1', '0.5', '3', '100'],
    '',
  ]);
});
