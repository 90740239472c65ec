import type { FastifyInstance } from 'fastify';
import { esc } from '../../public/shared/escape.ts';
import { StartError } from '../store/data-folder.ts';

/** What only the operator of this server knows, and its public pages tell. It is no part of a release: settings change without a build. */
export interface SiteFacts {
  /** Where people open the pages, without a slash at the end. */
  readonly site?: string;
  readonly supportEmail?: string;
  /** The number as in a link to a chat: with the country, digits only. */
  readonly whatsapp?: string;
  /** What the operator asks for the use of the application, in one line. */
  readonly price?: string;
  /** Who runs the server, and where. */
  readonly operator?: string;
}

/** Reads the operator's settings. One that can't be an address or a number stops the start: messages would reach nobody. */
export function readSiteFacts(settings: Readonly<Record<string, string | undefined>>): SiteFacts {
  const { ZARLEN_SUPPORT_EMAIL: supportEmail, ZARLEN_PRICE: price } = settings;
  const { ZARLEN_SITE, ZARLEN_PORT, ZARLEN_OPERATOR, ZARLEN_PLACE } = settings;
  // "+92 300 1234567", as people write it, keeps no shop from selling.
  const whatsapp = settings.ZARLEN_SUPPORT_WHATSAPP?.replace(/[\s+()-]/g, '');
  if (supportEmail && !/^[^\s@?&,;<>"]+@[^\s@?&,;<>"]+$/.test(supportEmail)) {
    throw unusable('ZARLEN_SUPPORT_EMAIL takes one address, such as help@shop.example.');
  }
  if (whatsapp && !/^[1-9]\d{9,14}$/.test(whatsapp)) {
    const wanted = 'a number with its country and digits only, such as 923001234567';
    throw unusable(`ZARLEN_SUPPORT_WHATSAPP takes ${wanted}.`);
  }
  return {
    site: originOf(ZARLEN_SITE || `http://127.0.0.1:${ZARLEN_PORT || 4180}`),
    ...(supportEmail && { supportEmail }),
    ...(whatsapp && { whatsapp }),
    ...(price && { price }),
    ...(ZARLEN_OPERATOR && { operator: [ZARLEN_OPERATOR, ZARLEN_PLACE].filter(Boolean).join(', ') }),
  };
}

function originOf(site: string) {
  const address = /^https?:\/\//i.test(site) ? site : `https://${site}`;
  if (!URL.canParse(address)) throw unusable('ZARLEN_SITE takes an address, such as https://books.example.');
  return new URL(address).origin;
}

const unusable = (message: string) => new StartError('SETTING_UNUSABLE', message);

/** Writes the facts into a page, where `tools/site/facts.ts` has left their places. */
export const withFacts = (page: string, facts: SiteFacts): string =>
  page
    .replace(/<!--(\w+): (.*?)-->(.*?)<!--\/\1-->/gs, (_, name: keyof SiteFacts, known: string, otherwise: string) =>
      facts[name] ? known : otherwise,
    )
    .replace(/\{\{(\w+)\}\}/g, (_, name: keyof SiteFacts) => esc(facts[name]));

/** Tells the scripts of the public pages whom visitors can ask. */
export function registerSupport(app: FastifyInstance, { supportEmail, whatsapp }: SiteFacts): void {
  const settings = JSON.stringify({ supportEmail, whatsapp }).replaceAll('<', '\\u003c');
  app.get('/site-config.js', async (_, answer) =>
    answer
      .headers({ 'cache-control': 'no-store', 'content-type': 'text/javascript; charset=utf-8' })
      .send(`globalThis.KORVEL_SITE=Object.freeze(${settings});\n`),
  );
}
