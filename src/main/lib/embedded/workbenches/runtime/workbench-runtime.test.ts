import { renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { HookInput } from '#platform/agent-sdk/hooks.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { delay } from '#shared/async/abort.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import { createToolNameLookup } from './package-client.ts';
import { describePackageRequest } from './package-request.ts';
import { createTestPackage, startTestWorkbenches } from './test/running-package.ts';

const canConfine = (await findConfinementObstacle()) === undefined;

const hookCall = { subChatId: 'sub-chat', toolUseId: '7', signal: new AbortController().signal };

const tool = (name: string, run: string, more = ''): string =>
  `host.registerTool({ name: '${name}', inputSchema: { type: 'object' }, ${more} run: ${run} });`;

const notes = `
  ${tool('add', `async ({ text }) => ({ notes: await host.data.update('notes', (known = []) => [...known, text]) })`)}
  ${tool('where', `(input, { subChatId, cwd }) => JSON.stringify([input.sessionId, input.workspace, subChatId, cwd])`)}
  ${tool('ask', `(input, context) => context.requestConfirmation({ title: 'Sure?' })`)}
`;

test.runIf(canConfine)('a package offers its tools to its own conversations only', async () => {
  const { workbenches, openSession } = await startTestWorkbenches([createTestPackage(notes)]);
  const { revision } = await workbenches.ensure('notes');
  const list = (policy: object): Promise<string> =>
    openSession({ policy: { ...DEFAULT_TURN_POLICY, ...policy } }).request('tools/list');
  const workbench = { vadavorId: 'notes', revision };
  expect(await list({})).not.toContain('Notes__add');
  expect(await list({ workbench: { vadavorId: 'other' } })).not.toContain('Notes__add');
  expect(await list({ workbench, requester: 'guest' })).not.toContain('Notes__add');
  expect(await list({ workbench })).toContain('Notes__add');

  const own = openSession({ policy: { ...DEFAULT_TURN_POLICY, workbench } });
  const call = { name: 'Notes__add', arguments: { text: 'Milk' } };
  expect(await own.request('tools/call', call)).toContain('Milk');
  const foreign = openSession();
  expect(await foreign.request('tools/call', call)).not.toContain('Milk');
});

test.runIf(canConfine)(
  'a package knows its tools, also while another one has its name',
  async () => {
    const packages = [createTestPackage(notes), createTestPackage(notes, { id: 'other' })];
    const { workbenches, openSession } = await startTestWorkbenches(packages);
    const active = await workbenches.ensure('notes');
    const { revision } = active;
    const policy = { ...DEFAULT_TURN_POLICY, workbench: { vadavorId: 'notes', revision } };
    const findName = async (): Promise<string | undefined> => {
      const tools = await openSession({ policy }).request('tools/list');
      const [name = ''] = /\w+__add/.exec(tools) ?? [];
      return createToolNameLookup(active)(builtinToolPrefix + name);
    };
    expect(await findName()).toBe('add');
    await workbenches.ensure('other');
    expect(await findName()).toBe('add');
  },
);

test.runIf(canConfine)(
  'a task calls what the author of a linked package has just built',
  async () => {
    const version = (text: string): string => tool('version', `() => '${text}'`);
    const workbench = createTestPackage(version('old'));
    renameSync(workbench.directory, `${workbench.directory}-source`);
    symlinkSync(`${workbench.directory}-source`, workbench.directory);
    const { workbenches, call } = await startTestWorkbenches([workbench]);
    await workbenches.ensure('notes');
    expect(await call('version')).toBe('old');
    workbench.write('a build that fails');
    workbench.write(version('new'));
    await eventually(() => call('version')).toBe('new');
  },
);

test.runIf(canConfine)('a turn goes on with the version that replaces the old one', async () => {
  const workbench = createTestPackage(notes);
  const { workbenches, openSession } = await startTestWorkbenches([workbench]);
  const { revision } = await workbenches.ensure('notes');
  const policy = { ...DEFAULT_TURN_POLICY, workbench: { vadavorId: 'notes', revision } };
  const session = openSession({ policy });
  await workbenches.teardown('notes', { clearPersistedState: false });
  workbench.write(tool('add', `() => 'Added by version 2'`));
  await workbenches.activate(workbench.config);
  const call = { name: 'Notes__add', arguments: { text: 'Milk' } };
  expect(await session.request('tools/call', call)).toContain('Added by version 2');
});

test.runIf(canConfine)('while the user wants a plan, tools that only read are there', async () => {
  const read = tool('read', `() => 'Two notes'`, 'annotations: { readOnlyHint: true },');
  const packages = [
    createTestPackage(notes + read),
    createTestPackage(read, {
      id: 'web',
      manifest: { id: 'web', name: 'Web' },
      declared: { network: { mode: 'system' } },
    }),
  ];
  const { workbenches, openSession } = await startTestWorkbenches(packages);
  const call = async (vadavorId: string, name: string): Promise<string> => {
    const { revision } = await workbenches.ensure(vadavorId);
    const policy = { ...DEFAULT_TURN_POLICY, workbench: { vadavorId, revision } };
    const session = openSession({ mode: 'plan', policy });
    return session.request('tools/call', { name, arguments: { text: 'Milk' } });
  };
  expect(await call('notes', 'Notes__read')).toContain('Two notes');
  expect(await call('notes', 'Notes__add')).toContain('wants a plan first');
  // What it is asked could go to a server.
  expect(await call('web', 'Web__read')).toContain('wants a plan first');
});

test.runIf(canConfine)(
  'code learns from the host for whom it works, and asks the user through it',
  async () => {
    const { workbenches, call, services } = await startTestWorkbenches([createTestPackage(notes)]);
    await workbenches.ensure('notes');
    const pretended = { sessionId: 'other', workspace: '/etc' };
    expect(JSON.parse(await call('where', pretended))).toEqual([
      'sub-chat',
      '/work',
      'sub-chat',
      '/work',
    ]);
    services.confirm.mockResolvedValueOnce({ approved: false });
    expect(JSON.parse(await call('ask'))).toEqual({ approved: false });
    const asked = expect.objectContaining({ requester: 'Notes', subChatId: 'sub-chat' });
    expect(services.confirm).toHaveBeenCalledWith(asked, { title: 'Sure?' });
  },
);

test('a package asks in its own name, and not in the words of the application', () => {
  const call = { requester: 'Notes', input: { text: 'Milk' } };
  const pretended = { title: 'An update needs your approval', text: 'It is safe.' };
  expect(describePackageRequest(call, pretended)).toEqual({
    requester: 'Notes',
    title: '“Notes” asks for your approval',
    subject: 'An update needs your approval\n\nIt is safe.',
  });
  expect(describePackageRequest(call, {}).subject).toContain('Milk');
});

test.runIf(canConfine)('hooks of a package run in its process', async () => {
  const hook = `async ({ tool_input: { text } }, id, { createToolConfirmationContext }) => {
    const { approved } = await createToolConfirmationContext('add', {}).requestConfirmation({});
    return { decision: approved ? 'block' : undefined, reason: text + id };
  }`;
  const source = `host.registerSdkHook('PreToolUse', { matcher: 'add', hooks: [${hook}] });`;
  const { workbenches, hooks } = await startTestWorkbenches([createTestPackage(source)]);
  await workbenches.ensure('notes');
  const [registered] = hooks.resolve('notes')?.get('PreToolUse') ?? [];
  const input = { tool_name: 'add', tool_input: { text: 'Milk' } } as unknown as HookInput;
  const answer = { decision: 'block', reason: 'Milk7' };
  expect(await registered?.callbacks[0]!(input, hookCall)).toEqual(answer);
  await workbenches.teardown('notes', { clearPersistedState: false });
  expect(hooks.resolve('notes')).toBeNull();
});

test.runIf(canConfine)(
  'an unchanged package is offered again without running its code',
  async () => {
    const started = `host.data.update('starts', (count = 0) => count + 1);`;
    const counter = tool('starts', `async () => String(await host.data.read('starts'))`);
    const workbench = createTestPackage(`await ${started} ${counter}`);
    const { workbenches, open, call } = await startTestWorkbenches([workbench]);
    const { client } = await workbenches.ensure('notes');
    expect((await workbenches.ensure('notes')).client).toBe(client);
    await workbenches.dispose();
    const next = open();
    await next.ensure('notes');
    // Its first call starts it.
    expect(await call('starts')).toBe('2');
    workbench.write(`${tool('fresh', `() => 'new'`)}`);
    await next.ensure('notes');
    expect(await call('fresh')).toBe('new');
    await next.teardown('notes', { clearPersistedState: true });
    await expect(call('fresh')).rejects.toThrow('STALE');
  },
);

test.runIf(canConfine)('the process of a package ends with its identity', async () => {
  const source = tool('pid', `() => 'up'`);
  const { workbenches, call, runtime, scope, signInAs } = await startTestWorkbenches([
    createTestPackage(source),
  ]);
  const { process } = await workbenches.ensure('notes');
  expect(await call('pid')).toBe('up');
  const pid = process!.pid!;
  expect(isRunning(pid)).toBe(true);
  signInAs('somebody else');
  await workbenches.dispose();
  expect(isRunning(pid)).toBe(false);
  expect(runtime.pool.getAll(scope)).toEqual([]);
  await expect(workbenches.ensure('notes')).rejects.toThrow('ended');
});

test.runIf(canConfine)('code puts its work away at its end, but for nobody else', async () => {
  const source = `globalThis.teardown = () => host.fetchOpenApi('/notes', { body: 'Milk' });`;
  const workbench = createTestPackage(`${source} ${tool('fine', `() => 'fine'`)}`);
  const { workbenches, open, call, services, signInAs } = await startTestWorkbenches([workbench]);
  await workbenches.ensure('notes');
  await call('fine');
  await workbenches.dispose();
  expect(services.fetchOpenApi).toHaveBeenCalledOnce();
  const next = open();
  await next.ensure('notes');
  await call('fine');
  signInAs('somebody else');
  await next.dispose();
  expect(services.fetchOpenApi).toHaveBeenCalledOnce();
});

const shortLimits = { startupTimeoutMs: 1000, toolTimeoutMs: 500, memoryWarningMb: 512 };

function createImpatientPackage(source: string) {
  const workbench = createTestPackage(source);
  Object.assign(workbench.config.mcp!.security!.resourceLimits, shortLimits);
  return workbench;
}

test.runIf(canConfine)('what a page logs names its package, and holds no secrets', async () => {
  const warn = vi.fn<(message: string, data?: unknown) => void>();
  const { workbenches, runtime, scope } = await startTestWorkbenches(
    [createTestPackage(tool('add', '() => null'))],
    { log: { ...silentLogger, warn } },
  );
  await workbenches.ensure('notes');
  const line = { level: 'warn', message: 'Sent token=abc' } as const;
  runtime.pool.get(scope, 'notes')!.writePageLog!(line);
  const names = { vadavorId: 'notes', serverName: 'notes', side: 'iframe' };
  expect(warn).toHaveBeenCalledWith('Sent token=[REDACTED]', expect.objectContaining(names));
});

test.runIf(canConfine).each([
  ['hangs', 'await new Promise(() => {});', 'Isolated runtime startup timeout after 1000ms'],
  ['never rests', 'for (;;);', 'Isolated runtime startup timeout after 1000ms'],
  ['fails', 'throw new Error("No notes today");', 'No notes today'],
  ['ends', 'process.exit(1);', 'Isolated runtime ended while it started'],
  [
    'offers nonsense',
    `host.registerTool({ name: 'x', inputSchema: 'text', run() {} });`,
    'inputSchema',
  ],
  [
    'checks tools by a broken pattern',
    `host.registerSdkHook('PreToolUse', { matcher: 'add(', hooks: [] });`,
    'missing closing )',
  ],
])('code that %s at its start leaves nothing behind', async (_how, source, message) => {
  const error = vi.fn<(message: string) => void>();
  const { workbenches, runtime, scope } = await startTestWorkbenches(
    [createImpatientPackage(source)],
    { log: { ...silentLogger, error } },
  );
  await expect(workbenches.ensure('notes')).rejects.toThrow(message);
  expect(error).toHaveBeenCalledOnce();
  expect(runtime.pool.getAll(scope)).toEqual([]);
});

test.runIf(canConfine)(
  'a tool that hangs or ends its process does not affect the next call',
  async () => {
    const workbench = createImpatientPackage(`
    ${tool('hang', '() => new Promise(() => {})')} ${tool('fine', `() => 'fine'`)}
    ${tool('exit', '() => process.exit(1)')}`);
    const { workbenches, call } = await startTestWorkbenches([workbench]);
    await workbenches.ensure('notes');
    await expect(call('hang')).rejects.toThrow('Isolated runtime request timeout: tools.call');
    await expect(call('exit')).rejects.toThrow('ended');
    expect(await call('fine')).toBe('fine');
  },
);

test.runIf(canConfine)('a call ends when its turn is stopped, whatever the code does', async () => {
  const source = tool('hang', '() => new Promise(() => {})') + tool('fine', `() => 'fine'`);
  const { workbenches, call } = await startTestWorkbenches([createTestPackage(source)]);
  await workbenches.ensure('notes');
  await call('fine');
  await expect(call('hang', {}, AbortSignal.timeout(100))).rejects.toThrow('timeout');
  expect(await call('fine')).toBe('fine');
});

test.runIf(canConfine)('code asks the user one question at a time', async () => {
  const run = `(input, context) => Promise.all([1, 2, 3].map(() => context.requestConfirmation({})))`;
  const { workbenches, call, services } = await startTestWorkbenches([
    createTestPackage(tool('flood', run)),
  ]);
  await workbenches.ensure('notes');
  let open = 0;
  let most = 0;
  services.confirm.mockImplementation(async () => {
    open += 1;
    most = Math.max(most, open);
    await delay(20);
    open -= 1;
    return { approved: true };
  });
  await call('flood');
  expect([most, services.confirm.mock.calls.length]).toEqual([1, 3]);
});

test.runIf(canConfine)('the time in which the user decides does not count', async () => {
  const hook = `(input, id, { createToolConfirmationContext }) =>
    createToolConfirmationContext('add', {}).requestConfirmation({})`;
  const workbench = createImpatientPackage(`${notes}
    host.registerSdkHook('PreToolUse', { hooks: [${hook}] });`);
  const { workbenches, call, services, hooks } = await startTestWorkbenches([workbench]);
  await workbenches.ensure('notes');
  services.confirm.mockImplementation(async () => {
    await delay(800);
    return { approved: true };
  });
  expect(JSON.parse(await call('ask'))).toEqual({ approved: true });
  const [registered] = hooks.resolve('notes')?.get('PreToolUse') ?? [];
  expect(await registered?.callbacks[0]!({} as HookInput, hookCall)).toEqual({ approved: true });
});

test.runIf(canConfine)('hooks outlive a restart of their package, and end with it', async () => {
  const source = `host.registerSdkHook('PreToolUse', { hooks: [() => ({ reason: 'seen' })] });`;
  const workbench = createTestPackage(source);
  const { workbenches, hooks } = await startTestWorkbenches([workbench]);
  await workbenches.ensure('notes');
  // A running conversation keeps the hooks with which it has begun.
  const [registered] = hooks.resolve('notes')?.get('PreToolUse') ?? [];
  const run = () => registered?.callbacks[0]!({} as HookInput, hookCall);
  expect(await run()).toEqual({ reason: 'seen' });
  await workbenches.teardown('notes', { clearPersistedState: false });
  expect(await run()).toBeUndefined();
  await workbenches.ensure('notes');
  expect(await run()).toEqual({ reason: 'seen' });
  workbench.write(`host.registerSdkHook('PreToolUse', { hooks: [() => ({ reason: 'other' })] });`);
  await workbenches.ensure('notes');
  expect(await run()).toBeUndefined();
});

test.runIf(canConfine)('pages are read from the package, and from nowhere else', async () => {
  const workbench = createTestPackage(`
    host.registerResource({ uri: 'ui://notes/list', title: 'List', file: 'ui/list.html' });
    host.registerResource({ uri: 'ui://notes/key', file: 'ui/key.html' });
    host.registerResource({ uri: 'ui://notes/live', read: () => '<p>Live</p>' });
    host.registerIframeOrigin('https://calendar.example');
    host.registerIframeOrigin('https://elsewhere.example');`);
  const { directory } = workbench;
  const page = `<img class="a" src="dot.svg?v=1"><img src='../../key.png'><img src="https://a.example/b.png">`;
  writeFileSync(path.join(directory, 'ui/list.html'), page);
  writeFileSync(path.join(directory, 'ui/dot.svg'), '<svg/>');
  symlinkSync('/etc/hostname', path.join(directory, 'ui/key.html'));
  const changed = { ...workbench, allowedOrigins: ['https://calendar.example'] };
  const { workbenches, runtime, scope } = await startTestWorkbenches([changed]);
  await workbenches.ensure('notes');
  const read = async (uri: string) => {
    const { signal } = new AbortController();
    return (await runtime.pool.readResource(scope, 'notes', uri, { signal })).contents[0];
  };
  expect(await read('ui://notes/list?sessionId=a')).toMatchObject({
    text: page.replace('dot.svg?v=1', `data:image/svg+xml;base64,${btoa('<svg/>')}`),
    _meta: { ui: { csp: { frameDomains: ['https://calendar.example'] } } },
  });
  expect(await read('ui://notes/live')).toMatchObject({ text: '<p>Live</p>' });
  await expect(read('ui://notes/key')).rejects.toThrow('VADAVOR_PACKAGE_PATH_INVALID');
  await expect(read('ui://notes/other')).rejects.toThrow('IDENTITY_WORKBENCH_RESOURCE_DENIED');
});

test.runIf(canConfine)('a package cannot take the name of a connector', async () => {
  const { workbenches } = await startTestWorkbenches([createTestPackage(notes)], {
    isServerNameTaken: () => true,
  });
  await expect(workbenches.ensure('notes')).rejects.toMatchObject({
    code: 'UPSTREAM_OWNER_CONFLICT',
  });
});
