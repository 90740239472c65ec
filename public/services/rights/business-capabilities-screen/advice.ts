/*
 * Turns a sentence about the business into a suggested type, a way to the matching starting set,
 * and account heads to tick and add to the chart. Asking and adding share one queue, and both
 * start from readAdvice, which loads the chart again, so what is missing is judged by the chart of
 * that moment. Adding sends the heads one by one and then draws the result anew. If it fails, the
 * old result stays, with a message saying how far it got.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import { element } from '../../../core/element.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { definiteRefusal, gotNoAnswer } from '../../../shared/api-error.ts';
import type { BusinessAdvisor, ChartAccount, HeadSuggestion, TypeAdvice } from '../../../shared/business-advisor.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { turns } from '../../../shared/turns.ts';
import type { AdvisorOptions } from '../business-capabilities-screen.ts';
import type { Presets } from './presets.ts';

/** Puts the advisor on the page at the first question. */
const loadAdvisor = async () => (await import('../business-advisor.ts')).installBusinessAdvisor();

/** The owner's own words give the kind of business and the account heads that it usually needs. */
export function adviceSection(options: AdvisorOptions, presets: Presets | undefined): HTMLElement {
  const words = element('textarea', {
    rows: '2',
    dir: 'auto',
    maxlength: '500',
    placeholder: 'For example: medical store, kiryana ki dukaan, car workshop, cement ka thok',
  });
  const suggest = element('button', { type: 'button', class: 'btn' }, 'Suggest');
  const result = element('div', { class: 'advice', 'aria-live': 'polite' });
  const inTurn = turns();
  // Looked up at each call, because show replaces the contents of the result and older references
  // would point at removed elements.
  const controls = () => result.querySelectorAll<HTMLInputElement | HTMLButtonElement>('button, input');

  /** Suggesting and adding never overlap. */
  const alone = (work: () => Promise<void>): Promise<void> =>
    inTurn(async () => {
      // Only Suggest is enabled again below. The controls in the result come back by being drawn
      // anew, or by the catch in add. Work that rejects would leave Suggest disabled, so ask and
      // add handle failed requests themselves.
      for (const control of [suggest, ...controls()]) control.disabled = true;
      await work();
      suggest.disabled = false;
    });

  async function readAdvice(text: string) {
    const advisor = globalThis.ZarlenBusinessAdvisor ?? (await loadAdvisor());
    // Comes before the text is classified, so a chart that can't be read fails the whole question
    // and not only the list of heads.
    const chart = readChart(await options.loadChart());
    return { advisor, chart, advice: advisor.classify(text) };
  }

  const ask = () =>
    alone(async () => {
      try {
        show(await readAdvice(words.value), words.value);
      } catch (error) {
        result.replaceChildren(alarm('Suggestions unavailable:', whyNot(error)));
      }
    });

  function show({ advisor, chart, advice }: Awaited<ReturnType<typeof readAdvice>>, text: string): void {
    // Without a type there are no heads to work out. An empty description asks for one; anything
    // else unmatched gets the hint with examples.
    if (!advice.type) {
      result.replaceChildren(alarm(advice.reason === 'empty' ? 'Describe the business first.' : UNMATCHED));
      return;
    }
    const { type } = advice;
    const heads = advisor.heads(type, chart);
    result.replaceChildren(
      ...typeLines(advice, advisor, options.currentType()),
      ...reviewButton(presets?.reviewerFor(advice)),
      headGroup(heads, options.canAdd(), (keys, status) => alone(() => add(type, text, keys, status))),
    );
  }

  // Adds the ticked heads that the chart still lacks. It works from the type and text that the
  // shown result was drawn with, so later typing in the box doesn't change what is added.
  async function add(type: string, text: string, keys: readonly string[], status: HTMLElement): Promise<void> {
    const added: string[] = [];
    // A failed attempt leaves this same element as an alert, so a second try has to turn it back.
    status.setAttribute('role', 'status');
    tell(status, 'Adding heads…');
    // Taken before the first await. Taken later, it could already stand for another business than
    // the one whose heads were ticked.
    const owner = businessOwner();
    try {
      // Another device may have added some, or taken their codes.
      const { advisor, chart } = await readAdvice(text);
      // If heads A and B were ticked and B has come into the chart meanwhile, only A is sent. The
      // codes too come from this fresh reading, not from the drawn rows.
      const missing = advisor.heads(type, chart).filter(({ key, present }) => keys.includes(key) && !present);
      for (const { name, type: kind, code } of missing) {
        // A head for which no code could be suggested can't be made into an account, so it is
        // passed over.
        if (!code) continue;
        // The heads of one business are not for the next.
        owner.verify();
        // One at a time, so a failure stops the loop before the next head is sent. A clear refusal
        // is thrown again by openOutcome; other failures become undefined and end at the check
        // below.
        const saved = await options.addAccount({ code, name, type: kind }).catch(openOutcome);
        // Only an answer with a string id proves that the account was saved. Going on without it
        // could hide a head that was never stored.
        if (!isRecord(saved) || typeof saved.id !== 'string') {
          const sentence = 'Saving {name} was not confirmed. Check Chart of accounts before trying again.';
          throw new Error(say([sentence, { name }]));
        }
        // Holds confirmed heads only, for both the success message and the failure message.
        added.push(name);
      }
      // Draws the result again from a new chart, so the heads just added move to those already
      // present. The status element goes with the old drawing, which is why the note below is a
      // new one.
      show(await readAdvice(text), text);
      const names = added.join(', ');
      const nothing = 'Nothing was added: those heads are already in the chart.';
      const note = element('p', { role: 'status' });
      tell(note, added.length > 0 ? ['Added to the chart: {names}.', { names }] : nothing);
      result.append(note);
    } catch (error) {
      // Of the heads A, B and C, with B refused, this says that A was added; C was never sent.
      const done: Phrase[] = added.length > 0 ? [['Added: {names}.', { names: added.join(', ') }]] : [];
      status.setAttribute('role', 'alert');
      tell(status, ...done, 'Stopped:', whyNot(error), 'Nothing else was changed.');
      // Nothing is drawn anew here, so the disabled ticks and buttons have to be given back by
      // hand. Another press is then judged by the chart as it is by then.
      for (const control of controls()) control.disabled = false;
    }
  }

  suggest.addEventListener('click', () => void ask());
  words.addEventListener('keydown', (event) => {
    // Enter asks and Shift+Enter starts a new line. While an input method is composing, Enter
    // picks the word and must not send the sentence.
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void ask();
  });
  return element(
    'section',
    {},
    element('h3', {}, 'What does your business do?'),
    element(
      'div',
      { class: 'card' },
      element(
        'p',
        { class: 'muted' },
        'Describe it in your own words, in English, Roman Urdu or Urdu. You will get the business type it fits and the account heads such a business usually needs. Nothing changes until you choose.',
      ),
      element('label', { class: 'f' }, element('span', {}, 'Your business, in a sentence'), words),
      suggest,
      result,
    ),
  );
}

