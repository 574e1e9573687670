import { expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';

// Somebody whose sign-in runs out in the middle of their work.

const person = meetPerson();
const { device } = person;

/** The server takes neither the tokens it gave out nor the one that is to renew them. */
async function endSignIn(): Promise<void> {
  const refused = { status: 400, body: { error: 'invalid_grant' } };
  await device.control('faults', [{ path: '/auth/oauth/token', ...refused }]);
  await device.control('expire-tokens', {});
}

it('leads back with one click, and the message that waited goes on', async () => {
  await device.control('answers', [{ text: 'Good morning' }, { text: 'Here I am' }]);
  await person.startTask('Hello');
  await person.sees('Good morning');
  await endSignIn();
  await person.say('Are you there?');
  await person.sees('Sign in again to continue');
  await person.button('Sign in').click();
  const readAddress = async () => (await device.rpc.auth.status.query()).pendingLoginUrl;
  await expect.poll(readAddress).toBeTruthy();
  await device.chooseIdentity((await readAddress())!);
  await person.sees('Here I am');
  expect(await person.reads()).toMatch(/Hello[^]*Good morning[^]*Are you there\?[^]*Here I am/);
});

it('shows the next person nothing of the one before', async () => {
  await person.page.getByRole('button', { name: /^Account/ }).click();
  await person.page.getByRole('menuitem', { name: 'Sign out' }).click();
  await person.button('Sign in').waitFor();
  await device.signIn('robin');
  await person.sees('What needs to be done, Robin?');
  expect(await person.button('Hello').count()).toBe(0);
});
