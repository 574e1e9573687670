import { expect, onTestFinished, test } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeFiles } from '../test/files.ts';
import { buildVzxBashPathPolicy, buildVzxCliSafePath } from './command-path.ts';
import {
  buildDispatcherContent,
  buildPosixCliConnectorDispatcher,
  buildWindowsGitBashCliConnectorDispatcher,
  getVzxManagedCliRouteDefinitions,
} from './dispatchers.ts';
import { normalizeVzxCliRelayInvocation, resolveVzxCliSpoolCommand } from './invocations.ts';
import { withVzxProcessRuntime } from './process-runtime.ts';
import {
  createVzxCliRelayCapability,
  vzxCliRelayCapabilities,
} from '../../registry/relay-capability.ts';

const execution = {
  sourceChatId: 'task',
  sessionId: 'conversation',
  executionId: 'run',
  allowedToolNames: ['cli_connector_exec'],
  allowedCommands: ['felto', 'mail'],
  spool: { commands: ['mail'] },
};

test('a dispatcher hands its route, directory and arguments to the shim, and unsafe names get none', async () => {
  const routes = getVzxManagedCliRouteDefinitions({
    listReady: () => [{ command: 'kpw', logicalCommand: '$(reboot)' }],
    canLaunchLowCodeCli: () => true,
  });
  expect(routes.map(({ shimRoute }) => shimRoute)).toEqual([
    'kpw',
    'cli-connector',
    'cli-connector',
  ]);
  const cwd = temporaryDirectory();
  const shim = writeFiles(cwd, { "it's": '#!/bin/sh\nprintf "%s|" "$NKWORK_SHIM_ROUTE" "$@"' })(
    "it's",
  );
  const { stdout } = await runProgram(
    'sh',
    ['-c', buildDispatcherContent(routes[2]!, shim), 'sh', 'a b'],
    { cwd },
  );
  expect(stdout).toBe(`cli-connector|felto|--nk-openfelto-cwd|${cwd}|a b|`);
  expect(() => buildDispatcherContent({ ...routes[0]!, command: 'a"\nb' }, shim)).toThrow(
    'Invalid command name',
  );
});

test('connector dispatchers choose the shim for the machine, or exit', async () => {
  const writer = {
    buildShellCliConnectorDispatcher: ({ shimSelection = '' }) => `${shimSelection}\necho "$SHIM"`,
  };
  const run = (script: string) =>
    runProgram('sh', ['-c', `SCRIPT_DIR=/bin; ${script}`], {
      env: { PROCESSOR_ARCHITEW6432: 'ARM64' },
    });
  const inVm = buildPosixCliConnectorDispatcher('mail', true, writer);
  expect((await run(`uname() { echo aarch64; }; ${inVm}`)).stdout).toBe(
    '/bin/../ext/cli-common-shim-linux-arm64\n',
  );
  expect(await run(`uname() { echo mips; }; ${inVm}`)).toMatchObject({
    exitCode: 1,
    stderr: 'mail: unsupported VM arch: mips\n',
  });
  expect((await run(buildWindowsGitBashCliConnectorDispatcher('mail', writer))).stdout).toContain(
    'windows-arm64.exe',
  );
});

test('a capability belongs to one conversation and ends with its revocation', () => {
  const identityContext = { chatId: 'task', subChatId: 'other' };
  expect(() => createVzxCliRelayCapability({ ...execution, identityContext })).toThrow(
    'MCP_RUNTIME_BINDING_MISMATCH',
  );
  const handle = createVzxCliRelayCapability(
    { ...execution, commandHookContext: { toolCallId: 'call', assertCurrent() {} } },
    ['a'],
  );
  for (const id of ['a', 'b'])
    vzxCliRelayCapabilities.get(handle.token)?.recordCommandHookExecutionOwner?.(id);
  expect(['a', 'b'].filter(handle.hasCommandHookExecutionOwner!)).toEqual(['a']);
  handle.revoke();
  expect([
    vzxCliRelayCapabilities.size,
    handle.signal.aborted,
    handle.hasCommandHookExecutionOwner?.('a'),
  ]).toEqual([0, true, false]);
});

test('relayed calls are rewritten only for allowed commands', () => {
  const { token, revoke } = createVzxCliRelayCapability(execution);
  onTestFinished(revoke);
  const capability = vzxCliRelayCapabilities.get(token)!;
  const call = (...words: string[]) =>
    ['cli_connector_bash', { argv: ['cli-connector', ...words] }, capability] as const;
  expect(normalizeVzxCliRelayInvocation(...call('mail', '-a')).input).toEqual({
    command: 'mail',
    args: ['-a'],
  });
  expect(normalizeVzxCliRelayInvocation(...call('felto', '--nk-openfelto-cwd')).input).toEqual({
    command: 'felto',
    cwd: '',
    args: [],
  });
  expect(normalizeVzxCliRelayInvocation(...call('rm')).toolName).toBe('cli_connector_bash');
  const review = resolveVzxCliSpoolCommand(...call('__spool_exec', 'mail', '-a'));
  expect(review?.mapUpdatedInput({ command: 'mail', args: ['-b'] })).toEqual(
    call('__spool_exec', 'mail', '-b')[1],
  );
  expect(resolveVzxCliSpoolCommand(...call('__spool_exec', 'rm'))).toBeUndefined();
  expect(resolveVzxCliSpoolCommand(...call('__spool_cleanup', 'mail'))).toBeUndefined();
});

test('paths are merged for bash, and cleared of dispatchers for the host', () => {
  const input = {
    platform: 'win32',
    preferredPaths: [String.raw`C:\Git`],
    requestPath: '/c/git:/d/my tools',
  } as const;
  expect(buildVzxBashPathPolicy({ ...input, includeExistingShellPath: true }).exportCommand).toBe(
    `export PATH='/c/Git':'/d/my tools':"$PATH"`,
  );
  expect(
    buildVzxBashPathPolicy({ ...input, executionPathFilter: () => false }).exportCommand,
  ).toBeNull();
  expect(
    buildVzxCliSafePath('/tool', '"/agent/bin":/agent/bin/ext::/usr/bin:/tool', [], '/agent/bin'),
  ).toBe('/tool:/usr/bin');
});

test('the worker runtime is selected only while it is active in the sandbox', () => {
  const options = { env: {} };
  expect(withVzxProcessRuntime(options, 'vzx', () => true).env).toEqual({
    NK_DOVRI_PROCESS_WORKER_RUNTIME: '1',
  });
  expect(withVzxProcessRuntime(options, 'local', () => true)).toBe(options);
  expect(withVzxProcessRuntime(options, 'vzx')).toBe(options);
});
