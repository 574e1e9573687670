import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname } from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { expectAccessible } from './accessibility.ts';
import { meetPerson } from './meet-person.ts';
import { wide } from './screen-check.ts';

// A user who lets the sandbox protect their files, so that the agent can be left alone with them.

const person = meetPerson();
const { device } = person;
device.hasAutomaticSandbox = true;

const sandboxNotice = 'Programs that the agent runs can change files only in the folders';
const callTool = (name: string, input: object) => ({ toolCalls: [{ name, input }] });
const bash = (command: string) => callTool('Bash', { command });
const card = (name?: string) => person.page.getByRole('alertdialog', { name });
const inHome = (name: string): string => path.join(device.home, name);

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
}

it('learns what the sandbox does, and switches it off for good and on again in the settings', async () => {
  await person.page.setViewportSize({ width: 800, height: 600 });
  await person.startTask('Compare three printer offers');
  await person.sees(sandboxNotice);
  // A trial click fails if the notice covers the title.
  await person.page.getByRole('heading', { level: 1 }).click({ trial: true });
  await person.page.setViewportSize(wide);
  await person.button('Settings').click();
  await person.page.getByRole('switch', { name: 'Sandbox', checked: true }).click();
  await person.page.getByRole('switch', { name: 'Sandbox', checked: false }).waitFor();
  await device.quit();
  await device.startApplication();
  await person.openSettings('Security');
  await person.page.getByRole('switch', { name: 'Sandbox', checked: false }).click();
  await person.page.getByRole('switch', { name: 'Restrict reading' }).waitFor();
  expect(await person.page.getByText(sandboxNotice).count()).toBe(0);
  expect((await device.rpc.sandbox.getStatus.query()).environment).toBe('vzx');
  await expectAccessible(person.page, 'security');
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
});

it('leaves most of the context window to the work', async () => {
  await device.control('answers', [{ text: 'What can I do for you?' }]);
  await person.startTask('Good morning');
  await person.sees('What can I do for you?');
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { tools?: { name: string }[] };
  }[];
  const body = requests.findLast((request) => request.body.tools)?.body;
  expect(body?.tools?.map(({ name }) => name)).toContain(`${builtinToolPrefix}nk__query`);
  // About four bytes make a token. Whatever comes first is paid for in every task, and small models lose their way in it.
  expect(Buffer.byteLength(JSON.stringify(body)) / 4).toBeLessThan(7000);
});

