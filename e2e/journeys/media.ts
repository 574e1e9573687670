import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import sharp from 'sharp';
import { expect, it, onTestFinished } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

async function startImageServer(): Promise<string> {
  const picture = await sharp({
    create: { width: 64, height: 64, channels: 3, background: 'teal' },
  })
    .png()
    .toBuffer();
  const server = createServer(({ headers }, response) => {
    response.statusCode = headers.authorization === 'Bearer plum' ? 200 : 401;
    response.end(JSON.stringify({ data: [{ b64_json: picture.toString('base64') }] }));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await person.device.control('requests', { path: '/v1/messages' }));
}

it('offers image generation once a server is connected, and shows the picture', async () => {
  const field = (name: string) => person.page.getByRole('dialog').getByLabel(name, { exact: true });
  const answer = (text: string, ...toolCalls: { name: string; input: object }[]) =>
    person.device.control('answers', [
      ...toolCalls.map((call) => ({ toolCalls: [call] })),
      { text },
    ]);
  await answer('Not yet.');
  await person.startTask('Can you draw?');
  await person.sees('Not yet.');
  expect(await readModelRequests()).not.toContain('nuvikwork_image_generate');

  await person.openSettings('Models');
  await person.button('Connect a media service').click();
  await field('Address').fill(await startImageServer());
  await field('Image model').fill('painter');
  await person.button('Save').click();
  await person.sees('The server did not accept the API key.');
  await expectAccessible(person.page, 'media server');
  await field('API key').fill('plum');
  await person.button('Save').click();
  await person.button('Disconnect').waitFor();

  const argv = [
    'run',
    'nuvikwork/image-model-a/generation',
    '--prompt',
    'A square',
    '--output-name',
    'Square',
  ];
  await answer('It is under way.', {
    name: 'mcp__nk-builtin__nuvikwork_media_router',
    input: { argv },
  });
  await person.page.goBack();
  await person.startTask('Draw a square');
  await person.button('Approve').click();
  await person.sees('It is under way.');
  const requests = await readModelRequests();
  expect(requests).toContain('nuvikwork_image_generate');
  const [, task_id] = /task_id\W+([\da-f-]{36})/.exec(requests) ?? [];
  await answer('Here it is.', {
    name: 'mcp__nk-builtin__nuvikwork_media_task',
    input: { action: 'wait', task_id },
  });
  await person.say('Is it ready?');
  await person.sees('Here it is.');
  await person
    .button(/Square\.png/)
    .first()
    .waitFor();
}, 90_000);
