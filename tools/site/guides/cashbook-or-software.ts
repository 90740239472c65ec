import type { Guide } from '../guides.ts';

export const cashbookOrSoftware: Guide = {
  slug: 'khata-vs-accounting-software',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Khata',
    title: 'Khata book or accounting software?',
    description: 'What a paper khata does well, and what it can’t tell you.',
    body: `
      <p>A paper khata tells you who owes what. It doesn’t tell you what a sale has earned, or what is left on the shelf.</p>
      <p>Here one entry does all three: make the bill, choose Khata as the payment, and the customer’s page, the stock and the profit change together.</p>`,
  },
  ur: {
    topic: 'کھاتہ',
    title: 'کاغذ کا کھاتہ یا اکاؤنٹنگ کی ایپ؟',
    description: 'کاغذ کا کھاتہ کیا بتاتا ہے اور کیا نہیں بتا سکتا۔',
    body: `
      <p>کاغذ کا کھاتہ بتاتا ہے کہ کس سے کتنا لینا ہے۔ یہ نہیں بتاتا کہ بِکری سے کیا کمایا اور شیلف پر کیا بچا۔</p>
      <p>یہاں ایک ہی اندراج سے تینوں کام ہوتے ہیں: بل بنائیں اور ادائیگی میں کھاتہ چنیں۔ گاہک کا صفحہ، مال اور منافع ایک ساتھ بدل جاتے ہیں۔</p>`,
  },
};
