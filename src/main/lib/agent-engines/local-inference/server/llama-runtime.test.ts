import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { installRuntime } from '../test/runtime-files.ts';
import { LlamaRuntimeProcess, type LlamaRuntimeOptions } from './llama-runtime.ts';
import { describeDiagnosticRecord } from './runtime-diagnostics.ts';
import type { RuntimeEndpoint, RuntimeStatus } from './types.ts';

function createRuntime({ env, ...options }: LlamaRuntimeOptions = {}) {
  const artifacts = installRuntime(temporaryDirectory());
  const log = path.join(temporaryDirectory(), 'calls');
  const records: string[] = [];
  const statuses: RuntimeStatus[] = [];
  const runtime = new LlamaRuntimeProcess({
    env: { TEST_LOG: log, ...env },
    diagnosticObserver: (record) => records.push(describeDiagnosticRecord(record)),
    ...options,
  });
  runtime.onStatus((status) => statuses.push(status));
  onTestFinished(() => runtime.stop());
  const start = (signal = new AbortController().signal) =>
    runtime.start({ manifest: artifacts.manifest, artifacts, signal });
  const readCall = () =>
    JSON.parse(readFileSync(log, 'utf8')) as {
      args: string[];
      environment: Record<string, string>;
    };
  return { runtime, artifacts, records, statuses, start, readCall };
}

async function ask({ url, apiKey }: RuntimeEndpoint, key = apiKey): Promise<number> {
  const headers = { authorization: `Bearer ${key}` };
  return fetch(`${url}/v1/chat/completions`, { method: 'POST', headers, body: '{}' }).then(
    ({ status }) => status,
    () => 0,
  );
}

test('serves the model to holders of the key until it is stopped', async () => {
  const { runtime, artifacts, records, statuses, start, readCall } = createRuntime({
    env: { LLAMA_ARG_CTX_SIZE: '1', AppData: '/home' },
    additionalArgs: ['--threads', '1'],
  });
  const endpoint = await start();
  await eventually(() => ask(endpoint)).toBe(200);
  expect(await ask(endpoint, 'other')).toBe(401);
  await expect(start()).rejects.toThrow('already running');

  const { args, environment } = readCall();
  expect(args).toContain('--threads');
  expect(args.join(' ')).not.toContain(endpoint.apiKey);
  expect(environment).not.toHaveProperty('LLAMA_ARG_CTX_SIZE');
  expect(environment).not.toHaveProperty('AppData');
  const isolation = path.dirname(environment.APPDATA!);
  expect(readdirSync(isolation)).toEqual(['appdata', 'programdata']);

  await eventually(() => records.join('\n')).toContain('main: loaded <redacted-path>');
  expect(records.join('\n')).toContain('launch backend=vulkan model=small host=127.0.0.1');
  expect(records.join('\n')).not.toContain(artifacts.rootDir);

  await runtime.stop();
  expect(statuses.map(({ phase }) => phase)).toEqual([
    'starting',
    'running',
    'stopping',
    'stopped',
  ]);
  expect(await ask(endpoint)).toBe(0);
  expect(() => readdirSync(isolation)).toThrow('ENOENT');
  expect((await start()).generation).not.toBe(endpoint.generation);
});

test('reports why the server has ended once its output is complete', async () => {
  const { statuses, start } = createRuntime({ env: { TEST_ENDING: 'memory' } });
  await start();
  await eventually(() => statuses.at(-1)).toMatchObject({
    phase: 'failed',
    error: expect.stringContaining('device memory allocation failed'),
    errorCode: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT',
    diagnosticsPending: false,
  });
  expect(statuses.at(-2)).toMatchObject({
    errorCode: 'LOCAL_RUNTIME_EXITED',
    diagnosticsPending: true,
  });
});

test('a launch ends when it is stopped, aborted or impossible', async () => {
  const never = () => new Promise<number>(() => {});
  const { runtime, statuses, start } = createRuntime({ resolveAvailablePort: never });
  await runtime.stop();
  expect(statuses).toEqual([{ phase: 'stopped' }]);
  await Promise.all([
    expect(start()).rejects.toThrow('Runtime startup was stopped'),
    runtime.stop(),
  ]);

  const caller = new AbortController();
  setImmediate(() => caller.abort());
  await expect(start(caller.signal)).rejects.toThrow('Runtime startup was aborted');
  expect(statuses.at(-1)).toEqual({ phase: 'stopped' });

  const broken = createRuntime({ cwd: '/missing' });
  await expect(broken.start()).rejects.toThrow('ENOENT');
  expect(broken.statuses.at(-1)).toMatchObject({ phase: 'failed', errorCode: 'ENOENT' });
});

test('kills a server that ignores the request to end', async () => {
  const { runtime, start, statuses } = createRuntime({
    env: { TEST_ENDING: 'stays' },
    stopTimeoutMs: 100,
  });
  const endpoint = await start();
  await eventually(() => ask(endpoint)).toBe(200);
  await runtime.stop();
  expect(await ask(endpoint)).toBe(0);
  expect(statuses.at(-1)).toEqual({ phase: 'stopped' });
});
