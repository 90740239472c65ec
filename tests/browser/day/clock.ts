import type { Page } from 'playwright-core';
import { onTestFinished, vi } from 'vitest';

/** The hour at the shop, whatever it is on this machine: the server reads it here, and every device has it too. */
export interface ShopClock {
  /** Sets the clock of a device that hasn't opened the application yet. */
  wind(page: Page): Promise<void>;
  /** Moves it on, as if the devices had slept meanwhile. */
  moveTo(moment: string, devices: readonly Page[]): Promise<void>;
}

export function startClock(moment: string): ShopClock {
  const RealDate = Date;
  let ahead = RealDate.parse(moment) - RealDate.now();
  const now = () => RealDate.now() + ahead;
  vi.stubGlobal(
    'Date',
    new Proxy(RealDate, {
      construct: (real, given) => Reflect.construct(real, given.length > 0 ? given : [now()]),
      get: (real, name) => (name === 'now' ? now : Reflect.get(real, name)),
    }),
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  return {
    wind: (page) => page.context().clock.install({ time: now() }),
    async moveTo(next, devices) {
      const step = RealDate.parse(next) - now();
      ahead += step;
      await Promise.all(devices.map((page) => page.context().clock.fastForward(step)));
    },
  };
}
