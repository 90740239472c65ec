// @vitest-environment happy-dom
import { afterEach, describe, expect, test, vi } from 'vitest';
import { send } from '../../../public/shared/events.ts';
import { openShell } from './shell.ts';

// Checks the basic services of the shell: balances read from the device book, amounts written in a
// currency, toasts, and the server's advice after a post. openBook puts a counting book in the
// global scope, which shows when a balance is really read and when it comes from the cache of a
// redraw. Time moves only through platform.advance, so the toast tests can name the exact
// millisecond. Globals are restored after each test.
afterEach(() => void vi.unstubAllGlobals());

/** A device book that answers these balances and counts how often it was asked. */
function openBook(balances: Record<string, unknown>) {
  const accountBalanceByCode = vi.fn((code: string) => balances[code]);
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true, accountBalanceByCode });
  return accountBalanceByCode;
}

describe('balances', () => {
  test('are read from the device book once in a redraw, and again after a write', () => {
    const asked = openBook({ '1000': 700 });
    const shell = openShell();
    shell.withReadCache(() => {
      // A redraw inside a redraw shares the cache of the outer one: the inner read asks the book,
      // and the read after it doesn't.
      expect(shell.withReadCache(() => shell.accountNaturalMinor('1000'))).toBe(700n);
      shell.accountNaturalMinor('1000');
      expect(asked).toHaveBeenCalledTimes(1);
      // A write in the middle of a redraw makes the cached figure stale, so the next read must go
      // to the book again.
      send(shell.platform.page, 'zarlen:server-write');
      shell.accountNaturalMinor('1000');
      expect(asked).toHaveBeenCalledTimes(2);
    });
    // Outside a redraw nothing is kept, so these two reads add two questions to the two before.
    shell.accountNaturalMinor('1000');
    shell.accountNaturalMinor('1000');
    expect(asked).toHaveBeenCalledTimes(4);
  });

  test('a redraw that fails leaves nothing behind for the next one', () => {
    const shell = openShell();
    const fail = () => {
      throw new Error('broken');
    };
    expect(() => shell.withReadCache(fail)).toThrow('broken');
    // If the cache outlived the error, the next redraw would show balances from before it.
    expect(globalThis.__ZarlenReadCache?.()).toBeUndefined();
  });

  // The sign is turned for 2000 and kept for 1000, so a balance on an account's usual side is
  // positive. Text is accepted as well as numbers, and 9999 without a balance counts as zero.
  test.each([
    ['2000', -500, 500n],
    ['1000', '-12', -12n],
    ['9999', undefined, 0n],
  ])('account %s with %s in the book has %s on its own side', (code, inBook, balance) => {
    openBook({ [code]: inBook });
    expect(openShell().accountNaturalMinor(code)).toBe(balance);
  });

  // Unlike 9999 above, 1000 must have a balance. A missing one, or a fraction of a minor unit,
  // throws, because a zero would look like a real figure.
  test.each([
    ['1000', undefined],
    ['1000', 1.5],
  ])('account %s with %s in the book is never shown as zero', (code, inBook) => {
    openBook({ [code]: inBook });
    expect(() => openShell().accountNaturalMinor(code)).toThrow(
      expect.objectContaining({ code: 'UNSAFE_CANONICAL_BALANCE' }),
    );
  });

  test('without a device book there are none', () => {
    const shell = openShell();
    expect(() => shell.accountNaturalMinor('1000')).toThrow(expect.objectContaining({ code: 'NO_CANONICAL_BOOK' }));
    expect(shell.canonicalFiguresReady()).toBe(false);
  });
});

// The currency decides the decimals: 1250 has two in PKR, none in JPY and three in KWD.
test.each([
  ['PKR', 1250, '12.50'],
  ['JPY', 1250, '1250'],
  ['KWD', '1250', '1.250'],
])('%s: %s minor units are %s', (currency, minor, text) => {
  const shell = openShell();
  shell.S.cur = currency;
  expect(shell.majorOf(minor)).toBe(text);
});

test('no amount is written in a currency that nobody knows', () => {
  const shell = openShell();
  shell.S.cur = 'XXQ';
  expect(() => shell.majorOf(1)).toThrow(expect.objectContaining({ code: 'OFFLINE_FUNCTIONAL_CURRENCY_MISSING' }));
});

test('a second toast stays as long as the first one did', async () => {
  const shell = openShell();
  const isShown = () => shell.$('#toast')?.classList.contains('on');
  shell.toast('Saved');
  await shell.platform.advance(1_000);
  shell.toast('Storage is full');
  // The first toast's timer would end at 2,200, which is 1,200 into the second one. The second
  // must outlive that and go 2,200 after its own start.
  await shell.platform.advance(2_199);
  expect([isShown(), shell.$('#toast')?.textContent]).toEqual([true, 'Storage is full']);
  await shell.platform.advance(1);
  expect(isShown()).toBe(false);
});

test('a message that nobody can have read yet stays beside the next one', async () => {
  const shell = openShell();
  const line = shell.$('#toast');
  const seen = () => [line?.dataset.unread, line?.textContent];
  shell.toast('Saved');
  await shell.platform.advance(100);
  const long = 'The cash is below zero: a receipt may be missing, or this was paid from the wrong account';
  shell.toast(long);
  expect(seen()).toEqual(['Saved', long]);
  // The long text has stood for 2,200 and still counts as unread, although a short toast would be
  // over by then.
  await shell.platform.advance(2_200);
  shell.toast('1 record uploaded');
  expect(seen()).toEqual([long, '1 record uploaded']);
  await shell.platform.advance(2_200);
  expect(seen()).toEqual([long, '1 record uploaded']);
  // A fragment of the message is enough to find it, even when it is the unread one beside the
  // current text.
  shell.withdraw('was paid from');
  expect(line?.className).not.toContain('on');
});

describe('what the server advises about a write', () => {
  const warnings = [{ message: 'Cash goes below zero' }, { code: 'DUPLICATE_BILL' }];

  /** What the toast says after a post during which the person stays or goes to another screen. */
  async function saidAfterPost(person: 'stays' | 'leaves') {
    let revision = 1;
    const shell = openShell('', [() => ({ routeRevision: () => revision, bookLocked: () => false })]);
    vi.stubGlobal('ZarlenUploader', {
      post: async () => {
        // Raising the revision while the post is under way is how the person is seen to have left
        // the screen.
        if (person === 'leaves') revision += 1;
        return { id: 'one', warnings };
      },
    });
    expect(await shell.postCanonical('/bills', {})).toMatchObject({ id: 'one' });
    await shell.platform.advance(2_400);
    return shell.$('#toast')?.textContent;
  }

  test('is said after the toast of the save, and not on another screen', async () => {
    // A warning without a message is shown by its code.
    expect(await saidAfterPost('stays')).toBe('⚠ Cash goes below zero · DUPLICATE_BILL');
    expect(await saidAfterPost('leaves')).toBe('');
  });
});
