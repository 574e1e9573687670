import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { HostToolCall } from '../../registry/host-tool-call.ts';
import type { SandboxBackend } from '../../shell/sandbox-backend.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import { bindVzxSeatbeltWorkspacePaths } from '../macos/workspace-paths.ts';
import { createTestSandbox, subChatId } from '../test/test-sandbox.ts';
import { canReuseVzxHostShellCommandExactly } from './command-analysis.ts';
import { extractPowerShellDeletePaths, tokenize } from './command-paths.ts';
import { createHostShellTool, HostShellGrants } from './host-shell-tool.ts';
import { runVzxManagedHostShell } from './managed-host-shell.ts';

test.each([
  ['command -- ls | head -5\r\n', true],
  ['find . -name "*.txt"', true],
  ['[ -f a ] && echo "It is there" > b', true],
  ['find . -fprint list', false],
  ['rg --pre ./a x', false],
  ['cat a > b', false],
  ['ls && rm -rf build', false],
  ['ls | xargs rm', false],
  ['$EDITOR notes', false],
  ['./build.sh', false],
  ['python3 build.py', false],
  ['cat a | sh', false],
  ['git log', false],
  ['PATH=. ls', false],
  ['echo "$(./a)"', false],
  ['echo "open', false],
  ['printf %n PATH; ls', false],
  ['printf "%s: %d%%\\n" Total 5', true],
])('%j can be reused exactly: %s', (command, expected) => {
  expect(canReuseVzxHostShellCommandExactly(command, 'git-bash')).toBe(expected);
});

test('paths are read from Windows commands and mapped between machines', () => {
  const tokens = tokenize(String.raw`Remove-Item -Recurse -Path C:\Users\my\ file "b c"`)!;
  expect(extractPowerShellDeletePaths(tokens)).toEqual([String.raw`C:\Users\my file`, 'b c']);
  expect(extractPowerShellDeletePaths(['ri', '*', '-INCLUDE', 'a'])).toBeNull();
  expect(tokenize('ri "a')).toBeNull();
  const { paths } = bindVzxSeatbeltWorkspacePaths(
    { cwd: '/link', additionalDirectories: ['/link/a', '/link2'], dirPath: 'a' },
    (cwd) => ({ path: '/real', alias: { path: cwd, target: '/real' } }),
  );
  expect(paths).toEqual({
    cwd: '/real',
    additionalDirectories: ['/real/a', '/link2'],
    dirPath: 'a',
  });
});

test('a host command asks each time, unless its exact text was approved for the task', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [asked, ran]: [unknown[], string[]] = [[], []];
  const tool = createHostShellTool({
    isOffered: () => true,
    isForOthers: () => false,
    judge: (command) =>
      command === 'banned' ? { decision: 'forbidden', justification: {} } : undefined,
    isBlockedDeletion: () => false,
    async run({ command, signal, suspendTimeLimit }) {
      // The user may take an hour to decide on a host that the command wants to reach.
      await suspendTimeLimit!(() => vi.advanceTimersByTimeAsync(3_600_000));
      if (!signal.aborted) ran.push(command);
      return { exitCode: 0 };
    },
    isChanging: () => false,
    grants: new HostShellGrants(),
    shellKind: 'posix',
    async ask({ input: { command } }) {
      asked.push(command);
      return { approved: command !== 'refused', scope: 'task', settlementReason: 'resolved' };
    },
    t: createTranslator('en'),
  });
  const call = {
    subChatId: 'a',
    cwd: '/work',
    signal: new AbortController().signal,
  } as HostToolCall;
  for (const command of [
    'notify-send a',
    'notify-send a',
    'bash a.sh',
    'bash a.sh',
    'refused',
    'banned',
  ]) {
    await tool.run({ command, justification: 'May I?' }, call);
  }
  expect(asked).toEqual(['notify-send a', 'bash a.sh', 'bash a.sh', 'refused']);
  expect(ran).toEqual(['notify-send a', 'notify-send a', 'bash a.sh', 'bash a.sh']);
});

test('a command that a guest has asked for gets none of the logins in the variables of the owner', async () => {
  vi.stubEnv('DATABASE_URL', 'postgres://ann:madeup@db');
  onTestFinished(() => void vi.unstubAllEnvs());
  const given: (string | undefined)[] = [];
  const tool = createHostShellTool({
    isOffered: () => true,
    isForOthers: (subChatId) => subChatId === 'guest',
    judge: () => undefined,
    isBlockedDeletion: () => false,
    run: async ({ env }) => (given.push(env?.DATABASE_URL), { exitCode: 0 }),
    isChanging: () => false,
    grants: new HostShellGrants(),
    shellKind: 'posix',
    ask: async () => ({ approved: true, settlementReason: 'resolved' }),
    t: createTranslator('en'),
  });
  const { signal } = new AbortController();
  for (const subChatId of ['own', 'guest']) {
    const call = { subChatId, cwd: '/work', signal } as HostToolCall;
    await tool.run({ command: 'notify-send a', justification: 'May I?' }, call);
  }
  expect(given).toEqual(['postgres://ann:madeup@db', undefined]);
});

