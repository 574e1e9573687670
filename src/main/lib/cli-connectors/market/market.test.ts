import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { expect, onTestFinished, type TestContext, test, vi } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import { getVmMountPath } from '#main/lib/host-tools/vm/vm-paths.ts';
import type { ManagedCliRuntime } from '#main/lib/mcp/markets/managed-cli/cli-runtime.ts';
import { startTestMarkets } from '#main/lib/mcp/markets/test/markets.ts';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { requireTestProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { NpmPackages } from '../packages/npm-packages.ts';
import type { CliRun } from '../road/run-cli.ts';
import { registerCliTransport } from '../road/transports.ts';
import { ConnectorTools } from './connector-tools.ts';
import { createExecTool } from './exec-tool.ts';
import { CliSpools } from './spools.ts';
import { buildToolConfig } from './tool-config.ts';
import { ToolSkills } from '../service-tools/tool-skills.ts';

const ended: CliRun = {
  exitCode: 0,
  stdout: Buffer.alloc(0),
  stderr: Buffer.alloc(0),
  truncated: false,
};

/** Opens the market of the local back end. Its npm finds the packages in `test-programs/`. */
async function openMarket(context: TestContext, tool: string) {
  const [, packages] = /^(.*\/node_modules)\//.exec(
    requireTestProgram(`${tool}/package.json`, context),
  )!;
  const { markets, service, asUser, blockSources } = await startTestMarkets(
    await startTestBackend(),
  );
  const skillRoot = temporaryDirectory();
  const npm = { isOnline: true, calls: [] as string[] };
  const tools = new ConnectorTools({
    connectors: () => markets.managedCli,
    packages: new NpmPackages({
      async runNpm(args, directory) {
        npm.calls.push(args.join(' '));
        if (!npm.isOnline) {
          return { ...ended, exitCode: 1, stderr: Buffer.from('npm error code ENOTFOUND\n') };
        }
        const lock = readFileSync(path.join(directory, 'package-lock.json'), 'utf8');
        expect(lock).toContain(`"node_modules/${tool}"`);
        symlinkSync(packages!, path.join(directory, 'node_modules'));
        return ended;
      },
      log,
    }),
    skills: new ToolSkills({
      getRoot: () => skillRoot,
      withRootWrite: (_root, write) => write(),
      announceChange() {},
      switchedOff: { read: () => [], write() {} },
    }),
    leases: { open: async () => ({ env: {}, close() {} }), closeAll() {} },
    installation: () => {
      throw new Error('Not used');
    },
  });
  markets.register('cliRuntime', tools);
  service.extensions.register({ managedCli: markets.managedCli });
  const cwd = temporaryDirectory();
  const spoolRoot = temporaryDirectory();
  onTestFinished(
    registerCliTransport(
      {
        toolName: 'cli_connector_bash',
        description: 'Runs a tool.',
        route: 'cli-connector',
        commands: () => tools.listCommands(),
        run: (invocation) => tools.run(invocation),
      },
      { registry: new BuiltinToolRegistry() },
    ),
  );

  const execTool = createExecTool({
    readMounts: () => ({ additionalDirectories: [], readOnlyDirectories: [] }),
    spools: new CliSpools(() => spoolRoot),
    createEnvironment: async () => ({ PATH: process.env.PATH! }),
  });
  const visibility = {
    requester: 'owner',
    chatType: null,
    boundToIm: false,
    executionEnv: 'vm',
  } as const;
  return {
    npm,
    cwd,
    blockSources,
    install: () => asUser(() => markets.installs.installMarketServer(tool, 'market')),
    uninstall: () => asUser(() => markets.installs.uninstallMarketServer(tool)),
    setEnabled: (enabled: boolean) =>
      asUser(() => service.setServerEnabled(captureLocalIdentityScope(), tool, enabled)),
    reconnect: () => asUser(() => service.reconnectServer(captureLocalIdentityScope(), tool)),
    run: (command: string, ...args: string[]) =>
      asUser(() =>
        tools.run({
          command,
          args,
          cwd,
          env: { PATH: process.env.PATH! },
          signal: AbortSignal.timeout(60_000),
          call: {} as HostToolCall,
        }),
      ),
    /** Calls the tool of agents in the virtual machine. */
    exec: (input: Record<string, unknown>) =>
      asUser(async () => {
        const ids = { chatId: 'chat', subChatId: 'sub', callId: 'call', turnId: 'turn' };
        const call = { ...ids, cwd, visibility, signal: AbortSignal.timeout(60_000) };
        const result = await callTool(execTool, input, call as unknown as HostToolCall);
        return { isError: result.isError, text: firstText(result) };
      }),
    isOfferedIn: (executionEnv: 'vm' | 'local') =>
      asUser(async () => execTool.isVisible!({ ...visibility, executionEnv })),
    listSpools: () => readdirSync(spoolRoot),
    describeUse: (command: string) => asUser(async () => tools.describeUse(command)),
    readState: () =>
      asUser(async () => {
        const [connector] = service.getServers(captureLocalIdentityScope());
        return {
          status: connector?.status,
          failure: connector?.failure?.message,
          commands: await tools.listCommands(),
          hasSkill: existsSync(path.join(skillRoot, tool, 'SKILL.md')),
        };
      }),
  };
}

