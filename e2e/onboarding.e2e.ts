import { beforeAll, expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf, wide } from './screen-check.ts';

const person = meetPerson({ isSignedIn: false });
const expectScreen = expectScreenOf(person);
person.device.hasSeenTour = false;

beforeAll(async () => {
  await person.page.setViewportSize(wide);
  await person.device.signIn();
});

it('greets a new user with a short tour that the keyboard can finish', async () => {
  const { page } = person;
  const tour = page.getByRole('dialog', { name: 'Welcome to NuvikWork' });
  await tour.waitFor();
  expect(await person.button('Back').isDisabled()).toBe(true);
  for (const step of [1, 2, 3, 4]) {
    await page.getByRole('img', { name: `Step ${step} of 5` }).waitFor();
    await expectScreen(`tour-${step}`);
    await page.keyboard.press('Enter');
  }
  await page.getByRole('radio', { name: 'Results first' }).waitFor();
  await expectScreen('tour-5');
  await person.button('Get started').click();
  await tour.waitFor({ state: 'hidden' });
  await person.composer.waitFor();
});

it('does not come back, also in another browser', async () => {
  const { page, device } = person;
  await page.evaluate(() => localStorage.removeItem('onboarding-seen'));
  await expect.poll(() => device.rpc.settings.isTourSeen.query()).toBe(true);
  await page.reload();
  await person.composer.waitFor();
  await person.openFromAccountMenu('Settings');
  expect(await person.button('Skip').count()).toBe(0);
});
