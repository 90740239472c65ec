import type { Guide } from '../guides.ts';

export const reminders: Guide = {
  slug: 'payment-reminders-on-whatsapp',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Reminders',
    title: 'Asking for money on WhatsApp',
    description: 'A friendly message with the right amount, in two taps.',
    body: `
      <p>Open Khata and choose Remind beside a customer. The message is written, with what they owe.</p>
      <p>WhatsApp opens with it. Read it, change what you like, and send it yourself: nothing is sent without you.</p>`,
  },
};
