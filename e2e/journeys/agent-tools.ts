import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { beforeAll, expect, it } from 'vitest';
import { createPdf } from '#platform/agent-sdk/test/pdf-document.ts';
import { holdCommand } from '#test/held-command.ts';
import { startServer } from '#test/http-servers.ts';
import { expectAccessible } from '../accessibility.ts';
import { call, directAgent } from '../direct-agent.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

const { arrange, readLastRequest, letAgentCall, startTask } = directAgent(person);

async function check(name: string): Promise<void> {
  await expectAccessible(person.page, name);
  const folder = process.env.SCREENSHOTS;
  if (folder) await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
}

const allowEverything = () => device.rpc.agent.setMode.mutate({ mode: 'full_access' });
beforeAll(allowEverything);

it('searches the web once a server is set, unless the organisation forbids it', async () => {
  const port = await startServer((_request, response) => {
    const results = [
      { url: 'https://example.org/rates', title: 'Rates today', content: 'Up by 2 %' },
    ];
    response.end(JSON.stringify({ results }));
  });
  await startTask('Hello');
  expect(await readLastRequest('Hello')).not.toMatch(/nuvikwork_web_search|nuvikwork_media_read/);

  await person.openSettings('Web search');
  await person.page.getByRole('combobox', { name: 'Search service' }).click();
  await person.page.getByRole('option', { name: 'SearXNG' }).click();
  await person.page.getByLabel('Server address').fill(`http://127.0.0.1:${port}`);
  await person.button('Test and save').click();
  await person.sees('The agent searches with your SearXNG server.');
  await check('web-search-settings');
  await person.page.keyboard.press('Escape');

  await startTask('Research');
  expect(await letAgentCall('Find rates', call('web_search', { query: 'rates' }))).toContain(
    'Up by 2 %',
  );
  await person.page.getByRole('list', { name: 'Sources' }).getByText('Rates today').waitFor();
  await check('web-search-sources');

  const value = { search: { policy: { webSearch: { enabled: false } } } };
  const setProfile = (profile: object) =>
    device.control('configuration', { namespace: 'client-config', key: 'profile', value: profile });
  await setProfile(value);
  const readOverride = () =>
    person.page.evaluate('desktopApi.getProfileOverride().then(({ override }) => override)');
  await expect.poll(readOverride).toMatchObject(value);
  await startTask('No search');
  expect(await readLastRequest('No search')).not.toContain('nuvikwork_web_search');
  await setProfile({});
});

it('reports the end of a background command while the user goes on, and condenses long output', async () => {
  const held = holdCommand();
  await startTask('Commands');
  const input = { command: held.command, description: 'Build the report', run_in_background: true };
  await letAgentCall('Build it', { name: 'Bash', input });
  const read = await letAgentCall('Count', { name: 'Bash', input: { command: 'seq 20000' } });
  expect(read).toMatch(/characters omitted.*The whole output is in/);
  await person.button('Open the full output').waitFor();

  await arrange({ match: 'Background shell task completed', text: 'The report is built.' });
  held.end();
  await person.sees('Background command finished');
  await person.sees('The report is built.');
  await check('background-command');
});

it('reads the text of a PDF and looks at a scanned page', async () => {
  const file = path.join(device.home, 'invoice.pdf');
  writeFileSync(
    file,
    createPdf(['Invoice 4711 for the consulting work that was done in March', '']),
  );
  await startTask('Documents');
  const read = await letAgentCall('Read it', { name: 'Read', input: { file_path: file } });
  expect(read).toMatch(/Invoice 4711.*Page 2 of 2, see picture 1.*image\//);
});

it('gets a further folder from the user, and the window shows the permissions that apply', async () => {
  mkdirSync(path.join(device.home, 'Documents/Invoices'), { recursive: true });
  await startTask('Accounts');
  await person.sees('Full access');
  await device.rpc.agent.setMode.mutate({ mode: 'request_approval' });
  await person.sees('Ask first');
  await allowEverything();
  await person.button('Attach files and more').click();
  await person.page.getByRole('menuitem', { name: 'Add folder' }).click();
  await person.page.getByRole('option', { name: 'Invoices' }).click();
  await person.button('Choose').click();
  await person.sees('The agent can now use the folder “Invoices”.');
  await arrange({ text: 'Added up.' });
  await person.say('Add them up');
  await person.sees('Added up.');
  expect(await readLastRequest('Add them up')).toMatch(/authorized directories[^<]*\/Invoices/);
});

it("starts a task, reads its answer, cancels another, and cannot touch another identity's", async () => {
  const start = async (prompt: string, answer: object): Promise<string> => {
    await arrange({ match: `"text":"${prompt}"`, ...answer });
    const read = await letAgentCall(`Delegate: ${prompt}`, call('task_start', { prompt }));
    return [...read.matchAll(/chatId\\":\\"([\w-]+)/g)].at(-1)![1]!;
  };
  await startTask('Organise');
  const second = await start('Add the numbers', { text: 'The sum is 42.' });
  const detail = await letAgentCall(
    'Fetch it',
    call('task_get', { chatId: second, waitSeconds: 30 }),
  );
  expect(detail).toMatch(/status\\":\\"completed.*answer\\":\\"The sum is 42/);
  const third = await start('Think for ever', { text: 'Thinking', end: 'hang' });
  const cancel = call('task_cancel', { chatId: third });
  expect(await letAgentCall('Stop it', cancel)).toContain('Task cancelled successfully');
  await check('child-tasks');
  await person.button('Open task: Think for ever').click();
  await person.page
    .getByRole('article', { name: 'You' })
    .getByText('Think for ever', { exact: true })
    .waitFor();

  await device.rpc.auth.logout.mutate();
  await device.signIn('local-harbour');
  await allowEverything();
  await startTask('Snoop');
  const calls = [
    call('task_get', { chatId: second }),
    call('task_send_message', { chatId: second, message: 'Hi' }),
    cancel,
  ];
  const refused = await letAgentCall('Try them', ...calls);
  expect(refused.match(/Task not found/g)).toHaveLength(3);
  expect(refused).not.toContain('The sum');
}, 120_000);

it("has the user's model look at media, and shows the ends of long output", async () => {
  const settings = 'NUVIKWORK_MODEL_URL=http://127.0.0.1:9\nNUVIKWORK_MODEL_NAME=own\n';
  mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
  appendFileSync(path.join(device.home, '.zevudazevud', '.env'), settings);
  await device.rpc.settings.refreshModels.mutate();
  await startTask('Pictures');
  const made = await letAgentCall('Name the folder', {
    name: 'Bash',
    input: { command: 'echo "<$PWD>"' },
  });
  const files = [`${/"<(\/[^>]+)>/.exec(made)?.[1]}/a.png`];
  const create = { width: 30, height: 30, channels: 3, background: 'red' } as const;
  await sharp({ create }).toFile(files[0]!);
  await arrange({ match: '"media_type":"image/png"', text: 'A red square.' });
  const count = { name: 'Bash', input: { command: 'seq 20000' } };
  await arrange(
    {
      match: 'Look and count',
      toolCalls: [call('media_read', { files, prompt: 'What is it?' }), count],
    },
    { match: 'Look and count', text: 'Seen.' },
  );
  await person.say('Look and count');
  await person.sees('Seen.');
  expect(await readLastRequest('Look and count')).toMatch(/A red square.*19999\\n20000/);
});
