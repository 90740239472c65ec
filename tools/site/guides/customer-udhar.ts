import type { Guide } from '../guides.ts';

export const customerUdhar: Guide = {
  slug: 'managing-customer-udhar',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Udhar',
    title: 'Keeping customers’ udhar in hand',
    description: 'Who owes you, since when, and how to ask for it.',
    body: `
      <p>Open Khata. It lists your customers with what each of them owes.</p>
      <p>Tap a customer to see what they took and what they paid. When they pay, enter it there, and what they owe goes down at once.</p>`,
  },
  ur: {
    topic: 'ادھار',
    title: 'گاہکوں کا ادھار قابو میں رکھیں',
    description: 'کس سے کتنا لینا ہے، کب سے، اور کیسے مانگیں۔',
    body: `
      <p>کھاتہ کھولیں۔ وہاں سب گاہک اپنے اپنے ادھار کے ساتھ ہیں۔</p>
      <p>گاہک پر ٹچ کریں تو نظر آتا ہے کہ کیا لیا اور کیا دیا۔ پیسے آئیں تو وہیں لکھیں، ادھار اسی وقت کم ہو جاتا ہے۔</p>`,
  },
};