const UNMATCHED =
  'That did not match a business type. Say what you sell or what work you do, for example "we sell medicines" or "car repair workshop".';

function typeLines(advice: TypeAdvice, advisor: BusinessAdvisor, current: string | null | undefined): HTMLElement[] {
  const { type, label = '', matched, alternatives } = advice;
  const named = (text: string) => element('b', { 'data-i18n': text }, say(text));
  const lines = [line('This looks like:', named(label)), line('Because you said:', plain(matched.join(', ')))];
  if (alternatives.length > 0) {
    lines.push(line('It could also be:', plain(alternatives.map((one) => say(one.label)).join(', '))));
  }
  // Said only where the suggestion differs from the present type. A type that the advisor has no
  // label for is shown by its id.
  if (current && current !== type) {
    lines.push(line('Your books are now set up as:', named(advisor.label(current) ?? current)));
  }
  return lines;
}

function reviewButton(review: (() => void) | undefined): HTMLElement[] {
  if (!review) return [];
  const button = element('button', { type: 'button', class: 'btn' }, 'Review the matching starting set');
  button.addEventListener('click', review);
  return [button];
}

function headGroup(
  heads: readonly HeadSuggestion[],
  mayAdd: boolean,
  add: (keys: readonly string[], status: HTMLElement) => Promise<void>,
): HTMLElement {
  const group = element('fieldset', {}, element('legend', {}, 'Account heads this business usually needs'));
  const missing = heads.filter(({ present }) => !present);
  // The present field holds the matching chart account itself, not a flag. Heads without one add
  // nothing to the list.
  const present = heads.flatMap((head) => head.present ?? []);
  if (missing.length === 0) {
    group.append(element('p', {}, 'Your chart already has every head suggested for this business.'));
  }
  // A missing head without a code gets no box, yet it still counts as missing, so the sentence
  // about a complete chart stays away.
  group.append(...missing.filter(({ code }) => code).map(headRow));
  if (present.length > 0) {
    const names = present.map(({ name, code }) => `${name} (${code})`).join(', ');
    group.append(line('Already in your chart:', plain(names)));
  }
  if (missing.length === 0) return group;
  if (!mayAdd) {
    group.append(element('p', { class: 'muted' }, 'Ask the owner or accountant to add these heads.'));
    return group;
  }
  const button = element('button', { type: 'button', class: 'btn btn--primary' }, 'Add the ticked heads to the chart');
  const status = element('p', { role: 'status' });
  button.addEventListener('click', () => {
    // Read at the press, so that boxes unticked since the drawing are left out. With none ticked,
    // nothing is sent.
    const keys = [...group.querySelectorAll<HTMLInputElement>('input:checked')].map(({ value }) => value);
    if (keys.length > 0) void add(keys, status);
  });
  const note =
    'Each head is a new account with no opening balance. You can rename or switch off any of them later in Chart of accounts.';
  group.append(button, element('p', { class: 'muted' }, note), status);
  return group;
}

