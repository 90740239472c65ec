/*
 * On load, sends at most one message with the page's path and referrer to `/site-visit`, then puts
 * up a notice with two buttons if no answer is kept. Counting doesn't wait for an answer: a first
 * visit may be counted while the notice is still open, and a refusal holds from the next page load
 * on. Both steps look the answer up in the same two stores.
 */
import { keyValueStore } from '../platform/key-value-store.ts';
import { runsOnPhone } from '../platform/phone-bridge.ts';
import type { localKeys } from '../shared/storage-keys.ts';

/** Counts a visit of a public page without cookies, and says so until the visitor has answered. */

const KEY: typeof localKeys.sitePrivacy = 'zarlen-site-privacy';
/**
 * Either answer ends the notice; only `off` also ends the counting.
 */
const SEEN = 'seen';
const OFF = 'off';

const TEXTS = {
  en: {
    name: 'Privacy notice',
    body: 'This site uses only essential cookies. We count page visits anonymously, without cookies.',
    link: 'Privacy policy',
    accept: 'OK',
    refuse: "Don't count my visits",
  },
  ur: {
    name: 'پرائیویسی کی اطلاع',
    body: 'یہ سائٹ صرف ضروری کوکیز رکھتی ہے۔ صفحے کتنی بار کھلے، یہ ہم نام اور کوکیز کے بغیر گنتے ہیں۔',
    link: 'پرائیویسی پالیسی',
    accept: 'ٹھیک ہے',
    refuse: 'میرا آنا نہ گنیں',
  },
};

/**
 * Handed over as a function, because in some browsers merely touching `localStorage` throws when
 * storage is blocked.
 */
const kept = keyValueStore(() => localStorage);
/** Where nothing may be kept for good, the answer holds at least as long as the tab. */
const keptInTab = keyValueStore(() => sessionStorage);
const choice = () => kept.read(KEY) || keptInTab.read(KEY);

function choose(answer: typeof SEEN | typeof OFF) {
  if (!kept.write(KEY, answer)) keptInTab.write(KEY, answer);
}

function isCounted() {
  const { hostname, protocol } = location;
  const signals: { doNotTrack?: unknown; globalPrivacyControl?: unknown } = navigator;
  return !(
    ['localhost', '127.0.0.1', '[::1]'].includes(hostname) ||
    protocol === 'file:' ||
    runsOnPhone() ||
    signals.doNotTrack === '1' ||
    // Some browsers say it here.
    (window as { doNotTrack?: unknown }).doNotTrack === '1' ||
    signals.globalPrivacyControl === true ||
    choice() === OFF
  );
}

function count() {
  if (!isCounted()) return;
  const body = JSON.stringify({ p: location.pathname, r: document.referrer });
  const type = 'text/plain';
  // False means that the browser didn't queue the message, and undefined that it has no
  // `sendBeacon`; both go on to `fetch`, where `keepalive` lets the request outlast the page.
  if (navigator.sendBeacon?.('/site-visit', new Blob([body], { type }))) return;
  const request = { method: 'POST', body, headers: { 'Content-Type': type }, keepalive: true } as const;
  fetch('/site-visit', { ...request, credentials: 'omit' }).catch(() => undefined);
}

function notice() {
  if (choice()) return;
  // `ur-PK` gets Urdu too; any other language, or none, gets English.
  const texts = TEXTS[document.documentElement.lang.startsWith('ur') ? 'ur' : 'en'];
  const box = element('div', 'privacy-notice');
  box.setAttribute('role', 'region');
  box.setAttribute('aria-label', texts.name);
  const link = Object.assign(element('a'), { href: '/privacy.html#visit-counts', textContent: texts.link });
  const words = element('p');
  words.append(texts.body, ' ', link);

  const button = (look: string, text: string, answer: typeof SEEN | typeof OFF) => {
    const made = Object.assign(element('button', `btn ${look}`), { type: 'button', textContent: text });
    made.addEventListener('click', () => {
      choose(answer);
      box.remove();
    });
    return made;
  };
  const actions = element('div', 'privacy-notice-actions');
  actions.append(button('btn-secondary', texts.refuse, OFF), button('btn-primary', texts.accept, SEEN));
  box.append(words, actions);
  document.body.append(box);
}

function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className = '') {
  // An empty class name makes the second argument '', from which `Object.assign` copies nothing,
  // so no `class` is set.
  return Object.assign(document.createElement(tag), className && { className });
}

// A failure here must not keep the notice from showing.
try {
  count();
} catch {
  // Nobody came here to be counted.
}
notice();
