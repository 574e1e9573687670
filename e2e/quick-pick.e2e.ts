import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { delay } from '#shared/async/abort.ts';
import { startDesktop, type TestDesktop } from '#platform/shell/test/desktop.ts';
import { eventually } from '#test/eventually.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { expectAccessible } from './accessibility.ts';
import { Person } from './person.ts';
import { startWithQuickPick } from './quick-pick-page.ts';
import { SpokenSentence } from './speech.ts';

// Works on a real X11 desktop, because the shortcut has to arrive while another program is in front.

const shortcut = 'ctrl+alt+space';
const other = 'Other program';
const product = 'NuvikWork';

const person = new Person();
const { device } = person;
const speech = new SpokenSentence('please open the report and send it to the office');
let desktop: TestDesktop;
let quickPick: Page;

const line = () => quickPick.getByRole('combobox');
const press = (keys: string) => desktop.pressKeys(keys);
const type = (text: string) => desktop.run('xdotool', 'type', text);

/** Saves a picture of the whole desktop if `SCREENSHOTS` names a folder. */
async function photograph(name: string): Promise<void> {
  const folder = process.env.SCREENSHOTS;
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  await quickPick.screenshot({ path: path.join(folder, `quick-pick-${name}.png`) });
}

async function summon(): Promise<void> {
  await press(shortcut);
  await eventually(() => desktop.focusedWindow()).toBe(product);
}

beforeAll(async () => {
  device.variables.CHROMIUM = speech.createBrowser(thriftyBrowserOptions);
  desktop = await startDesktop();
  quickPick = await startWithQuickPick(device, desktop);
}, 200_000);
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  await quickPick?.screenshot({ path: `dist/failed/${task.name.replaceAll(/\W+/g, '-')}.png` });
});
afterAll(async () => {
  await device.dispose();
  await desktop.stop();
  speech.dispose();
});

test('starts a task from another program', async () => {
  await desktop.openOtherProgram();
  await summon();
  await photograph('empty');
  await type('Write a haiku about rain');
  await eventually(() => line().inputValue()).toBe('Write a haiku about rain');
  await photograph('typed');
  await press('Return');
  await eventually(() => desktop.focusedWindow()).toBe(other);
  await eventually(async () => {
    const [task] = await device.rpc.quickPick.getRecentTasks.query({ limit: 1 });
    return task?.name;
  }).toBe('Write a haiku about rain');
  const [task] = await device.rpc.quickPick.getRecentTasks.query({ limit: 1 });
  const readRoles = async () => {
    const request = { subChatId: task!.latestSubChatId! };
    const { messages } = await device.rpc.chats.listMessages.query(request);
    return messages.map(({ role }) => role);
  };
  await eventually(readRoles).toEqual(['user', 'assistant']);
  expect(await desktop.focusedWindow()).toBe(other);
});

test('asks in the main window about a message that seems to hold a secret', async () => {
  await summon();
  await type('Deploy with the key AKIAIOSFODNN7QWERTYU now');
  await eventually(() => line().inputValue()).toContain('now');
  await press('Return');
  const question = person.page.getByRole('dialog');
  await question.waitFor();
  // The key reaches the window that is in front.
  await eventually(async () => {
    await press('Escape');
    return question.isVisible();
  }).toBe(false);
  await desktop.run('wmctrl', '-a', other);
  await eventually(() => desktop.focusedWindow()).toBe(other);
  await summon();
  await eventually(() => quickPick.getByRole('alert').count()).toBe(1);
  expect(await line().inputValue()).toContain('now');
  await press('ctrl+a');
  await press('BackSpace');
  await press('Escape');
  await eventually(() => desktop.focusedWindow()).toBe(other);
});

test('takes a spoken task', async () => {
  await device.rpc.voice.setServer.mutate({ url: await speech.startServer() });
  await summon();
  await quickPick.getByRole('button', { name: 'Speak instead of typing' }).click();
  await quickPick.getByText('Speak now').waitFor();
  await photograph('speaking');
  await expectAccessible(quickPick, 'speaking to the quick pick');
  await delay(4500);
  await press('Return');
  // On a busy computer the test microphone loses up to 50 ms, which can change a word.
  await eventually(() => line().inputValue()).toMatch(/report|office/);
  expect(await desktop.focusedWindow()).toBe(product);

  speech.isOutOfOrder = true;
  await quickPick.getByRole('button', { name: 'Speak instead of typing' }).click();
  await quickPick.getByText('Speak now').waitFor();
  await delay(3000);
  await press('Return');
  await quickPick.getByRole('button', { name: 'Try again' }).waitFor();
  await press('Return');
  const question = quickPick.getByRole('alertdialog');
  await question.waitFor();
  await photograph('omission');
  await press('Escape');
  await question.waitFor({ state: 'hidden' });
  expect(await desktop.focusedWindow()).toBe(product);
  await quickPick.getByRole('button', { name: 'Close' }).click();
  await press('ctrl+a');
  await press('BackSpace');
  await press('Escape');
  await eventually(() => desktop.focusedWindow()).toBe(other);
});

test('opens a recent task with the arrow keys', async () => {
  await summon();
  await quickPick.getByRole('option', { name: 'Write a haiku about rain' }).waitFor();
  await press('Down');
  await eventually(() => quickPick.getByRole('option', { selected: true }).count()).toBe(1);
  await photograph('recent');
  await expectAccessible(quickPick, 'quick pick');
  await press('Return');
  await person.page.getByRole('list', { name: 'Messages' }).waitFor();
  expect(await person.reads()).toContain('Write a haiku about rain');
  await eventually(() => desktop.focusedWindow()).not.toBe(other);
});

test('keeps the shortcut when the new one is taken', async () => {
  const { setShortcut, getShortcut } = device.rpc.quickPick;
  // openbox switches windows with these keys.
  expect(await setShortcut.mutate({ shortcut: 'alt+tab' })).toEqual({ shortcut, state: 'taken' });
  await desktop.run('wmctrl', '-a', other);
  await eventually(() => desktop.focusedWindow()).toBe(other);
  await summon();
  await press('Escape');

  expect(await setShortcut.mutate({ shortcut: 'ctrl+shift+f9' })).toMatchObject({
    state: 'active',
  });
  await eventually(() => desktop.focusedWindow()).toBe(other);
  await press('ctrl+shift+F9');
  await eventually(() => desktop.focusedWindow()).toBe(product);
  await press('Escape');
  await setShortcut.mutate({ shortcut: 'none' });
  expect(await getShortcut.query()).toEqual({ shortcut: 'ctrl+shift+f9', state: 'off' });
  await setShortcut.mutate({ shortcut });
});

test('closes with Escape, with its shortcut and with a click elsewhere', async () => {
  // While a test drives the pages, the browser pretends that all of them have the focus.
  await quickPick.context().browser()!.close();
  const closings = [
    () => press('Escape'),
    () => press(shortcut),
    () => desktop.run('xdotool', 'mousemove', '1000', '650', 'click', '1'),
    () => press('Escape'),
  ];
  for (const close of closings) {
    await eventually(() => desktop.focusedWindow()).toBe(other);
    await press(shortcut);
    await eventually(() => desktop.focusedWindow()).toBe(product);
    await close();
  }
  await eventually(() => desktop.focusedWindow()).toBe(other);
  expect(device.application.exitCode).toBeNull();
});
