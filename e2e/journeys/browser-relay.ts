import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { type BrowserContext, chromium } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import { startServer } from '#test/http-servers.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

/** Starts the user's own browser, with the extension from the given folder. */
async function openBrowser(profile: string, extension: string): Promise<BrowserContext> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
    headless: false,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: ['--headless=new', `--load-extension=${extension}`, '--no-sandbox'],
    env: { ...process.env, HOME: device.home } as Record<string, string>,
  });
  onTestFinished(() => context.close());
  return context;
}

/** Returns the tool results that the model has received last. */
async function readLastRequest(): Promise<string> {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { messages: unknown[] };
  }[];
  return JSON.stringify(requests.at(-1)?.body.messages.at(-1));
}

it("summarises the page that is open in the user's browser", async () => {
  const { page } = person;
  const port = await startServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' });
    response.end('<title>Harvest</title><h1>Harvest</h1><p>We picked 412 baskets of plums.</p>');
  });
  // The user has Chromium, so the application registers with it.
  const profile = path.join(device.home, '.config/chromium');
  mkdirSync(profile, { recursive: true });

  await person.openView('Connectors');
  await page.getByRole('switch', { name: 'Browser' }).click();
  await person.sees('Add the extension to your browser');
  await person.sees('chrome://extensions');
  const folder = path.join(device.userData, 'browser-extension');
  await person.sees(folder);
  const browser = await openBrowser(profile, folder);
  await person.sees('Connected: Chromium');

  const tab = await browser.newPage();
  await tab.goto(`http://127.0.0.1:${port}/`);
  const read = { name: 'mcp__nk-builtin__Browser__get_page_text', input: {} };
  const summary = 'They picked many plums.';
  await device.control('answers', [{ toolCalls: [read] }, { text: summary }]);
  await person.startTask('What does the page in my browser say?');
  await person.sees(summary);
  expect(await readLastRequest()).toMatch(/We picked 412 baskets of plums/);
  await tab.locator('nuvikwork-indicator').waitFor({ state: 'attached' });

  // The message mentions the tab, so the agent must not read another site there.
  await person.button('New task').first().click();
  await person.composer.fill('Look at @Harv');
  await page.getByRole('option', { name: /Harvest/ }).click();
  await tab.goto(`http://localhost:${port}/`);
  const tabId = await device.rpc.extensionRelay.listTabs
    .query()
    .then((tabs) => tabs.find(({ title }) => title === 'Harvest')?.tabId);
  const again = { ...read, input: { tabId } };
  await device.control('answers', [{ toolCalls: [again] }, { text: 'It has moved.' }]);
  await page.keyboard.press('Enter');
  await person.sees('It has moved.');
  expect(await readLastRequest()).toMatch(/The selected page changed site/);

  // Unlike reading, acting on a page needs the user's approval.
  const reload = { name: 'mcp__nk-builtin__Browser__navigate', input: { url: 'reload', tabId } };
  await device.control('answers', [{ toolCalls: [reload] }, { text: 'It is fresh.' }]);
  await person.startTask('Reload the page');
  await person.button('Approve').click();
  await person.sees('It is fresh.');
  expect(await readLastRequest()).toMatch(/Harvest/);

  // Without a window of its own, the application runs in this browser. Its page is not the agent's to use.
  await tab.goto(`http://app.localhost:${port}/`);
  await device.control('answers', [{ toolCalls: [again] }, { text: 'That is you.' }]);
  await person.startTask('Read the page');
  await person.sees('That is you.');
  expect(await readLastRequest()).toMatch(/shows this application/);

  // The extension's menu starts a task about a page.
  const menu = await browser.newPage();
  await menu.goto(`chrome-extension://${browserExtensionId}/popup/popup.html`);
  await menu.getByText('Connected to NuvikWork').waitFor();
  await menu.evaluate(`chrome.runtime.sendMessage({ type: 'ask', tabId: ${tabId} })`);
  await expect.poll(() => person.composer.inputValue()).toBe('@Harvest ');

  await person.openView('Connectors');
  await page.getByRole('switch', { name: 'Browser' }).click();
  await expect.poll(() => page.getByText('Connected: Chromium').count()).toBe(0);
});
