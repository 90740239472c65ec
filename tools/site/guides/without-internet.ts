/*
 * Holds the guide to selling without a connection, in English and Urdu under one slug. Both texts
 * go the same way: what to prepare while connected, what goes on, what has to wait, and what
 * happens once the line is back. Each body takes in the same picture through screen(), with a
 * caption in its own language. The strings are put together when the module loads, so screen()
 * runs then and not when a page is written.
 */
import type { Guide } from '../guides.ts';
import { screen } from '../parts.ts';

/**
 * The Urdu call of screen() passes its language as well, while the English one does without.
 * Inside the brackets an ampersand stays bare, as in [Sync & backup]: withNames looks the name up
 * first and passes the result through esc afterwards, so a name written with an entity would miss
 * its key. Brackets also hold messages such as [nothing waiting], whose small letters belong to
 * the key. The warning about two devices is meant literally: with one piece left and both phones
 * offline, each can sell it, which makes two sales of one piece.
 */
export const withoutInternet: Guide = {
  slug: 'selling-when-the-internet-drops',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Internet',
    title: 'Selling when the internet drops',
    description: 'What goes on without internet, what has to wait, and what to do beforehand.',
    body: `
      <p>The line is down and three people stand at the counter. Sell as always. Your books are on your phone, and the server gets what is new as soon as there is a connection.</p>
      <h2>Do this once, while you are connected</h2>
      <ol>
        <li>Sign in and wait until Home shows your figures.</li>
        <li>Open [More], [Sync & backup]. If it offers to set a PIN, choose one. Without a PIN the books are on the phone only as long as the page is open.</li>
        <li>Put Zarlen on the home screen: in Chrome with the menu ⋮, in Safari with the share button. Phones keep the data of such an app more faithfully.</li>
      </ol>
      <h2>What goes on</h2>
      <p>You sell, for cash and on khata. You take payments, enter expenses and purchases, and add customers. How many records wait stands under [More], [Sync & backup].</p>
      ${screen('offline-phone', 'A sale without internet, saved on the phone until the connection returns')}
      <h2>What has to wait</h2>
      <ul>
        <li>Your staff’s sales. Their phones keep no books, so sell on yours in the meantime.</li>
        <li>Medicines.</li>
        <li>New staff accounts, tax rates and settings of the business.</li>
        <li>What you enter on another device. Two phones without internet can sell the same last piece.</li>
      </ul>
      <h2>When the line is back</h2>
      <p>You do nothing. Once everything has arrived, Home says [All saved], and [Sync & backup] says [nothing waiting]. Until then don’t clear the browser’s data: what waits is only on this phone.</p>`,
  },
  ur: {
    topic: 'انٹرنیٹ',
    title: 'انٹرنیٹ چلا جائے تو بھی بیچیں',
    description: 'انٹرنیٹ کے بغیر کیا چلتا ہے، کیا رکتا ہے، اور پہلے سے کیا کر لیں۔',
    body: `
      <p>انٹرنیٹ بند ہے اور کاؤنٹر پر تین گاہک کھڑے ہیں۔ جیسے روز بیچتے ہیں ویسے ہی بیچیں۔ حساب آپ کے موبائل پر ہے، انٹرنیٹ آتے ہی نئی باتیں سرور تک پہنچ جاتی ہیں۔</p>
      <h2>ایک بار، جب انٹرنیٹ چل رہا ہو</h2>
      <ol>
        <li>سائن اِن کریں اور انتظار کریں کہ ہوم پر رقمیں آ جائیں۔</li>
        <li>[More]، پھر [Sync & backup] کھولیں۔ پن رکھنے کو کہے تو رکھ لیں۔ پن کے بغیر حساب موبائل پر بس اتنی دیر رہتا ہے جتنی دیر صفحہ کھلا ہے۔</li>
        <li>ایپ کو ہوم اسکرین پر رکھ لیں: کروم میں مینو ⋮ سے، سفاری میں شیئر کے بٹن سے۔ اس طرح موبائل اس کا ڈیٹا سنبھال کر رکھتا ہے۔</li>
      </ol>
      <h2>کیا چلتا رہتا ہے</h2>
      <p>نقد اور ادھار دونوں بیچیں۔ پیسے وصول کریں، خرچے اور خریداری لکھیں، نئے گاہک شامل کریں۔ کتنی چیزیں بھیجنی باقی ہیں، یہ [More]، پھر [Sync & backup] میں لکھا ہے۔</p>
      ${screen('offline-phone', 'انٹرنیٹ کے بغیر فروخت، جو انٹرنیٹ آنے تک موبائل پر محفوظ ہے', { language: 'ur' })}
      <h2>کیا رکتا ہے</h2>
      <ul>
        <li>عملے کی فروخت۔ ان کے موبائل پر حساب نہیں ہوتا، اتنی دیر آپ اپنے موبائل سے بیچیں۔</li>
        <li>دوائیں۔</li>
        <li>عملے کے نئے اکاؤنٹ، ٹیکس کے ریٹ اور کاروبار کی سیٹنگز۔</li>
        <li>جو دوسرے موبائل پر لکھا گیا۔ دونوں پر انٹرنیٹ نہ ہو تو ایک ہی آخری دانہ دو بار بک سکتا ہے۔</li>
      </ul>
      <h2>انٹرنیٹ آ گیا</h2>
      <p>آپ کو کچھ نہیں کرنا۔ سب پہنچ جائے تو ہوم پر [All saved] لکھا آتا ہے، اور [Sync & backup] میں [nothing waiting]۔ تب تک براؤزر کا ڈیٹا صاف نہ کریں، جو باقی ہے وہ صرف اسی موبائل پر ہے۔</p>`,
  },
};
