import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { builtinToolPrefix, safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { surrogatePattern } from '#shared/security/sensitive-checks.ts';
import { expectAccessible } from '../accessibility.ts';
import { listFilesWith } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// A user who gives the agent a key and lets it tidy up, with full access.

const person = meetPerson();
const { device } = person;
const key = 'sk-madeup0123456789abcdefghij';

const callTool = (name: string, input: object) => ({ toolCalls: [{ name, input }] });
const bash = (command: string) => callTool('Bash', { command });
const inHome = (name: string): string => path.join(device.home, name);

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
}

/** Approves the card that asks, in every mode, before a secret goes to a new place. */
async function release(destination: string): Promise<void> {
  const warning = `This sends your protected key to ${destination}.`;
  const card = person.page.getByRole('alertdialog').filter({ hasText: warning });
  await card.getByRole('button', { name: 'Approve' }).click();
}

function createFolder(name: string): string {
  mkdirSync(inHome(name));
  for (let index = 0; index < 60; index++) writeFileSync(inHome(`${name}/${index}.txt`), '');
  return inHome(name);
}

it('keeps a protected key from the model, the databases and the logs, and gives it to the tool', async () => {
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  await device.control('answers', [{ text: 'Noted' }]);
  await person.startTask(`My key is ${key}`);
  await person.sees('This message seems to contain a secret');
  await expectAccessible(person.page, 'secret in a message');
  await person.button('Protect and send').click();
  await person.sees('Noted');
  await person.sees('My key is [Protected secret]');

  const [surrogate] = (await readModelRequests()).match(surrogatePattern)!;
  await device.control('answers', [
    bash(
      `echo ${surrogate} > ~/shell.txt; printf %.9s ${surrogate}; sleep 0.1; cut -c10- ~/shell.txt`,
    ),
    callTool('Write', { file_path: inHome('written.txt'), content: surrogate }),
    callTool('Read', { file_path: inHome('shell.txt') }),
    { text: `Used\n\nIt was ${surrogate}` },
  ]);
  await person.say('Use it');
  await release('this command');
  await person.sees('Used');
  expect(await readModelRequests()).not.toContain(key.slice(9));
  expect(listFilesWith(device.home, key).toSorted()).toEqual([
    inHome('shell.txt'),
    inHome('written.txt'),
  ]);

  await person.sees('It was [Protected secret]');
  await expect.poll(() => person.button('Show secrets').count()).toBe(2);
  await person.button('Show secrets').last().click();
  await person.sees(`It was ${key}`);
  await person.button('Show secrets').click();
  await person.sees(`My key is ${key}`);
});

it('gives the key to a connector and to a sandboxed command, and to nothing else', async () => {
  const [surrogate] = (await readModelRequests()).match(surrogatePattern)!;
  const before = listFilesWith(device.home, key);
  const args = [path.resolve('src/main/lib/mcp/test/echo-server.mjs'), 'writer'];
  await device.rpc.mcp.createCustomMcpServer.mutate({
    serverName: 'Diary',
    config: { command: 'node', args },
  });
  await device.rpc.sandbox.setEnabled.mutate({ enabled: true });
  await device.control('answers', [
    callTool(`${builtinToolPrefix}Diary__measure`, { text: surrogate }),
    callTool(`${builtinToolPrefix}Diary__echo`, { text: surrogate }),
    bash(`export WORD=${surrogate}; echo "Length \${#WORD}, $WORD"; touch ~/${surrogate}`),
    bash('echo "Still $WORD"'),
    { text: 'Passed on' },
  ]);
  await person.say('Pass it on');
  for (const place of ['Diary, measure', 'Diary, echo', 'this command']) await release(place);
  await person.sees('Passed on');
  const requests = await readModelRequests();
  for (const result of [
    `${key.length} characters`,
    `You said: ${surrogate}`,
    `Length ${key.length}, ${surrogate}`,
    `${surrogate} is read-only`,
    `Still ${surrogate}`,
  ]) {
    expect(requests).toContain(result);
  }
  expect(requests).not.toContain(key.slice(9));

  await device.rpc.agent.setMode.mutate({ mode: 'request_approval' });
  await device.control('answers', [
    bash(`curl -sS -H 'X-Key: ${surrogate}' https://example.invalid/`),
    { text: 'Refused' },
  ]);
  await person.say('Call the service');
  await person.button('Approve').click();
  const card = person.page.getByRole('alertdialog', { name: 'Connect to example.invalid' });
  expect(await card.innerText()).toContain(surrogate);
  await person.button('Deny').click();
  await person.sees('Refused');
  expect(listFilesWith(device.home, key)).toEqual(before);
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  await device.rpc.sandbox.setEnabled.mutate({ enabled: false });
});

it('gives a fork its own surrogate for the key', async () => {
  const { chats, security } = device.rpc;
  const [record] = (await security.listProtections.query({ limit: 1, offset: 0 })).records;
  const { subChatId } = record!;
  const { chatId } = (await chats.getSubChat.query({ id: subChatId }))!;
  const { messages } = await chats.listMessages.query({ subChatId });
  const fork = await chats.fork.mutate({ chatId, subChatId, messageId: messages[1]!.id });
  const copy = { subChatId: fork.subChats[0]!.id, messageId: messages[0]!.id };
  expect(JSON.stringify(await security.getMessageDisplay.query(copy))).toContain(key);
});

it('asks about a secret that the agent finds in a file', async () => {
  writeFileSync(inHome('server.txt'), 'password: Tr0ub4dor-and-more');
  await device.control('answers', [bash('cat ~/server.txt'), { text: 'Not shown' }]);
  await person.startTask('Read the server notes');
  await person.button('Withhold').click();
  await person.sees('Not shown');
  const requests = await readModelRequests();
  expect(requests).toContain('Sensitive tool result withheld');
  expect(requests).not.toContain('Tr0ub4dor');
});

it('asks before 60 files are deleted, whichever way', async () => {
  const [old, kept] = [createFolder('old'), createFolder('kept')];
  await device.control('answers', [
    callTool(builtinToolPrefix + safeDeleteToolName, { paths: [old] }),
    { text: 'Tidied' },
  ]);
  await person.startTask('Tidy up');
  await person.sees('Move 61 or more files to the trash');
  await person.button('Approve').click();
  await person.sees('Tidied');
  expect(existsSync(old)).toBe(false);

  await device.rpc.security.updateSettings.mutate({ fileDeleteProtectionEnabled: false });
  await device.control('answers', [bash('cd ~ && rm -r kept'), { text: 'Left alone' }]);
  await person.startTask('Remove the rest');
  await person.sees('Delete 61 or more files permanently');
  await person.button('Deny').click();
  await person.sees('Left alone');
  expect(readdirSync(kept)).toHaveLength(60);
});

it('shows what was protected and approved in the settings', async () => {
  await person.openSettings('Security');
  for (const record of [
    'Kept a secret from the model',
    'Withheld a result',
    'Moved files to the trash',
    'Stopped a permanent deletion',
  ]) {
    await person.sees(record);
  }
  await expectAccessible(person.page, 'security history');
  await person.page.getByRole('tab', { name: 'Approvals' }).click();
  const approved = person.page.getByRole('listitem').filter({ hasText: 'You approved' });
  expect(await approved.first().innerText()).toMatch(/old\s+High risk/);
});
