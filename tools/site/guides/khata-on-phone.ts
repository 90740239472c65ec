/*
 * Holds one guide as plain data: how a shop moves the debts in its paper khata to the phone. The
 * same steps are told in English and in Urdu, under one slug and one pair of dates. Names in
 * square brackets are those of the application's buttons, fields and pages, in the form that
 * withNames in names.ts replaces. They stay English in the Urdu text too, because they are the
 * keys by which the Urdu wording is looked up. A change to one language needs the same change in
 * the other, or the two will teach different steps.
 */
import type { Guide } from '../guides.ts';

/**
 * A bracketed name must match its key letter for letter: withNames falls back to the English name
 * when it finds none, so a slip shows up as an English word in the Urdu text and not as an error.
 * The credit limit is the whole debt allowed, not what may be added. Someone who owes 3,000 with a
 * limit of 5,000 can take 2,000 more; with the field left empty the limit is 3,000, and nothing
 * more goes on khata.
 */
export const khataOnPhone: Guide = {
  slug: 'keeping-khata-on-your-phone',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Khata',
    title: 'Bringing your khata to the phone',
    description: 'From the paper book to the phone in one evening, without losing a rupee.',
    body: `
      <p>You don’t copy the old pages. You only need one number for each customer: what they owe today.</p>
      <h2>One quiet evening</h2>
      <ol>
        <li>Go through the paper khata and write beside each name what is owed now.</li>
        <li>On the phone open [Customers] and tap [Add customer].</li>
        <li>Enter the name, the phone number, and the amount under [Owes you already].</li>
        <li>Under [Credit limit] write how much they may owe in all. Left empty, it is today’s amount, and your cashier gives them nothing more on khata.</li>
        <li>Tap [Save], and go on with the next one.</li>
      </ol>
      <p>Begin with those who owe most. With twenty names you usually have most of the money.</p>
      <h2>If you have the list in Excel</h2>
      <p>Open [More], [Settings]. Under [Import filled sheets] tap [Customers] and choose the file. You see what will come in before it does.</p>
      <h2>Let the customer agree</h2>
      <p>When somebody comes in, open their page with [View] and show them the amount. If both say yes, draw a line under their page in the paper khata. From now on only the phone counts.</p>
      <h2>From then on</h2>
      <ul>
        <li>They take something: put it on the bill, [Credit customer], [Complete Sale].</li>
        <li>They pay something: [Customers], on a computer [Khata], then [Receive].</li>
        <li>An entry was wrong: take it back where it stands, and enter it anew. Both stay in sight, so nobody can say later that something was rubbed out.</li>
      </ul>
      <p>Keep the paper book. You won’t need it, but it lets you sleep.</p>`,
  },
  ur: {
    topic: 'کھاتہ',
    title: 'کاغذ کا کھاتہ موبائل پر لائیں',
    description: 'ایک شام میں کاغذ سے موبائل تک، ایک روپیہ بھی گم کیے بغیر۔',
    body: `
      <p>پرانے صفحے نقل نہیں کرنے۔ ہر گاہک کی بس ایک رقم چاہیے: آج اس سے کتنا لینا ہے۔</p>
      <h2>ایک فارغ شام</h2>
      <ol>
        <li>کاغذ کا کھاتہ کھولیں اور ہر نام کے ساتھ آج کی رقم لکھ لیں۔</li>
        <li>موبائل پر [Customers] کھولیں اور [Add customer] دبائیں۔</li>
        <li>نام اور فون نمبر لکھیں، اور [Owes you already] میں رقم۔</li>
        <li>[Credit limit] میں لکھیں کہ کل کتنا ادھار ہو سکتا ہے۔ خالی چھوڑیں گے تو حد آج ہی کی رقم ہوگی، اور کیشیئر اسے مزید ادھار نہیں دے سکے گا۔</li>
        <li>[Save] دبائیں، پھر اگلا نام۔</li>
      </ol>
      <p>ان سے شروع کریں جن سے زیادہ لینا ہے۔ اکثر بیس ناموں میں ہی زیادہ تر پیسے ہوتے ہیں۔</p>
      <h2>فہرست ایکسل میں ہے؟</h2>
      <p>[More]، پھر [Settings] کھولیں۔ [Import filled sheets] کے نیچے [Customers] دبائیں اور فائل چن لیں۔ کیا کیا آئے گا، پہلے دکھا دیا جاتا ہے۔</p>
      <h2>گاہک سے بھی ہاں کرا لیں</h2>
      <p>گاہک آئے تو [View] سے اس کا صفحہ کھول کر رقم دکھا دیں۔ دونوں مان جائیں تو کاغذ پر اس کے صفحے کے نیچے لکیر کھینچ دیں۔ اب صرف موبائل کا حساب چلے گا۔</p>
      <h2>اس کے بعد</h2>
      <ul>
        <li>کچھ لے جائے: بل بنائیں، [Credit customer]، پھر [Complete Sale]۔</li>
        <li>پیسے دے: [Customers]، کمپیوٹر پر [Khata]، پھر [Receive]۔</li>
        <li>غلط لکھا گیا: وہیں سے واپس لیں اور نئے سرے سے لکھیں۔ دونوں اندراج نظر آتے رہتے ہیں، کوئی نہیں کہہ سکتا کہ کچھ مٹایا گیا۔</li>
      </ul>
      <p>کاغذ والا کھاتہ سنبھال کر رکھیں۔ کام شاید نہ آئے، مگر تسلی رہتی ہے۔</p>`,
  },
};
