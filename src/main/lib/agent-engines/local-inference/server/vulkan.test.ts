import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { installRuntime } from '../test/runtime-files.ts';
import { createLlamaConfigIsolation } from './launch-environment.ts';
import { createLocalModelRuntime, type LocalModelRuntimeOptions } from './model-runtime.ts';
import {
  orderVulkanDevices,
  parseVulkanDeviceListing,
  probeVulkanDevices,
} from './vulkan-devices.ts';
import { createVulkanFitPlanner, verifyVulkanFitHelper } from './vulkan-fit.ts';

const small = '  Vulkan1: NVIDIA GeForce RTX 3060 (8192 MiB, 8000 MiB free)';
const large = '  Vulkan0: AMD Radeon RX 7800 (Navi) (16384 MiB, 16000 MiB free)';
const list = (...lines: string[]) => ['Available devices:', ...lines].join('\r\n');

test('reads the listed cards and prefers the one with the most memory', () => {
  const devices = parseVulkanDeviceListing(`loading\n${list(small, large)}\r\n\r\n`);
  expect(devices.map(({ name }) => name)).toEqual([
    'AMD Radeon RX 7800 (Navi)',
    'NVIDIA GeForce RTX 3060',
  ]);
  expect(orderVulkanDevices(devices)[0]).toMatchObject({
    runtimeId: 'Vulkan0',
    totalMemoryMiB: 16_384,
    freeMemoryMiB: 16_000,
  });
  const [card] = devices;
  const alike = [
    { ...card!, ordinal: 2, runtimeId: 'Vulkan2' },
    { ...card!, ordinal: 1, runtimeId: 'Vulkan1' },
    { ...card!, ordinal: 0, runtimeId: 'Vulkan0', name: 'Integrated graphics' },
  ];
  expect(orderVulkanDevices(alike).map(({ ordinal }) => ordinal)).toEqual([1, 2, 0]);
  expect(() => orderVulkanDevices([])).toThrow('requires at least one device');
});

test.each([
  ['', 'exactly one device header'],
  [list(list(small)), 'exactly one device header'],
  [list('  (none)'), 'an invalid device line'],
  [list(), 'did not report any devices'],
  [list(small, small), 'ordinal is duplicated: 1'],
  [list(small.replace('8192', '0')), 'total memory is invalid'],
  [list(small.replace('8000', '9'.repeat(20))), 'free memory is invalid'],
  [list(small.replace('Vulkan1', 'Vulkan01')), 'ordinal is invalid'],
  ['x'.repeat(65_537), 'exceeded 65536 bytes'],
])('refuses the listing %#', (output, message) => {
  expect(() => parseVulkanDeviceListing(output)).toThrow(message);
});

test('asks the runtime for its cards', async () => {
  const { runtimePath } = installRuntime(temporaryDirectory());
  const probe = (devices: string, options = {}) =>
    probeVulkanDevices(
      runtimePath,
      { environment: { ...process.env, TEST_DEVICES: devices } },
      options,
    );
  expect(await probe(small)).toMatchObject([{ ordinal: 1 }]);
  await expect(probe(small, { intelGpuOnly: true })).rejects.toThrow('Intel GPU missing');
  await expect(probeVulkanDevices('llama-server.exe', { environment: {} })).rejects.toThrow(
    'requires an absolute Windows runtime path',
  );
});

test('runs the fit helper only as the manifest describes it', async () => {
  const artifacts = installRuntime(temporaryDirectory(), { 'ggml.dll': 'library' });
  const helper = path.join(artifacts.runtimeRoot, 'llama-fit-params.exe');
  expect(await verifyVulkanFitHelper({ artifacts })).toBe(helper);
  writeFileSync(path.join(artifacts.runtimeRoot, 'ggml.dll'), 'changed');
  await expect(verifyVulkanFitHelper({ artifacts })).rejects.toThrow('failed checksum validation');
  writeFileSync(helper, 'longer');
  await expect(verifyVulkanFitHelper({ artifacts })).rejects.toThrow('failed file validation');
  artifacts.manifest.runtime.requiredFiles = [];
  await expect(verifyVulkanFitHelper({ artifacts })).rejects.toThrow('update its runtime artifact');
});

