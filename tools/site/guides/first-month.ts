/*
 * Holds the longest of the guides, a new shop's first month, as a row of chapters in English and
 * Urdu. Unlike a guide of plain strings it is put together while the module loads: `screen` gives
 * the pictures, `chapters` joins the parts, and their result becomes part of the body. The least
 * length of a PIN, the sign-up address and the sentence on where things are come from the modules
 * that define them, so the text follows when they change. The names of buttons in square brackets
 * are left for withNames, which articleOf calls later.
 */
import { MIN_PIN } from '../../../public/shared/book-lock.ts';
import type { Guide } from '../guides.ts';
import { WHERE_THINGS_ARE } from '../names.ts';
import { SIGN_UP } from '../page.ts';
import { chapters, screen } from '../parts.ts';

/**
 * The name for use within Urdu sentences. `dir="ltr"` keeps the Latin letters in their own
 * direction amid text that runs from right to left, and `lang` tells a screen reader to read them
 * as English. It fits only in a body: the Urdu title has the bare word, because a title also goes
 * into an attribute, where a tag can't stand.
 */
const ZARLEN = '<span lang="en" dir="ltr">Zarlen</span>';

/**
 * Each chapter is a key, a heading and its HTML, in the order in which a shop needs them. Chapters
 * that exist in both languages have the same key, so keep the keys in step. Urdu has two more,
 * `mistakes` and `counter`, thirteen against eleven. Links to other guides are written out, with
 * `ur/` in the Urdu text, and need a guide with that slug and language. In the evening chapter, a
 * drawer that should hold 5000 and holds 4800 gets 200 under [Other payment]; with 5200 it would
 * be [Other income].
 */
