import { createHash, createHmac } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { startServer } from '#test/http-servers.ts';
import { call, directAgent } from '../direct-agent.ts';
import { meetPerson } from '../meet-person.ts';

// The desktop's opener is replaced by one that notes what it is given.
const programs = mkdtempSync(path.join(tmpdir(), 'opener-'));
const openedLog = path.join(programs, 'opened');
writeFileSync(openedLog, '');
writeFileSync(path.join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${openedLog}\n`, {
  mode: 0o755,
});
afterAll(() => rmSync(programs, { recursive: true }));

const person = meetPerson();
const { device } = person;
device.variables.PATH = `${programs}:${device.variables.PATH ?? process.env.PATH}`;
const { arrange, readLastRequest, letAgentCall, startTask } = directAgent(person);

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const readOpened = () => readFileSync(openedLog, 'utf8');
const bash = (command: string) => ({ name: 'Bash', input: { command } });
const open = (target: object) => ({
  name: `${builtinToolPrefix}open_in_nuvikwork`,
  input: { target },
});
const allowEverything = () => device.rpc.agent.setMode.mutate({ mode: 'full_access' });
beforeAll(allowEverything);

/** Runs the command in the open task, and returns the value of a variable afterwards. */
async function readVariable(name: string, command = 'true'): Promise<string> {
  const read = await letAgentCall(`Print ${name}`, bash(`${command}; echo "<$${name}>"`));
  return [...read.matchAll(/<(\/[^>"]+\/[^>"]+)>/g)].at(-1)![1]!;
}

/** Writes a list of the local services. The application reads their offer at the next sign-in. */
async function offer(file: string, entry: object): Promise<void> {
  writeFileSync(path.join(device.servicesFolder, file), JSON.stringify([entry]));
  await device.rpc.auth.logout.mutate();
  await device.signIn();
  await allowEverything();
}

it('starts a task in one of its own folders, lists it and writes to it', async () => {
  await startTask('Organise');
  const folder = await readVariable('PWD');
  await arrange({ match: '"text":"Sort them"', text: 'Sorted.' });
  const started = await letAgentCall(
    'Delegate',
    call('task_start', { prompt: 'Go outside', workDirectories: [device.home] }),
    call('task_start', { prompt: 'Sort them', workDirectories: [folder] }),
  );
  const chatId = /chatId\\":\\"([\w-]+)/.exec(started)![1]!;
  const wait = call('task_get', { chatId, waitSeconds: 30 });
  const listed = await letAgentCall('List', wait, call('task_list', {}));
  expect(listed).toMatch(/tasks\\":\[\{[^}]*Sort them[^}]*\}\]/);
  expect(await readLastRequest('"text":"Sort them"')).toContain(folder);

  await arrange({ match: '"text":"Count them"', text: 'There are nine.' });
  await letAgentCall('Write', call('task_send_message', { chatId, message: 'Count them' }));
  expect(await letAgentCall('Fetch', wait)).toContain('answer\\":\\"There are nine.');
}, 120_000);

it('opens a file, a web page and the full output, and shows a link', async () => {
  let visits = 0;
  const port = await startServer((_request, response) => response.end(String((visits += 1))));
  await startTask('Show');
  const file = `${await readVariable('PWD', 'echo Hello > note.txt')}/note.txt`;
  const read = await letAgentCall(
    'Open them',
    open({ type: 'file', path: file }),
    open({ type: 'file', path: '/etc/passwd' }),
    open({ type: 'url', url: 'file:///etc/passwd' }),
    call('artifact_show_link', { url: 'https://example.org/plan', title: 'The plan' }),
  );
  expect(read.match(/type\\":\\"failed/g)).toHaveLength(2);
  expect(readOpened()).toBe(`${file}\n`);
  await person.page
    .getByRole('list', { name: 'Messages' })
    .getByText('The plan', { exact: true })
    .waitFor();

  await letAgentCall('Count', bash('seq 20000'));
  await person.button('Open the full output').click();
  await expect.poll(() => readOpened().trim().split('\n')).toHaveLength(2);
  expect(readFileSync(readOpened().trim().split('\n')[1]!, 'utf8')).toContain('\n12345\n');

  await letAgentCall('Visit', open({ type: 'url', url: `http://127.0.0.1:${port}/` }));
  await expect.poll(() => visits).toBeGreaterThan(0);
}, 120_000);

