import type { FastifyInstance } from 'fastify';
import { StartError } from '../store/data-folder.ts';

/** Where people reach the operator of this server. */
export interface Support {
  readonly supportEmail?: string;
  /** The number as in a link to a chat: with the country, digits only. */
  readonly whatsapp?: string;
}

/** Reads the operator's settings. One that can't be an address or a number stops the start: messages would reach nobody. */
export function readSupport(settings: Readonly<Record<string, string | undefined>>): Support {
  const { ZARLEN_SUPPORT_EMAIL: supportEmail, ZARLEN_SUPPORT_WHATSAPP: whatsapp } = settings;
  if (supportEmail && !/^[^\s@?&,;<>"]+@[^\s@?&,;<>"]+$/.test(supportEmail)) {
    throw new StartError('SETTING_UNUSABLE', 'ZARLEN_SUPPORT_EMAIL takes one address, such as help@shop.example.');
  }
  if (whatsapp && !/^[1-9]\d{9,14}$/.test(whatsapp)) {
    const wanted = 'a number with its country and digits only, such as 923001234567';
    throw new StartError('SETTING_UNUSABLE', `ZARLEN_SUPPORT_WHATSAPP takes ${wanted}.`);
  }
  return { ...(supportEmail && { supportEmail }), ...(whatsapp && { whatsapp }) };
}

/** Tells the public pages whom visitors can ask. It is no part of a release: settings change without a build. */
export function registerSupport(app: FastifyInstance, support: Support): void {
  const settings = JSON.stringify(support).replaceAll('<', '\\u003c');
  app.get('/site-config.js', async (_, answer) =>
    answer
      .headers({ 'cache-control': 'no-store', 'content-type': 'text/javascript; charset=utf-8' })
      .send(`globalThis.KORVEL_SITE=Object.freeze(${settings});\n`),
  );
}
