/*
 * Holds the terms of use as markup and lets legalPage() make the page around it. Who runs the
 * server, how to reach them and what it costs depend on the told facts; the rest is fixed text.
 */
import { ifTold, PRICE } from '../facts.ts';
import { legalPage, WHO_RUNS_IT } from '../parts.ts';
import { SUPPORT_LINK } from '../template.ts';

/**
 * No lead is given, so legalPage() shows the description under the title. The text promises that
 * the date above changes with the terms: that date is made from modified, so whoever edits the
 * wording must set modified, too. The space before the link to the prices stands outside ifTold(),
 * since the link follows either text, while the one before the support sentence stands inside and
 * goes with it.
 */
export const terms = legalPage({
  path: '/terms.html',
  name: 'Terms',
  title: 'Terms of use',
  description: 'What you can expect of Zarlen, and what it expects of you.',
  modified: '2026-12-31',
  text: `        <h2>Between whom</h2>
        <p>These terms hold between you and whoever runs the server that you sign in to. ${WHO_RUNS_IT}${ifTold('supportEmail', ` You reach them at ${SUPPORT_LINK}.`)}</p>
        <h2>Your books are yours</h2>
        <p>What you enter belongs to you. You can take all of it along as a file at any time, and leave.</p>
        <h2>What you see to</h2>
        <ul>
          <li>That what you enter is right, and that you may enter it.</li>
          <li>That your password, your recovery codes and your PIN stay with you.</li>
          <li>That each person has an account of their own. You answer for what your staff do with theirs.</li>
          <li>That you have a copy of your books somewhere else.</li>
        </ul>
        <h2>Tax and law</h2>
        <p>Zarlen adds up what you enter, by the rates that you have checked. It doesn’t file returns and gives no tax or legal advice. You answer for your returns; ask somebody who knows when you aren’t sure.</p>
        <h2>What isn’t allowed</h2>
        <p>Looking into other people’s books, disturbing the server, and using Zarlen for what the law forbids.</p>
        <h2>When something doesn’t work</h2>
        <p>Software has faults, and lines and servers fail. Zarlen is given as it is, without a promise that it always runs. That is why you can sell without internet, and why a copy of your own matters.</p>
        <h2>What it costs</h2>
        <p>${ifTold('price', PRICE, 'The application asks for no payment.')} <a href="/pricing.html">More about prices</a></p>
        <h2>If these terms change</h2>
        <p>The date above changes with them. Read them again when it does.</p>
        <p>What is kept about you stands in the <a href="/privacy.html">privacy policy</a>.</p>`,
});
