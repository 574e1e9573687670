import path from 'node:path';
import { expect, it } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const turnedOff = /Connecting your own models is switched off/;

async function openModelSettings(): Promise<void> {
  await person.openFromAccountMenu('Settings');
  await person.page.getByText('Models', { exact: true }).first().click();
}

function setGate(key: string, value: unknown) {
  return person.device.control('configuration', { namespace: 'feature', key, value });
}

function setModule(key: string, value: unknown) {
  return person.device.control('configuration', { namespace: 'client-config', key, value });
}

it("gives pages the account's profile override", async () => {
  const readOverride = () =>
    person.page.evaluate('desktopApi.getProfileOverride().then(({ override }) => override)');
  const homepage = { text: { promptDefault: 'What shall we build?' } };
  const value = { sidebar: { order: ['skills'] }, homepage };
  await setModule('profile', value);
  await expect.poll(readOverride).toMatchObject(value);
  await person.page.getByRole('heading', { name: 'What shall we build?' }).waitFor();
});

it("arranges the sidebar's links as the profile says", async () => {
  const links = person.page.getByRole('button', { name: /^(Scheduled tasks|.*[Pp]ages)$/ });
  const arrange = (sidebar: object) => setModule('profile', { sidebar });
  await arrange({ order: ['pages', 'cron'] });
  await expect.poll(() => links.allInnerTexts()).toEqual(['Published pages', 'Scheduled tasks']);
  await arrange({ visibility: { pages: { visible: false } } });
  await expect.poll(() => links.allInnerTexts()).toEqual(['Scheduled tasks']);
});

it('shows the links that the organisation adds to the account menu', async () => {
  const item = {
    visible: true,
    name: '员工手册',
    nameI18n: { 'zh-CN': '员工手册', en: 'Handbook' },
  };
  const items = [{ ...item, id: 'custom-menu-1', url: 'https://desk.test/', openMode: 'external' }];
  await setModule('profile', { userMenu: { items, links: { helpDocs: 'https://help.test/' } } });
  await expect
    .poll(() => person.device.rpc.industryEditions.listMenuLinks.query())
    .toEqual([
      { name: 'Handbook', url: 'https://desk.test/' },
      { name: 'Help', url: 'https://help.test/' },
    ]);
  await person.button(/^Account/).click();
  await person.page.getByRole('menuitem', { name: 'Handbook' }).waitFor();
  await person.page.keyboard.press('Escape');
});

it('adds the pages of the organisation to the sidebar, and hides what it does not want', async () => {
  const wiki = { kind: 'item', id: 'wiki', name: 'Wiki', icon: 'book', openMode: 'external' };
  await setModule('profile', {
    sidebar: { navigation: { items: [{ ...wiki, url: 'https://wiki.test/' }] } },
    settings: { visibility: { network: { visible: false } } },
  });
  await person.button('More').click();
  await person.page.getByRole('menuitem', { name: 'Wiki' }).waitFor();
  await person.page.keyboard.press('Escape');
  await person.openFromAccountMenu('Settings');
  await person.button('Models').waitFor();
  await person.button('Advanced').click();
  expect(await person.button('Network').count()).toBe(0);
  await setModule('profile', {});
  await person.button('Network').waitFor();
});

it('stops a running connector that the policy forbids, and starts it again once allowed', async () => {
  const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');
  const countServers = () =>
    person.device.processes().filter(({ command }) => command.includes(server)).length;
  await person.openView('Connectors');
  await person.button('Add your own').click();
  await person.page.getByLabel('Name', { exact: true }).fill('Diary');
  await person.page.getByLabel('Command', { exact: true }).fill(`node '${server}'`);
  await person.button('Connect').click();
  await person.sees(/Connected · \d tools/);

  await setModule('connectors', { 'access-policy': { mode: 'deny_all' } });
  await expect.poll(countServers).toBe(0);
  await person.page.getByText(/Connected · \d tools/).waitFor({ state: 'detached' });

  await setModule('connectors', { 'access-policy': { mode: 'allow_all' } });
  await person.sees(/Connected · \d tools/);
  expect(countServers()).toBe(1);
  await person.button('New task').first().click();
});

it("uses the server's name of a model, and withholds a message with a forbidden word", async () => {
  const { device } = person;
  await setModule('sensitive-words', { groups: [{ words: ['Project Heron'] }] });
  await setModule('models', { texts: { en: { 'standard.name': 'House model' } } });
  await expect
    .poll(async () => JSON.stringify(await device.rpc.agent.listModels.query()))
    .toContain('House model');
  await person.startTask('Sum up project heron');
  await person.sees(/Messages that contain “Project Heron” are not allowed/);
  expect(await device.control('requests', { path: '/v1/messages' })).toEqual([]);
});

it('follows a gate in the open window, and remembers it while the service is down', async () => {
  const { device } = person;
  await openModelSettings();
  await person.button('Add a model').waitFor();

  await setGate('allowBYOK', false);
  await person.sees(turnedOff);
  expect(await person.button('Add a model').count()).toBe(0);
  await expectAccessible(person.page, 'models, turned off');

  await setGate('allowBYOK', true);
  await person.button('Add a model').waitFor();

  await setGate('allowBYOK', false);
  await person.sees(turnedOff);
  await device.quit();
  const paths = ['/config/v1/values', '/api/client/v1/config'];
  await device.control(
    'faults',
    paths.map((path) => ({ path, end: 'hang', times: 100 })),
  );
  await device.startApplication();
  await openModelSettings();
  await person.sees(turnedOff);
});