export const firstMonth: Guide = {
  slug: 'free-pos-and-accounting-app-for-pakistani-shops',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'First month',
    title: 'Your first month with Zarlen',
    description: 'What comes up in a new shop’s books, in the order in which it comes up.',
    body: `
      <p>Nobody learns everything on the first day. Read the first part today, and come back for the others.</p>
      <p>Words in bold are buttons. ${WHERE_THINGS_ARE.en}</p>
      ${chapters([
        [
          'first-sale',
          'The first sale',
          `<ol>
            <li><a href="${SIGN_UP}">Create your account</a> with your email address, a long password and the name of your shop. Three or four words in a row make a good password.</li>
            <li>Write down the ten recovery codes and keep them with the shop’s papers. If you forget your password, one of them lets you in. You see them only this once.</li>
            <li>Choose a PIN of at least ${MIN_PIN} digits; on a computer tap [Set a PIN for this device] at Home. It locks the books on this device, and opens them without internet.</li>
            <li>Tap [New sale]. Type what you sell and its price, and tap [Add to bill]. It needn’t be on any list.</li>
            <li>Tap [Complete Sale], then the amount that the customer gives you, and [Complete Sale] again. You see the change to give back.</li>
          </ol>
          ${screen('sold-phone', 'A completed sale with the change to give back')}`,
        ],
        [
          'price-list',
          'The price list',
          `<p>Do you have your prices in Excel? Open [More], [Stock], tap [Bring in a list] and choose the file. It may keep its own headings.</p>
          <p>No list? Tap [Add item] and enter the ten things that you sell most: name, what you pay, what you ask, how many there are. The till takes the others as they come.</p>
          <p>When a price changes, tap [Edit] beside the item.</p>`,
        ],
        [
          'where-you-begin',
          'Where you begin',
          `<p>Your books can only be right if they know what was there on the first day. Tap [Business setup] at Home:</p>
          <ul>
            <li>[What do you have today?] Count the drawer, and look up what is at the bank.</li>
            <li>[Customers] Enter each one who owes you, with today’s amount.</li>
            <li>[Suppliers] The same for those whom you owe.</li>
          </ul>`,
        ],
        [
          'khata',
          'Selling on khata',
          `<p>At the till tap [Credit customer], choose who it is, then [Complete Sale]. Nothing goes into the drawer; the amount goes onto the customer’s khata.</p>
          <p>When they pay, open [Customers], on a computer [Khata], and tap [Receive] beside the name. How to keep udhar in hand has <a href="/guides/managing-customer-udhar.html">a guide of its own</a>.</p>`,
        ],
        [
          'evening',
          'The cash in the evening',
          `<p>Home says under [In the drawer] what should lie there; on a computer tap [Cash & bank], it stands beside [Cash in Hand]. Count, and compare.</p>
          <p>If there is less, something wasn’t written down. Most often it is one of these:</p>
          <ul>
            <li>tea, transport, a bill: [Shop expense], on a computer [More], [Expenses], [Add Expense]</li>
            <li>money that you took home: [Money out], [Owner withdrawal]</li>
            <li>a supplier whom you paid: [Money out], [Supplier payment]</li>
          </ul>
          <p>[Money out] and [Money in] are at Home, on a computer under [More].</p>
          <p>If it still doesn’t agree, write the difference down and sleep well: [Money out], [Other payment] for what is missing, [Money in], [Other income] for what is too much. Tomorrow begins with the right amount.</p>`,
        ],
        [
          'staff',
          'Somebody helps at the counter',
          `<ol>
            <li>Open [More], [Settings], [Users & Roles] and tap [Add Staff Account].</li>
            <li>Enter an email address and a password for them. [Cashier] is the right role for the counter: a cashier sells and takes payments, and sees neither your profit nor your settings.</li>
            <li>They sign in with it on their own phone, at the same address as you.</li>
          </ol>
          <p>Staff need a connection to sell. When somebody leaves, tap [Edit] beside the account and take the tick from [Account Status (Active)], then tap [Update User].</p>`,
        ],
        [
          'another-device',
          'A second phone, or a computer',
          `<p>Open the same address there, sign in with your email address and password, and choose a PIN for that device. Both show the same books.</p>
          <p>Is a phone lost? On another device open [More], [Sync & backup] and tap [Sign out everywhere else]. What you had sent is safe on the server.</p>`,
        ],
        [
          'no-internet',
          'The internet is gone',
          `<p>Go on selling. What you enter is sent by itself later. <a href="/guides/selling-when-the-internet-drops.html">What works without internet, and what doesn’t</a></p>`,
        ],
        [
          'backup',
          'A copy of your own',
          `<p>Once a week open [More], [Sync & backup] and tap [Export data]. That file is your whole book. Keep it somewhere else than on this phone. [Import data] on the same page brings it back, into this business only. Each device then asks for the books anew: tap [Rebuild this device from the server]. A lost server needs more than that: whoever runs it also keeps a copy of its data folder.</p>
          <p>The server can keep one each day, too: [More], [Settings], [Business settings], [Data & Integrations], [Automatic daily backup].</p>`,
        ],
        [
          'month-end',
          'The month is over',
          `<ol>
            <li>Enter the bills that are still in your pocket: rent, electricity, wages.</li>
            <li>Open [More], [Reports], [Board pack]. It shows last month: what you sold, what was left of it, who owes you and whom you owe.</li>
            <li>Is there something that surprises you? Tap [Earned today] at Home and choose [This Month] or other days: there you see what sold best. On a computer that is under [More], [Reports], [Sales by Item].</li>
          </ol>`,
        ],
        [
          'tax',
          'Sales tax',
          `<p>Not registered? Then you charge none, and there is nothing to do.</p>
          <p>If you said at the sign-up that you are registered, you entered your rate there, and each bill has its tax.</p>
          <p>If you register later, open [More], [Settings], [Business settings], [Accounting & Taxes] and change it there under [Tax registration]. At the next sale the till asks for your rates: tap [Open tax settings], compare them with your papers, and save. Ask your accountant when you aren’t sure. Zarlen works tax out and adds it up, but you file the return yourself.</p>`,
        ],
      ])}`,
  },
  ur: {
    topic: 'پہلا مہینہ',
    title: 'Zarlen کے ساتھ پہلا مہینہ',
    description: 'نئی دکان کے حساب میں جو سوال اٹھتے ہیں، اسی ترتیب سے جس میں اٹھتے ہیں۔',
    body: `
      <p>پہلے دن سب کچھ کوئی نہیں سیکھتا۔ آج بس پہلا حصہ پڑھیں، باقی کے لیے پھر آ جائیں۔</p>
      <p>موٹے لفظ بٹنوں کے نام ہیں۔ ${WHERE_THINGS_ARE.ur}</p>
      ${chapters([
        [
          'first-sale',
          'پہلی فروخت',
          `<ol>
            <li><a href="${SIGN_UP}">اپنا اکاؤنٹ بنائیں</a>: ای میل، لمبا پاس ورڈ اور دکان کا نام۔ تین چار لفظ ملا کر اچھا پاس ورڈ بن جاتا ہے۔ زبان اوپر سے بدل سکتے ہیں۔</li>
            <li>دس ریکوری کوڈ لکھ کر دکان کے کاغذوں میں رکھ لیں۔ پاس ورڈ بھول گئے تو انہی میں سے ایک کام آئے گا۔ یہ دوبارہ نظر نہیں آتے۔</li>
            <li>کم سے کم ${MIN_PIN} ہندسوں کا پن رکھیں؛ کمپیوٹر پر اس کے لیے ہوم پر [Set a PIN for this device] دبائیں۔ اس سے کھاتہ بند رہتا ہے، اور انٹرنیٹ کے بغیر بھی کھل جاتا ہے۔</li>
            <li>[New sale] دبائیں۔ جو بیچ رہے ہیں اس کا نام اور قیمت لکھیں اور [Add to bill] دبائیں۔ پہلے سے فہرست میں ہونا ضروری نہیں۔</li>
            <li>[Complete Sale] دبائیں، پھر وہ رقم جو گاہک نے دی، اور ایک بار پھر [Complete Sale]۔ کتنے واپس کرنے ہیں، سامنے لکھا آ جاتا ہے۔</li>
          </ol>
          ${screen('sold-phone', 'مکمل فروخت، اور گاہک کو کتنے واپس کرنے ہیں', { language: 'ur' })}`,
        ],
        [
          'price-list',
          'قیمتوں کی فہرست',
          `<p>قیمتیں ایکسل میں لکھی ہیں؟ [More]، پھر [Stock] کھولیں، [Bring in a list] دبائیں اور فائل چن لیں۔ خانوں کے نام بدلنے کی ضرورت نہیں۔</p>
          <p>فہرست نہیں ہے؟ [Add item] دبا کر وہ دس چیزیں لکھ لیں جو سب سے زیادہ بکتی ہیں: نام، خرید، فروخت، اور کتنی پڑی ہیں۔ باقی چیزیں بیچتے بیچتے آ جائیں گی۔</p>
          <p>قیمت بدل جائے تو چیز کے ساتھ [Edit] دبائیں۔</p>`,
        ],
        [
          'where-you-begin',
          'آج کیا کچھ ہے',
          `<p>حساب تبھی ٹھیک نکلے گا جب اسے معلوم ہو کہ پہلے دن کیا پڑا تھا۔ ہوم پر [Business setup] دبائیں:</p>
          <ul>
            <li>[What do you have today?] گلّہ گن لیں اور دیکھ لیں بینک میں کتنا ہے۔</li>
            <li>[Customers] جس جس سے لینا ہے، آج کی رقم کے ساتھ لکھیں۔</li>
            <li>[Suppliers] جسے دینا ہے، وہ بھی اسی طرح۔</li>
          </ul>`,
        ],
        [
          'khata',
          'ادھار بیچنا',
          `<p>کاؤنٹر پر [Credit customer] دبائیں، گاہک چنیں، پھر [Complete Sale]۔ گلّے میں کچھ نہیں آتا، رقم گاہک کے کھاتے میں چڑھ جاتی ہے۔</p>
          <p>پیسے آئیں تو [Customers]، کمپیوٹر پر [Khata]، کھولیں اور نام کے ساتھ [Receive] دبائیں۔ <a href="/guides/ur/managing-customer-udhar.html">ادھار کا پورا طریقہ الگ لکھا ہے۔</a></p>`,
        ],
        [
          'evening',
          'شام کو گلّہ گننا',
          `<p>ہوم پر [In the drawer] کے نیچے لکھا ہے کہ گلّے میں کتنا ہونا چاہیے؛ کمپیوٹر پر [Cash & bank] دبائیں، وہاں یہ [Cash in Hand] کے ساتھ لکھا ہے۔ گنیں اور ملا لیں۔</p>
          <p>کم نکلے تو کچھ لکھنا رہ گیا ہے۔ اکثر یہی ہوتا ہے:</p>
          <ul>
            <li>چائے، کرایہ، کوئی بل: [Shop expense]، کمپیوٹر پر [More]، [Expenses]، پھر [Add Expense]</li>
            <li>جو پیسے آپ گھر لے گئے: [Money out]، پھر [Owner withdrawal]</li>
            <li>سپلائر کو دیے: [Money out]، پھر [Supplier payment]</li>
          </ul>
          <p>[Money out] اور [Money in] ہوم پر ہیں، کمپیوٹر پر [More] میں۔</p>
          <p>پھر بھی نہ ملے تو فرق لکھ دیں اور آرام سے سوئیں۔ کم ہے تو [Money out] میں [Other payment]، زیادہ ہے تو [Money in] میں [Other income]۔ کل کا دن صحیح رقم سے شروع ہوگا۔</p>`,
        ],
        [
          'mistakes',
          'کچھ غلط لکھ دیا',
          `<p>محفوظ اندراج مٹتا نہیں، واپس لیا جاتا ہے، تاکہ سب کو نظر آئے کہ کیا ہوا۔ پھر اسے نئے سرے سے لکھ دیں۔</p>
          <ul>
            <li>ابھی ابھی کی فروخت: کاؤنٹر کے اوپر [Reverse] آتا ہے۔</li>
            <li>آج کی فروخت: ہوم پر [Today's sales]، کمپیوٹر پر [Today Sales]، پھر بل کے ساتھ [Reverse]۔</li>
            <li>خرچہ: [More]، [Expenses]، پھر [Reverse]۔</li>
          </ul>`,
        ],
        [
          'staff',
          'کاؤنٹر پر کوئی اور بھی بیٹھتا ہے',
          `<ol>
            <li>[More]، [Settings]، پھر [Users & Roles] کھولیں اور [Add Staff Account] دبائیں۔</li>
            <li>اس کا ای میل اور پاس ورڈ لکھیں۔ کاؤنٹر کے لیے [Cashier] ٹھیک ہے: وہ بیچتا ہے اور پیسے لیتا ہے، آپ کا منافع اور سیٹنگز نہیں دیکھتا۔</li>
            <li>وہ اپنے موبائل پر اسی پتے سے سائن اِن کرے جس سے آپ کرتے ہیں۔</li>
          </ol>
          <p>عملے کو بیچنے کے لیے انٹرنیٹ چاہیے۔ کوئی کام چھوڑ جائے تو اس کے ساتھ [Edit] دبائیں اور [Account Status (Active)] کا نشان ہٹا کر [Update User] دبائیں۔</p>`,
        ],
        [
          'counter',
          'آپ دکان کے عملے میں ہیں',
          `<p>ہر کام آپ کے مینو سے شروع ہوتا ہے۔ موبائل پر وہ اوپر کی تین لکیروں سے کھلتا ہے۔ جو چیز وہاں نہیں وہ آپ کے ذمّے نہیں۔</p>
          <ul>
            <li>بیچنا: [POS]۔ مال پر دبائیں، گاہک نے جو دیا وہ لکھیں، پھر [Complete Sale]۔</li>
            <li>ادھار بیچنا: کاؤنٹر پر [Credit customer] دبائیں، گاہک چنیں، پھر [Complete Sale]۔</li>
            <li>کوئی ادھار کے پیسے دے: [Customers]، اس کا نام، پھر [Receive payment]۔</li>
            <li>کوئی چیز واپس آئے: [Returns]، پھر [Process Return]۔ ہو سکتا ہے مالک یا مینیجر کو پہلے منظوری دینی پڑے۔</li>
            <li>بل غلط بن گیا: کاؤنٹر پر [Invoices] دبائیں، بل کھولیں، پھر [Reverse sale]۔ اس کی بھی منظوری لگ سکتی ہے۔</li>
            <li>[Language] اور [Change Password] مینو کے نیچے ہیں۔ پاس ورڈ بھول گئے تو مالک نیا دے گا۔</li>
          </ul>`,
        ],
        [
          'another-device',
          'دوسرا موبائل یا کمپیوٹر',
          `<p>وہاں بھی وہی پتا کھولیں، اپنے ای میل اور پاس ورڈ سے سائن اِن کریں اور اس کا پن رکھ لیں۔ دونوں پر ایک ہی حساب ہوگا۔</p>
          <p>موبائل گم ہو گیا؟ دوسرے پر [More]، پھر [Sync & backup] کھولیں اور [Sign out everywhere else] دبائیں۔ جو سرور تک پہنچ چکا تھا وہ محفوظ ہے۔</p>`,
        ],
        [
          'no-internet',
          'انٹرنیٹ چلا گیا',
          `<p>بیچتے رہیں۔ جو لکھیں گے وہ بعد میں خود چلا جاتا ہے۔ <a href="/guides/ur/selling-when-the-internet-drops.html">انٹرنیٹ کے بغیر کیا چلتا ہے اور کیا نہیں</a></p>`,
        ],
        [
          'backup',
          'حساب کی اپنی کاپی',
          `<p>ہفتے میں ایک بار [More]، پھر [Sync & backup] کھولیں اور [Export data] دبائیں۔ اس فائل میں پورا حساب ہے۔ اسے اس موبائل سے الگ کہیں رکھیں۔ اسی صفحے پر [Import data] اسے واپس لے آتا ہے، مگر صرف اسی کاروبار میں۔ پھر ہر موبائل اور کمپیوٹر پر [Rebuild this device from the server] دبائیں۔ سرور ہی خراب ہو جائے تو یہ کافی نہیں: جو سرور چلاتا ہے وہ اس کے ڈیٹا فولڈر کی کاپی بھی رکھے۔</p>
          <p>سرور بھی روز ایک کاپی رکھ سکتا ہے: [More]، [Settings]، [Business settings]، [Data & Integrations]، پھر [Automatic daily backup]۔</p>`,
        ],
        [
          'month-end',
          'مہینہ ختم',
          `<ol>
            <li>جو بل ابھی جیب میں ہیں وہ لکھ لیں: کرایہ، بجلی، تنخواہیں۔</li>
            <li>[More]، [Reports]، پھر [Board pack] کھولیں۔ پچھلا مہینہ سامنے ہے: کتنا بیچا، کتنا بچا، کس سے لینا ہے، کسے دینا ہے۔</li>
            <li>کوئی بات سمجھ نہ آئے تو ہوم پر [Earned today] دبائیں اور [This Month] چنیں۔ وہاں لکھا ہے کہ کیا سب سے زیادہ بکا۔ کمپیوٹر پر یہ [More]، [Reports]، پھر [Sales by Item] میں ہے۔</li>
          </ol>`,
        ],
        [
          'tax',
          'سیلز ٹیکس',
          `<p>رجسٹر نہیں ہیں؟ تو ٹیکس نہیں لگتا اور کچھ کرنا بھی نہیں۔</p>
          <p>اکاؤنٹ بناتے وقت لکھا تھا کہ رجسٹر ہیں؟ تو ریٹ بھی وہیں لکھا گیا، اور ہر بل پر ٹیکس خود لگتا ہے۔</p>
          <p>بعد میں رجسٹر ہوں تو [More]، [Settings]، [Business settings]، پھر [Accounting & Taxes] کھولیں اور [Tax registration] میں بدل دیں۔ اگلی فروخت پر کاؤنٹر ریٹ پوچھتا ہے: [Open tax settings] دبائیں، ریٹ اپنے کاغذوں سے ملائیں اور محفوظ کر دیں۔ شک ہو تو اپنے اکاؤنٹنٹ سے پوچھ لیں۔ ${ZARLEN} ٹیکس کا حساب رکھتا ہے، ریٹرن آپ خود جمع کراتے ہیں۔</p>`,
        ],
      ])}`,
  },
};
