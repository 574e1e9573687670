import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { requireTestProgram } from '#test/programs.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who wants a QR code for the guests, and finds a tool for it in the market.

const person = meetPerson();
const { device } = person;
const page = () => person.page;
const programs = path.join(device.temporary, 'programs');
mkdirSync(programs);
device.variables.PATH = `${programs}:${device.variables.PATH ?? process.env.PATH}`;

beforeEach((context) => {
  const packages = path.resolve(requireTestProgram('qrcode/package.json', context), '../..');
  // This npm needs no network.
  const npm = `#!/bin/sh\ngrep -q node_modules/qrcode package-lock.json && ln -s '${packages}' node_modules\n`;
  writeFileSync(path.join(programs, 'npm'), npm, { mode: 0o755 });
});

/** Has the agent make the code, and returns what the model has read in the end. */
async function askForCode(questions: readonly RegExp[]): Promise<string> {
  const command = "qrcode -o wifi.png 'WIFI:T:WPA;S:Guest;P:plum;;' && head -c 4 wifi.png";
  await device.control('answers', [
    { toolCalls: [{ name: 'Skill', input: { skill: 'qrcode' } }] },
    { toolCalls: [{ name: 'Bash', input: { command, description: 'Draw the code' } }] },
    { text: 'Print it and put it on the wall' },
  ]);
  await person.startTask('Make a QR code for our guest Wi-Fi');
  for (const question of questions) {
    await page().getByRole('alertdialog').getByText(question).first().waitFor();
    await person.button('Approve').click();
  }
  await person.sees('Print it and put it on the wall');
  const requests = await device.control('requests', { path: '/v1/messages' });
  return JSON.stringify((requests as unknown[]).at(-1));
}

it('installs a tool with one click, and the agent uses it in both shells', async () => {
  await person.openView('Connectors');
  await page().getByRole('tab', { name: 'Market' }).click();
  await page().getByRole('searchbox', { name: 'Search connectors' }).fill('QR');
  await person.button('QR codes').click();
  await person.button('Install QR codes').click();
  await person.sees('Connected');
  await page().getByRole('dialog').getByRole('button', { name: 'Close' }).first().click();

  const inHostShell = await askForCode([/qrcode -o wifi.png/]);
  expect(inHostShell).toContain('the password of a network');
  expect(inHostShell).toContain('PNG');

  // The tool is ready again after a restart.
  await device.quit();
  await device.startApplication();
  await device.rpc.sandbox.setEnabled.mutate({ enabled: true });
  expect(await askForCode([/The agent says: Draw the code/])).toContain('PNG');

  await person.openView('Connectors');
  await person.sees('QR codes');
  await person.sees('Ready · 1.5.4');
});
