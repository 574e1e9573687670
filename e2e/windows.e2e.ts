import { existsSync } from 'node:fs';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { WindowsComputer } from './windows-computer.ts';

// The official Node.js for Windows runs the application under Wine, and a browser on Linux shows it. There is no Git Bash,
// PowerShell or browser for Windows, so commands, the trash and windows are not checked.

// Wine is slow, above all while other tests run.
const step = 300_000;
vi.setConfig({ testTimeout: 3 * step, hookTimeout: step });

// Under CI, a missing Wine is a failure.
const isExpected = existsSync('/usr/bin/wine') || process.env.CI !== undefined;
const computer = new WindowsComputer();

beforeAll(() => isExpected && computer.prepare());
afterAll(() => computer.stop());

it.runIf(isExpected)('does what differs on Windows', async () => {
  const code = await computer.run('node', 'e2e/fixtures/windows-checks.ts');
  expect(code === 0 ? '' : computer.output).toBe('');
});

it.runIf(isExpected)('builds the main process on Windows', async () => {
  const code = await computer.build();
  expect({ code, output: computer.output }).toEqual({ code: 0, output: '' });
});

it.runIf(isExpected)('makes a Word document on Windows, without bash', async () => {
  const npm = String.raw`C:\nodejs\node_modules\npm\bin\npm-cli.js`;
  computer.start('node', npm, 'start');
  const readAddress = () => /Open this address in .*: (\S+)/.exec(computer.output)?.[1];
  await expect.poll(readAddress, { timeout: step }).toBeDefined();

  const browser = await chromium.launch({
    executablePath: findBrowser(process.env),
    args: thriftyBrowserOptions,
  });
  onTestFinished(() => browser.close());
  const context = await browser.newContext();
  context.setDefaultTimeout(step);
  const page = await context.newPage();
  await page.goto(readAddress()!);
  const [popup] = await Promise.all([
    context.waitForEvent('page'),
    page.getByRole('button', { name: 'Sign in' }).click(),
  ]);
  await popup.getByRole('button', { name: /^Continue as/ }).click();
  await page.getByRole('button', { name: 'Skip', exact: true }).click();

  await page.getByRole('textbox', { name: 'Message' }).fill('Write a sample report in Word');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^Approve$/ }).click();
  await page.getByRole('button', { name: 'Show sample-report.docx' }).first().waitFor();
});

it.runIf(isExpected)('quits in order when Ctrl+C is pressed', async () => {
  expect(await computer.interrupt()).toBe(0);
});