it('reads what a connector has saved for it without a question', async () => {
  const args = [path.resolve('src/main/lib/mcp/test/echo-server.mjs'), 'writer'];
  const config = { command: 'node', args };
  await device.rpc.mcp.createCustomMcpServer.mutate({ serverName: 'Diary', config });
  await device.control('answers', [
    callTool(`${builtinToolPrefix}Diary__save`, {}),
    { text: 'It is saved' },
  ]);
  await person.startTask('Save the page');
  await person.sees('It is saved');
  const [, file] = / is at (\/[^"\\]+?page 1\.txt)/.exec(await readModelRequests())!;
  await device.control('answers', [
    callTool('Read', { file_path: file }),
    bash(`cat '${file}' | rev`),
    { text: 'I have read it' },
  ]);
  await person.say('What does it say?');
  await person.sees('I have read it');
  const requests = await readModelRequests();
  expect(requests).toContain('Saved text');
  expect(requests).toContain('txet devaS');
});

it('works in the task folder with the document skills, and explains what it refuses', async () => {
  mkdirSync(inHome('.ssh'));
  writeFileSync(inHome('.ssh/id_rsa'), 'PRIVATE-4711');
  writeFileSync(inHome('notes.txt'), 'Public-4711');
  const script = '~/.[a-z]*/skills/xlsx/scripts/xlsx.mjs';
  await device.control('answers', [
    callTool('Skill', { skill: 'xlsx' }),
    bash(`echo '{"sheets":[{"name":"A","rows":[["Stapler","=1000+234"]]}]}' > plan.json`),
    bash(`node ${script} create costs.xlsx < plan.json`),
    bash(`node ${script} read costs.xlsx`),
    bash('touch ~/outside.txt; cat ~/.ssh/id_rsa'),
    callTool('Grep', { pattern: '4711', path: device.home, glob: '**', output_mode: 'content' }),
    callTool('Read', { file_path: inHome('.ssh/id_rsa') }),
    { text: 'Finished' },
  ]);
  await person.startTask('Make a list');
  await person.page.getByRole('alertdialog').getByText('This place is protected').waitFor();
  await person.button('Deny').click();
  await person.sees('Finished');
  const requests = await readModelRequests();
  expect(requests).toMatch(/Stapler\W+1234/);
  expect(requests).toContain('outside.txt is read-only');
  expect(requests).toContain('id_rsa is hidden');
  expect(requests).toContain('Public-4711');
  expect(requests).not.toContain('PRIVATE-4711');
  expect(existsSync(inHome('outside.txt'))).toBe(false);
});

it.for(['docx', 'pptx', 'pdf'])(
  'creates, reads and renders a %s file with its skill',
  { timeout: 120_000 },
  async (format) => {
    const script = (skill: string) => `node ~/.[a-z]*/skills/${skill}/scripts/${skill}.mjs`;
    const convert = `${script(format)} render plan.${format} --to plan.pdf`;
    const canRender = format === 'pdf' || existsSync('/usr/bin/soffice');
    await device.control('answers', [
      callTool('Skill', { skill: format }),
      bash(
        `${script(format)} create plan.${format} <<'END'\n# Plan\n\n## Written in **${format}**\n\n- One\nEND`,
      ),
      bash(`${script(format)} read plan.${format} | tr -d '*'`),
      ...(format !== 'pdf' && canRender ? [bash(convert)] : []),
      ...(canRender ? [bash(`${script('pdf')} render plan.pdf --pages 1`)] : []),
      { text: `Made ${format}` },
    ]);
    await person.startTask('Write a plan');
    await person.page.getByText(`Made ${format}`).waitFor({ timeout: 90_000 });
    const requests = await readModelRequests();
    expect(requests).toContain(`Written in ${format}`);
    expect(requests).toMatch(canRender ? /Page 1 of 1[^]*image\/jpeg/ : format);
  },
);

it('asks before a command reaches a folder outside or a website', async () => {
  await device.rpc.agent.setMode.mutate({ mode: 'request_approval' });
  mkdirSync(inHome('Reports'));
  await device.control('answers', [
    callTool(`${builtinToolPrefix}sandbox_request_access`, {
      path: '~/Reports',
      access: 'write',
      justification: 'May I save the report there?',
    }),
    // Whoever approves a download has seen where it goes, unless the command hides that.
    bash('echo done > ~/Reports/report.txt; curl -sS https://named.invalid/'),
    bash('site=example.invalid; curl -sS "https://$site/"'),
    { text: 'Saved' },
  ]);
  await person.startTask('Save the report');
  await card('Let commands change “Reports”').waitFor();
  await person.button('Approve').click();
  await card().getByText('It can exchange data with named.invalid').waitFor();
  await person.button('Approve').click();
  await card().getByText('site=example.invalid').waitFor();
  await person.button('Approve').click();
  await card('Connect to example.invalid').waitFor();
  await person.button('Deny').click();
  await person.sees('Saved');
  expect(readFileSync(inHome('Reports/report.txt'), 'utf8')).toBe('done\n');
  expect(await readModelRequests()).toContain(
    'The user declined network access to example.invalid',
  );
});

/** Stands for a stranger's name that leads to this computer. */
const ownName = hostname();
const { address } = await lookup(ownName).catch(() => ({ address: '' }));

it.skipIf(!address.startsWith('127.'))(
  'reads no page from this computer, whatever its name',
  async () => {
    let visits = 0;
    const server = createServer((_request, response) => response.end(String((visits += 1))));
    await once(server.listen(0, address).unref(), 'listening');
    const url = `http://${ownName}:${(server.address() as AddressInfo).port}/`;
    await device.control('answers', [callTool('WebFetch', { url }), { text: 'Not read' }]);
    await person.startTask('Read the page');
    await card('Open a web page').waitFor();
    await person.button('Approve').click();
    await person.sees('Not read');
    expect(await readModelRequests()).toContain('is on this computer or its local network');
    expect(visits).toBe(0);
  },
);
