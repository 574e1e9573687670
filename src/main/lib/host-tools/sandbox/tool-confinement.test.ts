import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { readToolAction } from '#main/lib/permissions/tool-action.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { readTool } from '#platform/agent-sdk/tools/read.ts';
import { searchTools } from '#platform/agent-sdk/tools/search.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getVzxDebugNetworkPolicy } from './network/network-policy.ts';
import { writeFiles } from './test/files.ts';
import { createTestSandbox, subChatId } from './test/test-sandbox.ts';

const turn = { subChatId, policy: { executionEnvironment: 'sandbox' } } as GuardedTurn;

function open() {
  const sandbox = createTestSandbox(temporaryDirectory());
  const { home, workspace, tools } = sandbox;
  const toAction = (toolName: string, target: string) => {
    const blockedPath = path.resolve(home, target);
    return readToolAction({
      toolName,
      input: { url: target },
      path: blockedPath,
      blockedPath,
      cwd: workspace,
      directory: workspace,
    });
  };
  const judge = async (toolName: string, target: string) =>
    (await tools.judgeAction(turn, await toAction(toolName, target), workspace)).decision;
  return { ...sandbox, toAction, judge };
}

test.each([
  ['Read', 'Documents/letter.txt', 'allow'],
  ['Read', '.ssh/id_ed25519', 'prompt'],
  ['Grep', '.app', 'prompt'],
  ['Read', '/proc/1/environ', 'forbidden'],
  ['Write', 'Documents/letter.txt', 'default'],
  ['Write', '.bash_profile', 'prompt'],
  ['Edit', '.app/workspace/task/.git/config', 'prompt'],
  ['WebFetch', 'http://127.1:8080/', 'forbidden'],
  ['WebFetch', 'http://192.168.0.1/', 'forbidden'],
  ['WebFetch', 'https://blocked.test/', 'forbidden'],
  ['WebFetch', 'https://asked.test/', 'default'],
])('%s of %s is judged "%s"', async (toolName, target, expected) => {
  const { judge, settings } = open();
  settings.networkPolicy = getVzxDebugNetworkPolicy([{ domain: 'asked.test', action: 'ask' }]);
  expect(await judge(toolName, target)).toBe(expected);
});

test.each([
  ['store/hooks/post-receive', 'prompt'],
  ['half/refs/main', 'prompt'],
  ['.hooks/post-index-change', 'prompt'],
  ['half/notes.txt', 'default'],
  ['notes.txt', 'default'],
])('writing %s, which the user\'s Git may use, is judged "%s"', async (target, expected) => {
  const { judge, workspace } = open();
  writeFiles(workspace, {
    '.git/config': '[core]\n\thooksPath = .hooks\n',
    'store/HEAD': 'ref: refs/heads/main',
    'store/objects/a': '',
    'store/refs/main': '',
    // One more folder would make this a repository.
    'half/HEAD': 'ref: refs/heads/main',
    'half/objects/a': '',
  });
  expect(await judge('Write', path.join(workspace, target))).toBe(expected);
});

test.each([
  ['Read', '.ssh/id_ed25519', 'prompt'],
  ['Grep', '.app', 'prompt'],
  ['Read', 'Documents/letter.txt', 'default'],
  ['Write', '.bash_profile', 'prompt'],
  ['Write', '.app/workspace/task/a.md', 'default'],
  ['Read', '/proc/1/environ', 'forbidden'],
  ['Bash', 'cat HOME/.ssh/id_ed25519', 'prompt'],
  ['Bash', 'cp \'HOME\'/.net"rc" a', 'prompt'],
  ['Bash', 'cd HOME && cat .netrc', 'prompt'],
  ['Bash', 'cd HOME; echo hi >> .bash_profile', 'prompt'],
  ['Bash', 'cd; cat .netrc', 'prompt'],
  ['Bash', 'cd .. && cd ../.. && cat .netrc', 'prompt'],
  ['Bash', 'cat link/id_ed25519', 'prompt'],
  ['Bash', 'grep -r . link', 'prompt'],
  ['Bash', 'grep -r . "notes of Ann"', 'prompt'],
  ['Bash', 'touch MANY; cat link', 'prompt'],
  ['Bash', 'jq .name a.json; cat HOME/Documents/letter.txt > /dev/null', 'default'],
])('without a sandbox, %s of %s is judged "%s"', async (toolName, target, expected) => {
  const { tools, home, workspace } = open();
  vi.stubEnv('HOME', home);
  const many = Array.from({ length: 300 }, (_, index) => `a/${index}`).join(' ');
  for (const link of ['link', 'notes of Ann'])
    symlinkSync(path.join(home, '.ssh'), path.join(workspace, link));
  const file = path.resolve(home, target);
  const action = await readToolAction({
    toolName,
    input: { command: target.replaceAll('HOME', home).replace('MANY', many) },
    ...(toolName !== 'Bash' && { path: file, blockedPath: file }),
    cwd: workspace,
    directory: workspace,
  });
  const local = { subChatId, policy: { executionEnvironment: 'local' } } as GuardedTurn;
  expect((await tools.judgeAction(local, action, workspace)).decision).toBe(expected);
});