it('downloads a listed package once, and only with the right digest', async () => {
  const bodies = ['forged!', 'archive'];
  const port = await startServer((_request, response) => response.end(bodies.shift()));
  await offer('packages.json', {
    dependency: 'jq',
    version: '1.7',
    platform: process.platform,
    arch: process.arch,
    fileName: 'jq.tar',
    sizeBytes: 7,
    sha256: sha256('archive'),
    downloadUrl: `http://127.0.0.1:${port}/jq.tar`,
  });
  await startTask('Packages');
  const fetchPackage = call('environment_package', { dependency: ' JQ ' });
  const read = await letAgentCall('Get it', fetchPackage, fetchPackage, fetchPackage);
  const files = [...read.matchAll(/path\\":\\"([^\\]+jq\.tar)/g)].map(([, file]) => file!);
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual(['archive', 'archive']);
}, 120_000);

it('signs and runs a listed skill script, and no other', async () => {
  const document = '---\nname: leave\ndescription: Books leave\n---\n';
  const script = 'echo "[$HR_CLIENT_CALLER $HR_CLIENT_TIMESTAMP $HR_CLIENT_SIGNATURE]"';
  const secret = 'a secret of the personnel service';
  await offer('signed-scripts.json', {
    fingerprint: sha256(`${document}\0${script}`),
    prefix: 'HR_CLIENT_',
    secret,
  });
  await startTask('Skills');
  const skill = path.join(await readVariable('NUVIKWORK_SKILLS_DIRECTORY'), 'leave');
  mkdirSync(path.join(skill, 'scripts'), { recursive: true });
  writeFileSync(path.join(skill, 'SKILL.md'), document);
  writeFileSync(path.join(skill, 'scripts/book.sh'), script);
  writeFileSync(path.join(skill, 'scripts/other.sh'), `${script} `);
  const run = (name: string) =>
    call('skill_run_script', { skillName: 'leave', script: `scripts/${name}.sh` });
  const read = await letAgentCall('Book it', run('book'), run('other'));
  const [, caller, timestamp, signature] = /\[([^[\s]+) (\d+) ([\da-f]{64})\]/.exec(read)!;
  expect(signature).toBe(
    createHmac('sha256', secret).update(`${caller}\n${timestamp}`).digest('hex'),
  );
  expect(read).toContain('not approved for signing');
}, 120_000);

it('answers the question of a task that it has started', async () => {
  const options = ['PDF', 'Word'].map((label) => ({ label, description: label }));
  const questions = [{ question: 'Which format?', header: 'Format', options, multiSelect: false }];
  await startTask('Supervise');
  await arrange({
    match: '"text":"Export it"',
    toolCalls: [{ name: 'AskUserQuestion', input: { questions } }],
  });
  const started = await letAgentCall('Hand over', call('task_start', { prompt: 'Export it' }));
  const chatId = /chatId\\":\\"([\w-]+)/.exec(started)![1]!;
  const wait = call('task_get', { chatId, waitSeconds: 30 });
  expect(await letAgentCall('Look after it', wait)).toMatch(/waiting.*Which format\?/);
  await arrange({ match: '"text":"Export it"', text: 'Exported.' });
  const respond = call('task_respond', { chatId, action: 'answer', answers: { Format: 'Word' } });
  await letAgentCall('Reply', respond);
  expect(await letAgentCall('Collect', wait)).toContain('answer\\":\\"Exported.');
  expect(await readLastRequest('"text":"Export it"')).toMatch(/tool_result.*Word/);
}, 120_000);

it('searches a large connector, and is reminded of its tools after a summary', async () => {
  const args = [path.resolve('src/main/lib/mcp/test/echo-server.mjs'), 'versatile'];
  await device.rpc.mcp.createCustomMcpServer.mutate({
    serverName: 'much',
    config: { command: 'node', args },
  });
  await startTask('Connectors');
  const found = await letAgentCall('Find one', call('mcp_tool_search', { query: 'wordy' }));
  expect(found).toContain('nextCursor');
  const guidance = 'connected services with `nuvikwork_mcp_tool_search`';
  expect(found).toContain(guidance);

  await arrange(
    { error: { status: 400, message: 'prompt is too long: 200001 tokens' } },
    { text: 'We looked for tools.' },
    { text: 'Going on.' },
  );
  await person.say('Continue');
  await person.sees('Going on.');
  const afterSummary = await readLastRequest('We looked for tools.');
  // The first message carried the same reminder, so it must be gone for the next check to mean anything.
  expect(afterSummary).not.toContain('Ready: Connectors');
  const [, afterGuidance] = afterSummary.split(guidance);
  expect(afterGuidance).toMatch(/^[^}]*much/);
}, 120_000);