function headRow({ key, name, type, code, why }: HeadSuggestion): HTMLElement {
  // The mere presence of the checked attribute ticks the box, so each head starts ticked. The
  // value is the key by which add finds the head again.
  const box = element('input', { type: 'checkbox', value: key, checked: '' });
  const kind = element('span', { 'data-i18n-auto': '' }, type);
  const words = element(
    'span',
    {},
    ...[element('b', { 'data-no-i18n': '' }, name), ' · ', kind, ' · ', plain(code ?? '')],
    element('small', {}, why),
  );
  return element('label', { class: 'check' }, box, words);
}

/** Names and codes of the business. */
const plain = (text: string) => element('bdi', {}, text);

function line(text: string, what: HTMLElement): HTMLElement {
  return element('p', {}, element('span', {}, text), ' ', what);
}

function alarm(...phrases: readonly Phrase[]): HTMLElement {
  const note = element('p', { role: 'alert' });
  tell(note, ...phrases);
  return note;
}

/**
 * An answer that isn't a list is an error, but single entries that aren't records are dropped. An
 * entry with the code 1010 as a number and no name becomes the code "1010" and an empty name.
 */
function readChart(answer: unknown): ChartAccount[] {
  if (!Array.isArray(answer)) throw new Error('The chart of accounts could not be read.');
  return answer.filter(isRecord).map(({ code, name }) => ({ code: String(code ?? ''), name: String(name ?? '') }));
}

/** Fails only if the server has clearly refused. Otherwise the account may be in the chart, which is read again. */
function openOutcome(error: unknown): undefined {
  // Returning undefined is what makes the id check in add report the saving as not confirmed.
  if (definiteRefusal(error)) throw error;
}

/**
 * Gives the end of a sentence, as it follows "Stopped:" or "Suggestions unavailable:".
 */
function whyNot(error: unknown): string {
  if (gotNoAnswer(error)) return 'the server could not be reached';
  return reasonOf(error, 'server error');
}
