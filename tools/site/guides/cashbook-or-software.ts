/*
 * Holds the guide that weighs a paper khata against software, as one object with an English and an
 * Urdu text. It is data only: guides.ts imports it, makes a page of each text and puts title and
 * description above the body. That is why each body begins with a paragraph and its headings begin
 * at the second level. Guide is imported as a type and is gone at run time, so the two files don't
 * load each other in a circle.
 */
import type { Guide } from '../guides.ts';

/**
 * Both texts have the same four sections, but they aren't translations word for word: the English
 * one adds that an accountant finds debit and credit, the Urdu one doesn't. What has to stay alike
 * are the numbers. Twenty suits came and fifteen were sold, so five should be on the shelf; three
 * are there, and two are missing. The trial, too, is five customers and two weeks in both. The
 * links to the guide on keeping khata on the phone are written out for each language, with `ur/`
 * in the Urdu one, and have to follow that guide's slug.
 */
export const cashbookOrSoftware: Guide = {
  slug: 'khata-vs-accounting-software',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Khata',
    title: 'Khata book or accounting software?',
    description: 'What a paper khata does well, what it can’t tell you, and how to find out what suits your shop.',
    body: `
      <p>The paper khata has served shops for generations. It needs no battery, and everybody understands it. If you have ten customers on khata and know your stock by heart, it may be all you need.</p>
      <h2>What paper can’t tell you</h2>
      <ul>
        <li><strong>What you earned.</strong> A full drawer may be last month’s udhar, or money that belongs to your supplier.</li>
        <li><strong>What is missing.</strong> Paper doesn’t notice that twenty suits came, fifteen were sold and three are on the shelf.</li>
        <li><strong>Who has owed you longest.</strong> For that you would have to turn every page.</li>
        <li><strong>Anything, once it is lost.</strong> There is only one khata book, and tea is enough.</li>
      </ul>
      <h2>One entry in place of three</h2>
      <p>You make the bill, as you do anyway. From this one bill the stock goes down, the khata of the customer goes up, and the profit of the day is worked out. You add up nothing, and you needn’t know what debit and credit are. Your accountant finds them when they are wanted.</p>
      <h2>What it asks of you</h2>
      <p>Every sale has to go through the till, and every rupee that leaves the drawer has to be written down. Who enters only half gets figures that are half right. That was so with paper, too.</p>
      <h2>Try it beside the paper</h2>
      <ol>
        <li>Take five customers who buy on khata often, and <a href="/guides/keeping-khata-on-your-phone.html">bring their khata to the phone</a>.</li>
        <li>For two weeks write them in both books.</li>
        <li>Then compare. If the phone agrees with the paper and took less time, bring the others.</li>
      </ol>`,
  },
  ur: {
    topic: 'کھاتہ',
    title: 'کاغذ کا کھاتہ یا موبائل کا؟',
    description: 'کاغذ کا کھاتہ کیا اچھا کرتا ہے، کیا نہیں بتا سکتا، اور آپ کی دکان کے لیے کیا ٹھیک ہے۔',
    body: `
      <p>کاغذ کا کھاتہ نسلوں سے چل رہا ہے۔ نہ بیٹری چاہیے، نہ کسی کو سمجھانا پڑتا ہے۔ ادھار والے دس ہی گاہک ہوں اور مال زبانی یاد ہو تو شاید یہی کافی ہے۔</p>
      <h2>کاغذ کیا نہیں بتاتا</h2>
      <ul>
        <li><strong>کمایا کتنا۔</strong> گلّہ بھرا ہوا ہے، مگر ہو سکتا ہے یہ پچھلے مہینے کا ادھار ہو، یا وہ پیسے جو سپلائر کو دینے ہیں۔</li>
        <li><strong>کم کیا ہے۔</strong> بیس سوٹ آئے، پندرہ بکے، شیلف پر تین ہیں: کاغذ کو خبر نہیں۔</li>
        <li><strong>سب سے پرانا ادھار کس کا ہے۔</strong> اس کے لیے ہر صفحہ پلٹنا پڑے گا۔</li>
        <li><strong>گم ہو جائے تو کچھ بھی نہیں۔</strong> کھاتہ ایک ہی ہے، اور چائے کا ایک کپ کافی ہے۔</li>
      </ul>
      <h2>تین بار لکھنے کے بجائے ایک بار</h2>
      <p>بل تو آپ بناتے ہی ہیں۔ اسی ایک بل سے مال کم ہوتا ہے، گاہک کا کھاتہ بڑھتا ہے اور دن کی کمائی نکل آتی ہے۔ آپ کو کچھ جوڑنا نہیں پڑتا۔</p>
      <h2>آپ کو کیا کرنا ہوگا</h2>
      <p>ہر فروخت کاؤنٹر سے ہو، اور گلّے سے جو روپیہ نکلے وہ لکھا جائے۔ آدھا لکھیں گے تو حساب بھی آدھا ہی ٹھیک ہوگا۔ کاغذ پر بھی یہی بات تھی۔</p>
      <h2>پہلے کاغذ کے ساتھ ساتھ آزمائیں</h2>
      <ol>
        <li>پانچ گاہک چنیں جو اکثر ادھار لیتے ہیں، اور <a href="/guides/ur/keeping-khata-on-your-phone.html">ان کا کھاتہ موبائل پر لے آئیں</a>۔</li>
        <li>دو ہفتے دونوں جگہ لکھیں۔</li>
        <li>پھر ملا کر دیکھیں۔ رقمیں ایک جیسی ہوں اور وقت کم لگا ہو تو باقی گاہک بھی لے آئیں۔</li>
      </ol>`,
  },
};
