import { defineRoutes, get } from '../http/route.ts';
import { readSale } from '../ledger/sales/sales.ts';

/** The chats in which people send what they prepared here. Nothing is sent from the server. */

const CHAT = 'https://wa.me/';

export default defineRoutes(
  get('/whatsapp/customer/invoice/:id', (call) => {
    const recipient = chatNumber(readSale(call, call.params.id).customer_phone);
    return { url: `${CHAT}${recipient ?? ''}`, recipient };
  }),
);

/** Only a number with the code of its country reaches one certain person. */
function chatNumber(phone: unknown): string | null {
  const [, number = ''] = /^\s*(?:\+|00)([\d\s().-]+)$/.exec(String(phone)) ?? [];
  const digits = number.replace(/\D/g, '');
  return /^[1-9]\d{6,14}$/.test(digits) ? digits : null;
}
