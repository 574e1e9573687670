import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import {
  classifyRuntimeBackend,
  type DiagnosticRecord,
  drainDiagnostics,
  RuntimeDiagnostics,
  sanitizeRuntimeDiagnosticLine,
  toRedactionPatterns,
} from './runtime-diagnostics.ts';

test.each([
  ['authorization: Bearer abc', 'authorization: <redacted> <redacted>'],
  ['{"api_key": "a \\" b", "n": 1}', '{"api_key": <redacted>, "n": 1}'],
  ['x-api-key=abc;next', 'x-api-key=<redacted>;next'],
  ['request {"prompt": "My salary", "n": 1}', 'request {"prompt": <redacted>'],
  ['n_tokens = 12, eos_token = 3', 'n_tokens = 12, eos_token = 3'],
  [
    String.raw`E srv: {"message":"{\"content\":\"My salary\"}"}`,
    String.raw`E srv: {"message":"{\"content\":<redacted>`,
  ],
  [
    'W srv: got exception: {"error":{"code":400,"message":"Unrecognized: My salary"}}',
    'W srv: got exception: {"error":{"code":400,"message":<redacted>',
  ],
  [String.raw`{\"token\":\"a b\",\"n\":1}`, String.raw`{\"token\":<redacted>,\"n\":1}`],
  ['\u001b[31mred\u001b[0m \u0007 ', 'red ?'],
  [String.raw`open C:/Users/Ann/models/a.gguf`, 'open <redacted-path>/a.gguf'],
  [String.raw`{"path":"c:\\users\\ann\\models"}`, '{"path":"<redacted-path>"}'],
  [
    'GGML_ASSERT(ctx->mem_buffer != NULL) failed',
    'ggml: model memory allocation failed (ctx->mem_buffer is null)',
  ],
  [
    'vk::Device::allocateMemory: ErrorOutOfDeviceMemory',
    'ggml_vulkan: device memory allocation failed (VK_ERROR_OUT_OF_DEVICE_MEMORY)',
  ],
  ['x'.repeat(3000), `${'x'.repeat(1997)}...`],
])('cleans the line %j', (line, expected) => {
  const paths = ['', String.raw`C:\Users\Ann`, String.raw`C:\Users\Ann\models`];
  expect(sanitizeRuntimeDiagnosticLine(line, toRedactionPatterns(paths))).toBe(expected);
});

test.each([
  ['nothing', ['--device', 'Vulkan1'], 'vulkan'],
  ['nothing', ['--device', 'CUDA0'], 'cuda'],
  ['cuda-or-OpenCL-Adreno', [], 'opencl-adreno'],
  ['vulkan', ['--n-gpu-layers', '0'], 'vulkan'],
  ['nothing', ['--n-gpu-layers', '0'], 'cpu'],
  ['nothing', [], 'runtime-default'],
])('the runtime %s with %j runs on %s', (id, args, expected) => {
  expect(classifyRuntimeBackend({ manifest: { id: 'm', runtime: { id } } }, args)).toBe(expected);
});

test('reads lines across chunks, and the last one when flushed', async () => {
  const lines: string[] = [];
  const stream = new PassThrough();
  const drain = drainDiagnostics(stream, 'stderr', (_channel, line) => lines.push(line));
  const text = Buffer.from(`größer\r\n${'a'.repeat(2500)}\nrest`);
  stream.write(text.subarray(0, 3));
  stream.end(text.subarray(3));
  await once(stream, 'end');
  stream.emit('error', new Error('broken'));
  expect(lines).toEqual(['größer', 'a'.repeat(2500), 'stream error: broken']);
  drain?.flush();
  drain?.flush();
  expect(lines.at(-1)).toBe('rest');
  expect(lines).toHaveLength(4);
});

test('leaves out text of a conversation that goes on in further lines', () => {
  const lines: string[] = [];
  const observe = (record: DiagnosticRecord): void => {
    if (record.type === 'output') lines.push(record.line);
  };
  const diagnostics = new RuntimeDiagnostics([], observe, () => 0);
  const stderr = new PassThrough();
  const drain = drainDiagnostics(stderr, 'stderr', (channel, line) =>
    diagnostics.addLine(channel, line),
  );
  stderr.write(`0.00.010.001 W parse: unparsed peg-native output: My ${'salary '.repeat(1000)}`);
  stderr.write('\nI made my error\nmain reason: my error\nvk: ErrorOutOfDeviceMemory\n');
  diagnostics.addLine('stdout', 'another channel');
  stderr.write('0.00.010.002 I srv  update_slots: idle\n0.00.020.000 I srv  update_slots: idle\n');
  drain?.flush();
  expect(lines).toEqual([
    'W parse: unparsed peg-native output: <redacted>',
    'ggml_vulkan: device memory allocation failed (VK_ERROR_OUT_OF_DEVICE_MEMORY)',
    'another channel',
    'I srv  update_slots: idle',
  ]);
  expect(diagnostics.tail).not.toMatch(/salary|my error/);
});

test('reports speed in numbers, repeated lines once and no more of either than somebody reads', () => {
  const records: DiagnosticRecord[] = [];
  let now = 0;
  const diagnostics = new RuntimeDiagnostics(
    [],
    (record) => records.push(record),
    () => now,
  );
  for (let count = 0; count < 40; count++) {
    diagnostics.addLine(
      'stderr',
      'eval time =  200.00 ms /  10 tokens (20 ms per token, 50.00 tokens per second)',
    );
    diagnostics.addLine('stderr', 'all slots are idle');
  }
  expect(records.filter(({ type }) => type === 'output')).toHaveLength(1);
  expect(records.filter(({ type }) => type === 'performance')).toHaveLength(30);
  now = 60_000;
  diagnostics.addLine(
    'stderr',
    'prompt eval time = 10.00 ms / 5 tokens (2 ms per token, 500.00 tokens per second)',
  );
  expect(records.at(-1)).toMatchObject({
    stage: 'prompt',
    tokens: 5,
    tokensPerSecond: 500,
    suppressed: 10,
  });
});
