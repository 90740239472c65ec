/*
 * Drives the `ZarlenUploader` global inside a browser page against the test shop's server. Calls
 * run through `page.evaluate`, so whatever goes in or comes back has to survive being serialized.
 * The first test is one long account story whose steps lean on each other: the key fetched after
 * sign-up makes the second-step codes, and a recovery code drawn later opens the account again.
 * The other two look at the sessions a phone leaves behind and at one change sent twice and then
 * pulled.
 */
import { TOTP } from 'otpauth';
import { expect } from 'vitest';
import { test } from './harness.ts';

const passphrase = 'a passphrase for the test';

test('a person signs up, in with a second step, recovers, switches business and signs out', async ({ shop }) => {
  // What the last business still asked for when the next one opened is refused.
  shop.expectError(/status of (401|409|422)/);
  const page = await shop.open({ signedIn: false, shell: false });
  const email = 'new@shop.example';

  // The secret is asked for in the same call because the new account is signed in at that point.
  // It comes back beside the sign-up result so that the test can make codes from it.
  const { recoveryCodes, key } = await page.evaluate(
    async ([email, passphrase]) => {
      const signedUp = await ZarlenUploader?.signUp(email, passphrase, 'New shop', 'AED');
      return { ...signedUp, key: (await ZarlenUploader?.mfaSetup())?.secret };
    },
    [email, passphrase] as const,
  );
  expect(recoveryCodes).toHaveLength(10);
  // The shop name and the currency come from two different globals, so each check also shows that
  // both moved together on sign-up, switch and sign-out.
  const whoIsIn = () =>
    page.evaluate(() => [
      ZarlenUploader?.session()?.shopName ?? null,
      ZarlenTenantSession?.context()?.currency ?? null,
    ]);
  expect(await whoIsIn()).toEqual(['New shop', 'AED']);

  const app = new TOTP({ secret: String(key) });
  // A TOTP step lasts 30 seconds by default, so the second code belongs to the step after the
  // first. `mfaEnable` takes the first code, which is then refused when sign-in offers it again;
  // the second one gets in.
  const codes = [app.generate(), app.generate({ timestamp: Date.now() + 30_000 })] as const;
  const signIn = await page.evaluate(
    async ([email, passphrase, [first, second]]) => {
      await ZarlenUploader?.mfaEnable(first);
      await ZarlenUploader?.signOut();
      const leftBehind = [ZarlenUploader?.session(), await ZarlenUploader?.restoreFromServer()];
      const wrong = await ZarlenUploader?.signIn(email, 'wrong').catch((error) => error.message);
      const problems: string[] = [];
      // `push` returns the new length, so the first question is answered with the spent code and
      // later ones with the fresh code.
      const askCode = (problem: string) => (problems.push(problem) === 1 ? first : second);
      await ZarlenUploader?.signIn(email, passphrase, { askCode });
      return { leftBehind, wrong, problems };
    },
    [email, passphrase, codes] as const,
  );
  expect(signIn).toEqual({
    leftBehind: [null, null],
    wrong: 'That email and password were not accepted. Records stay on this device.',
    problems: ['', 'That code was not accepted. Enter the code that is showing now.'],
  });

  await page.reload();
  // The reload drops what the page held in memory. Nobody counts as signed in until
  // `restoreFromServer` brings the session back.
  expect(await page.evaluate(() => ZarlenUploader?.isAuthenticated())).toBe(false);
  expect(await page.evaluate(() => ZarlenUploader?.restoreFromServer())).toMatchObject({
    shopName: 'New shop',
    email: '',
  });

  // The new sheet is drawn before signing out, so that the recovery starts from a signed-out page.
  // It spends one code, which leaves 9.
  const sheet = await page.evaluate(async () => {
    const codes = await ZarlenUploader?.newRecoveryCodes();
    await ZarlenUploader?.signOut();
    return codes;
  });
  const recovered = await page.evaluate(
    ([email, code]) => ZarlenUploader?.recoverWithCode(email, code, 'another long passphrase'),
    [email, String(sheet?.[0])] as const,
  );
  expect(recovered).toEqual({ shopName: 'New shop', remaining: 9 });

  // Taking the account on as staff gives it a second business, and the owner's `tenant_id` names
  // the one to switch to.
  await shop.owner.post('/test/staff', { email, role: 'accountant' });
  const { tenant_id: other } = await shop.owner.get('/auth/me');
  await page.evaluate((tenantId) => ZarlenUploader?.switchShop(tenantId), other);
  expect(await whoIsIn()).toEqual(['Corner shop', 'PKR']);

  await page.evaluate(() => ZarlenUploader?.signOut());
  expect(await whoIsIn()).toEqual([null, null]);
  await page.reload();
  expect(await page.evaluate(() => ZarlenUploader?.restoreFromServer())).toBeNull();
});

test('a phone signs in across origins, and leaves one session behind it', async ({ shop }) => {
  const phone = await shop.open({ phone: true, signedIn: false, shell: false });
  await phone.evaluate(
    async ([email, password]) => {
      // Signing in twice must not leave two android sessions: the list below has one, the current
      // one, beside a web session.
      await ZarlenUploader?.signIn(email, password);
      await ZarlenUploader?.signIn(email, password);
    },
    [shop.owner.email, shop.owner.password] as const,
  );
  const sessions = () => phone.evaluate(() => ZarlenUploader?.liveSessions());
  await expect
    .poll(async () => (await sessions())?.map(({ current, platform }) => [current, platform]))
    .toEqual([
      [true, 'android'],
      [false, 'web'],
    ]);
});

test('a change goes up once and comes back down', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  const { pushed, again, changes, cursor } = await page.evaluate(async () => {
    await ZarlenUploader?.restoreFromServer();
    const id = crypto.randomUUID();
    const payload = { id, party_type: 'customer', display_name: 'Bilal Traders' };
    const party = {
      op_id: String(ZarlenUploader?.newOpId()),
      entity_type: 'party',
      operation_type: 'CREATE',
      entity_id: id,
      hlc: String(ZarlenUploader?.nextHlc()),
      payload,
    } as const;
    const pushed = await ZarlenUploader?.push([party]);
    // The same operation goes up again under the same `op_id`, and the server answers `duplicate`.
    // The pull that follows ends at the `serverSeq` of the first push, so the repeat did not move
    // the sequence on.
    const again = await ZarlenUploader?.pushRaw([party]);
    return { pushed, again, ...(await ZarlenUploader?.pull()) };
  });
  expect(pushed).toMatchObject({ applied: [{ reason: null }], failed: [], serverSeq: cursor });
  expect(again?.results).toMatchObject([{ status: 'duplicate' }]);
  expect(changes?.at(-1)?.payload).toMatchObject({ display_name: 'Bilal Traders' });
});
