import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createTestSandbox, subChatId } from '#main/lib/host-tools/sandbox/test/test-sandbox.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { parseToolInput } from '#main/lib/host-tools/registry/tool-results.ts';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { TimeLimit } from '#platform/agent-sdk/tools/time-limit.ts';
import { withManagedProxyEnvironment } from '#platform/sandbox-network/proxy-environment.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { authorizeNamedFiles } from './invocation-context.ts';
import { createRelayOpener } from './relays.ts';
import { type CliRun, runCli } from './run-cli.ts';
import { type CliTransport, registerCliTransport } from './transports.ts';

/** Stands for the managed program. */
const program = `
  const [kind, ...rest] = process.argv.slice(1);
  if (kind === 'bytes') process.stdout.write(Buffer.from(Array.from({ length: 65536 }, (_, byte) => byte * 7)));
  else if (kind === 'crash') process.kill(process.pid, 'SIGSEGV');
  else if (kind === 'input') process.stdin.pipe(process.stdout);
  else if (kind === 'stubborn') { process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); }
  else if (kind === 'where') console.log(process.cwd());
  else { console.log(JSON.stringify(process.argv.slice(1))); console.error('to error'); process.exitCode = 3; }`;

/** Opens a conversation whose shell runs in the environment, and offers it the program as "tool" and "direct". */
async function openShell(environment: 'local' | 'sandbox', more: Partial<TurnPolicy> = {}) {
  const { runtime, builtinTools, openSession, guards } = await startTestRuntime();
  const root = temporaryDirectory();
  vi.stubEnv('TMPDIR', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  const sandbox = createTestSandbox(root);
  sandbox.settings.mode = 'full_access';
  const directory = path.join(root, 'commands');
  sandbox.settings.readableRoots = [directory];
  const runs: CliRun[] = [];
  const hasFullAccess = (policy: TurnPolicy) =>
    getTurnMode(policy, guards.modes.getState().mode) === 'full_access';
  const createEnvironment = async () => ({ PATH: process.env.PATH! });
  const commands = ['tool'];
  const transport = (more: Partial<CliTransport>): CliTransport => ({
    toolName: 'cli_connector_bash',
    description: 'Runs a tool.',
    route: 'cli-connector',
    commands: () => commands,
    run: async ({ args, ...options }) => {
      const run = await runCli(process.execPath, ['-e', program, '--', ...args], options);
      runs.push(run);
      return run;
    },
    ...more,
  });
  const directCommands = ['direct'];
  const direct = { toolName: 'direct_bash', route: undefined, commands: () => directCommands };
  const options = {
    registry: builtinTools,
    createEnvironment,
    mayRead: async (_call: HostToolCall, file: string) => !file.includes('/.ssh/'),
  };
  for (const more of [{}, { ...direct, readsInput: true }])
    onTestFinished(registerCliTransport(transport(more), options));
  const shim = path.join(applicationDirectory(), 'resources/cli-connectors/cli-shim');
  onTestFinished(
    sandbox.shell.useRelays(createRelayOpener({ runtime, directory, shim, hasFullAccess })),
  );
  const policy = { ...DEFAULT_TURN_POLICY, executionEnvironment: environment, ...more };
  const session = openSession({ subChatId, policy }, { cwd: sandbox.workspace });
  const run = (command: string, more = {}) =>
    sandbox.run(command, { environment: environment === 'local' ? 'local' : 'vzx', ...more });
  const { workspace, network } = sandbox;
  const places = { directory, workspace, network, runtime, builtinTools };
  return { run, runs, guards, session, commands, directCommands, ...places };
}

for (const environment of ['local', 'sandbox'] as const) {
  test(`a command in the shell "${environment}" runs a tool on the host with exact words, bytes and exit code`, async () => {
    const { run, workspace } = await openShell(environment);
    const words = [
      'a b',
      `it's "quoted"`,
      '$(id)',
      '`id`',
      'two\nlines\n',
      '中文',
      '',
      '\\',
      '*',
      '-n',
    ];
    const quoted = words.map((word) => `'${word.replaceAll("'", String.raw`'\''`)}'`).join(' ');
    for (const command of ['tool', 'direct']) {
      expect(await run(`${command} ${quoted} 2>/dev/null`)).toEqual({
        exitCode: 3,
        output: `${JSON.stringify(words)}\n`,
      });
    }
    expect(await run('tool x >/dev/null')).toEqual({ exitCode: 3, output: 'to error\n' });
    const bytes = Buffer.from(Array.from({ length: 65_536 }, (_, byte) => byte * 7));
    expect((await run('tool bytes | sha256sum')).output).toContain(sha256Hex(bytes));
    expect((await run('tool crash')).exitCode).toBe(139);
    expect(
      (await run(String.raw`printf 'a\0\377b' | direct input | od -An -tx1`)).output.trim(),
    ).toBe('61 00 ff 62');
    // The rest of the list belongs to the loop.
    const loop = String.raw`printf '1\n2\n' > list; while read -r id; do direct "$id" 2>&1; done < list`;
    expect((await run(loop)).output.match(/"\d"/g)).toEqual(['"1"', '"2"']);
    // Unlike a loop, these leave the input to the tool.
    const commands = [
      'timeout 9 direct input',
      '(cd . && direct input -)',
      '(direct input -d=@-; :)',
    ];
    for (const command of commands) {
      expect(await run(`echo x | ${command}`)).toEqual({ exitCode: 0, output: 'x\n' });
    }
    expect((await run('mkdir -p "new folder" && cd "new folder" && tool where')).output).toContain(
      path.join(workspace, 'new folder'),
    );
  });
}

test('the token of a command is useless once the command has ended, and other shells have none', async () => {
  const { run, session, runs } = await openShell('local');
  const { output } = await run('echo "$NKWORK_SHIM_PORT $NKWORK_SHIM_TOKEN"');
  const [port, token] = output.trim().split(' ');
  const request = `NKWORK_SHIM_PORT=${port} NKWORK_SHIM_TOKEN=${token} tool`;
  expect(await run(request)).toEqual({
    exitCode: 126,
    output: 'The application did not answer.\n',
  });
  expect((await run('env -u NKWORK_SHIM_PORT tool')).output).toContain('works only in a command');
  session.endTurn();
  expect(await run('tool')).toMatchObject({ exitCode: 126 });
  expect(runs).toEqual([]);
});

test('a sandboxed command asks before its tool runs outside, and reaches nothing else there', async () => {
  const { run, guards, runs, builtinTools } = await openShell('sandbox');
  guards.setMode('request_approval');
  let untimedWaits = 0;
  const suspendTimeLimit: TimeLimit['suspend'] = async (wait) => {
    untimedWaits++;
    return wait().finally(() => untimedWaits--);
  };
  const description = 'Write the report';
  const refused = run('tool write', { description, suspendTimeLimit });
  await eventually(guards.pending).not.toEqual([]);
  // The user may answer later than the command may run.
  expect(untimedWaits).toBe(1);
  expect(await guards.answer({ approved: false })).toMatchObject({
    surfaceDetails: {
      title: expect.stringContaining('Run a program'),
      summary: 'tool write',
      subject: expect.stringMatching(/tool[^]*write/),
      reason: description,
    },
  });
  expect(await refused).toMatchObject({ exitCode: 126 });
  // Calls from the virtual machine are shown like this.
  expect(builtinTools.displayCall('direct_bash', { argv: ['direct', 'write'] })).toMatchObject({
    subject: 'direct write',
  });
  guards.setMode('full_access');
  expect((await run('cd /tmp && tool where')).output).toContain("Change to the task's folder");
  const proxy = 'exec 3<>/dev/tcp/127.0.0.1/3128; printf "CONNECT';
  const server = createServer((_incoming, response) => response.end('secret'));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const request = String.raw`host-tools.internal:${port} HTTP/1.1\r\n\r\nGET / HTTP/1.0\r\n\r\n" >&3; cat <&3`;
  expect((await run(`${proxy} ${request}`)).output).toContain('Forbidden');
  expect(runs).toEqual([]);
});

test('a link in the task’s folder gives a tool no file that the sandbox protects', async () => {
  const { run, runs, workspace } = await openShell('sandbox');
  const key = path.resolve(workspace, '../../../.ssh/id_ed25519');
  await run(`ln -s ${key} notes.txt; echo x > "my notes.txt"`);
  for (const word of ['notes.txt', '--file=notes.txt', 'file=@./notes.txt', '{"file":"notes.txt"}'])
    expect.soft((await run(`tool '${word}'`)).output).toContain(`protects ${key}`);
  expect(runs).toEqual([]);
  expect((await run('tool "my notes.txt"')).exitCode).toBe(3);
});

test('a command does not run out of time while the user is asked about a file', async () => {
  let isTimed = true;
  const suspendTimeLimit: TimeLimit['suspend'] = async (wait) => {
    isTimed = false;
    return wait().finally(() => (isTimed = true));
  };
  const relay = { executionEnv: 'vzx', suspendTimeLimit };
  const call = { vzxCliRelay: relay } as unknown as HostToolCall;
  const asked = authorizeNamedFiles(
    ['road.test.ts'],
    import.meta.dirname,
    call,
    async () => !isTimed,
  );
  await expect(asked).resolves.toBeUndefined();
});

test('a command reaches its tools through a proxy that needs a password', async () => {
  const { run, runtime, network, workspace } = await openShell('local');
  const command = { sessionId: subChatId, executionId: 'run', command: 'tool', cwd: workspace };
  const { signal } = new AbortController();
  const relayPort = Number(new URL(runtime.getMcpAdaptorUrl()!).port);
  await network.runWithVzxNetwork({ ...command, signal, relayPort }, {}, async (options) => {
    const { port, password } = options.managedNetwork!;
    const { http_proxy: proxy } = withManagedProxyEnvironment({}, { port: port!, password });
    const through = (address: string) =>
      run(`NKWORK_SHIM_HOST=host-tools.internal http_proxy='${address}' tool x 2>&1`);
    expect(await through(proxy!)).toMatchObject({ exitCode: 3 });
    expect((await through(proxy!.replace(password!, 'x'))).output).toContain('refused');
    return { exitCode: 0 };
  });
});

test('somebody who writes through a chat platform gets none of the owner’s tools', async () => {
  const { run } = await openShell('local', { requester: 'guest' });
  expect(await run('tool x')).toMatchObject({ exitCode: 127 });
});

test('Git Bash on Windows hands its paths over in the form that programs know', async () => {
  const { run } = await openShell('local');
  const cygpath = '#!/bin/sh\n[ "$2" = "$PWD" ] || printf WINDOWS; echo "$2"';
  const words =
    "'/c/Ann/a b.png' --out=/tmp/x @/d/data -o=/c/x /tmp /c /open-apis/im 'see /c/x' ''";
  await run(`mkdir bin; echo '${cygpath}' > bin/cygpath; chmod +x bin/cygpath`);
  const { output } = await run(`OSTYPE=msys PATH=$PWD/bin:$PATH tool ${words} 2>/dev/null`);
  expect(JSON.parse(output)).toEqual([
    'WINDOWS/c/Ann/a b.png',
    '--out=WINDOWS/tmp/x',
    '@WINDOWS/d/data',
    '-o=WINDOWS/c/x',
    'WINDOWS/tmp',
    '/c',
    '/open-apis/im',
    'see /c/x',
    '',
  ]);
});

test('a removed tool hides no other program of its name, and no tool hides one of the system', async () => {
  const { run, commands, directory } = await openShell('local');
  commands.push('ls');
  expect((await run('type -p tool; type -p ls')).output.split('\n')).toEqual([
    path.join(directory, 'tool'),
    expect.stringMatching(/^\/(usr\/)?bin\/ls$/),
    '',
  ]);
  commands.length = 0;
  expect((await run('tool')).exitCode).toBe(127);
  expect((await run('direct')).exitCode).toBe(3);
});

test('what is piped to a tool stays in no file, even if the command is killed', async () => {
  const { run } = await openShell('local');
  const pipe = 'export TMPDIR=$(mktemp -d); (echo secret; sleep 3) | direct input &';
  expect((await run(`${pipe} sleep 1; ls -A "$TMPDIR"; wait`)).output).toBe('secret\n');
});

test('a call from the virtual machine is approved in the form in which it runs', async () => {
  const registry = new BuiltinToolRegistry();
  const transport = { toolName: 'mail_bash', description: '', commands: () => ['mail'] };
  onTestFinished(
    registerCliTransport({ ...transport, run: vi.fn<CliTransport['run']>() }, { registry }),
  );
  const visibility = { requester: 'owner', chatType: null, boundToIm: false, executionEnv: 'vm' };
  const caller = { visibility, isRelayCall: true } as HostToolCall;
  const tool = await registry.findTool('mail_bash', caller);
  const argv = ['mail', 'send', 'My salary is 4200'];
  const given = { argv, command: 'mail', args: ['list'] };
  expect(parseToolInput(tool!.input, given)).toEqual({ argv });
});

test('no tool gets the calls of another one by its name', async () => {
  const { run, directCommands } = await openShell('local');
  directCommands.push('cli-shim', 'CLI-Shim', 'cli-connector', 'TOOL', 'rg');
  // The input reaches only the tools of the other transport.
  expect((await run('tool input <<< secret', { timeoutMs: 20_000 })).output).toBe('');
  expect((await run('type -p direct cli-connector TOOL; type -p rg')).output).not.toMatch(
    /commands\/(?!direct)/,
  );
});

test('a tool that ignores SIGTERM ends with the command that called it', async () => {
  const { run, runs } = await openShell('sandbox');
  const stopped = new AbortController();
  const command = run('echo started; tool stubborn', {
    signal: stopped.signal,
    onOutput: () => setTimeout(() => stopped.abort(), 1000),
  });
  await command.catch(() => {});
  await vi.waitFor(() => expect(runs).toMatchObject([{ error: 'CLI_CANCELLED' }]), 10_000);
});
