import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { expectAccessible } from './accessibility.ts';
import { Person } from './person.ts';

const person = new Person();
const { device } = person;
const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });

/** Issues a code as the support staff of the deployment do. */
function issueCode(hoursAgo = 0): string {
  const hour = Math.floor(Date.now() / 3_600_000) - hoursAgo;
  const message = Buffer.from(`nuvikwork:task-manager:v3:${hour}`);
  const signature = sign('sha256', message, { key: privateKey, dsaEncoding: 'ieee-p1363' });
  return `NWTM3.${hour}.${signature.toString('base64url')}`;
}

beforeAll(async () => {
  const folder = path.join(device.home, '.zevudazevud');
  const key = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  mkdirSync(folder);
  writeFileSync(path.join(folder, '.env'), `TASK_MANAGER_PUBLIC_KEY=${key}\n`);
  await device.startServices();
  await device.startApplication();
  await device.signIn();
}, 200_000);
afterAll(() => device.dispose());

const findPage = (address: string): Promise<Page> =>
  vi.waitUntil(
    () =>
      person.page
        .context()
        .pages()
        .find((page) => page.url().includes(address)),
    { timeout: 60_000 },
  );

let manager: Page | undefined;
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  const name = task.name.replaceAll(/\W+/g, '-');
  await (manager ?? person.page).screenshot({ path: `dist/failed/${name}.png` });
});

test('opens with a code from the support staff', async () => {
  await person.openSettings('About');
  await person.button('Enter code').click();
  const code = person.page.getByRole('textbox', { name: 'Code' });
  await code.fill(issueCode(1));
  await person.button('Open').click();
  await person.sees('This code has expired. Ask for a new one.');
  await code.fill(issueCode());
  await person.button('Open').click();
  manager = await findPage('/task-manager.html');
  const main = manager.getByRole('row', { name: /main process/ });
  await main.waitFor();
  expect(await manager.title()).toBe('Task manager');
  await eventually(() => main.innerText()).toMatch(/\d %/);
  await expectAccessible(manager, 'task manager');
});

test('opens developer tools of the main window', async () => {
  await manager!.getByRole('tab', { name: 'Pages' }).click();
  const session = await person.page.context().browser()!.newBrowserCDPSession();
  const listTools = async () => {
    const { targetInfos } = await session.send('Target.getTargets');
    return targetInfos.filter(({ url }) => url.startsWith('devtools://')).length;
  };
  await manager!
    .getByRole('button', { name: /^Developer tools: / })
    .first()
    .click();
  await eventually(listTools).toBe(1);
  await manager!.getByRole('tab', { name: 'Logs' }).click();
  const folder = manager!.getByRole('listitem').filter({ hasText: 'This launch' });
  expect(await folder.innerText()).toContain('/logs/');
});

test('refuses every other page', async () => {
  await expect(device.rpc.taskManager.getSnapshot.query()).rejects.toThrow('FORBIDDEN');
});
