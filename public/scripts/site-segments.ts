/** Of the home page: tabs for the kinds of business, whom to ask, and the button that installs the application. */

/** What the operator of this server has set, from `/site-config.js`. */
interface SiteSettings {
  readonly whatsapp?: unknown;
  readonly supportEmail?: unknown;
}

declare global {
  var KORVEL_SITE: SiteSettings | undefined;
}

/** What a browser gives when the page can be installed. */
interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  readonly userChoice: Promise<unknown>;
}

const GREETING = {
  en: 'Assalam-o-Alaikum, I want to set up Zarlen for my business.',
  ur: 'السلام علیکم، میں اپنے کاروبار کے لیے Zarlen شروع کرنا چاہتا ہوں۔',
};

showTabs();
showSupport(globalThis.KORVEL_SITE ?? {});
offerInstall();

function showTabs() {
  const strip = document.querySelector<HTMLElement>('.segment-tabs');
  if (!strip) return;
  const tabs = [...strip.querySelectorAll<HTMLElement>('[role="tab"]')];
  const panels = tabs.map((tab) => document.getElementById(tab.getAttribute('aria-controls') ?? ''));

  const select = (chosen: number) => {
    for (const [at, tab] of tabs.entries()) {
      tab.setAttribute('aria-selected', String(at === chosen));
      tab.tabIndex = at === chosen ? 0 : -1;
      panels[at]?.toggleAttribute('hidden', at !== chosen);
    }
  };
  for (const [at, tab] of tabs.entries()) {
    const last = tabs.length - 1;
    // By their order on the page, from right to left too.
    const ways: Record<string, number> = {
      ArrowRight: at === last ? 0 : at + 1,
      ArrowLeft: at === 0 ? last : at - 1,
      Home: 0,
      End: last,
    };
    tab.addEventListener('click', () => select(at));
    tab.addEventListener('keydown', (event) => {
      const next = ways[event.key];
      if (next === undefined) return;
      event.preventDefault();
      select(next);
      tabs[next]?.focus();
    });
  }
  const asked = new URLSearchParams(location.search).get('segment');
  strip.hidden = false;
  select(
    Math.max(
      0,
      tabs.findIndex(({ id }) => id === `seg-tab-${asked}`),
    ),
  );
}

function showSupport({ whatsapp, supportEmail }: SiteSettings) {
  const chat = document.getElementById('whatsappSupport');
  if (chat instanceof HTMLAnchorElement && typeof whatsapp === 'string' && /^[1-9][0-9]{9,14}$/.test(whatsapp)) {
    const greeting = GREETING[document.documentElement.lang === 'ur' ? 'ur' : 'en'];
    chat.href = `https://wa.me/${whatsapp}?text=${encodeURIComponent(greeting)}`;
    chat.hidden = false;
  }
  // One address: more of a link could fill in who else gets the message.
  if (typeof supportEmail !== 'string' || !/^[^\s?&,;]+@[^\s?&,;]+$/.test(supportEmail)) return;
  for (const link of document.querySelectorAll<HTMLAnchorElement>('[data-support-email]')) {
    link.href = `mailto:${supportEmail}`;
    link.textContent = supportEmail;
    link.hidden = false;
  }
}

function offerInstall() {
  const button = document.getElementById('installApp');
  if (!(button instanceof HTMLButtonElement)) return;
  let offer: InstallOffer | undefined;

  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    offer = event as InstallOffer;
    button.hidden = false;
  });
  addEventListener('appinstalled', () => {
    button.hidden = true;
  });
  button.addEventListener('click', async () => {
    if (!offer) return;
    button.disabled = true;
    try {
      await offer.prompt();
      await offer.userChoice;
    } catch {
      // As good as a no.
    }
    offer = undefined;
    button.hidden = true;
    button.disabled = false;
  });
}
