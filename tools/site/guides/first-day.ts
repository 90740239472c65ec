/*
 * Holds a short guide from the new account to the first bill, in English and Urdu, as plain
 * paragraphs without buttons or pictures.
 */
import type { Guide } from '../guides.ts';

/**
 * The slug is the same as that of firstMonth. An address is made of slug and language alone, so
 * the two can't both stand in GUIDES without claiming the same pages.
 */
export const firstDay: Guide = {
  slug: 'free-pos-and-accounting-app-for-pakistani-shops',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'First day',
    title: 'Your first day with Zarlen',
    description: 'From a new account to the first bill.',
    body: `
      <p>Create an account with your email address and the name of your shop. Your books begin empty.</p>
      <p>Business setup then leads you to the first sale: enter a few goods with their prices, and open the till.</p>`,
  },
  ur: {
    topic: 'پہلا دن',
    title: 'Zarlen کے ساتھ پہلا دن',
    description: 'نئے اکاؤنٹ سے پہلے بل تک۔',
    body: `
      <p>اپنے ای میل اور دکان کے نام سے اکاؤنٹ بنائیں۔ آپ کا حساب خالی شروع ہوتا ہے۔</p>
      <p>پھر کاروبار کی تیاری آپ کو پہلی فروخت تک لے جاتی ہے: چند چیزیں قیمت کے ساتھ لکھیں اور کاؤنٹر کھولیں۔</p>`,
  },
};
