import type { CDPSession, Page } from 'playwright-core';

/**
 * How fast a cheap phone's browser is, by the index that Chrome's developer tools go by: a Moto G Power of 2022 has 264, a Pixel 5
 * has 1000, a laptop thousands.
 */
const CHEAP_PHONE = 264;
const CLOSE_ENOUGH = 0.1;
const MOST_LOOKS = 10;

/** Slows the page down to a cheap phone, whatever machine it runs on. */
export async function slowToCheapPhone(page: Page, browser: CDPSession): Promise<void> {
  const slowTo = (rate: number) => browser.send('Emulation.setCPUThrottlingRate', { rate });
  await slowTo(1);
  const own = await indexOf(page);
  let rate = 1;
  let index = own;
  // The browser is slowed down by less than it is told, and the more so the faster the machine.
  for (let look = 0; look < MOST_LOOKS && Math.abs(index / CHEAP_PHONE - 1) > CLOSE_ENOUGH; look += 1) {
    rate = Math.max(1, (rate * index) / CHEAP_PHONE);
    await slowTo(rate);
    index = await indexOf(page);
  }
  console.log(`The browser's index is ${Math.round(own)}; slowed ${rate.toFixed(1)} times it is ${Math.round(index)}`);
}

/** A tenth of how often a second has room for building a long text, and for copying a long list: the mean of the two. */
const indexOf = (page: Page): Promise<number> =>
  page.evaluate(() => {
    const numbers = Array.from({ length: 100_000 }, (_, at) => at);
    const copy = [...numbers];
    const copyList = () => {
      for (let at = 0; at < numbers.length; at += 1) copy[at] = numbers[at] as number;
    };
    const buildText = () => {
      let text = '';
      for (let at = 0; at < 10_000; at += 1) text += 'a';
      return text;
    };
    const timesASecond = (work: () => unknown) => {
      const began = performance.now();
      let [times, passed] = [0, 0];
      while (passed < 50) {
        work();
        times += 1;
        passed = performance.now() - began;
      }
      return (1000 * times) / passed;
    };
    // Other programs take their share of some tries.
    const usual = (work: () => unknown) =>
      Array.from({ length: 15 }, () => timesASecond(work)).sort((a, b) => a - b)[7] as number;
    return (usual(buildText) + usual(copyList)) / 20;
  });
