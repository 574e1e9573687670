import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const sitePath = /publish_dir[\\":]+(\/[^\\"]+)/;

function arrangeCall(tool: string, input: object, text: string): Promise<unknown> {
  const toolCalls = [{ name: `mcp__nk-builtin__nuvikwork_pages_${tool}`, input }];
  return person.device.control('answers', [{ toolCalls }, { text }]);
}

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await person.device.control('requests', { path: '/v1/messages' }));
}

it('publishes a page that answers at its address and holds no secret file', async () => {
  await arrangeCall('policy', { action: 'status' }, 'I can publish.');
  await person.startTask('Can you publish a page?');
  await person.sees('I can publish.');
  const requests = await readModelRequests();
  expect(requests).not.toContain('nuvikwork_pages_provision_database');
  const [, site = ''] = sitePath.exec(requests) ?? [];
  expect(site).toContain(person.device.home);
  mkdirSync(site, { recursive: true });
  writeFileSync(path.join(site, 'index.html'), '<title>Garden party</title><h1>Summer party</h1>');
  writeFileSync(path.join(site, '.env'), 'KEY=plum');

  await arrangeCall('publish', { path: site, name: 'Party' }, 'It was refused.');
  await person.say('Publish it');
  await person.sees('It was refused.');
  expect(await readModelRequests()).toContain('contains a sensitive file: .env');

  rmSync(path.join(site, '.env'));
  await arrangeCall('publish', { path: site, name: 'Party' }, 'It is published.');
  await person.say('Try again');
  await person.sees(/works on this computer only/);
  await person.page.getByRole('radio', { name: 'Anyone, without signing in' }).click();
  await expectAccessible(person.page, 'publish card');
  await person.button('Publish').click();
  await person.sees('It is published.');

  await person.openView('Published pages');
  await person.sees(/Anyone, without signing in/);
  await expectAccessible(person.page, 'published pages');
  const [url = ''] =
    /http:\/\/party-\S+/.exec(await person.page.getByRole('main').innerText()) ?? [];
  const visitor = await person.page.context().newPage();
  await visitor.goto(url);
  expect(await visitor.getByRole('heading').innerText()).toBe('Summer party');
  expect((await visitor.goto(`${url}.env`))?.status()).toBe(404);

  await person.button('Delete “Party”').click();
  await person.button('Delete').click();
  await person.sees('No published pages yet');
  expect((await visitor.goto(url))?.status()).toBe(404);
  // In front of the application, it would slow down every further click.
  await visitor.close();
}, 90_000);

it('opens a page for "Only me" from the artifact space and by its link', async () => {
  const [, site = ''] = sitePath.exec(await readModelRequests()) ?? [];
  const sidebar = person.page.getByRole('navigation');
  await sidebar.getByText('Can you publish a page?').click();
  await arrangeCall('publish', { path: site, name: 'Diary' }, 'Only you can see it.');
  await person.say('Publish it for me alone');
  await person.page.getByRole('radio', { name: 'Only me' }).click();
  await person.button('Publish').click();
  await person.sees('Only you can see it.');

  await person.button('Files').click();
  await person.page.getByRole('list', { name: 'Files', exact: true }).getByText('Diary').click();
  const opened = person.page.context().waitForEvent('page');
  await person.button('Open in browser').click();
  const visitor = await opened;
  await visitor.getByRole('heading', { name: 'Summer party' }).waitFor();
  const withoutPass = "fetch('/', { credentials: 'omit' }).then(({ status }) => status)";
  expect(await visitor.evaluate(withoutPass)).toBe(403);
  await visitor.close();

  await sidebar.getByText('Can you publish a page?').click();
  const text = `It is [your diary](${new URL(visitor.url()).origin}/).`;
  await person.device.control('answers', [{ text }]);
  await person.say('Where is it?');
  await person.page.getByRole('link', { name: 'your diary' }).click();
  const panel = person.page.getByRole('region', { name: 'Panel' });
  await panel.getByRole('tab', { name: 'Garden party' }).waitFor();
}, 90_000);
