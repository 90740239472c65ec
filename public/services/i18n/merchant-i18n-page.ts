import { type MessageValues, meant } from '../../shared/fill-message.ts';
import { normal } from './merchant-i18n-dictionaries.ts';

/** The language in force, as far as the texts of the page need it. */
export interface Speech {
  isEnglish(): boolean;
  /** The translation of a whole text in its normal form. */
  find(text: string): string | undefined;
  translate(key: string): string;
  formatMessage(key: string, values: MessageValues): string;
  formatDate(day: string): string;
}

/**
 * Shows the English texts of the page in the language in force, and keeps the English of each, so that any language can
 * follow. A marked element that can't be translated keeps its text and doesn't stop the others.
 */
export interface PageTranslator {
  /** Translates a part of the page now. Fails at the end, with the first error of a marked element. */
  applyTo(container: Node): void;
  /** Translates a part of the page now and after every change, until the returned function is called. */
  observe(container: Node): () => void;
  /** Observes a part for the life of the page. */
  keep(container: Node): void;
  /** Translates again what is observed. */
  refresh(): void;
  /** Lets go of observed parts that have left the page. */
  dropDetached(): void;
}

/** Never translated: what people type, business data, figures, dates and code; and what the marks below govern. */
const SKIP =
  'script, style, textarea, input, select, option, code, pre, bdi, time, .num:not(th), [contenteditable], ' +
  '[data-no-i18n], [data-i18n], [data-i18n-template], #side';

/** Where a single word is translated. Anywhere else it may be somebody's name. */
const CHROME =
  'h1, h2, h3, h4, h5, h6, th, label, button, legend, summary, caption, dt, a, ' +
  '[role="tab"], [role="button"], [role="menuitem"], .btn, .badge, .pill, .chip, .tag, .status, .tab, .seg, ' +
  '.kpi-label, .kpi-l, .kpi-h, .netpill, .lbl, .totals__row, .inv-totals, .ledger-total, [data-i18n-auto]';

/**
 * English has one word for what a button does, for how a record stands and for what a column holds, such as "Open" and
 * "Received". These places say by themselves what a word means there: a pack may have `Open [button]` and `Received [badge]`.
 */
const BUTTONS = 'button:not([role="tab"], [role="radio"], [aria-pressed]), a, [role="button"], [role="menuitem"]';
const BADGES = '.badge, .pill, .chip, .tag, .status';
/** A row that is pressed as a whole still shows its state. */
const PLACES = `${BUTTONS}, ${BADGES}, td, dd`;

const ATTRIBUTES = ['placeholder', 'title', 'aria-label'] as const;
const WITH_ATTRIBUTES = ATTRIBUTES.map((name) => `[${name}]`).join();
const ATTRIBUTES_SKIP = 'script, style, code, pre, [data-no-i18n], #side';

type Say = (speech: Speech, value: string, element: Element) => string;
const translated: Say = (speech, key, element) => wordAt(element, key, speech) ?? speech.translate(key);

function wordAt(element: Element, word: string, speech: Speech): string | undefined {
  const [onButton, inBadge] = ['button', 'badge'].map((place) => speech.find(meant(word, place)));
  if (onButton === undefined && inBadge === undefined) return undefined;
  const place = element.closest(PLACES);
  if (place?.matches(BUTTONS)) return onButton;
  return place?.matches(BADGES) ? inBadge : undefined;
}

/** With these a screen names the key of an element's text or attribute itself. */
const MARKS: readonly { name: string; say: Say; attribute?: string }[] = [
  { name: 'data-i18n', say: translated },
  { name: 'data-i18n-date', say: (speech, day) => speech.formatDate(day) },
  { name: 'data-i18n-template', say: (speech, key, element) => speech.formatMessage(key, valuesOf(element)) },
  { name: 'data-i18n-placeholder', say: translated, attribute: 'placeholder' },
  { name: 'data-i18n-aria-label', say: translated, attribute: 'aria-label' },
  { name: 'data-i18n-title', say: translated, attribute: 'title' },
];
const MARKED = MARKS.map(({ name }) => `[${name}]`).join();
const VALUES = 'data-i18n-values';

const valuesOf = (element: Element): MessageValues => JSON.parse(element.getAttribute(VALUES) || '{}');

/** What a text was in English, and what stands on the page instead. */
interface Shown {
  english: string;
  shown: string;
}

