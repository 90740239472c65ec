// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { createUKFields } from '../../../public/services/uk/fields.ts';
import { preparationWords } from '../../../public/services/uk/workspace-words.ts';
import { fakePlatform } from '../../fakes/platform.ts';

test('an empty proof takes over the one that was filled in last, and only when asked', () => {
  const form = document.createElement('form');
  document.body.replaceChildren(form);
  const { proof } = createUKFields(fakePlatform(), preparationWords('accounts'), () => true);
  const early = proof(form, 'Stock');
  const buttonOf = ({ el }: typeof early) => el.querySelector('button') as HTMLButtonElement;
  // With no filled proof on the form there is nothing to take over, so the button stays hidden.
  expect(buttonOf(early).hidden).toBe(true);

  const saved = { reviewer: 'Ada', source_reference: 'File 7', evidence_sha256: 'ab'.repeat(32) };
  const kept = proof(form, 'Rent', saved);
  // Adding a filled proof reveals the button of the empty one, but copies nothing yet.
  expect([early, kept].map((one) => buttonOf(one).hidden)).toEqual([false, true]);
  expect(early.read().reviewer).toBe('');

  const [reviewer] = kept.el.querySelectorAll('input');
  if (reviewer) reviewer.value = 'Ben';
  // Setting a value by script fires no event, so the typing has to be announced by hand; it
  // bubbles as real input does.
  reviewer?.dispatchEvent(new Event('input', { bubbles: true }));
  buttonOf(early).click();
  // The copy holds Ben, not the saved Ada: it is taken from what the other proof says at the
  // click.
  expect(early.read()).toEqual({ ...saved, reviewer: 'Ben' });
  expect(buttonOf(early).hidden).toBe(true);
});
