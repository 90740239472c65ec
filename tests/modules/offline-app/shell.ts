/*
 * Builds a shell of the offline app for a test, with a fake platform beneath it and an empty book
 * in it. The helper replaces the page's body first, since the root element is looked up there,
 * then sets the global `Money` and installs the to-minor service, and only then creates the shell,
 * with fixed ground sections ahead of the tested ones. Body and globals are shared by the whole
 * test file, so a second call takes the page away from the first shell.
 */
import { vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { installCanonicalRead } from '../../../public/modules/offline-app/book/canonical-read.ts';
import { emptyBook, newDocumentCounters, newSettings } from '../../../public/modules/offline-app/book/records.ts';
import { createShell, type Section, type Shell } from '../../../public/modules/offline-app/context.ts';
import { installExactFields } from '../../../public/modules/offline-app/exact-fields.ts';
import { installKernel } from '../../../public/modules/offline-app/kernel.ts';
import { installLittleHelpers } from '../../../public/modules/offline-app/little-helpers.ts';
import { installLookups } from '../../../public/modules/offline-app/lookups.ts';
import { installToMinor } from '../../../public/services/values/shell-to-minor.ts';
import { createMoney } from '../../../public/shared/money.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const GROUND: readonly Section[] = [
  installKernel,
  installExactFields,
  installCanonicalRead,
  installLookups,
  installLittleHelpers,
];

export interface TestShell extends Shell {
  readonly platform: FakePlatform;
}

/**
 * The shell's ground with the sections under test, on a page of its own that holds the markup. Belongs into a file with
 * `@vitest-environment happy-dom`, which calls `vi.unstubAllGlobals()` after each test.
 */
export function openShell(
  markup = '',
  sections: readonly Section[] = [],
  platform = fakePlatform(),
  later: readonly Section[] = [],
): TestShell {
  document.body.innerHTML = `<div id="zarlenRoot"><div id="toast"></div>${markup}</div>`;
  const root = document.body.firstElementChild as HTMLElement;
  vi.stubGlobal('Money', createMoney({ engine: () => ({ getCurrency }), identities: () => [] }));
  // A value left by an earlier shell of the same test file would otherwise still be there when the
  // service is installed.
  Reflect.deleteProperty(globalThis, 'DodevaVhellToMinor');
  installToMinor();
  const ground = { platform, root, D: emptyBook(), S: newSettings(platform), SEQ: newDocumentCounters() };
  return createShell(ground, [...GROUND, ...sections], later) as TestShell;
}