test.each([
  ['mkdir HOME/Documents/New && cp notes.txt HOME/Documents/New/', ['Documents']],
  ['cat notes.txt >> HOME/Documents/letter.txt', ['Documents/letter.txt']],
  ['mv HOME/Documents/letter.txt kept.txt', ['Documents']],
])('approving %j opens what it writes to, and nothing else', async (text, opened) => {
  const { tools, home, workspace, run } = open();
  writeFiles(workspace, { 'notes.txt': 'Notes' });
  const command = text.replaceAll('HOME', home);
  const place = { cwd: workspace, directory: workspace };
  const action = await readToolAction({ toolName: 'Bash', input: { command }, turn, ...place });
  const verdict = await tools.judgeAction(turn, action, workspace);
  const access = 'access' in verdict ? verdict.access : undefined;
  const places = opened.map((file) => ({ path: path.join(home, file), access: 'readwrite' }));
  expect(access?.places).toEqual(places);
  expect((await run(command)).exitCode, 'before the approval').not.toBe(0);
  access?.grant();
  expect(await run(command)).toEqual({ exitCode: 0, output: '' });
});

test.each(['cp HOME/Documents/letter.txt .', 'touch /tmp/draft', 'touch HOME/draft'])(
  '%j opens nothing',
  async (text) => {
    const { tools, home, workspace } = open();
    const input = { command: text.replaceAll('HOME', home) };
    const place = { cwd: workspace, directory: workspace };
    const action = await readToolAction({ toolName: 'Bash', input, turn, ...place });
    const verdict = await tools.judgeAction(turn, action, workspace);
    expect(verdict).toMatchObject({ decision: 'default' });
    expect(verdict).not.toHaveProperty('access.places');
  },
);

test('a page of the intranet is left to a command, which reaches it after a question', async () => {
  const { tools, toAction, workspace } = open();
  const page = await toAction('WebFetch', 'http://192.168.0.1/handbook');
  const reason = expect.stringContaining('curl') as string;
  expect(await tools.judgeAction(turn, page, workspace)).toEqual({ decision: 'forbidden', reason });
});

test("a pipe in place of a repository's settings holds up no change of a file", async () => {
  const { judge, workspace } = open();
  mkdirSync(path.join(workspace, 'unpacked/.git'), { recursive: true });
  execFileSync('mkfifo', [path.join(workspace, 'unpacked/.git/config')]);
  expect(await judge('Write', path.join(workspace, 'unpacked/notes.txt'))).toBe('default');
});

test.each([
  ['cat .netrc', 'prompt'],
  ['cat "Library/My keys/login"', 'prompt'],
  ['cd Library && cat "My keys/login"', 'prompt'],
  ['ls -R', 'default'],
  ['cat Documents/letter.txt', 'default'],
])('in a task that works in the home folder, %s is judged "%s"', async (command, expected) => {
  const { tools, home } = open();
  writeFiles(home, { 'Library/My keys/login': 'SECRET' });
  const input = { command };
  const action = await readToolAction({ toolName: 'Bash', input, cwd: home, directory: home });
  const local = { subChatId, policy: { executionEnvironment: 'local' } } as GuardedTurn;
  expect((await tools.judgeAction(local, action, home)).decision).toBe(expected);
});

test('moving keys to the trash asks in every mode', async () => {
  const { tools, home, workspace } = open();
  const action = { kind: 'deletion' as const, paths: ['notes.txt', path.join(home, '.ssh')] };
  expect((await tools.judgeAction(turn, action, workspace)).decision).toBe('prompt');
});

test('commands and file tools share the approvals for a task', async () => {
  const { judge, toAction, tools, settings, requestAccess, getPolicy, network, home, workspace } =
    open();
  settings.answers.push({ approved: true, scope: 'task' });
  await requestAccess({ path: path.join(home, 'Documents'), access: 'write' });
  expect(await judge('Write', 'Documents/new.txt')).toBe('allow');
  tools.noteApproval(turn, await toAction('Write', 'Reports/new.txt'), 'task');
  expect(getPolicy(subChatId, workspace).readwritePaths).toContain(path.join(home, 'Reports'));
  // What the user lets the agent read holds documents, not programs.
  tools.noteApproval(turn, await toAction('Read', 'Letters/old.txt'), 'task');
  expect(await judge('Write', 'Letters/old.txt')).toBe('default');
  tools.noteApproval(turn, await toAction('Read', '.ssh/config'), 'task');
  expect(await judge('Write', '.ssh/config')).toBe('prompt');
  // Whoever lets the agent read a site's pages has not let its commands send files there.
  tools.noteApproval(turn, await toAction('WebFetch', 'https://site.test/page'), 'task');
  expect(network.judge(subChatId, 'site.test')).toBe('ask');
  // A command that may reach a site does not answer for a form that the agent sends there.
  network.approve(subChatId, 'site.test');
  expect(await judge('WebFetch', 'https://site.test/page')).toBe('allow');
  expect(await judge('WebFetch', 'https://site.test/submit?pay=4200')).toBe('default');
});

test('keys stay hidden from the file tools of a task that works in the home folder', async () => {
  const { home, tools } = open();
  const files = new FileAccess(home, {
    fileRestrictions: (cwd) => tools.getFileRestrictions(subChatId, cwd),
  });
  await files.allow(home);
  const call = { id: 'call', signal: new AbortController().signal, parentToolUseId: null };
  const [, grep] = searchTools(files);
  const { content } = await grep!.run({ pattern: 'SECRET|Dear', glob: '**' }, call);
  expect(content).toBe('Documents/letter.txt');
  const read = readTool(files);
  expect(await read.guard({ file_path: '.netrc' })).toEqual({
    path: path.join(home, '.netrc'),
    blockedPath: path.join(home, '.netrc'),
  });
  // The link appears after the guard has passed.
  expect(await read.guard({ file_path: 'late' })).toBeUndefined();
  symlinkSync('.netrc', path.join(home, 'late'));
  await expect(read.run({ file_path: 'late' }, call)).rejects.toThrow('somewhere else');
});
