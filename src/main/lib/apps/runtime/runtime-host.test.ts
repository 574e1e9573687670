import { once } from 'node:events';
import { describe, expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { eventually } from '#test/eventually.ts';
import { AppRuntimeHost, type RuntimeSource } from './runtime-host.ts';
import { createTestApplication } from './test/test-application.ts';
import {
  parseAppWorkerLogRecord,
  redactRuntimeLogText,
  truncateWorkerLogFields,
  type WorkerLogRecord,
} from './worker-logs.ts';

const obstacle = await findConfinementObstacle();
const service = { kind: 'service', serviceId: 'service' } as const;

describe.runIf(obstacle === undefined)('the runtime host', () => {
  async function createHost(source: string) {
    const { hostOptions, placement } = await createTestApplication(source);
    const projections: string[] = [];
    const logs: WorkerLogRecord[] = [];
    const output: string[] = [];
    const projection = { isRegistered: () => true, dispose: () => void projections.push('end') };
    const current: { source: RuntimeSource } = {
      source: {
        placementIdentity: '1.0.0',
        plan: { scope: { appId: 'one', installationId: 'installation' }, workers: [placement] },
      },
    };
    const host = new AppRuntimeHost<null>({
      hostProcessOptions: hostOptions,
      capacity: { maxProcesses: 1, maxCells: 5 },
      runtimeLogSink: {
        write: (record) => logs.push(record),
        writeOutput: ({ text }) => output.push(text),
      },
      adapter: {
        resolveSource: async () => current.source,
        capabilityHandler: () => () => null,
        project(runtime) {
          projections.push(`start ${runtime.snapshot().workerProcessCount}`);
          return projection;
        },
      },
    });
    onTestFinished(() => host.shutdown('test'));
    const activate = () => host.activate({ ownerId: 'one', input: null });
    const greet = () => host.invoke('one', service, 'runtime.tool.invoke', { name: 'greet' });
    return { host, activate, greet, projection, projections, logs, output, current };
  }

  test('an owner has one runtime, which changes with its source', async () => {
    const { activate, greet, projections, logs, output, current } = await createHost(
      `console.log('printed');
       nuvikwork.log.info('started', { password: 'x', count: 1 });
       export const tools = { greet: () => (nuvikwork.log.info('greets'), 'Hello') };`,
    );
    const [first, second] = await Promise.all([activate(), activate()]);
    expect(second).toEqual(first);
    expect(await greet()).toBe('Hello');
    current.source = { ...current.source, placementIdentity: '1.0.1' };
    const third = await activate();
    expect(third.workerPids).not.toEqual(first.workerPids);
    expect(projections).toEqual(['start 1', 'end', 'start 1']);
    await eventually(() => logs.length).toBe(3);
    await eventually(() => output).toEqual(['printed\n', 'printed\n']);
    expect(logs[0]).toMatchObject({ appId: 'one', message: 'started', workerRole: 'service' });
    expect(logs[0]?.fields).toMatchObject({ password: '[REDACTED]', count: 1 });
    expect(logs.map(({ message, invocation }) => [message, invocation !== undefined])).toEqual([
      ['started', false],
      ['greets', true],
      ['started', false],
    ]);
  });

  test('the processes end although something fails to let go of them', async () => {
    const { host, activate, projection } = await createHost('export const tools = {};');
    const { hostPid } = await activate();
    projection.dispose = () => {
      throw new Error('stuck');
    };
    await expect(host.shutdown('test')).rejects.toThrow('stuck');
    expect(() => process.kill(hostPid!, 0)).toThrow('ESRCH');
  });

  test('a failed or killed application leaves nothing behind and can start again', async () => {
    const { host, activate, greet, projections, current } = await createHost(
      `export const tools = { greet: () => 'Hello' };`,
    );
    const { source } = current;
    const broken = source.plan.workers.map((worker) => ({ ...worker, file: 'missing.mjs' }));
    current.source = { ...source, plan: { ...source.plan, workers: broken } };
    await expect(activate()).rejects.toThrow('missing.mjs');
    expect(host.getSnapshot('one')).toBeUndefined();
    current.source = source;
    const { hostPid } = await activate();
    process.kill(hostPid!, 'SIGKILL');
    await eventually(() => projections).toEqual(['start 1', 'end']);
    await expect(greet()).rejects.toMatchObject({ code: 'WORKER_NOT_READY' });
    await activate();
    expect(await greet()).toBe('Hello');
  });

  test('no more workers run than the limits allow', async () => {
    const { host, activate, current } = await createHost('export const tools = {};');
    await activate();
    const snapshot = host.getCapacitySnapshot();
    expect(snapshot.processes).toMatchObject([{ workerIds: ['one:service'] }]);
    current.source = { ...current.source, placementIdentity: '1.0.1' };
    await expect(host.activate({ ownerId: 'two', input: null })).rejects.toThrow(
      'No more than 1 workers of applications can run at a time',
    );
    // The new version takes the place of the old one.
    await activate();
    await host.deactivate('one', 'test');
    await host.activate({ ownerId: 'two', input: null });
  });

  test('developer tools stop the code of an application and read its variables', async () => {
    const { host, activate, greet } = await createHost(debuggedSource);
    await expect(debug(host)).rejects.toThrow('The application is not running');
    await activate();
    const { address, ended } = await debug(host);
    const tools = new WebSocket(address, { origin: 'devtools://devtools' });
    await once(tools, 'open');
    const messages: ToolsMessage[] = [];
    tools.on('message', (data: Buffer) => messages.push(JSON.parse(data.toString())));
    const send = async (method: string, params?: object): Promise<object> => {
      const id = messages.length + 1000;
      tools.send(JSON.stringify({ id, method, params }));
      await eventually(() => messages.some((message) => message.id === id)).toBe(true);
      return messages.find((message) => message.id === id)!;
    };
    await send('Debugger.enable');
    await send('Debugger.setBreakpointByUrl', { urlRegex: 'service.mjs$', lineNumber: 4 });
    const greeting = greet();
    const findPause = () => messages.find(({ method }) => method === 'Debugger.paused');
    await eventually(findPause).toBeDefined();
    const { callFrameId } = findPause()!.params!.callFrames[0]!;
    expect(
      await send('Debugger.evaluateOnCallFrame', { callFrameId, expression: 'text' }),
    ).toMatchObject({ result: { result: { value: 'Hello' } } });
    expect(await send('No.such')).toMatchObject({
      error: { message: expect.stringContaining('No.such') },
    });
    await send('Debugger.resume');
    expect(await greeting).toBe('HELLO');

    // The application goes on without a debugger.
    tools.close();
    await ended;
    await expect(once(new WebSocket(address), 'open')).rejects.toThrow('ECONNREFUSED');
    await eventually(() => greet().catch(() => undefined)).toBe('HELLO');
  });

  test.each([
    ['a page', 'http://localhost', ''],
    ['another program', undefined, ''],
    ['tools without the secret', 'devtools://devtools', 'x'],
  ])('%s cannot debug an application', async (_name, origin, suffix) => {
    const { host, activate } = await createHost(debuggedSource);
    await activate();
    const { address, ended } = await debug(host);
    const socket = new WebSocket(address + suffix, { origin });
    await expect(once(socket, 'open')).rejects.toThrow(/40[01]/);
    await host.deactivate('one', 'test');
    await ended;
  });
});

const debuggedSource = `export const tools = {
  greet() {
    const text = 'Hello';
    // The next line has the breakpoint.
    return text.toUpperCase();
  },
};`;

interface ToolsMessage {
  id?: number;
  method?: string;
  params?: { callFrames: { callFrameId: string }[] };
}

/** Returns the address for developer tools, and what settles after they have closed. */
function debug(host: AppRuntimeHost<null>): Promise<{ address: string; ended: Promise<void> }> {
  return new Promise((resolve, reject) => {
    const { signal } = new AbortController();
    const onServed = (url: string) =>
      resolve({ address: `ws://${new URL(url).searchParams.get('ws')}`, ended });
    const ended = host.debug('one', service, { signal, onServed });
    ended.catch(reject);
  });
}

const record = {
  schemaVersion: 1,
  timestamp: 1,
  level: 'info',
  message: '',
  appId: 'one',
  installationId: 'i',
  workerId: 'w',
  workerRole: 'service',
  generation: 1,
  processInstanceId: 'p',
  pid: 7,
  runtimeEntity: { kind: 'service', serviceId: 's', serviceInstanceId: 'si' },
};

test.each([
  [{}, true],
  [{ fields: { count: 1 } }, true],
  [{ extra: 1 }, false],
  [{ pid: 0 }, false],
  [{ generation: 1.5 }, false],
  [{ workerRole: 'agent' }, false],
  // A service cannot speak for the main part.
  [{ runtimeEntity: { kind: 'main', mainInstanceId: 'm' } }, false],
])('a log record with %o is valid: %s', (change, isValid) => {
  expect(parseAppWorkerLogRecord({ ...record, ...change })).toBe(isValid);
});

test('logged fields are bounded and hold no secrets', () => {
  const loop: Record<string, unknown> = { apiKey: 'secret', name: 'Ann' };
  loop.self = loop;
  const many = Object.fromEntries(
    Array.from({ length: 10_000 }, (_, index) => [`k${index}`, index]),
  );
  expect(truncateWorkerLogFields({ loop, ['x'.repeat(300)]: 1 })).toEqual({
    loop: { apiKey: '[REDACTED]', name: 'Ann', self: '[…]' },
    ['x'.repeat(256)]: 1,
  });
  expect(truncateWorkerLogFields(many)).toMatchObject({ k0: 0, _truncated: true });
  const huge = truncateWorkerLogFields({ text: 'x'.repeat(1_000_000) });
  expect(JSON.stringify(huge).length).toBeLessThan(20_000);
});

test.each([
  [`token=abc123, password: 'a b'`, 'token=[REDACTED], password: [REDACTED]'],
  ['{"token":"x","n":1}', '{"token":[REDACTED],"n":1}'],
  ['Authorization: Bearer abc.def', 'Authorization: [REDACTED]'],
  ['see https://example.com/a?b=c now', 'see [URL] now'],
  ['one\n\ttwo', 'one  two'],
  ['x'.repeat(20_000), 'x'.repeat(512)],
])('logged text %# holds no secrets', (text, expected) => {
  expect(redactRuntimeLogText(text)).toBe(expected);
});
