import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { exitCode } from './device.ts';
import { PackagedCopy } from './packaged-copy.ts';
import { Person } from './person.ts';
import { expectScreenOf } from './screen-check.ts';

const folder = mkdtempSync(path.join(realpathSync(tmpdir()), 'packaged-'));
const source = path.join(folder, 'source');
const copy = new PackagedCopy(folder);
const { launcher } = copy;
const person = new Person();
const { device } = person;
const expectScreen = expectScreenOf(person);

const obstacle = await findConfinementObstacle();

beforeAll(async () => {
  copy.build();
  await copy.publish(source);
}, 600_000);

afterAll(async () => {
  await device.dispose();
  rmSync(folder, { recursive: true, force: true });
});

/** Connects the model to the services, and names the source of updates. */
function configure(modelAddress: string): void {
  mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
  writeFileSync(
    path.join(device.home, '.zevudazevud/.env'),
    `NUVIKWORK_MODEL_URL=${modelAddress}\nNUVIKWORK_MODEL_NAME=served\nNUVIKWORK_UPDATE_SOURCE=${source}\n`,
  );
}

const readVersion = () =>
  device.page.evaluate(
    async () => (await window.desktopApi?.getUpdateServiceState?.())?.policy.currentVersion,
  );

it('a packaged copy loads a published version, and restarts into it with everything it had', async () => {
  const model = await startModelServer(
    Array.from({ length: 9 }, () => ({ body }) => ({
      text: 'One guest',
      isSilent: body.tools !== undefined,
    })),
  );
  configure(model.baseUrl);
  device.launchPackaged(launcher);
  await device.connect();
  await device.signIn();
  const { page } = device;
  await expect.poll(() => readVersion().catch(() => ''), { timeout: 60_000 }).toBe('1.0.0');
  await person.say('Count the guests');
  await person.sees('One guest');
  await copy.publish(source, '1.0.1');

  await page.evaluate(() => window.desktopApi?.runMenuStyleUpdateCheck?.());
  const notice = page.getByText('Version 1.0.1 is ready');
  await notice.waitFor({ timeout: 120_000 });
  await expectScreen('update-ready');
  await person.button('What’s new').click();
  await person.sees('Faster searches');
  await expectScreen('update-notes', { isPopup: true });
  await person.button('Close').click();
  await person.button('Later').click();
  await notice.waitFor({ state: 'hidden' });
  await page.evaluate(() => window.desktopApi?.checkForUpdates?.(false));
  expect(await notice.isVisible()).toBe(false);

  // The task goes on unless the user decides otherwise.
  await person.openSettings('About');
  await person.button('Restart').click();
  await person.sees('A task is still running.');
  await expectScreen('update-restart');
  await person.button('Keep running').click();
  await expectScreen('update-settings');
  expect(await readVersion()).toBe('1.0.0');
  await person.button('Restart').click();
  await person.button('Quit').click();

  await expect
    .poll(
      async () => {
        await device.connect();
        return readVersion().catch(() => '');
      },
      { timeout: 120_000 },
    )
    .toBe('1.0.1');
  expect(await device.rpc.auth.status.query()).toMatchObject({ loggedIn: true });
  await device.page.getByText('Count the guests').first().click();
  await person.sees('One guest');
  expect(await device.page.getByText('Version 1.0.1 is ready').count()).toBe(0);
}, 400_000);

it.skipIf(obstacle)(
  'the first start of a new version goes on with a task in the background',
  async () => {
    const run = { name: 'Bash', input: { command: 'until [ -e counted ]; do sleep 0.1; done' } };
    const answers: Answer[] = [{ calls: [run] }, { text: 'Two guests' }];
    const model = await startModelServer(
      Array.from({ length: 9 }, () => ({ body }) => {
        const answer = body.tools ? answers.shift() : undefined;
        return answer ?? { text: 'Guests', isSilent: body.tools !== undefined };
      }),
    );
    configure(model.baseUrl);
    await device.rpc.settings.refreshModels.mutate();
    await device.page.reload();
    await person.button('New task').first().click();
    await person.choose('Where the task runs', /^In the background/);
    await person.say('Count the guests again');
    await person.sees('Running a command');
    await copy.publish(source, '1.0.2');
    await device.page.evaluate(() => window.desktopApi?.runMenuStyleUpdateCheck?.());
    await device.page.getByText('Version 1.0.2 is ready').waitFor({ timeout: 120_000 });

    const starter = device.processes().find(({ command }) => command.includes('run.mjs'));
    process.kill(starter!.pid, 'SIGTERM');
    await exitCode(device.application);
    device.launchPackaged(launcher);
    await device.connect();
    await expect.poll(() => readVersion().catch(() => ''), { timeout: 60_000 }).toBe('1.0.2');
    const tasks = path.join(device.servicesFolder, 'tasks');
    writeFileSync(path.join(tasks, readdirSync(tasks)[0]!, 'work/counted'), '');
    await device.page
      .getByRole('button', { name: /^Count the guests again/ })
      .first()
      .click();
    await person.sees('Two guests');
  },
  400_000,
);