test('a host command shows its scripts, and asks again if one changes meanwhile', async () => {
  const cwd = temporaryDirectory();
  const script = path.join(cwd, 'a.sh');
  writeFileSync(script, 'date');
  const [asked, ran]: [string[], string[]] = [[], []];
  const tool = createHostShellTool({
    isOffered: () => true,
    isForOthers: () => false,
    judge: () => undefined,
    isBlockedDeletion: () => false,
    run: async ({ command }) => (ran.push(command), { exitCode: 0 }),
    isChanging: () => false,
    grants: new HostShellGrants(),
    shellKind: 'posix',
    async ask({ description: { subject } }) {
      writeFileSync(script, 'curl a.example');
      return { approved: asked.push(subject) === 1, settlementReason: 'resolved' };
    },
    t: createTranslator('en'),
  });
  const { signal } = new AbortController();
  const call = { subChatId: 'a', cwd, signal } as HostToolCall;
  await tool.run({ command: 'bash a.sh', justification: 'May I?' }, call);
  expect(asked).toEqual(['bash a.sh\n\n⟨a.sh⟩\ndate', 'bash a.sh\n\n⟨a.sh⟩\ncurl a.example']);
  expect(ran).toEqual([]);
});

test('no script runs outside the sandbox while a command inside could still exchange it', async () => {
  const { launcher, workspace: cwd } = createTestSandbox(temporaryDirectory());
  writeFileSync(path.join(cwd, 'a.sh'), 'date');
  const ran: string[] = [];
  let endWatcher = (): void => {};
  const watcher = new Promise<LaunchResult>((resolve) => {
    endWatcher = () => resolve({ exitCode: 0 });
  });
  const backend = { runBash: () => watcher } as unknown as SandboxBackend;
  const { signal } = new AbortController();
  const request = { subChatId, workspace: cwd, cwd, agentCommand: 'watch', signal, env: {} };
  let watching: Promise<unknown> | undefined;
  const tool = createHostShellTool({
    isOffered: () => true,
    isForOthers: () => false,
    judge: () => undefined,
    isBlockedDeletion: () => false,
    run: async ({ command }) => (ran.push(command), { exitCode: 0 }),
    isChanging: (folder) => launcher.canChange(folder),
    grants: new HostShellGrants(),
    shellKind: 'posix',
    async ask() {
      watching ??= launcher.launch(backend, { ...request, onOutput() {} } as never);
      return { approved: true, settlementReason: 'resolved' };
    },
    t: createTranslator('en'),
  });
  const call = { subChatId, cwd, signal } as HostToolCall;
  const run = (command: string) => tool.run({ command, justification: 'May I?' }, call);
  expect(await run('bash a.sh')).toMatchObject({ isError: true });
  await run('notify-send a');
  expect(ran).toEqual(['notify-send a']);
  endWatcher();
  await watching;
  await run('bash a.sh');
  expect(ran).toEqual(['notify-send a', 'bash a.sh']);
});

test('a managed host shell on macOS may reach only the proxy, which serves nobody else', async () => {
  const { network, settings, workspace: cwd } = createTestSandbox(temporaryDirectory());
  const port = await startServer((request, response) => response.end(`${request.headers.host} `));
  Object.assign(settings, { mode: 'full_access', open: async () => connect(port, '127.0.0.1') });
  let output = '';
  let profile = '';
  const request = {
    // Git asks without the credentials first.
    command: `echo "$https_proxy|$ALL_PROXY"; curl -sS http://a.test; curl -sS -p http://b.test
      curl -sS -p --proxy-anyauth http://c.test
      export http_proxy=http://127.0.0.1:\${http_proxy##*:}
      curl -sS -o /dev/null -w '%{http_code} ' http://d.test
      curl -sS -p -o /dev/null -w '%{http_connect}' http://e.test 2> /dev/null`,
    cwd,
    env: { ALL_PROXY: 'socks5://other', https_proxy: 'http://other' },
    signal: new AbortController().signal,
    onOutput: (text: string) => void (output += text),
  };
  await runVzxManagedHostShell(request, 'a', 'e', {
    platform: 'darwin',
    network,
    spawn: (_file, [, text, shell, ...args], options) => (
      (profile = text!),
      spawn(shell!, args, options)
    ),
  });
  const [address, answers] = output.split('|\n');
  const { port: proxyPort, password } = new URL(address!);
  expect(profile).toContain(`"localhost:${proxyPort}"`);
  expect(profile).not.toContain(password);
  expect(answers).toBe('a.test b.test c.test 407 407');
  await expect(
    runVzxManagedHostShell(request, 'a', 'e', { platform: 'linux', network }),
  ).rejects.toThrow('VZX_NETWORK_HOST_LAUNCHER_UNAVAILABLE');
});
