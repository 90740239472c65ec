import type { Guide } from '../guides.ts';

export const withoutInternet: Guide = {
  slug: 'selling-when-the-internet-drops',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Offline',
    title: 'Selling when the internet drops',
    description: 'What goes on without a connection, and what to set up before.',
    body: `
      <p>Set a PIN for your phone once, while you are connected. From then on your book stays on it, sealed.</p>
      <p>When the connection drops, go on selling. Each sale is kept on the phone and uploaded once when the connection returns.</p>`,
  },
  ur: {
    topic: 'انٹرنیٹ کے بغیر',
    title: 'انٹرنیٹ چلا جائے تو بھی بیچیں',
    description: 'انٹرنیٹ کے بغیر کیا چلتا ہے اور پہلے کیا کرنا ہے۔',
    body: `
      <p>انٹرنیٹ ہوتے ہوئے ایک بار اپنے موبائل کا PIN رکھیں۔ اس کے بعد آپ کا حساب موبائل میں بند رہتا ہے۔</p>
      <p>انٹرنیٹ چلا جائے تو بیچتے رہیں۔ ہر فروخت موبائل میں محفوظ ہوتی ہے اور انٹرنیٹ آنے پر ایک بار اپ لوڈ ہو جاتی ہے۔</p>`,
  },
};
