import { expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';

// Follows a user whose session expires in the middle of their work.

const person = meetPerson();
const { device } = person;

/** Makes the server reject both the access tokens and the next refresh. */
async function endSignIn(): Promise<void> {
  const refused = { status: 400, body: { error: 'invalid_grant' } };
  await device.control('faults', [{ path: '/auth/oauth/token', ...refused }]);
  await device.control('expire-tokens', {});
}

/** Returns the address of the sign-in page that the click opens. */
async function clickSignIn(): Promise<string> {
  await person.button('Sign in').click();
  const readAddress = async () => (await device.rpc.auth.status.query()).pendingLoginUrl;
  await expect.poll(readAddress).toBeTruthy();
  return (await readAddress())!;
}

it('sends the waiting message after the user signs in again', async () => {
  await device.control('answers', [{ text: 'Good morning' }, { text: 'Here I am' }]);
  await person.startTask('Hello');
  await person.sees('Good morning');
  await endSignIn();
  await person.say('Are you there?');
  await person.sees('Sign in again to continue');
  await device.chooseIdentity(await clickSignIn());
  await person.sees('Here I am');
  expect(await person.reads()).toMatch(/Hello[^]*Good morning[^]*Are you there\?[^]*Here I am/);
});

it('shows the next user nothing of the previous one', async () => {
  await person.page.getByRole('button', { name: /^Account/ }).click();
  await person.page.getByRole('menuitem', { name: 'Sign out' }).click();
  await person.button('Sign in').waitFor();
  await device.signIn('robin');
  await person.sees('What can I do for you, Robin?');
  expect(await person.button('Hello').count()).toBe(0);
});

it('signs in on the page when there is more than one account', async () => {
  await device.rpc.auth.logout.mutate();
  // The pages of the earlier sign-ins are still open.
  const { search } = new URL(await clickSignIn());
  const findPage = () =>
    person.page
      .context()
      .pages()
      .find((page) => page.url().endsWith(search));
  await expect.poll(findPage).toBeDefined();
  const signInPage = findPage()!;
  await signInPage.getByRole('button', { name: /^Continue as/ }).click();
  await signInPage.getByText('You can close this page').waitFor();
  await person.composer.waitFor();
  expect(await person.button('Sign in').count()).toBe(0);
});