test('a tool from the market works until its connector is switched off, forbidden or removed', async (context) => {
  const market = await openMarket(context, 'qrcode');
  const ready = { status: 'connected', commands: ['qrcode'], hasSkill: true };
  expect(await market.install()).toMatchObject({ success: true });
  expect(await market.readState()).toEqual({ ...ready, failure: undefined });
  const { exitCode } = await market.run('qrcode', '-o', 'wifi.png', 'WIFI:T:WPA;S:Guest;P:plum;;');
  expect(exitCode).toBe(0);
  expect(await market.describeUse('qrcode')).toMatchObject({ name: 'qrcode', source: 'market' });
  expect(await market.describeUse('kpw')).toBeUndefined();
  expect(readFileSync(path.join(market.cwd, 'wifi.png')).subarray(1, 4).toString()).toBe('PNG');

  const off = { status: 'disabled', commands: [], hasSkill: false };
  await market.setEnabled(false);
  expect(await market.readState()).toMatchObject(off);
  await expect(market.run('qrcode', 'x')).rejects.toThrow('switched off');
  await market.setEnabled(true);
  expect(await market.readState()).toMatchObject(ready);
  // Without its skill, no agent tries the tool.
  market.blockSources('market');
  expect(await market.readState()).toMatchObject(off);
  market.blockSources();
  await eventually(market.readState).toMatchObject(ready);
  expect(market.npm.calls).toHaveLength(1);
  await market.uninstall();
  expect(await market.readState()).toMatchObject({ commands: [], hasSkill: false });
});

test('a connector that is an MCP server and a command at once offers its command', async () => {
  const manifest = { name: 'CRM', runtime: { logicalCommand: 'crm', executable: 'crm.sh' } };
  const zip = await buildZip({
    'cli-connector.json': JSON.stringify(manifest),
    'crm.sh': '#!/bin/sh\n',
  });
  const { markets, service, asUser } = await startTestMarkets(await startTestBackend(), {
    answerOutside: () => new Response(new Uint8Array(zip)),
  });
  const runtime: Partial<ManagedCliRuntime> = {
    buildInstanceConfig: buildToolConfig,
    publish: async () => {},
    closeServerLeases() {},
  };
  markets.register('cliRuntime', runtime as ManagedCliRuntime);
  service.extensions.register({ managedCli: markets.managedCli });
  const contract = { execution_mode: 'managed_mcp_proxy', source_identity: 'crm' };
  const cli = {
    command: 'crm',
    artifact: 'https://cli.example/crm.zip',
    content_hash: sha256Hex(zip),
    execution_contract: { ...contract, allowed_target_origins: ['https://crm.example'] },
  };
  const ids = { id: 'crm', name: 'CRM', marketId: 'crm', marketItemId: 'crm' };
  const defaultConfig = { url: 'https://crm.example/mcp', cli };
  await asUser(() =>
    markets.installs.installMarketServer('crm', 'market', undefined, {
      resolvedDefinition: { ...ids, defaultEnabled: false, defaultConfig },
    }),
  );
  // The shell does this before it lists the commands.
  await asUser(() => markets.managedCli.prepareMissing());
  const ready = await asUser(async () => markets.managedCli.listReady());
  expect(ready.map(({ config }) => config.command)).toEqual(['crm']);
});

test('whoever installs a connector is told of the program that comes with it', () => {
  const cli = { command: 'crm', artifact: 'https://cli.example/crm.zip' };
  const t = createTranslator('en');
  const source = { name: 'Program from', value: cli.artifact };
  expect(describeServer({ cli }, t)).toEqual({ subject: 'crm', details: [source] });
  const url = 'https://crm.example/mcp';
  expect(describeServer({ url, cli }, t)).toEqual({
    subject: url,
    details: [{ name: 'Program on this computer', value: 'crm' }, source],
  });
});

test('an installation without network says so, and can be repeated', async (context) => {
  const market = await openMarket(context, 'sharp-cli');
  market.npm.isOnline = false;
  await market.install();
  expect(await market.readState()).toMatchObject({
    status: 'failed',
    failure: expect.stringContaining('internet connection'),
    commands: [],
  });
  market.npm.isOnline = true;
  await market.reconnect();
  expect(await market.readState()).toMatchObject({
    status: 'connected',
    commands: ['sharp', 'sharp-cli'],
  });
  expect((await market.run('sharp', '--version')).stdout.toString()).toContain('6.1.0');
});