export function createPageTranslator(speech: Speech): PageTranslator {
  // Held weakly: a screen that goes takes its records with it.
  const texts = new WeakMap<Text, Shown>();
  const attributes = new WeakMap<Element, Map<string, Shown>>();
  const observed = new Map<Node, () => void>();
  /** Until another language was used, there is no English to restore. */
  let hasTranslated = false;

  function translateText(node: Text): void {
    const record = texts.get(node);
    if (!record && speech.isEnglish()) return;
    const english = englishOf(node.data, record);
    const word = normal(english);
    const entry = speech.find(word);
    // Most texts on a page are nobody's key: they end here, before the costlier questions.
    if (!record && entry === undefined) return;
    const holder = node.parentElement;
    if (!holder || holder.closest(SKIP)) return;
    const translates = entry !== undefined && (word.includes(' ') || holder.closest(CHROME));
    // The blanks at the edges part the text from its neighbours.
    const text = wordAt(holder, word, speech) ?? entry;
    const shown = translates && text ? english.replace(/\S(.*\S)?/s, () => text) : english;
    texts.set(node, { english, shown });
    if (node.data !== shown) node.data = shown;
  }

  function translateAttributes(element: Element): void {
    const records = attributes.get(element) ?? new Map<string, Shown>();
    if (records.size === 0 && speech.isEnglish()) return;
    for (const name of ATTRIBUTES) {
      const present = element.getAttribute(name);
      if (present === null || element.hasAttribute(`data-i18n-${name}`)) continue;
      const record = records.get(name);
      const english = englishOf(present, record);
      const word = normal(english);
      const entry = speech.find(word);
      if ((!record && entry === undefined) || element.closest(ATTRIBUTES_SKIP)) continue;
      const mayBeName = name === 'title' && !word.includes(' ') && !element.matches(CHROME);
      const shown = entry === undefined || mayBeName ? english : (wordAt(element, word, speech) ?? entry);
      attributes.set(element, records.set(name, { english, shown }));
      if (present !== shown) element.setAttribute(name, shown);
    }
  }

  function translateTree(root: Node): void {
    if (speech.isEnglish() && !hasTranslated) return;
    hasTranslated = true;
    if (root instanceof Text) translateText(root);
    if (!isParent(root)) return;
    for (const element of withSelf(root, WITH_ATTRIBUTES)) translateAttributes(element);
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) translateText(walker.currentNode as Text);
  }

  /** Returns the errors of the elements that kept their text. */
  function applyMarks(container: Node): unknown[] {
    if (!isParent(container)) return [];
    return withSelf(container, MARKED).flatMap((element) => {
      try {
        applyMarksOf(element);
        return [];
      } catch (error) {
        return [error];
      }
    });
  }

  function applyMarksOf(element: Element): void {
    for (const { name, say, attribute } of MARKS) {
      const value = element.getAttribute(name);
      if (value === null) continue;
      const shown = say(speech, value, element);
      if (attribute) {
        if (element.getAttribute(attribute) !== shown) element.setAttribute(attribute, shown);
      } else if (element.textContent !== shown && !element.matches('input, textarea, select')) {
        element.textContent = shown;
      }
    }
  }

  function apply(container: Node): unknown[] {
    const errors = applyMarks(container);
    if (isParent(container)) translateTree(container);
    return errors;
  }

  function follow(changes: readonly MutationRecord[]): void {
    const done = new Set<Node>();
    const isDone = (node: Node | null): boolean => node !== null && (done.has(node) || isDone(node.parentNode));
    const errors: unknown[] = [];
    for (const { type, target, attributeName, addedNodes } of changes) {
      if (target instanceof Text) {
        // Our own changes come back here, too.
        if (target.data !== texts.get(target)?.shown) translateText(target);
      } else if (type === 'attributes' && target instanceof Element) {
        if (ATTRIBUTES.some((name) => name === attributeName)) translateAttributes(target);
        else errors.push(...applyMarks(target));
      }
      for (const node of addedNodes) {
        if (!node.isConnected || isDone(node)) continue;
        done.add(node);
        errors.push(...applyMarks(node));
        translateTree(node);
      }
    }
    report(errors);
  }

  function watch(container: Node): () => void {
    const watcher = new MutationObserver(follow);
    watcher.observe(container, {
      subtree: true,
      childList: true,
      characterData: true,
      attributeFilter: [...MARKS.map(({ name }) => name), VALUES, ...ATTRIBUTES],
    });
    const disconnect = () => {
      watcher.disconnect();
      observed.delete(container);
    };
    observed.set(container, disconnect);
    return disconnect;
  }

  function applyTo(container: Node): void {
    const [first] = apply(container);
    if (first) throw first;
  }

  return {
    applyTo,
    observe(container) {
      const known = observed.get(container);
      if (known) return known;
      applyTo(container);
      const isWatched = [...observed.keys()].some((outer) => outer.contains(container));
      return isWatched ? () => {} : watch(container);
    },
    keep(container) {
      report(apply(container));
      watch(container);
      observed.set(container, () => {});
    },
    refresh() {
      report([...observed.keys()].filter((container) => container.isConnected).flatMap(apply));
    },
    dropDetached() {
      for (const [container, disconnect] of observed) if (!container.isConnected) disconnect();
    },
  };
}

/** A text that the page has written since is the new English. */
const englishOf = (present: string, record: Shown | undefined) =>
  record && (present === record.shown || present === record.english) ? record.english : present;

const isParent = (node: Node): node is Node & ParentNode => 'querySelectorAll' in node;

/** What matches within a part of the page, the part itself first. */
function withSelf(root: Node & ParentNode, selector: string): Element[] {
  const inside = [...root.querySelectorAll(selector)];
  return root instanceof Element && root.matches(selector) ? [root, ...inside] : inside;
}

function report(errors: readonly unknown[]): void {
  if (errors.length > 0) console.error('[i18n] A text could not be translated:', errors[0]);
}
