import { chromium } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { Device } from './device.ts';

// A user without a display, who opens the printed address in an ordinary browser.

it('signs in through a popup that closes itself', async () => {
  const device = new Device();
  onTestFinished(() => device.dispose());
  await device.startServices({ hasTestAccounts: false });
  let output = '';
  const application = device.launch([], { SHELL_MODE: undefined });
  application.stdout!.on('data', (text: Buffer) => (output += text.toString()));
  const readAddress = () => /Open this address in a browser: (\S+)/.exec(output)?.[1];
  await expect.poll(readAddress, { timeout: 90_000 }).toBeDefined();

  const browser = await chromium.launch({ executablePath: findBrowser(process.env) });
  onTestFinished(() => browser.close());
  const context = await browser.newContext();
  const page = await context.newPage();
  await page.goto(readAddress()!);
  const [popup] = await Promise.all([
    context.waitForEvent('page'),
    page.getByRole('button', { name: 'Sign in' }).click(),
  ]);
  await popup.getByRole('button', { name: /^Continue as/ }).click();
  await page.getByRole('button', { name: 'Skip', exact: true }).click();
  await page.getByRole('textbox', { name: 'Message' }).waitFor();
  await expect.poll(() => popup.isClosed()).toBe(true);
});
