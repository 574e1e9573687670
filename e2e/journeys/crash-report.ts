import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { exitCode } from '../device.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

it('offers to report a crash at the next start, and sends nothing before', async () => {
  const { auth } = device.rpc;
  const offer = 'The application did not close properly last time.';
  expect(await auth.crashReportOffer.query()).toBeNull();

  device.application.kill('SIGKILL');
  await exitCode(device.application);
  await device.startApplication();
  await person.sees(offer);
  expect(await auth.feedbackDeliveries.query()).toEqual([]);
  await person.button('Report it').click();
  await person.button('Save').click();
  await expect
    .poll(async () => (await auth.feedbackDeliveries.query()).map(({ state }) => state))
    .toEqual(['completed']);
  const [report] = await auth.feedbackDeliveries.query();
  expect(report?.description).toMatch(
    /^Automatic crash report.*\n\nPrevious session: started at /s,
  );
  await expect.poll(() => auth.crashReportOffer.query()).toBeNull();

  const session = await device.page.context().newCDPSession(device.page);
  // The page is gone before it can answer.
  session.send('Page.crash').catch(() => {});
  const dumps = path.join(device.userData, 'shell/browser/pending');
  const hasDump = () =>
    existsSync(dumps) && readdirSync(dumps).some((name) => name.endsWith('.dmp'));
  await expect.poll(hasDump).toBe(true);
  expect(await device.quit()).toBe(0);
  await device.startApplication();
  expect(await auth.crashReportOffer.query()).toMatchObject({
    crashed: 'part',
    hasMemoryDump: true,
  });
  await auth.crashReportDismiss.mutate();
  expect(await auth.crashReportOffer.query()).toBeNull();
}, 180_000);
