import { element } from '../../../core/element.ts';
import { part as partOf } from '../../../core/part.ts';
import { say, tell } from '../../../core/phrases.ts';
import { browserPlatform } from '../../../platform/browser-platform.ts';
import { onceShown } from '../../../platform/once-shown.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { unlessWithheld } from '../../../services/api/unless-off.ts';
import { get, getFromServer, isOfflineSalesSession, referenceReadSource } from '../../../services/api.ts';
import { validators } from '../../../services/response-validators.ts';
import { type ReferenceLoads, type ReferenceSlot, saleReferenceLoads } from '../../../services/sale-reference-load.ts';
import { renderSharedReferenceFailure } from '../../../services/sale-reference-status.ts';
import { atEnd } from '../../../shared/at-end.ts';
import { send } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { TillPage } from '../../pos/page.ts';
import { readTaxRules, type TaxRules } from '../../pos/ticket.ts';
import type { SaleRights } from './markup.ts';

/** What the form reads of the business. Each answer comes, fails and is asked for again on its own. */
export interface SaleReferences {
  customers: unknown[];
  locations: unknown[];
  products: unknown[];
  services: unknown[];
  rates: unknown[];
  taxLocation: unknown;
}

type Name = keyof SaleReferences;

export interface References extends Pick<ReferenceLoads<SaleReferences>, 'value'> {
  start(): void;
  /** Reads what the tiles show. */
  loadProducts(path: string): Promise<void>;
  loadServices(): Promise<void>;
  /** Once both answers that they rest on are there. */
  taxRules(): TaxRules | undefined;
  /** Reads them again. */
  readTax(): Promise<void>;
  /** Fails while something is missing without which nothing can be sold. */
  check(sellsServices: boolean): void;
}

const LABELS: Readonly<Record<Name, string>> = {
  customers: 'customers',
  locations: 'stock locations',
  products: 'products',
  services: 'services',
  rates: 'tax rules',
  taxLocation: 'dated tax location',
};

const HEAD_START_MS = 1_000;

const listAt = (path: string) => (answer: unknown) => validators.array(answer, `GET ${path}`);

function readTaxLocation(answer: unknown): unknown {
  if (!Array.isArray(fieldsOf(answer).history)) throw new Error('Dated tax location is unavailable.');
  return answer;
}

interface Surroundings {
  readonly rights: SaleRights;
  /** A reviewed instruction is compared with what the server says now. */
  readonly isFromServer: boolean;
  changed(slot: ReferenceSlot): void;
  reloadProducts(): unknown;
}

