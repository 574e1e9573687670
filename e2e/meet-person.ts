import { afterAll, afterEach, beforeAll } from 'vitest';
import { Person } from './person.ts';

const longestStart = 200_000;

/** Starts an application for all tests of a file. When a test fails, it saves a screenshot and the logs. */
export function meetPerson({ isSignedIn = true, hasTestAccounts = true } = {}): Person {
  const person = new Person();
  const { device } = person;
  device.hasAnimations = false;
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
    console.log(`What was on the screen, beside the logs: ${files}.png`);
  });
  afterAll(() => device.dispose());
  return person;
}
