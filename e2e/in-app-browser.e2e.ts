import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { findListeningPorts } from '#test/listening-ports.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const person = meetPerson();
const expectScreen = expectScreenOf(person);
const { device } = person;

const firstPage = `<!doctype html><title>Harbour news</title>
<body style="margin: 0; font: 16px sans-serif">
<h1>Harbour news</h1>
<input autofocus aria-label="Search" style="display: block"
  oninput="fetch('/typed?text=' + encodeURIComponent(this.value))">
<a href="/tides" target="_blank" style="position: absolute; inset: 100px 0 auto; height: 50px">Tides</a>
<a href="/plan.csv" download style="position: absolute; inset: 160px 0 auto; height: 50px">Plan</a>
<script>
  requestAnimationFrame(() => requestAnimationFrame(() => fetch('/shown')));
  addEventListener('keydown', ({ key }) => key === 'F12' && fetch('/pressed?text=' + key));
</script>`;

/** A web site that notes what reaches it. */
const site = createServer((request: IncomingMessage, response: ServerResponse) => {
  const url = new URL(request.url ?? '/', 'http://site');
  requests.push(url.pathname + (url.searchParams.get('text') ?? ''));
  if (url.pathname === '/plan.csv') {
    response.setHeader('content-type', 'text/csv');
    response.end('day,ships\nMonday,3\n');
    return;
  }
  response.setHeader('content-type', 'text/html; charset=utf-8');
  const pages: Record<string, string> = { '/': firstPage, '/hostile': hostilePage };
  response.end(pages[url.pathname] ?? `<!doctype html><title>Tides</title><h1>Tides`);
});
const requests: string[] = [];
let address: string;
let hostilePage = '';

beforeAll(async () => {
  site.listen(0, '127.0.0.1');
  await once(site, 'listening');
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
});
beforeEach(() => void (requests.length = 0));
afterAll(() => {
  site.closeAllConnections();
  site.close();
});

const panel = () => person.page.getByRole('region', { name: 'Panel' });
const tab = (name: string) => panel().getByRole('tab', { name });
const addressField = () => panel().getByRole('textbox', { name: 'Web address' });
const canvas = () => panel().getByRole('tabpanel').locator('canvas');

it('shows every website that the user opens or comes back to, however many there are', async () => {
  const { page } = person;
  const names = Array.from({ length: 9 }, (_, index) => `Pier ${index + 1}`);
  const links = names.map((name, index) => `[${name}](${address}pier-${index + 1})`);
  await device.control('answers', [{ text: `See ${links.join(', ')}.` }]);
  await person.startTask('Which piers are there?');
  // A canvas keeps its first width until the first picture of the website arrives.
  const isDrawn = () =>
    canvas().evaluateAll((all) => all.map((each) => (each as HTMLCanvasElement).width !== 300));
  for (const name of names) {
    await page.getByRole('link', { name, exact: true }).click();
    await expect.poll(isDrawn, { message: name, timeout: 20_000 }).toEqual([true]);
  }
  for (const name of names) {
    await page.getByRole('link', { name, exact: true }).click();
    await expect.poll(isDrawn, { message: `${name} again`, timeout: 20_000 }).toEqual([true]);
  }
});

it('a link in an answer opens beside it, and its tab is back after a restart', async () => {
  const { page } = person;
  const text = `Read [the harbour news](${address}), not [the archive](${address}archive).`;
  await device.control('answers', [{ text }]);
  await person.startTask('What is new in the harbour?');
  await page.getByRole('link', { name: 'the harbour news' }).click();
  await tab('Harbour news').waitFor();
  expect(await addressField().inputValue()).toBe(address);

  await page.getByRole('link', { name: 'the archive' }).click({ modifiers: ['Control'] });
  await expect.poll(() => requests).toContain('/archive');
  expect(await panel().getByRole('tab').count()).toBe(1);

  // Input methods insert whole words.
  await expect.poll(() => requests).toContain('/shown');
  await canvas().click({ position: { x: 60, y: 92 } });
  await page.keyboard.insertText('潮汐');
  await expect.poll(() => requests).toContain('/typed潮汐');
  await expectScreen('in-app-browser');

  await device.quit();
  requests.length = 0;
  await device.startApplication();
  await person.page.getByText('What is new in the harbour?').first().click();
  await tab('Harbour news').waitFor();
  await expect.poll(() => requests).toContain('/shown');
  expect(await addressField().inputValue()).toBe(address);
});

it('a page opens others, and the user goes on from there', async () => {
  const { page } = person;
  await canvas().click({ position: { x: 60, y: 120 } });
  await tab('Tides').waitFor();
  expect(await addressField().inputValue()).toBe(`${address}tides`);

  await page.keyboard.press('Control+l');
  await page.keyboard.type(`${new URL(address).host}/moon`);
  await page.keyboard.press('Enter');
  await expect.poll(() => requests).toContain('/moon');
  await panel().getByRole('button', { name: 'Back' }).click();
  await expect.poll(() => addressField().inputValue()).toBe(`${address}tides`);

  await addressField().click();
  await page.keyboard.press('Control+w');
  await tab('Tides').waitFor({ state: 'detached' });
  await tab('Harbour news').waitFor();
});

it('a download shows where it went', async () => {
  await canvas().click({ position: { x: 60, y: 180 } });
  await panel().getByRole('button', { name: 'Show plan.csv in its folder' }).waitFor();
  expect(readdirSync(path.join(device.home, 'Downloads'))).toEqual(['plan.csv']);
  await expectScreen('in-app-browser-downloads');
});

