import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { TambloStandIn } from '#main/lib/im-channels/tamblo/test/tamblo-stand-in.ts';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// A team that shares an agent in a Tamblo group. A stand-in on this machine takes Tamblo's place.

const tamblo = await TambloStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_TAMBLO_ORIGIN: tamblo.origin });
afterAll(() => tamblo.close());

const listTexts = () => tamblo.messages.map(({ text }) => text);

it('connects a robot that the user creates by scanning a code', async () => {
  await person.openSettings('Chat apps');
  await person.button('Set up Tamblo').click();
  await person.sees('Open Tamblo on your phone and scan the code.');
  const { clientId: client_id, clientSecret: client_secret } = tamblo;
  tamblo.registration.answer = { errcode: 0, client_id, client_secret };
  await person.sees(/is ready\. Choose who may write/);
  await person.page.getByText('Everybody who finds the agent').click();
  await person.button('Connect').click();
  await expect.poll(() => tamblo.connections).toBe(1);
});

const findChart = () => listFiles(device.home).filter((file) => file.endsWith('chart.png'));

it('makes a file only if the member who asked allows it', async () => {
  const input = { file_path: 'chart.png', content: 'chart\n' };
  await device.control('answers', [
    { text: ['I draw it.'], toolCalls: [{ name: 'Write', input }] },
    // Long enough for the answer to be shown while it grows, on a card.
    { text: ['It is ', 'there.'], pause: 1500 },
  ]);
  tamblo.say('Draw a chart', { from: 'ann', group: 'team' });
  const question = () => tamblo.messages.find(({ variables }) => variables?.status);
  const status = () => question()?.variables?.status;
  await expect.poll(status).toBe('waiting');

  tamblo.press(question()!.id, 'allow', 'bob');
  await expect.poll(() => tamblo.acknowledged.size).toBe(2);
  expect([status(), findChart()]).toEqual(['waiting', []]);

  tamblo.press(question()!.id, 'allow', 'ann');
  await expect.poll(() => listTexts().at(-1)).toMatch(/It is there\.\n\n@Ann$/);
  expect([status(), findChart()]).toEqual(['allow', [expect.any(String)]]);
  expect(listTexts().join('\n').split('I draw it.')).toHaveLength(2);
});

it('shows files of the task, and none from elsewhere', async () => {
  const [chart = ''] = findChart();
  const secret = path.join(device.home, 'secret.png');
  writeFileSync(secret, 'secret');
  await device.control('answers', [{ text: [`![Chart](${chart}) ![Other](${secret})`] }]);
  tamblo.say('Show me', { from: 'ann', group: 'team' });
  await expect.poll(() => listTexts().at(-1)).toContain('“secret.png” could not be sent');
  expect(listTexts().at(-1)).toContain('![Chart](@image-1)');
  expect(Array.from(tamblo.uploads.values())).toEqual([{ name: 'chart.png', content: 'chart\n' }]);
});
