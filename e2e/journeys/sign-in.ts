import { expect, it, vi } from 'vitest';
import { premiumOrigins } from '#shared/profile/origins.ts';
import { meetPerson } from '../meet-person.ts';

// Follows a user whose session expires in the middle of their work.

const person = meetPerson();
const { device } = person;

/** Makes the server reject both the access tokens and the next refresh. */
async function endSignIn(): Promise<void> {
  const refused = { status: 400, body: { error: 'invalid_grant' } };
  await device.control('faults', [{ path: '/auth/oauth/token', ...refused }]);
  await device.control('expire-tokens', {});
}

it('sends the waiting message after the user signs in again', async () => {
  await device.control('answers', [{ text: 'Good morning' }, { text: 'Here I am' }]);
  await person.startTask('Hello');
  await person.sees('Good morning');
  await person.composer.fill('Are you there?');
  await endSignIn();
  // A request in the background may be refused first, which hides the message box.
  await person.composer.press('Enter', { timeout: 2000 }).catch(() => {});
  await person.sees('Sign in again to continue');
  const signInPage = await person.openSignInPage();
  await signInPage.getByRole('button', { name: /^Continue as/ }).click();
  // The text is still there, or back, if the message was not sent before.
  if ((await person.composer.inputValue()) !== '') await person.composer.press('Enter');
  await person.sees('Here I am');
  expect(await person.reads()).toMatch(/Hello[^]*Good morning[^]*Are you there\?[^]*Here I am/);
});

it('shows the next user nothing of the previous one', async () => {
  // The sign-out asks while a task runs.
  await person.button('Stop').waitFor({ state: 'hidden' });
  await person.page.getByRole('button', { name: /^Account/ }).click();
  await person.page.getByRole('menuitem', { name: 'Sign out' }).click();
  await person.button('Sign in').waitFor();
  await device.signIn('robin');
  await person.sees('What can I do for you, Robin?');
  expect(await person.button('Hello').count()).toBe(0);
});

it('keeps one sign-in window at most, and closes it when the user cancels', async () => {
  const countWindows = () => person.page.context().pages().length;
  await device.rpc.auth.logout.mutate();
  await expect.poll(countWindows).toBe(1);
  const first = await person.openSignInPage();
  await person.openSignInPage('Open the sign-in page again');
  await expect.poll(() => first.isClosed()).toBe(true);
  await person.button('Cancel').click();
  await expect.poll(countWindows).toBe(1);

  const signInPage = await person.openSignInPage();
  await signInPage.getByRole('button', { name: 'Cancel' }).click();
  await person.button('Sign in').waitFor();
  await expect.poll(countWindows).toBe(1);
});

it("shows an organisation's sign-in page in a window of its own", async () => {
  const body = { login_browser: { default_browser: 'embedded' } };
  await device.control('faults', [{ path: '/iam/login/config', body }]);
  const organization = new URL(premiumOrigins.production).host;
  await device.rpc.auth.startLogin.mutate({ realm: 'premiumIam', organization });
  const context = person.page.context();
  const findWindow = () => context.pages().find((page) => page.url().includes('/sign-in-window'));
  const window = await vi.waitUntil(findWindow, { timeout: 60_000 });
  await window.getByText('Opening the sign-in page…').waitFor({ state: 'hidden' });
  const site = window.getByRole('textbox', { name: /Sign in to NuvikWork/ });
  // Keys that come before the site has drawn its first picture are lost.
  const answer = () => site.press('Enter', { timeout: 1000 }).catch(() => undefined);
  await expect.poll(() => answer().then(() => window.isClosed())).toBe(true);
  await person.composer.waitFor();
});
