import { beforeAll, describe, expect, test } from 'vitest';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { changesOf } from '../recovery/submission-results/another.ts';
import { READERS } from './good-answers.ts';
import { refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

describe.each(READERS)('$name', ({ read, answer, unread = [], free }) => {
  const changes = changesOf({ answer });
  const accepted = (kind: 'broken' | 'another') => {
    const passed = changes.filter((change) => !refusal(() => read(change[kind].answer)));
    return new Set(passed.map(({ field }) => field.replace('answer.', '')));
  };

  test('is read, and refused with any one value broken', () => {
    expect(refusal(() => read(answer))).toBeUndefined();
    expect(accepted('broken')).toEqual(new Set(unread));
    if (free) expect(accepted('another')).toEqual(new Set(free));
  });
});
