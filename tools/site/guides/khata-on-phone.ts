import type { Guide } from '../guides.ts';

export const khataOnPhone: Guide = {
  slug: 'keeping-khata-on-your-phone',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Khata',
    title: 'Keeping khata on your phone',
    description: 'How to move your khata from paper to the phone.',
    body: `
      <p>Begin with those who owe you most. Add each customer with a phone number and with what they owed on the first day.</p>
      <p>From then on write only what is new: a sale on khata, and each payment.</p>`,
  },
  ur: {
    topic: 'کھاتہ',
    title: 'موبائل پر کھاتہ رکھیں',
    description: 'کاغذ کا کھاتہ موبائل پر کیسے لائیں۔',
    body: `
      <p>ان سے شروع کریں جن سے سب سے زیادہ لینا ہے۔ ہر گاہک کو فون نمبر اور پہلے دن کے ادھار کے ساتھ لکھیں۔</p>
      <p>اس کے بعد صرف نئی بات لکھیں: ادھار کی فروخت اور ہر ادائیگی۔</p>`,
  },
};
