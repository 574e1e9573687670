import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { Accounts } from '#services/local-backend/sign-in/accounts.ts';
import { createMappedFetch } from '#services/local-backend/test-backend.ts';
import { SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const apiKey = 'plum-0123456789-secret';

/** Starts a Chat Completions server that writes titles by itself and gives the queued answers otherwise. */
async function startServer() {
  const answers: Answer[] = [];
  const titles = ['Fruit inventory', 'Second harvest'];
  const answer = ({ body, text }: { body: Record<string, unknown>; text: string }): Answer => {
    if (body.tools) return answers.shift() ?? { status: 400, error: 'No answer is queued' };
    return { text: text.includes('Reply with the word OK') ? 'OK' : titles.shift() };
  };
  const script = Array.from({ length: 30 }, () => answer);
  return { ...(await startModelServer(script, { formats: ['openai'], apiKey })), answers };
}

/** Checks the screen in both themes. With SCREENSHOTS set to a folder, it also saves pictures there. */
async function expectScreen(name: string): Promise<void> {
  const { page } = person;
  const folder = process.env.SCREENSHOTS;
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.emulateMedia({ colorScheme });
    await page.evaluate(() => new Promise(requestAnimationFrame));
    await expectAccessible(page, `${name}, ${colorScheme}`);
    if (folder) await page.screenshot({ path: path.join(folder, `${name}-${colorScheme}.png`) });
  }
}

function findFilesWithKey(directory: string): string[] {
  return readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => path.join(parentPath, name))
    .filter((file) => {
      const bytes = readFileSync(file);
      return bytes.includes(apiKey) || bytes.includes(apiKey, 0, 'utf16le');
    });
}

it('connects a Chat Completions server in the window and works with it, also after a restart', async () => {
  const { device } = person;
  const server = await startServer();
  const field = (name: string) => person.page.getByRole('dialog').getByLabel(name, { exact: true });
  const askWithTool = async (question: string, text: string, title: string): Promise<void> => {
    server.answers.push({ calls: [{ name: 'Glob', input: { pattern: '*.csv' } }] }, { text });
    await person.startTask(question);
    await person.sees(text);
    await person.page.getByRole('navigation', { name: 'Sidebar' }).getByText(title).waitFor();
    expect(server.received.findLast(({ body }) => body.tools)?.text).toContain('"role":"tool"');
  };

  await person.button('Connect a model for real work').click();
  await field('Provider').click();
  await person.page.getByRole('option', { name: 'Another server' }).click();
  await field('Address').fill(server.baseUrl);
  await field('API key').fill('not-the-key');
  await field('Model').fill('served');
  await person.sees('The API key was not accepted.');
  await person.button('Save').click();
  await person.sees(/refused access.*Incorrect API key/);
  await expectScreen('model-dialog');
  await field('API key').fill(apiKey);
  await field('Model').focus();
  await person.sees('The server offers 1 model');
  await person.button('Save').click();
  await person.button(/^Model.*served/).waitFor();
  await askWithTool('Which tables are here?', 'There are no tables.', 'Fruit inventory');

  await device.quit();
  await device.startApplication();
  await askWithTool('And now?', 'There are still none.', 'Second harvest');

  server.answers.push({ status: 402, error: 'Please top up your wallet' });
  await person.say('Look again');
  await person.sees('Your model provider’s account is out of credit');
  await person.sees('Please top up your wallet');
  await expectScreen('model-failure');
  await person.button('Model settings').click();
  await person.button('Edit served').click();
  expect(await field('API key').inputValue()).toBe('');
  await person.page.getByRole('switch', { name: 'Reasoning' }).click();
  await person.page.getByRole('switch', { name: 'Also for tasks in the background' }).click();
  await person.button('Save').click();
  await person.sees('Thinking effort');
  await expectScreen('model-settings');

  const { rpc } = device;
  const records = await Promise.all([rpc.customModels.list.query(), rpc.agent.listModels.query()]);
  expect(JSON.stringify(records) + (await person.page.content())).not.toContain(apiKey);
  const background = path.join(device.servicesFolder, 'background-models.json');
  await eventually(() => readFileSync(background, 'utf8')).toContain(apiKey);

  if (!(await findConfinementObstacle())) await quitDuringBackgroundTask(server.answers);
  else await device.quit();
  expect([device.home, device.temporary].flatMap(findFilesWithKey)).toEqual([]);

  await device.startApplication();
  await person.openSettings('Models');
  await person.button('Remove served').click();
  await person.button('Remove').click();
  await person.sees('You are using the practice model');
  expect(readFileSync(background, 'utf8')).not.toContain(apiKey);
}, 180_000);

/** Closes the window while the model works on a task in the background, and stops that. */
async function quitDuringBackgroundTask(answers: Answer[]): Promise<void> {
  const { device, page } = person;
  const folder = device.servicesFolder;
  const accounts = new Accounts({ folder, localName: 'Alex', accessTokenSeconds: 600 });
  const { accessToken } = accounts.signIn(accounts.identities[0]);
  const call = async (method: string, target: string, body?: object) => {
    const headers = { authorization: `Bearer ${accessToken}`, 'idempotency-key': 'one' };
    const request = { method, headers, body: JSON.stringify(body) };
    const answer = await createMappedFetch(device.addressMap)(serviceOrigins.api + target, request);
    return (await answer.json()) as Record<string, unknown>;
  };
  answers.push({ calls: [{ name: 'Bash', input: { command: 'echo > begun; sleep 600' } }] });
  const prompt = [{ type: 'text', text: 'Sort the boxes' }];
  const id = String((await call('POST', SESSIONS_PATH, { prompt })).session_id);
  await eventually(() => existsSync(path.join(folder, 'tasks', id, 'work/begun'))).toBe(true);
  // Otherwise, the driver would let the window close before the application asks.
  page.on('dialog', () => {});
  await page.close({ runBeforeUnload: true });
  await person.sees('Tasks in the background go on after you quit.');
  const ended = once(device.application, 'exit');
  await person.button('Stop them and quit').click();
  await ended;
  expect(await call('GET', `${SESSIONS_PATH}/${id}`)).toMatchObject({ session_status: 'idle' });
}
