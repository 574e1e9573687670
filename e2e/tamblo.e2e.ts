import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { TambloStandIn } from '#main/lib/im-channels/tamblo/test/tamblo-stand-in.ts';
import { meetPerson } from './meet-person.ts';

// A team that shares an agent in a Tamblo group. A stand-in on this machine takes Tamblo's place.

const person = meetPerson();
const { device } = person;
const patience = { timeout: 30_000 };
let tamblo: TambloStandIn;

const listTexts = () => tamblo.messages.map(({ text }) => text);

beforeAll(async () => {
  tamblo = await TambloStandIn.start();
  await device.quit();
  device.variables = { NUVIKWORK_TAMBLO_ORIGIN: tamblo.origin };
  await device.startApplication();
});
afterAll(() => tamblo.close());

it('connects a robot that the user creates by scanning a code', async () => {
  await person.openFromAccountMenu('Settings');
  await person.button('Chat apps').click();
  await person.button('Set up Tamblo').click();
  await person.sees('Open Tamblo on your phone and scan the code.');
  const { clientId: client_id, clientSecret: client_secret } = tamblo;
  tamblo.registration.answer = { errcode: 0, client_id, client_secret };
  await person.sees(/is ready\. Choose who may write/);
  await person.page.getByText('Everybody who finds the agent').click();
  await person.button('Connect').click();
  await expect.poll(() => tamblo.connections, patience).toBe(1);
});

const findChart = () =>
  readdirSync(device.home, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('chart.png'))
    .map((file) => path.join(device.home, file));

it('runs a command only if the member who asked allows it', async () => {
  const command = { command: 'echo chart > chart.png', description: 'Draw a chart' };
  await device.control('answers', [
    { text: ['I draw it.'], toolCalls: [{ name: 'Bash', input: command }] },
    // Long enough for the answer to be shown while it grows, on a card.
    { text: ['It is ', 'there.'], pause: 1500 },
  ]);
  tamblo.say('Draw a chart', { from: 'ann', group: 'team' });
  const question = () => tamblo.messages.find(({ variables }) => variables?.status);
  const status = () => question()?.variables?.status;
  await expect.poll(status, patience).toBe('waiting');

  tamblo.press(question()!.id, 'allow', 'bob');
  await expect.poll(() => tamblo.acknowledged.size, patience).toBe(2);
  expect([status(), findChart()]).toEqual(['waiting', []]);

  tamblo.press(question()!.id, 'allow', 'ann');
  await expect.poll(() => listTexts().at(-1), patience).toMatch(/It is there\.\n\n@Ann$/);
  expect([status(), findChart()]).toEqual(['allow', [expect.any(String)]]);
  expect(listTexts().join('\n').split('I draw it.')).toHaveLength(2);
});

it('shows files of the task, and none from elsewhere', async () => {
  const [chart = ''] = findChart();
  const secret = path.join(device.home, 'secret.png');
  writeFileSync(secret, 'secret');
  await device.control('answers', [{ text: [`![Chart](${chart}) ![Other](${secret})`] }]);
  tamblo.say('Show me', { from: 'ann', group: 'team' });
  await expect.poll(() => listTexts().at(-1), patience).toContain('“secret.png” could not be sent');
  expect(listTexts().at(-1)).toContain('![Chart](@image-1)');
  expect(Array.from(tamblo.uploads.values())).toEqual([{ name: 'chart.png', content: 'chart\n' }]);
});
