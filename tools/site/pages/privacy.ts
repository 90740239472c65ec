/*
 * Holds the privacy policy as one long piece of markup and hands it to legalPage(), which turns it
 * into a page with a heading, a lead and the day of the last update. The periods for sign-ins and
 * known network addresses are imported from the server's own modules, so the numbers in the text
 * follow those constants. The sentences about the operator and the support address depend on what
 * facts.ts is told.
 */
import { SIGNED_IN_DAYS } from '../../../server/store/sessions.ts';
import { KNOWN_DAYS } from '../../../server/store/tries.ts';
import { ifTold } from '../facts.ts';
import { legalPage, WHO_RUNS_IT } from '../parts.ts';
import { SUPPORT_LINK } from '../template.ts';

/**
 * The text is a template literal, so it is put together once, when this module loads; the date
 * line is made later, each time body runs. The sentence with the support address has its leading
 * space inside the ifTold() text, so that space comes and goes with the sentence. The lead is
 * given here because legalPage() would otherwise repeat the description under the title. The
 * heading visit-counts is the only one with an id, so a link can point straight to it; renaming it
 * would break such links. legalPage() inserts the text as it is, so anything added must be valid
 * markup, with its special characters escaped.
 */
export const privacy = legalPage({
  path: '/privacy.html',
  name: 'Privacy',
  title: 'Privacy policy',
  description: 'What Zarlen keeps about you and your business, where, and for how long.',
  modified: '2026-12-31',
  lead: 'What is kept about you, where, and for how long.',
  text: `        <h2>Who is responsible</h2>
        <p>Zarlen runs on a server. Whoever runs the one that you sign in to keeps your data and answers for it. ${WHO_RUNS_IT} The makers of the software get none of it.${ifTold('supportEmail', ` You reach the operator of this server at ${SUPPORT_LINK}.`)}</p>
        <h2>What the server keeps</h2>
        <ul>
          <li><strong>Your account:</strong> your email address, and your password in a form from which nobody can read it.</li>
          <li><strong>Your books:</strong> everything that you and your staff enter, also the names, phone numbers and debts of your customers.</li>
          <li><strong>Who changed what:</strong> with each change in your books, the person, the time, and the network address of the device. The owner can look at this list.</li>
          <li><strong>Sign-ins:</strong> which devices are signed in. One that isn’t used for ${SIGNED_IN_DAYS} days is signed out. The network addresses from which you signed in are remembered for ${KNOWN_DAYS} days, so that strangers who guess at your password can’t lock you out.</li>
        </ul>
        <p>The software uses none of this for advertising, and hands none of it on by itself.</p>
        <h2>What your own device keeps</h2>
        <p>If you own the business or keep its books, your device has a copy of them, so that you can work without internet. With a PIN it stays there, encrypted. Without one it is gone when the page is closed.</p>
        <h2>What leaves the server</h2>
        <p>Nothing by itself. It leaves when you want it to:</p>
        <ul>
          <li>A reminder opens WhatsApp with the message. From the moment you send it, WhatsApp’s rules hold.</li>
          <li>When you speak an entry, your browser turns your voice into text. Some browsers, such as Chrome, send the sound to their maker for that.</li>
          <li>If you give other software a key to your books, it can read what the key allows, until you take the key back.</li>
        </ul>
        <h2>Your customers’ data</h2>
        <p>You enter it, so you decide about it. Write down what you need for your khata, and nothing that they wouldn’t want to read there.</p>
        <h2>Seeing, correcting and deleting</h2>
        <p>You can see and correct your data in Zarlen, and take all of it along as a file. What has been posted stays in the books, with its correction beside it, because the law asks businesses to keep their books for years. To have an account and its books deleted, ask the operator of the server.</p>
        <h2 id="visit-counts">Cookies and visit counts</h2>
        <p>One cookie keeps you signed in, and tells this server that you have signed in in this browser before. Nothing else needs one, and these public pages read none.</p>
        <p>When you open one of them, the server adds one to a count: for that day, that page, and the site whose link brought you. It keeps nothing about you: no name, no address of your device, no list of what you looked at.</p>
        <p>Say “Don’t count my visits” in the notice at the foot of the page and this browser sends nothing more. The same holds if your browser asks sites not to track you.</p>`,
});
