import { listedCountry } from '../../packages/shared/countries.ts';
import { languages } from '../../public/shared/languages.ts';
import { phoneParts, plainDigits } from '../../public/shared/search-text.ts';
import { needPartyRight } from '../business/party-access.ts';
import { oneOf, optional, record } from '../http/read.ts';
import { defineRoutes, get, type ReadCall } from '../http/route.ts';
import type { PartyType } from '../ledger/parties.ts';
import { PARTY_MESSAGES, readPartyAccount, writeMessage } from '../ledger/party-messages.ts';
import { readSale } from '../ledger/sales/sales.ts';

/** The chats in which people send what they prepared here. Nothing is sent from the server. */

const CHAT = 'https://wa.me/';

const messagesTo = (type: PartyType) =>
  Object.entries(PARTY_MESSAGES[type]).map(([message, write]) =>
    get(
      `/whatsapp/${type}/${message}/:id`,
      { query: record({ language: optional(oneOf(...languages.map(({ code }) => code))) }) },
      (call) => {
        needPartyRight(call, 'GET', type, call.params.id);
        const account = readPartyAccount(call, type, call.params.id);
        return {
          message: writeMessage(call, write, account, call.query.language),
          url: `${CHAT}${chatNumber(call, account.phone) ?? ''}`,
        };
      },
    ),
  );

export default defineRoutes(
  get('/whatsapp/customer/invoice/:id', (call) => {
    const recipient = chatNumber(call, readSale(call, call.params.id).customer_phone);
    return { url: `${CHAT}${recipient ?? ''}`, recipient };
  }),
  ...messagesTo('customer'),
  ...messagesTo('supplier'),
);

/**
 * A telephone number as chats want it, with the code of its country. One without is a number of the country of the business; if it
 * can't be a mobile number there, the person has to choose the chat.
 */
function chatNumber({ tenant }: Pick<ReadCall, 'tenant'>, phone: unknown): string | null {
  const { code, local } = phoneParts(phone);
  if (code) return code + local;
  const [, number] = /^\s*(?:\+|00)([\d\s().-]+)$/.exec(plainDigits(String(phone))) ?? [];
  const digits = number?.replace(/\D/g, '');
  if (digits) return /^[1-9]\d{6,14}$/.test(digits) ? digits : null;
  const here = listedCountry(tenant.countryCode);
  return here?.mobile.test(local) ? here.phoneCode + local : null;
}
