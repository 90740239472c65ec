/*
 * Holds the guide on selling on credit and getting the money back, in English and Urdu. Its bodies
 * are HTML with the names of buttons in square brackets, which articleOf passes through withNames
 * when the page is written. The pictures come from `screen`, which is called while this module
 * loads, so their markup is already part of the body string and goes through withNames with the
 * rest. The English names of the buttons stand in the Urdu text as well, and a button that is
 * renamed has to be changed in both.
 */
import type { Guide } from '../guides.ts';
import { screen } from '../parts.ts';

/**
 * The first-month guide links to this slug in both languages, so a new slug has to be carried over
 * there. Phone and computer lead to the list of customers by different names, [Customers] and
 * [Khata], and the texts give both. The two part ways at the reminder: English links to the guide
 * on WhatsApp reminders, while Urdu explains the last tap itself and adds a second picture. Urdu
 * pictures are asked for with `language: 'ur'`. That payments go to the oldest bill first means:
 * with bills of 300 and then 500, a payment of 400 clears the first and leaves 400 of the second.
 */
export const customerUdhar: Guide = {
  slug: 'managing-customer-udhar',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Udhar',
    title: 'Keeping customers’ udhar in hand',
    description: 'Who owes you, since when, and how to ask for it without losing a customer.',
    body: `
      <p>Udhar brings customers back, as long as you know of every rupee. Write it at the till, at once, and it can’t be forgotten.</p>
      <h2>Giving it</h2>
      <ol>
        <li>Put the goods on the bill and tap [Credit customer].</li>
        <li>Choose who it is, or tap [Add customer]. You see what they owe already, and how much more they may take.</li>
        <li>Tap [Complete Sale].</li>
      </ol>
      <p>How much somebody may take is up to you: open [Customers], [View], [Edit] and set the [Credit limit]. Above it a cashier can’t sell on khata. You still can, and the till warns you.</p>
      <h2>Getting it back</h2>
      <p>[Customers], on a computer [Khata], shows everybody with what they owe. When somebody pays, tap [Receive] beside the name, enter the amount and tap [Save]. It pays the oldest bills first. Half is welcome, too: the rest stays on the khata.</p>
      ${screen('khata-phone', 'The list of customers with what each of them owes')}
      <h2>When somebody doubts the amount</h2>
      <p>Don’t argue, show it. Under [Customers] tap [View] beside the name, then [Statement]: each bill and each payment with its day. [Share PDF] sends it to the customer.</p>
      <h2>Once a week</h2>
      <ol>
        <li>Open [Customers], on a computer [Khata], and tap [Open collections].</li>
        <li>Tap [Sort by amount]. The first five names are worth a minute each.</li>
        <li>Tap [Remind]. The message is written; <a href="/guides/payment-reminders-on-whatsapp.html">you send it on WhatsApp</a>.</li>
        <li>Who hasn’t paid for two months gets no more on khata until something has come in.</li>
      </ol>`,
  },
  ur: {
    topic: 'ادھار',
    title: 'ادھار پر نظر رکھیں',
    description: 'کس سے کتنا لینا ہے، کب سے، اور گاہک کھوئے بغیر کیسے مانگیں۔',
    body: `
      <p>ادھار سے گاہک بندھا رہتا ہے، بس ایک ایک روپیہ یاد رہنا چاہیے۔ اسی وقت کاؤنٹر پر لکھ لیں تو بھولنے کا سوال ہی نہیں۔</p>
      <h2>ادھار دیں</h2>
      <ol>
        <li>چیزیں بل میں ڈالیں اور [Credit customer] دبائیں۔</li>
        <li>گاہک چنیں، نیا ہو تو [Add customer] دبائیں۔ سامنے آ جاتا ہے کہ پہلے سے کتنا لینا ہے اور مزید کتنا دے سکتے ہیں۔</li>
        <li>[Complete Sale] دبائیں۔</li>
      </ol>
      <p>کس کو کتنا دینا ہے، آپ طے کرتے ہیں: [Customers]، [View]، پھر [Edit] کھولیں اور [Credit limit] لکھ دیں۔ اس سے اوپر کیشیئر ادھار نہیں دے سکتا۔ آپ دے سکتے ہیں، کاؤنٹر بس بتا دیتا ہے۔</p>
      <h2>ادھار واپس لیں</h2>
      <p>[Customers] میں، کمپیوٹر پر [Khata] میں، سب کے نام ہیں اور ہر ایک سے کتنا لینا ہے۔ کوئی پیسے دے تو نام کے ساتھ [Receive] دبائیں، رقم لکھیں اور [Save] دبائیں۔ پہلے سب سے پرانا بل اترتا ہے۔ آدھے پیسے بھی چلیں گے، باقی کھاتے میں رہتے ہیں۔</p>
      ${screen('khata-phone', 'گاہکوں کی فہرست، ہر ایک کے ادھار کے ساتھ', { language: 'ur' })}
      <h2>گاہک کہے ”اتنا نہیں بنتا“</h2>
      <p>بحث نہ کریں، دکھا دیں۔ [Customers] میں نام کے ساتھ [View]، پھر [Statement] دبائیں: ہر بل اور ہر ادائیگی تاریخ کے ساتھ لکھی ہے۔ [Share PDF] سے اسے بھیج بھی سکتے ہیں۔</p>
      <h2>ہفتے میں ایک بار</h2>
      <ol>
        <li>[Customers]، کمپیوٹر پر [Khata]، کھولیں اور [Open collections] دبائیں۔</li>
        <li>[Sort by amount] دبائیں۔ اوپر کے پانچ ناموں کو ایک ایک منٹ دیں۔</li>
        <li>[Remind] دبائیں۔ پیغام لکھا ہوا ملتا ہے، [WhatsApp] دبائیں اور خود بھیج دیں۔</li>
        <li>جس نے دو مہینے سے کچھ نہیں دیا، اسے اور ادھار تب دیں جب کچھ واپس آئے۔</li>
      </ol>
      ${screen('reminder-phone', 'لکھا ہوا پیغام، اور اسے واٹس ایپ پر بھیجنے کا بٹن', { language: 'ur' })}`,
  },
};
