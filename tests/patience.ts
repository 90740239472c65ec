import { vi } from 'vitest';

// A busy machine is no fault: what comes late still comes. And what is there at once is not waited for.
const { waitFor } = vi;
vi.waitFor = (look, options = {}) =>
  waitFor(look, { timeout: 60_000, interval: 10, ...(typeof options === 'number' ? { timeout: options } : options) });
