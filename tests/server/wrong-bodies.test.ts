import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { isRecord } from '../../packages/shared/record.ts';
import { openFullShop } from './full-shop.ts';
import { type Client, test } from './harness.ts';
import { expectAgreement } from './proved.ts';

const WRONG = [null, true, -1, 1.5, 1e300, '', ' ', 'x'.repeat(6000), '99999999999999999999', '__proto__', [], {}];

const refusal = { error: expect.stringMatching(/\w/), code: expect.stringMatching(/^[A-Z_]+$/) };

/** Every body that comes of putting a wrong value in the place of one right one. */
function* spoil(body: unknown): Generator<unknown> {
  yield* WRONG;
  if (typeof body !== 'object' || body === null) return;
  for (const [name, member] of Object.entries(body)) {
    for (const wrong of spoil(member)) {
      yield Array.isArray(body) ? body.with(Number(name), wrong) : { ...body, [name]: wrong };
    }
  }
}

test('no content of a write breaks the server or the books', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const sent: [path: string, body: unknown][] = [];
  const watched: Client = {
    ...owner,
    post(path, body, headers) {
      sent.push([path, body]);
      return owner.post(path, body, headers);
    },
  };
  await openFullShop(watched);
  await expectAgreement(owner);

  for (const [path, body] of sent) {
    for (const spoilt of spoil(body)) {
      // Under its old id it would only be a repeat.
      const isRepeat = isRecord(body) && isRecord(spoilt) && spoilt.id === body.id;
      const content = JSON.stringify(isRepeat ? { ...spoilt, id: randomUUID() } : spoilt);
      const answer = await owner.send('POST', path, content);
      const place = `${path} ${content.slice(0, 500)}`;
      expect(answer.status === 401 || answer.status >= 500, place).toBe(false);
      if (!answer.ok) expect(await answer.json(), place).toMatchObject(refusal);
    }
  }
  await expectAgreement(owner);
});

test('a code that is taken is named as that', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/services', { name: 'Delivery', code: 'D' });
  const taken = owner.post('/services', { name: 'Drilling', code: 'D' });
  await expect(taken).rejects.toMatchObject({ status: 409, code: 'RECORD_EXISTS' });
});
