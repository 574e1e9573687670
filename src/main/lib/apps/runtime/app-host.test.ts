import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { WorkerPlacement } from '#platform/app-runtime/protocol.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { eventually } from '#test/eventually.ts';
import { AppHostProcess } from './app-host-process.ts';
import type { AppRuntime, AppRuntimeOptions } from './app-runtime.ts';
import { createTestApplication } from './test/test-application.ts';
import type { WorkerEvent } from './worker-events.ts';

const obstacle = await findConfinementObstacle();

const source = `
  export const tools = {
    greet: ({ name }) => 'Hello ' + name,
    async count(input, { progress }) {
      progress('counting');
      return nuvikwork.data.update('count', (count = 0) => count + 1);
    },
    waits: (input, { signal, progress }) =>
      new Promise((resolve, reject) => {
        signal.addEventListener('abort', () => reject(new Error('stopped')));
        progress('waiting');
      }),
    ends: () => { throw process.exit(3); },
    staysSilent: (input, { progress }) => new Promise(() => progress('waiting')),
    fails: () => { throw new Error('No such promise'); },
    forbidden: () => nuvikwork.emit('anything', {}),
  };
`;

describe.runIf(obstacle === undefined)('an App Host', () => {
  async function startHost(): Promise<{ host: AppHostProcess; placement: WorkerPlacement }> {
    const { hostOptions, placement } = await createTestApplication(source);
    const host = new AppHostProcess(hostOptions);
    onTestFinished(() => host.dispose());
    return { host, placement };
  }

  async function start(
    options: Partial<AppRuntimeOptions> = {},
  ): Promise<{ host: AppHostProcess; runtime: AppRuntime; call: Call }> {
    const { host, placement } = await startHost();
    const runtime = host.createRuntime({ runtimeId: 'runtime', ...options });
    await runtime.startPlaced([placement]);
    const target = { kind: 'service', serviceId: 'service' } as const;
    const call: Call = (name, input, invokeOptions) =>
      runtime.invoke(target, 'runtime.tool.invoke', { name, input }, invokeOptions);
    return { host, runtime, call };
  }
  type Call = (
    name: string,
    input?: object,
    options?: Parameters<AppRuntime['invoke']>[3],
  ) => Promise<unknown>;

  test('calls tools, which call the host with an identity that they cannot choose', async () => {
    let revision = 0;
    const callers: unknown[] = [];
    const { runtime, call } = await start({
      capabilityHandler({ operation, payload }, { identity, runtimeEntity }) {
        callers.push([identity.appId, runtimeEntity?.kind]);
        if (operation === 'read') return { value: revision * 10, revision };
        // Somebody else writes first, once.
        revision += 1;
        if (revision === 1) throw new AgentCapabilityError('REVISION_CONFLICT', 'Too late');
        return payload;
      },
    });
    expect(await call('greet', { name: 'Ann' })).toBe('Hello Ann');
    const progress: unknown[] = [];
    expect(await call('count', {}, { onProgress: (value) => progress.push(value) })).toBe(11);
    expect(progress).toEqual(['counting']);
    expect(callers[0]).toEqual(['one', 'service']);
    await expect(call('forbidden')).rejects.toThrow('The application may not use views');
    await expect(call('fails')).rejects.toMatchObject({
      code: 'HANDLER_FAILED',
      message: 'No such promise',
    });
    await expect(call('unknown')).rejects.toMatchObject({ code: 'TARGET_NOT_FOUND' });
    expect(runtime.snapshot()).toMatchObject({ state: 'running', workerProcessCount: 1 });
  });

  test('a cancelled or late call ends, and the worker goes on', async () => {
    const { call } = await start();
    const controller = new AbortController();
    const options = { signal: controller.signal, onProgress: () => controller.abort() };
    await expect(call('waits', {}, options)).rejects.toThrow('stopped');
    await expect(call('waits', {}, { timeoutMs: 100 })).rejects.toMatchObject({
      code: 'INVOCATION_TIMEOUT',
    });
    const ignored = new AbortController();
    const silent = { signal: ignored.signal, onProgress: () => ignored.abort() };
    await expect(call('staysSilent', {}, silent)).rejects.toMatchObject({
      code: 'INVOCATION_CANCELLED',
    });
    expect(await call('greet', { name: 'Bo' })).toBe('Hello Bo');
  });

  test('a worker that ends is started again', async () => {
    const events: WorkerEvent['type'][] = [];
    const { runtime, call } = await start({ onWorkerEvent: ({ type }) => events.push(type) });
    const [first] = runtime.snapshot().workers;
    await expect(call('ends')).rejects.toMatchObject({ code: 'WORKER_EXITED' });
    await eventually(() => events).toEqual([
      'worker.ready',
      'worker.exit',
      'worker.restart',
      'worker.ready',
    ]);
    expect(runtime.snapshot().workers).toMatchObject([{ workerId: 'one:service', generation: 2 }]);
    expect(runtime.snapshot().workers[0]!.pid).not.toBe(first!.pid);
    expect(await call('greet', { name: 'Cy' })).toBe('Hello Cy');
  });

  test('a worker that ends while another one still starts is started again', async () => {
    const { host, placement } = await startHost();
    const write = (file: string, text: string) =>
      writeFileSync(path.join(placement.packageRoot, file), text);
    write(
      'service.mjs',
      `nuvikwork.data.read('isFirst').then((isFirst) => {
        if (isFirst) setTimeout(() => process.exit(1), 50);
      });
      export const tools = { greet: () => 'Hello' };`,
    );
    write('slow.mjs', 'await new Promise((resolve) => setTimeout(resolve, 1000));');
    let reads = 0;
    const runtime = host.createRuntime({
      runtimeId: 'runtime',
      capabilityHandler: () => ({ value: (reads += 1) === 1, revision: 0 }),
    });
    const { serviceId: _serviceId, ...main } = placement;
    await runtime.startPlaced([
      placement,
      { ...main, workerId: 'one:main', role: 'app', file: 'slow.mjs' },
    ]);
    const target = { kind: 'service', serviceId: 'service' } as const;
    const greet = () => runtime.invoke(target, 'runtime.tool.invoke', { name: 'greet' });
    await eventually(() => greet().catch(() => undefined)).toBe('Hello');
    expect(reads).toBe(2);
  });

  test('an application that cannot start says why, and leaves nothing behind', async () => {
    const { host, placement } = await startHost();
    writeFileSync(path.join(placement.packageRoot, 'service.mjs'), 'throw new Error("No licence")');
    const runtime = host.createRuntime({ runtimeId: 'runtime' });
    await expect(runtime.startPlaced([placement])).rejects.toThrow('No licence');
    expect(runtime.snapshot()).toMatchObject({ state: 'stopped', workerProcessCount: 0 });
    expect(host.runtimes.size).toBe(0);
  });

  test('workers end with a killed App Host, and everybody learns of it', async () => {
    let exit: unknown;
    const { host, runtime, call } = await start({ onHostExit: (event) => (exit = event) });
    const pid = runtime.snapshot().workers[0]!.pid;
    process.kill(runtime.snapshot().hostPid!, 'SIGKILL');
    await eventually(() => exit).toMatchObject({ terminationConfirmed: true });
    expect(() => process.kill(-pid, 0)).toThrow('ESRCH');
    await expect(call('greet')).rejects.toMatchObject({ code: 'HOST_SHUTTING_DOWN' });
    expect(() => host.createRuntime({ runtimeId: 'other' })).toThrow('shutting down');
  });
});