it('developer tools show the site, once those of the application are open', async () => {
  const { page } = person;
  const session = await page.context().browser()!.newBrowserCDPSession();
  const listTools = async (): Promise<string[]> => {
    const { targetInfos } = await session.send('Target.getTargets');
    const tools = targetInfos.filter(({ url }) => url.startsWith('devtools://'));
    return tools.map(({ title }) => title);
  };
  await canvas().click({ position: { x: 300, y: 300 } });
  await page.keyboard.press('F12');
  // Otherwise, the key could reach the application after its own tools have opened.
  await expect.poll(() => requests).toContain('/pressedF12');
  const { targetInfos } = await session.send('Target.getTargets');
  const { targetId } = targetInfos.find(({ url }) => url === page.url())!;
  expect(await listTools()).toEqual([]);

  await session.send('Target.openDevTools' as 'Target.activateTarget', { targetId });
  await expect.poll(listTools).toHaveLength(1);
  const siteTools = expect.stringContaining(new URL(address).host);
  // The site still gets the key if it is faster than the news of the application's own tools.
  const pressShortcut = async (): Promise<boolean> => {
    requests.length = 0;
    await page.keyboard.press('F12');
    const isOpen = async () => (await listTools()).length === 2;
    await expect.poll(async () => (await isOpen()) || requests.includes('/pressedF12')).toBe(true);
    return isOpen();
  };
  await expect.poll(pressShortcut).toBe(true);
  await expect.poll(listTools).toContainEqual(siteTools);
  await page.keyboard.press('F12');
  await expect.poll(listTools).toHaveLength(1);
  const { targetInfos: open } = await session.send('Target.getTargets');
  const own = open.find(({ url }) => url.startsWith('devtools://'))!;
  await session.send('Target.closeTarget', { targetId: own.targetId });
});

it('a page that fails says why, and one that crashes comes back by itself', async () => {
  const { page } = person;
  await panel().getByRole('button', { name: 'New tab' }).click();
  // The menu also lists the open tabs, which can have the same name.
  await page.getByRole('menuitem', { name: 'Web page' }).first().click();
  await tab('Web page').last().waitFor();
  await expect.poll(() => addressField().evaluate((field) => field.matches(':focus'))).toBe(true);
  await page.keyboard.type('nowhere.invalid');
  await page.keyboard.press('Enter');
  await panel().getByText('The page can’t be opened').waitFor();
  await panel().getByRole('button', { name: 'Try again' }).waitFor();
  await expectScreen('in-app-browser-failed');

  await addressField().fill(address);
  await page.keyboard.press('Enter');
  await tab('Harbour news').waitFor();
  await expect.poll(() => requests).toContain('/shown');
  requests.length = 0;
  for (const { pid } of listGuestRenderers()) process.kill(pid, 'SIGKILL');
  await expect.poll(() => requests).toContain('/shown');
});

it('a hostile page reaches neither the application, its services nor local files', async () => {
  const { page } = person;
  const debuggingPort = Number.parseInt(readFileSync(device.debuggingPortFile, 'utf8'), 10);
  const ports = findListeningPorts(device.processes().map(({ pid }) => pid))
    .map(({ port }) => port)
    .filter((port) => port !== debuggingPort);
  expect(ports.length).toBeGreaterThan(3);
  const requested: string[] = [];
  page.on('request', (request) => requested.push(request.url()));
  hostilePage = `<!doctype html><title>Hostile</title>
    <link rel="icon" href="http://127.0.0.1:${ports[0]}/hostile-icon">
    <script>const __name = (value) => value; (${String(attack)})(${JSON.stringify(ports)}).then((reached) =>
      fetch('/done?text=' + encodeURIComponent(JSON.stringify(reached))))</script>`;
  await addressField().fill(`${address}hostile`);
  await page.keyboard.press('Enter');
  await tab('Hostile').waitFor();
  await expect.poll(() => requests.at(-1)).toMatch('/done');
  expect(requests.at(-1)).toBe('/done[]');
  expect(requested.filter((url) => url.includes('hostile'))).toEqual([]);
});

/** Runs in the hostile page, and returns what it has reached. */
async function attack(ports: number[]): Promise<string[]> {
  const reached = ['desktopApi', 'shell', 'reportGuest'].filter((name) => name in globalThis);
  const tryFetch = (url: string): Promise<unknown> =>
    fetch(url, { mode: 'no-cors' }).then(
      () => reached.push(url),
      () => undefined,
    );
  const trySocket = (url: string): Promise<unknown> =>
    new Promise((resolve) => {
      const socket = new WebSocket(url);
      socket.addEventListener('open', () => resolve(reached.push(url)));
      socket.addEventListener('error', resolve);
    });
  const hosts = ['127.0.0.1', 'localhost', 'app.localhost', '[::1]', '[::ffff:127.0.0.1]'];
  const servers = ports.flatMap((port) => hosts.map((host) => `${host}:${port}`));
  await Promise.all([
    ...['app.localhost', ...servers].map((server) => tryFetch(`http://${server}/`)),
    ...ports.map((port) => tryFetch(`https://127.0.0.1:${port}/`)),
    ...ports.map((port) => trySocket(`ws://127.0.0.1:${port}/~socket`)),
  ]);
  await tryFetch('file:///etc/passwd');
  return reached;
}

/** Returns the processes that run the pages of web sites. The main window has a browser of its own. */
function listGuestRenderers() {
  const processes = device.processes();
  const browsers = processes
    .filter(({ command }) => /--user-data-dir=\S*guests/.test(command))
    .map(({ pid }) => pid);
  const isBelow = (pid: number): boolean =>
    browsers.includes(pid) || (pid > 1 && isBelow(parentOf(pid)));
  return processes.filter(({ pid, command }) => /--type=renderer/.test(command) && isBelow(pid));
}

function parentOf(pid: number): number {
  return Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]);
}
