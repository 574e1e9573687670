import { afterAll, afterEach, beforeAll } from 'vitest';
import { Person } from './person.ts';

const longestStart = 200_000;

/** The name of a home folder that has spaces and accents, and makes paths too long for sockets. */
export const difficultHomeName = `Jörg Müller ${'of the sales department '.repeat(6)}`.trim();

let shared: Person | undefined;
let isUsed = false;

/**
 * Lets the journeys that a file imports share one application, because its start costs more than a short journey. Each
 * begins with a user who is new here, and with the usual configuration. Files in the home folder stay. A journey that
 * changes a setting of the whole device, such as the proxy or the sandbox, needs an application of its own.
 */
export function shareApplication(): void {
  shared = meetPerson();
}

async function beginAnew({ device, page, composer }: Person): Promise<void> {
  await page.emulateMedia({ colorScheme: null });
  await device.beginAnew();
  await composer.waitFor();
}

/** Starts an application for all tests of a file, unless they share one. When a test fails, it saves a screenshot and the logs. */
export function meetPerson({
  isSignedIn = true,
  hasTestAccounts = true,
  homeName = 'home',
} = {}): Person {
  if (shared) {
    const person = shared;
    beforeAll(async () => {
      if (isUsed) await beginAnew(person);
      isUsed = true;
    }, longestStart);
    return person;
  }
  const person = new Person({ homeName });
  const { device } = person;
  beforeAll(async () => {
    await device.startServices({ hasTestAccounts });
    await device.startApplication();
    if (isSignedIn) await device.signIn();
  }, longestStart);
  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return;
    const files = `dist/failed/${task.name.replaceAll(/\W+/g, '-')}`;
    device.keepLogs(files);
    await person.page.screenshot({ path: `${files}.png` });
    const text = await person.page.locator('body').innerText();
    console.log(`What was on the screen, in ${files}.png beside the logs:\n${text.slice(0, 2000)}`);
  });
  afterAll(() => device.dispose());
  return person;
}
