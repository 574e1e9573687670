import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import {
  type ShownNotification,
  startDesktop,
  type TestDesktop,
} from '#platform/shell/test/desktop.ts';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { Person } from './person.ts';
import { createReport } from './sample-documents.ts';
import { TaskFiles } from './task-files.ts';

// Works on a real X11 desktop, with a tray and a notification service.

const product = 'NuvikWork';
/** Tasks in the background run only in a sandbox. */
const obstacle = await findConfinementObstacle();
const other = 'Other program';

const person = new Person();
const { device } = person;
let desktop: TestDesktop;

const readChatId = (): string | null =>
  new URLSearchParams(person.page.url().split('?').at(-1)).get('chatId');
const readTaskName = async (id: string): Promise<string> =>
  (await device.rpc.chats.get.query({ id }))!.name!;
const newestNotification = (): ShownNotification | undefined => desktop.notifications().at(-1);
const unreadMarks = () => person.page.getByText('new result', { exact: true });

/** Starts a task that answers only after the returned function was called. */
async function startLongTask(question: string, ...answers: object[]): Promise<() => void> {
  const held = holdCommand();
  await device.control('answers', [
    { toolCalls: [{ name: 'Bash', input: { command: held.command } }] },
    ...answers,
  ]);
  await person.startTask(question);
  await held.begun();
  return held.end;
}

/** The browser driver makes the page believe that it always has the focus, so the test tells it the truth. */
async function setFocus(hasFocus: boolean): Promise<void> {
  await person.page.evaluate((value) => {
    document.hasFocus = () => value;
    window.dispatchEvent(new Event(value ? 'focus' : 'blur'));
  }, hasFocus);
}

async function lookAway(): Promise<void> {
  await desktop.openOtherProgram();
  await setFocus(false);
}

/** Waits until the application is in front. */
async function lookBack(): Promise<void> {
  await eventually(() => desktop.focusedWindow()).toContain(product);
  await setFocus(true);
}

beforeAll(async () => {
  desktop = await startDesktop();
  await device.startServices();
  const { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = desktop.environment;
  const variables = { DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR, SHELL_MODE: 'window' };
  device.launch([], variables);
  await device.connect();
  await device.signIn();
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
}, 200_000);
afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return;
  await person.page.screenshot({ path: `dist/failed/${task.name.replaceAll(/\W+/g, '-')}.png` });
});
afterAll(async () => {
  await device.dispose();
  await desktop.stop();
});

it.skipIf(obstacle)('tells of a task in the background like of any other', async () => {
  const { cloudTasks } = device.rpc;
  const { scope } = await cloudTasks.cloudCapabilities.query();
  const nothing = { attachmentIds: [], connectorIds: [], skillIds: [] };
  const message = (text: string) => ({ scope, attemptId: text, text, ...nothing });
  await person.button('New task').first().click();
  await lookAway();
  await device.control('answers', [{ text: 'There are nine shelves.' }]);
  const task = { draftId: 'shelves', draftRevision: 1, ...message('Count the shelves') };
  const { taskId = '' } = await cloudTasks.createTask.mutate(task);
  await eventually(newestNotification).toMatchObject({
    application: product,
    title: 'Count the shelves',
    body: 'Finished',
  });
  await desktop.clickNotification();
  await lookBack();
  await person.sees('There are nine shelves.');

  const count = desktop.notifications().length;
  await device.control('answers', [{ text: 'Still nine.' }]);
  await person.say('Count again');
  await person.sees('Still nine.');
  await lookAway();
  const options = ['Old', 'New'].map((label) => ({ label, description: label }));
  const questions = [{ question: 'Which shelf?', header: 'Shelf', options, multiSelect: false }];
  await device.control('answers', [
    { toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] },
    { text: 'It is empty.' },
  ]);
  await cloudTasks.continueTask.mutate({ taskId, ...message('Look into one of them') });
  await eventually(newestNotification).toMatchObject({ body: 'Needs your answer' });
  expect(desktop.notifications()).toHaveLength(count + 1);
  await desktop.clickNotification();
  await lookBack();
  await person.page.getByRole('radio', { name: 'Old' }).click();
  await person.button('Answer').click();
  await person.sees('It is empty.');
  // The answer can be seen before the task has ended, and the end would mark it while the next journey is elsewhere.
  await person.page.getByRole('button', { name: /^Count the shelves.* background$/ }).waitFor();
});