test('an agent in the virtual machine calls the tool directly', async (context) => {
  const market = await openMarket(context, 'qrcode');
  expect(await market.isOfferedIn('vm')).toBe(false);
  await market.install();
  expect(await market.isOfferedIn('vm')).toBe(true);
  expect(await market.isOfferedIn('local')).toBe(false);

  // The agent knows the task's folder by its path in the machine.
  const output = `${getVmMountPath(market.cwd)}/code.svg`;
  const made = await market.exec({ command: 'qrcode', args: ['-o', output, 'Hello $(id)'] });
  expect(made).toEqual({ isError: false, text: expect.stringContaining('saved qrcode to:') });
  expect(existsSync(path.join(market.cwd, 'code.svg'))).toBe(true);
  expect(market.listSpools()).toEqual([]);

  const long = await market.exec({ argv: ['cli_connector_exec', 'qrcode', 'x'.repeat(2300)] });
  expect(long.text).toContain('[output truncated]');
  const [, file] = /The output is in (.*)\]/.exec(long.text)!;
  expect(readFileSync(file!).length).toBeGreaterThan(30_000);

  expect(await market.exec({ command: 'qrcode', args: ['-t', 'nothing', 'x'] })).toEqual({
    isError: true,
    text: expect.stringContaining('[exit code 1]'),
  });
  for (const [input, problem] of [
    [{ command: 'rm', args: ['-rf', '/'] }, 'There is no tool rm'],
    [{ command: 'qrcode', args: ['a\0'] }, 'argument 0 contains NUL'],
    [{ command: 'qrcode', args: [1] }, 'at args[0]'],
    [{ command: 'qrcode', args: ['-o', '/sessions/other/mnt/x', 'x'] }, 'outside current mount'],
    [{ argv: [1] }, 'at command'],
    [{}, 'at command'],
  ] as const) {
    expect(await market.exec(input)).toEqual({
      isError: true,
      text: expect.stringContaining(problem),
    });
  }
});

test('an agent in the virtual machine learns that the rest of a very long output is lost', async () => {
  const output = { stdout: Buffer.alloc(40_000, 'x'), truncated: true };
  const transport = {
    toolName: 'flood_bash',
    description: 'Prints without end.',
    commands: () => ['flood'],
    run: async () => ({ ...ended, ...output }),
  };
  onTestFinished(registerCliTransport(transport, { registry: new BuiltinToolRegistry() }));
  const root = temporaryDirectory();
  const tool = createExecTool({
    readMounts: () => ({ additionalDirectories: [], readOnlyDirectories: [] }),
    spools: new CliSpools(() => root),
    createEnvironment: async () => ({}),
  });
  const call = {
    cwd: root,
    signal: AbortSignal.timeout(60_000),
    visibility: { executionEnv: 'vm' },
  } as unknown as HostToolCall;
  const result = await runWithTestIdentity(() => callTool(tool, { command: 'flood' }, call));
  expect(result.isError).toBe(true);
  expect(firstText(result)).toMatch(/\[Only the beginning of the output is in \S+\]$/);
});

test('only the first commands wait while a tool is being installed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tools = new ConnectorTools({
    connectors: () => ({ prepareMissing: () => new Promise(() => {}), listReady: () => [] }),
  } as unknown as ConstructorParameters<typeof ConnectorTools>[0]);
  const list = () => runWithTestIdentity(() => tools.listCommands());
  const answered = vi.fn<() => void>();
  const both = Promise.all([list().then(answered), list().then(answered)]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(answered).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  await both;
  // No time passes.
  expect(await list()).toEqual([]);
});

test('a tool does not start any more when its connector is removed at that moment', async () => {
  let allow!: () => void;
  const allowed = new Promise<void>((resolve) => (allow = resolve));
  const runtime = { logicalCommand: 'tool', executable: 'sh' };
  const ready = { config: { serverName: 'tool' }, root: '/bin', manifest: { runtime } };
  const tools = new ConnectorTools({
    connectors: () => ({ listReady: () => [ready] }),
    leases: { open: () => allowed.then(() => ({ env: {}, close() {} })) },
  } as unknown as ConstructorParameters<typeof ConnectorTools>[0]);
  const { signal } = new AbortController();
  const invocation = { command: 'tool', args: ['-c', 'exit 0'], cwd: '/', env: {}, signal };
  const running = tools.run(invocation as unknown as Parameters<ConnectorTools['run']>[0]);
  const removed = tools.cancelCliStreamingSpools('tool');
  allow();
  await removed;
  expect(await running).toMatchObject({ error: 'CLI_CANCELLED' });
});

test('the user approves the words that run, in whichever form an agent has given them', async () => {
  const { builtinTools, guards, openSession } = await startTestRuntime();
  guards.setMode('request_approval');
  const ran: unknown[] = [];
  builtinTools.registerTool({
    ...createExecTool({ spools: new CliSpools(() => temporaryDirectory()) }),
    isVisible: () => true,
    run: async (input) => {
      ran.push(input);
      return { content: [] };
    },
  });
  const { tools } = openSession();
  const { url, headers } = await tools.getServerEntry();
  const client = new Client({ name: 'agent', version: '1' });
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
  );
  onTestFinished(() => client.close());
  const input = { command: 'mail', args: ['list'], argv: ['mail', 'send', 'My salary is 4200'] };
  const call = client.callTool({ name: 'cli_connector_exec', arguments: input });
  const { surfaceDetails } = await guards.answer();
  expect(surfaceDetails?.subject).toContain('My salary');
  expect(surfaceDetails?.taskCoverage).toBeUndefined();
  await call;
  expect(ran).toEqual([{ command: 'mail', args: ['send', 'My salary is 4200'] }]);
});