test('plans a model over two cards, within the memory that there is', async () => {
  const artifacts = installRuntime(temporaryDirectory());
  const devices = parseVulkanDeviceListing(list(small, large));
  const plan = (answer: string, signal?: AbortSignal) =>
    createVulkanFitPlanner({
      artifacts,
      runtimeArgs: ['--ctx-size', '4096'],
      createConfigIsolation: createLlamaConfigIsolation,
      env: { TEST_PLAN: answer },
      reserveMiB: 1000,
      availableSystemMemoryBytes: () => 5000 * 1_048_576,
    })(devices, signal);
  const answer = String.raw`-c 4096 -ngl 49 -ts 30,19 -ot "blk\.30\.ffn=CPU"`;
  artifacts.manifest.model.sizeBytes = 23_000 * 1_048_576;
  expect(await plan(answer)).toMatchObject({
    devices: ['Vulkan0', 'Vulkan1'],
    contextSize: 4096,
    systemMemoryMiB: 1000,
    args: expect.arrayContaining(['Vulkan0,Vulkan1', '30,19', String.raw`blk\.30\.ffn=CPU`]),
  });
  artifacts.manifest.model.sizeBytes = 28_000 * 1_048_576;
  await expect(plan(answer)).rejects.toMatchObject({ code: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT' });
  await expect(plan('-c many')).rejects.toThrow('gave no plan');

  const reason = new Error('stopped');
  await expect(plan('never', AbortSignal.abort(reason))).rejects.toBe(reason);
  const caller = new AbortController();
  setTimeout(() => caller.abort(reason), 200);
  await expect(plan('never', caller.signal)).rejects.toBe(reason);
});

test.each([
  [
    'a plan',
    { isAdaptive: true },
    '-c 4096 -ngl -1',
    ['--device', 'Vulkan0,Vulkan1', '--fit', 'off'],
  ],
  ['no plan', { isAdaptive: true }, '', ['--ctx-size', '4096', '--device', 'Vulkan0']],
  ['one card', {}, '-c 1 -ngl 1', ['--ctx-size', '4096', '--device', 'Vulkan0']],
  ['the processor', { backend: 'cpu' }, '', ['--ctx-size', '4096', '--n-gpu-layers', '0']],
] as const)('starts the server with %s', async (_name, options, answer, expected) => {
  const artifacts = installRuntime(temporaryDirectory());
  const log = path.join(temporaryDirectory(), 'calls');
  const runtime = createLocalModelRuntime({
    device: {
      os: { platform: 'win32', architecture: 'x64' },
      cpu: {},
      gpus: [{ model: 'Card', driverVersion: '1' }],
      memory: {},
    },
    backend: 'vulkan',
    configuration: { inference: { contextSize: 4096 } },
    env: { TEST_LOG: log, TEST_DEVICES: `${small}\n${large}`, TEST_PLAN: answer },
    system: {
      environment: { SystemRoot: String.raw`C:\Windows` },
      readMetadata: async () => ({
        isFile: () => true,
        isDirectory: () => false,
        isSymbolicLink: () => false,
      }),
      readPeMachine: async () => 'x64',
    },
    ...options,
  } satisfies LocalModelRuntimeOptions);
  onTestFinished(() => runtime.stop());
  const { signal } = new AbortController();
  const start = () => runtime.start({ manifest: artifacts.manifest, artifacts, signal });
  await start();
  await expect.poll(() => readFileSync(log, 'utf8')).toContain('--api-key-file');
  const calls = readFileSync(log, 'utf8').trim().split('\n');
  const { args } = JSON.parse(calls.at(-1)!) as { args: string[] };
  expect(args.join(' ')).toContain(expected.join(' '));

  await runtime.stop();
  writeFileSync(path.join(artifacts.runtimeRoot, 'llama-fit-params.exe'), 'another program');
  await expect(start()).rejects.toThrow('Runtime artifact size mismatch');
});
