import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { test as base, inject } from 'vitest';
import { phoneScript } from '../fakes/phone-script.ts';
import { type Client, startTestServer, type TestServer, type TestTerms } from '../server/harness.ts';
import type { StoredShop } from '../server/usual-shop.ts';

/**
 * A test of what a person does, with a business of its own on a server of its own:
 *
 * ```ts
 * test('a sale waits for the connection', async ({ shop }) => {
 *   const till = await shop.open({ width: 360, theme: 'dark' });
 *   await till.context().setOffline(true);
 *   …
 *   const office = await shop.open(); // another device of the same person
 *   const secondTab = await office.context().newPage();
 *   const phone = await shop.open({ phone: true });
 *   const sales = await shop.owner.get('/sales'); // what the server holds
 * });
 * ```
 *
 * Whatever a page reports as an error fails the test, unless `shop.expectError(/…/)` announced it. Everything is
 * released at the end, also of a test that fails.
 */
export const test = base.extend('shop', async ({ onTestFinished }) => {
  const { shop, close } = await openShop();
  onTestFinished(close);
  return shop;
});

/** The day in the businesses of these tests, which reversals are dated by. */
export const businessDay = () => new Date().toLocaleDateString('en-CA', { timeZone: 'Asia/Karachi' });

/** The same day as screens and papers write it. */
export const businessDayShown = () => new Date(businessDay()).toUTCString().slice(5, 16).replace(/^0/, '');

export interface Shop {
  readonly server: TestServer;
  /** The owner's own line to the server, to prepare a business or to see what it holds. */
  readonly owner: Client;
  /** A page on a new device, with the owner signed in. */
  open(view?: View): Promise<Page>;
  /** Lets pages report errors that hold this. */
  expectError(pattern: RegExp): void;
}

export interface View {
  path?: string;
  signedIn?: boolean;
  /** Who is signed in instead of the shop's owner. */
  as?: Client;
  /** False: a page on which the shell doesn't start, for tests of what else is there. */
  shell?: boolean;
  /** True: the device keeps the application for use without its server. What `page.route` answers then goes unheard. */
  keepsApplication?: boolean;
  width?: 360 | 1280;
  theme?: 'light' | 'dark';
  /** Where the device is. */
  timeZone?: string;
  /** It is used with a finger, always so on a `phone`. A mouse would stay over the page. */
  touch?: boolean;
  /** True: each field has its microphone, whose name holds that of the field. Without them, a label finds one thing. */
  microphones?: boolean;
  /** The phone application: its pages, its bridge (`ZarlenPhoneTest` makes it fail), a small screen under a finger. */
  phone?: boolean;
}

/** For what can't be the `shop` of its test. Whoever opens it closes it. */
export async function openShop(
  stored?: StoredShop,
  terms: Pick<TestTerms, 'copies' | 'serve'> = {},
): Promise<{ shop: Shop; close(): Promise<void> }> {
  const dataDir = stored && { dataDir: stored.dataDir };
  const server = await startTestServer({ webRoot: inject('webRoot'), now: () => Date.now(), ...terms, ...dataDir });
  const owner = stored ? await server.signIn(stored.account) : await server.signUp();
  const devices: BrowserContext[] = [];
  const errors: string[] = [];
  // Only a test cuts the connection, and then it knows. A bare answer of the server has no icon, but may be asked for one.
  const expected = [/net::ERR_INTERNET_DISCONNECTED/, /\/favicon\.ico/];

  const shop: Shop = {
    server,
    owner,
    async open({
      phone = false,
      path = phone ? '/index.html' : '/app.html',
      signedIn = true,
      as = owner,
      shell = true,
      keepsApplication = false,
      microphones = false,
      ...look
    } = {}) {
      const device = await (await browser()).newContext({ baseURL: server.url, ...screen(phone, look) });
      devices.push(device);
      // A busy machine is no fault: keeping the application alone may take it half a minute.
      device.setDefaultTimeout(60_000);
      watch(device, errors);
      if (phone) {
        await device.addInitScript({ content: await phoneScript() });
        await nameServer(device, server.url);
      }
      if (signedIn) await signIn(device, as);
      // The page asks whether the browser is still signed in.
      else expected.push(/status of 401 .*\/api\/auth\/me/);
      if (!shell) await device.addInitScript(leaveOutShell);
      if (!microphones) await device.addInitScript(leaveOutMicrophones);
      await device.addInitScript(answerLater, ANSWERS_AFTER_MS);
      // The worker answers so for a server that is out of reach.
      if (keepsApplication) expected.push(/status of 503 /);
      else await device.addInitScript(leaveOutWorker);
      const page = await device.newPage();
      await page.goto(path);
      return page;
    },
    expectError: (pattern) => void expected.push(pattern),
  };

  async function close() {
    await Promise.all(devices.map((device) => device.close()));
    await server.close();
    const unexpected = errors.filter((error) => !expected.some((pattern) => pattern.test(error)));
    if (unexpected.length > 0) throw new Error(`The pages reported errors:\n${unexpected.join('\n')}`);
  }

  return { shop, close };
}