it('tells of the end of a task while another program is in front, and a click opens it', async () => {
  const finish = await startLongTask('Count the boxes', { text: 'There are twelve boxes.' });
  const chatId = readChatId();
  await person.button('New task').first().click();
  await lookAway();
  finish();
  await eventually(newestNotification).toMatchObject({ application: product, body: 'Finished' });
  expect(newestNotification()?.title).toBe(await readTaskName(chatId!));
  await unreadMarks().waitFor();
  expect(readChatId()).toBeNull();

  await desktop.clickNotification();
  await lookBack();
  await eventually(readChatId).toBe(chatId);
  await person.sees('There are twelve boxes.');
  await unreadMarks().waitFor({ state: 'detached' });
});

it('says nothing of the conversation in view, but tells when it needs an answer from behind', async () => {
  const count = desktop.notifications().length;
  await device.control('answers', [{ text: 'Still twelve.' }]);
  await person.say('Count again');
  await person.sees('Still twelve.');

  const options = ['Red', 'Blue'].map((label) => ({ label, description: label }));
  const questions = [{ question: 'Which colour?', header: 'Colour', options, multiSelect: false }];
  const ask = await startLongTask(
    'Paint the boxes',
    { toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] },
    { text: 'Painted.' },
  );
  await lookAway();
  ask();
  await eventually(newestNotification).toMatchObject({ body: 'Needs your answer' });
  expect(desktop.notifications()).toHaveLength(count + 1);
  await eventually(() => desktop.trayMenu()).toContain('Waiting for you');
  await desktop.clickNotification();
  await lookBack();
  await person.page.getByRole('radio', { name: 'Red' }).click();
  await person.button('Answer').click();
  await person.sees('Painted.');
});

it('keeps the browser from answering the keys in a document, and the links dropped beside it', async () => {
  const { page } = person;
  const files = new TaskFiles(person);
  await files.open('report.docx', await createReport(3, 'Sales rose'));
  const frame = files.panel.locator('iframe[title="report.docx"][aria-busy=false]');
  await frame.click();
  await eventually(() => page.evaluate(() => document.activeElement?.tagName)).toBe('IFRAME');
  const chatId = readChatId();
  const windows = page.context().pages().length;
  await page.evaluate(() => Reflect.set(window, 'isMarked', true));
  await desktop.pressKeys('ctrl+t', 'ctrl+shift+n', 'ctrl+u', 'ctrl+h', 'F1', 'F5');

  const session = await page.context().newCDPSession(page);
  const address = 'http://127.0.0.1:9/';
  const items = ['text/uri-list', 'text/plain'].map((mimeType) => ({ mimeType, data: address }));
  const data = { items, files: [], dragOperationsMask: 19 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 400, y: 300, data });
  }
  // The application's own shortcut for a new task.
  await desktop.pressKeys('ctrl+n');
  await eventually(readChatId).toBeNull();
  expect(page.context().pages()).toHaveLength(windows);
  expect(await page.evaluate(() => Reflect.get(window, 'isMarked'))).toBe(true);
  await page.goBack();
  await eventually(readChatId).toBe(chatId);
});

it('brings a closed window back from the tray, and opens nothing for another identity', async () => {
  await device.rpc.power.setCloseWindowAction.mutate({ action: 'minimize' });
  const chatId = readChatId()!;
  const name = await readTaskName(chatId);
  await person.button('New task').first().click();
  // Otherwise, the driver might let the window close before the application keeps it open.
  const leaveToApplication = (): void => {};
  person.page.on('dialog', leaveToApplication);
  await desktop.run('wmctrl', '-c', product);
  await eventually(() => desktop.run('wmctrl', '-l')).not.toContain(product);
  person.page.off('dialog', leaveToApplication);
  await setFocus(false);
  await eventually(() => desktop.trayMenu()).toContain(name);
  await desktop.chooseFromTray(name);
  await lookBack();
  await eventually(readChatId).toBe(chatId);

  const finish = await startLongTask('Sort the boxes', { text: 'Sorted.' });
  const count = desktop.notifications().length;
  await lookAway();
  finish();
  await eventually(() => desktop.notifications().length).toBe(count + 1);
  await device.signIn('robin');
  // Signing in brings the window to the front.
  await lookBack();
  await lookAway();
  await eventually(() => desktop.trayMenu()).toEqual(['Open window', 'New task', '', 'Quit']);
  await desktop.clickNotification();
  await device.rpc.app.info.query();
  expect(await desktop.focusedWindow()).toBe(other);
  expect(readChatId()).toBeNull();
});
