// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { bindTillKeys, hearScans } from '../../../public/services/till/till-keys.ts';

test('a code that is being scanned when the till takes over from another hearer stays whole', () => {
  const search = document.createElement('input');
  document.body.append(search);
  const [early, added]: [string[], string[]] = [[], []];
  const press = (keys: Iterable<string>, target: Element = document.body) => {
    for (const key of keys)
      target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  };
  const opening = new AbortController();
  hearScans(document, (code) => early.push(code), opening);
  press([...'8961', 'Enter', ...'400']);
  opening.abort();
  // These actions answer false, so none of them claims a key.
  const none = () => false;
  bindTillKeys({
    search,
    isAtWork: () => true,
    addTyped: (text) => added.push(text),
    stepLastLine: none,
    focusFirstTile: none,
    addBeside: none,
    goOn: none,
  });
  // Synthetic keys type nothing, so the text is set directly. Enter then joins the 400 heard
  // before the handover to this 012, giving 400012.
  search.value = '012';
  press(['Enter'], search);
  // Only Enter was missing.
  const saving = new AbortController();
  hearScans(document, (code) => early.push(code), saving);
  press('77');
  saving.abort();
  press(['Enter']);
  // The short-lived hearers get only codes whose Enter came before their abort; 77 goes to the
  // till, which hears the Enter.
  expect([early, added]).toEqual([['8961'], ['400012', '77']]);
});