/** On a good line of a phone. Here an answer would come before anybody could go on, and no test would see what it does then. */
const ANSWERS_AFTER_MS = 150;

/** Runs in the page before its first script. A test that stops the page's clock doesn't stop these answers. */
function answerLater(ms: number) {
  const { fetch, setTimeout } = globalThis;
  globalThis.fetch = async (...asked) => {
    const answer = await fetch(...asked);
    const { pathname } = new URL(answer.url || '/', location.href);
    if (pathname.startsWith('/api/')) await new Promise((done) => setTimeout(done, ms));
    return answer;
  };
}

/** Opens a page by its entry in the shell's menu, also one that stands behind "More". */
export async function openByMenu(page: Page, id: string): Promise<void> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.locator(`#side [data-go="${id}"]`).dispatchEvent('click');
}

/** Cuts the connection, and waits until the page knows it. */
export async function goOffline(page: Page): Promise<void> {
  await page.context().setOffline(true);
  await page.waitForFunction(() => globalThis.networkManager?.isOnline === false);
}

/** Runs in the page before its first script. */
function leaveOutShell() {
  globalThis.__dodevaVhellStarted = true;
  document.addEventListener('DOMContentLoaded', () => {
    if (globalThis.DodevaVhell) globalThis.DodevaVhell.owns = false;
    document.getElementById('zarlenRoot')?.remove();
  });
}

/** Runs in the page before its first script. */
function leaveOutMicrophones() {
  const mark = () => document.body.setAttribute('data-no-voice', '');
  document.addEventListener('readystatechange', mark, { once: true });
}

/** Runs in the page before its first script: a browser that knows no service worker. */
function leaveOutWorker() {
  Reflect.deleteProperty(Navigator.prototype, 'serviceWorker');
}

/** The phone's page comes with the application, whose build names the server; that of a test has its port only now. */
async function nameServer(device: BrowserContext, url: string) {
  await device.route(/\/index\.html(\?|$)/, async (route) => {
    const response = await route.fetch();
    const page = await response.text();
    const body = page.replace('name="zarlen-api-base-url" content=""', `name="zarlen-api-base-url" content="${url}"`);
    await route.fulfill({ response, body });
  });
}

function screen(phone: boolean, view: View): BrowserContextOptions {
  const { width = phone ? 360 : 1280, theme = 'light', timeZone, touch = phone } = view;
  return {
    viewport: { width, height: width === 360 ? 740 : 800 },
    colorScheme: theme,
    isMobile: phone,
    hasTouch: touch,
    ...(timeZone && { timezoneId: timeZone }),
  };
}

function watch(device: BrowserContext, errors: string[]) {
  device.on('weberror', (event) => errors.push(String(event.error().stack)));
  device.on('console', (message) => {
    if (message.type() === 'error') errors.push(`${message.text()} (${message.location().url})`);
  });
}

async function signIn(device: BrowserContext, { email, password }: Client) {
  const answer = await device.request.post('/api/auth/login', { data: { email, password } });
  if (!answer.ok()) throw new Error(`The owner could not sign in: ${await answer.text()}`);
}

let connection: Promise<Browser> | undefined;

/** The Chromium of this run, one connection for each test file. */
function browser() {
  connection ??= chromium.connect(inject('chromium'));
  return connection;
}
