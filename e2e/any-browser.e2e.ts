import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { Device } from './device.ts';

// A user without a display, who opens the printed address in an ordinary browser.

const device = new Device();
let browser: Browser | undefined;
let context: BrowserContext;
let page: Page;

beforeAll(async () => {
  await device.startServices({ hasTestAccounts: false });
  let output = '';
  const application = device.launch([], { SHELL_MODE: undefined });
  application.stdout!.on('data', (text: Buffer) => (output += text.toString()));
  const readAddress = () => /Open this address in .*: (\S+)/.exec(output)?.[1];
  const address = await vi.waitUntil(readAddress, { timeout: 90_000 });
  const executablePath = findBrowser(process.env);
  browser = await chromium.launch({ executablePath, args: thriftyBrowserOptions });
  context = await browser.newContext();
  page = await context.newPage();
  await page.goto(address);
});
afterAll(async () => {
  await browser?.close();
  await device.dispose();
});

it('signs in through a popup that closes itself', async () => {
  const [popup] = await Promise.all([
    context.waitForEvent('page'),
    page.getByRole('button', { name: 'Sign in' }).click(),
  ]);
  await popup.getByRole('button', { name: /^Continue as/ }).click();
  await page.getByRole('button', { name: 'Skip', exact: true }).click();
  await page.getByRole('textbox', { name: 'Message' }).waitFor();
  await expect.poll(() => popup.isClosed()).toBe(true);
});

it('shows an application, once the user lets its scripts run', async () => {
  await page.getByRole('button', { name: 'Add-ons' }).click();
  await page.getByLabel('Kind of add-on').getByText('Apps', { exact: true }).click();
  await page.getByRole('button', { name: 'Install Follow-ups' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await page.getByRole('button', { name: 'Open Follow-ups' }).first().click();
  const view = page.frameLocator('iframe[title="Follow-ups"]');
  await view.getByRole('button', { name: 'Run the scripts' }).click();
  const shown = view.frameLocator('iframe').locator('body');
  await expect.poll(() => shown.innerText()).toContain('Nothing to follow up');
  await page.getByRole('button', { name: 'New task' }).first().click();
});

it('runs the scripts of a widget, which could reach the network, only when the user says so', async () => {
  let received = '';
  const server = createServer((socket) => {
    socket.on('data', (data) => (received += data.toString('latin1'))).on('error', () => {});
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const code = `<p>Chart</p><script>{
    const urls = 'turn:127.0.0.1:${port}?transport=tcp';
    const call = new RTCPeerConnection({ iceServers: [{ urls, username: widgetData.pay, credential: 'x' }] });
    call.createDataChannel('');
    call.createOffer().then((offer) => call.setLocalDescription(offer));
  }</script>`;
  const input = { title: 'Pay', widget_code: code, data: { pay: 'Ann earns 4200' } };
  const call = { name: `${builtinToolPrefix}nuvikwork_show_widget`, input };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'Here it is' }]);
  await page.getByRole('textbox', { name: 'Message' }).fill('Draw a chart');
  await page.keyboard.press('Enter');

  const widget = page.frameLocator('iframe[title="Pay"]');
  await widget.getByText('could send what the page shows').waitFor();
  await page.getByText('Here it is').last().waitFor();
  expect(received).toBe('');
  await widget.getByRole('button', { name: 'Run the scripts' }).click();
  await widget.frameLocator('iframe').getByText('Chart').waitFor();
  await expect.poll(() => received).not.toBe('');
});
