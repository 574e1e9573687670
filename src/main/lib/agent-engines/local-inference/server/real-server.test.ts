import { createServer } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { listen } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { installRuntime } from '../test/runtime-files.ts';
import { createHealthCheck } from '../workflow/server-health.ts';
import { createLocalModelRuntime, type LocalModelRuntimeOptions } from './model-runtime.ts';
import { describeDiagnosticRecord } from './runtime-diagnostics.ts';
import type { RuntimeStatus } from './types.ts';

/** The paths of a llama.cpp server for this system and of a small model. */
const { NUVIKWORK_TEST_LLAMA_SERVER: program, NUVIKWORK_TEST_MODEL: modelPath } = process.env;

function startRealServer(options: Partial<LocalModelRuntimeOptions> = {}) {
  const artifacts = {
    ...installRuntime(temporaryDirectory()),
    runtimePath: program!,
    modelPath: modelPath!,
  };
  const records: string[] = [];
  const statuses: RuntimeStatus[] = [];
  const runtime = createLocalModelRuntime({
    device: { os: { platform: 'win32', architecture: 'x64' }, cpu: {}, gpus: [], memory: {} },
    backend: 'cpu',
    configuration: {
      inference: { contextSize: 2048, threads: 1, batchSize: 512, microBatchSize: 256, fit: 'on' },
    },
    system: {
      environment: { SystemRoot: String.raw`C:\Windows` },
      readMetadata: async () => ({
        isFile: () => true,
        isDirectory: () => false,
        isSymbolicLink: () => false,
      }),
      readPeMachine: async () => 'x64',
    },
    diagnosticObserver: (record) => void records.push(describeDiagnosticRecord(record)),
    ...options,
  });
  runtime.onStatus((status) => statuses.push(status));
  onTestFinished(() => runtime.stop());
  const { signal } = new AbortController();
  const started = runtime.start({ manifest: artifacts.manifest, artifacts, signal });
  return { runtime, records, statuses, started, signal };
}

test.runIf(program && modelPath)(
  'a real server answers, and logs no text of the conversation',
  async () => {
    const { runtime, records, statuses, started, signal } = startRealServer();
    const endpoint = await started;
    await createHealthCheck({ fetch, timeoutMs: 60_000 })(endpoint, signal);
    const ask = async (body: object, key = endpoint.apiKey): Promise<number> => {
      const response = await fetch(`${endpoint.url}/v1/chat/completions`, {
        method: 'POST',
        headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' },
        body: JSON.stringify({ max_tokens: 10, ...body }),
      });
      await response.text();
      return response.status;
    };
    const messages = [{ role: 'user', content: 'My salary' }];
    expect(await ask({ messages })).toBe(200);
    expect(await ask({ messages }, 'other')).toBe(401);
    expect(await ask({ messages: [{ content: 'My salary' }] })).toBeGreaterThanOrEqual(400);
    const schema = { type: 'My salary' };
    const format = { type: 'json_schema', json_schema: { schema } };
    expect(await ask({ messages, response_format: format })).toBeGreaterThanOrEqual(400);
    await runtime.stop();
    expect(statuses.at(-1)).toEqual({ phase: 'stopped' });
    const log = records.join('\n');
    expect(log).toContain('"stage":"answer"');
    expect(log).not.toMatch(/salary/);
    expect(log).not.toContain(endpoint.apiKey);
  },
);

test.runIf(program && modelPath)('a real server says why it cannot start', async () => {
  const port = await listen(createServer());
  const { statuses, started } = startRealServer({ port });
  await started;
  await eventually(() => statuses.at(-1)).toMatchObject({
    phase: 'failed',
    error: expect.stringContaining('bind'),
    diagnosticsPending: false,
  });
});
