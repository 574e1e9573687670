import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const expectScreen = expectScreenOf(person);
const { device } = person;

const frame = `<script>
  const tries = [() => window.nkBridge, () => parent.nkBridge, () => window.desktopApi];
  const found = tries.filter((find) => { try { return find() } catch { return false } });
  parent.postMessage('frame ' + found.length, '*')</script>`;
const page = `<!doctype html><title>Harbour</title><script>
  const report = (text) => fetch('/reached?by=' + encodeURIComponent(text));
  addEventListener('message', ({ data }) => report(data));
  addEventListener('click', () => open('/sign-in', 'sign-in', 'width=400,height=400'));
  nkBridge.on('page.sessionRefreshed', () => report('signed in again'));
  nkBridge.invoke('skill.list').then(({ installedSkills }) => report('page ' + typeof installedSkills));
  </script><iframe sandbox="allow-scripts" srcdoc="${frame}"></iframe>`;

/** A web application that reports what it can reach, and what a frame of another origin inside it can reach. */
const site = createServer((request, response) => {
  const url = new URL(request.url ?? '/', 'http://site');
  if (url.pathname === '/reached') reached.push(url.searchParams.get('by') ?? '');
  else response.setHeader('set-cookie', `session=${++lastSession}`);
  response.setHeader('content-type', 'text/html; charset=utf-8');
  response.end(page);
});
const port = (): number => (site.address() as AddressInfo).port;
const reached: string[] = [];
let lastSession = 0;

beforeAll(async () => {
  site.listen(0, '127.0.0.1');
  await once(site, 'listening');
});
afterAll(() => {
  site.closeAllConnections();
  site.close();
});

const configure = (apps: Record<string, string>): Promise<unknown> => {
  const items = Object.entries(apps).map(([name, url]) => {
    const route = name.toLowerCase().replaceAll(' ', '-');
    const embeddedApp = { route, web: { kind: 'online', url } };
    return { kind: 'item', id: route, name, icon: 'globe', embeddedApp };
  });
  return device.control('configuration', {
    namespace: 'client-config',
    key: 'navigation',
    value: items.length > 0 ? { items } : null,
  });
};
const view = () => person.page.getByRole('main').locator('canvas');

it('a configured web application lists skills, and installs one only if the user agrees', async () => {
  const { page } = person;
  await configure({
    'Skill library': 'https://skills.nuvikwork.test/',
    Harbour: `http://localhost:${port()}/`,
  });
  await person.openView('Skill library');
  await page.getByRole('heading', { name: 'Skill library' }).waitFor();

  const question = page.getByRole('alertdialog', { name: /Skill library wants to install/ });
  // The first button of the page installs the first skill that it recommends.
  const askToInstall = () =>
    vi.waitFor(
      async () => {
        await view().click({ position: { x: 5, y: 5 } });
        await page.keyboard.press('Tab');
        await page.keyboard.press('Enter');
        await question.waitFor({ timeout: 5000 });
      },
      { timeout: 60_000 },
    );
  await askToInstall();
  await expectScreen('embedded-app-question');
  const title = await question.getByRole('heading').textContent();
  const [, skill] = /“(.+)”/.exec(title ?? '') ?? [];
  const listSkills = async (): Promise<string[]> =>
    (await device.rpc.skills.list.query()).map(({ folderName }) => folderName);
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(await listSkills()).not.toContain(skill);
  await askToInstall();
  await question.getByRole('button', { name: 'Install' }).click();
  await expect.poll(listSkills).toContain(skill);
});

it('a frame inside the application can do nothing', async () => {
  await person.openView('Harbour');
  await expect.poll(() => reached.toSorted()).toEqual(['frame 0', 'page object']);
});

it('names the site of a window that the application opens, until the user closes it', async () => {
  const main = person.page.getByRole('main');
  const close = main.getByRole('button', { name: 'Close', exact: true });
  await vi.waitFor(
    async () => {
      // Beside the frame.
      await view().click({ position: { x: 400, y: 300 } });
      await close.waitFor({ timeout: 5000 });
    },
    { timeout: 60_000 },
  );
  await expect.poll(() => main.getByText(`localhost:${port()}`).count()).toBe(1);
  await close.click();
  await close.waitFor({ state: 'detached' });
});

it('keeps an application signed in, until it is no longer configured', async () => {
  const params = { routes: ['harbour'], cookieNames: ['session'], maxIntervalHours: 24 };
  await device.control('configuration', {
    namespace: 'client-config',
    key: 'profile',
    value: { embeddedApps: { policy: { sessionRefresh: { id: 'reload', params } } } },
  });
  await expect.poll(() => reached).toContain('signed in again');
  await configure({});
  await person.sees('This page was closed');
  const readLinks = async () => (await device.rpc.industryEditions.getWindowLayout.query()).links;
  await expect.poll(readLinks).toEqual([]);
});
