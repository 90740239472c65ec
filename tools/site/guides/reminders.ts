/*
 * Holds the guide to asking for payment by WhatsApp, in English only, so whatever reads a Guide
 * has to manage without an Urdu text. The body is HTML with the application's names in square
 * brackets, and a picture from screen() is set between the single message and the way to send
 * several.
 */
import type { Guide } from '../guides.ts';
import { screen } from '../parts.ts';

/**
 * The template string is filled in once, when the module loads, so screen() has to be usable by
 * then. Where the ways differ, the steps name both: [Customers] on the phone, [Khata] on a
 * computer. If either is renamed in the application, the bracketed word here has to follow.
 */
export const reminders: Guide = {
  slug: 'payment-reminders-on-whatsapp',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Reminders',
    title: 'Asking for money on WhatsApp',
    description: 'A friendly message with the right amount, written for you and sent by you.',
    body: `
      <p>Most people don’t refuse to pay. They forget. A short message does more than a long talk at the counter.</p>
      <h2>One message</h2>
      <ol>
        <li>Open [Customers], on a computer [Khata], and tap [Remind] beside the name.</li>
        <li>Choose how friendly it is, and in which language the customer reads.</li>
        <li>Read the message. Change what you like.</li>
        <li>Tap [WhatsApp]. It opens with the message, and you send it.</li>
      </ol>
      <p>Nothing is ever sent without you.</p>
      ${screen('reminder-phone', 'The written message, with its kind, its language and the button for WhatsApp')}
      <h2>Several at once</h2>
      <p>On the same page tap [Open collections], tick the names and tap [Review selected reminders]. You go through them one after the other.</p>
      <h2>Make it easy to pay</h2>
      <p>Open [More], [Settings], [Business settings] and enter your Raast ID or your bank account. From then on it stands in the message, with the amount.</p>
      <h2>What works</h2>
      <ul>
        <li>Write when wages have just been paid.</li>
        <li>Begin with the [Friendly reminder]. Leave the [Final reminder] for the last.</li>
        <li>When the money comes, enter it at once with [Receive], which stands beside [Remind]. Nothing is worse than asking for what has been paid.</li>
      </ul>`,
  },
};