export function readReferences(
  page: TillPage,
  { rights, isFromServer, changed, reloadProducts }: Surroundings,
): References {
  const { timers } = browserPlatform();
  const panel = partOf(page.root, '#saleReferenceStatus');
  const names: readonly Name[] = [
    'customers',
    ...(rights.goods ? (['locations', 'products'] as const) : []),
    ...(rights.services ? (['services'] as const) : []),
    'rates',
    'taxLocation',
  ];
  const asksDevice = !isFromServer && !isOfflineSalesSession();
  const readDevice = asksDevice ? globalThis.__ZarlenOfflineSales?.localSaleReferenceReader() : undefined;
  const loads = saleReferenceLoads<SaleReferences>({
    // Not by the page: what it is told while nobody looks at it would have it drawn anew.
    read: async (path, options) => {
      const ask = () => (isFromServer ? getFromServer : get)(path, options);
      // A role that may not see the customers can still sell to walk-in customers.
      return path === '/customers' ? ((await unlessWithheld(path, ask)) ?? []) : ask();
    },
    async deviceRead(path) {
      // Products are searched with every word, and the device would go through all of them each time.
      if (!readDevice || path.startsWith('/products')) throw new Error('Only the server is asked');
      // Reading thousands of customers from the book holds up the page, and the server mostly has answered by then.
      await timers.wait(HEAD_START_MS);
      if (slots().some((slot) => slot.path === path && slot.source)) throw new Error('The server was sooner');
      return readDevice(path);
    },
    readSource: referenceReadSource,
    current: page.active,
    changed(slot) {
      changed(slot);
      drawStatus();
    },
  });

  const slots = () => names.flatMap((name) => loads.slot(name) ?? []);

  function retry(name: Name): void {
    if (name === 'products') reloadProducts();
    else void loads.retry(name);
  }

  function drawStatus(): void {
    for (const slot of slots()) drawNote(slot);
    const sources = slots().map(({ source }) => source);
    const isChecking = names.some(
      (name) => /^(rates|taxLocation)$/.test(name) && loads.slot(name)?.status === 'loading',
    );
    tell(partOf(panel, '#saleReferenceSource'), isChecking ? 'Checking the taxes…' : originOf(sources));
    // On a phone only what failed stands above the goods.
    panel.toggleAttribute(
      'data-failed',
      slots().some(({ error, refreshError }) => error !== null || refreshError !== null),
    );
    renderSharedReferenceFailure(panel, slots(), LABELS, {
      retry(failed) {
        for (const name of failed) retry(name as Name);
      },
      reconnect: () => globalThis.ZarlenOpeningBooks?.reconnect(),
    });
  }

  function drawNote({ name, status, error, refreshError }: ReferenceSlot): void {
    const label = say(LABELS[name as Name]);
    const failure = error ?? refreshError;
    const before = panel.querySelector<HTMLElement>(`[data-sale-reference="${name}"]`);
    if (status === 'loading' || status === 'paused' || !failure) {
      before?.remove();
      return;
    }
    const reason = say(reasonOf(failure));
    const text = element('span', {});
    tell(text, [error ? FAILED : NOT_REFRESHED, { data: label, reason }]);
    const button = element('button', { type: 'button', class: 'mini-btn' }, say(['Retry {data}', { data: label }]));
    button.addEventListener('click', () => retry(name as Name));
    const note = element('p', { 'data-sale-reference': name, role: error ? 'alert' : 'status' }, text, ' ', button);
    if (before) before.replaceWith(note);
    else panel.append(note);
  }

  partOf(panel, '#refreshSaleReferences').addEventListener('click', () => {
    for (const name of names) retry(name);
  });

  const untilNews = () => globalThis.ZarlenOpeningBooks?.untilNews?.();
  let isNewest = untilNews();
  function readAnew(): void {
    const isWhole = slots().every(({ status, source }) => status === 'ready' && source === 'server');
    // Thousands of customers and goods of which no change was heard hold up whoever comes back to sell.
    if (isWhole && isNewest?.()) {
      // The shell may have a customer for this form.
      send(window, 'zarlen:sale-customers-ready');
      return;
    }
    isNewest = untilNews();
    loads.resume();
  }

  // Inside the shell a page that was left only hides. Who comes back to it sells what there is by then.
  const shell = page.root.closest('#zarlenRoot .page');
  if (shell) {
    let wasShown = true;
    const watch = new MutationObserver(() => {
      const isShown = shell.classList.contains('on');
      if (isShown === wasShown) return;
      wasShown = isShown;
      if (!isShown) loads.pause();
      // The page itself comes first.
      else onceShown(timers, () => wasShown && readAnew());
    });
    watch.observe(shell, { attributeFilter: ['class'] });
    atEnd(page.signal, () => watch.disconnect());
  }
  atEnd(page.signal, loads.close);

  return {
    value: loads.value,
    start() {
      const load = (name: Exclude<Name, 'products' | 'taxLocation'>, path: string) =>
        names.includes(name) && void loads.load(name, path, listAt(path));
      load('customers', '/customers');
      load('locations', '/locations');
      load('services', '/services');
      load('rates', '/tax/rates');
      void loads.load('taxLocation', '/tax/location', readTaxLocation);
    },
    loadProducts: (path) => loads.load('products', path, listAt('/products')),
    loadServices: () => loads.load('services', '/services', listAt('/services')),
    taxRules() {
      const [rates, location] = [loads.value('rates'), loads.value('taxLocation')];
      if (!rates || !location) return undefined;
      const calculator = globalThis.ZarlenV6OfflineEngine?.calculateSaleDocument;
      return readTaxRules(rates, location, isOfflineSalesSession() ? calculator !== undefined : undefined);
    },
    async readTax() {
      await Promise.all([loads.retry('rates'), loads.retry('taxLocation')]);
    },
    check(sellsServices) {
      for (const name of names) {
        if (name === 'services' && !sellsServices) continue;
        const slot = loads.slot(name);
        const data = say(LABELS[name]);
        if (slot?.status === 'error') throw new Error(say([FAILED, { data, reason: say(slot.error?.message ?? '') }]));
        // While others are looked for, the goods on the bill can be sold.
        if (slot?.status === 'ready' || (name === 'products' && slot)) continue;
        throw new Error(say(['Loading {data} before this sale can be posted.', { data }]));
      }
    },
  };
}

const FAILED = 'Could not load {data}. {reason}';
const NOT_REFRESHED = '{data}: using device data; refresh failed. {reason}';

function originOf(sources: readonly (string | null)[]): string {
  if (sources.includes('device')) {
    return 'Some lists come from this device and may not be the newest. Connect to load them again.';
  }
  const isConfirmed = sources.every((source) => source === 'server');
  return isConfirmed ? 'The lists are up to date. What this device hasn’t uploaded yet may be missing.' : '';
}
