import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveDeviceArtifacts } from './device-artifacts.ts';
import {
  applyBatchSizeOverrides,
  composeDeviceArtifactManifest,
  type DeviceManifestInput,
  parseLocalVulkanRuntimeConfiguration,
  readLocalVulkanRuntimeConfiguration,
  resolveDeviceConfiguration,
  selectVulkanVendorOptimization,
} from './device-manifest.ts';
import { parseModelSource } from './model-manifest.ts';
import type { DeviceSnapshot } from './types.ts';

const download = {
  sourceUrl: 'https://models.example/file',
  sha256: 'a'.repeat(64),
  sizeBytes: 10,
};
const runtime = {
  ...download,
  id: 'llama-b1',
  fileName: 'runtime.zip',
  archive: 'zip',
  executableRelativePath: 'llama-server.exe',
  requiredFiles: [],
};
const model = { ...download, id: 'small', fileName: 'small.gguf' };
const source = parseModelSource({
  schemaVersion: 1,
  configuration: { id: 'small', version: '1', model, inference: { gpuLayers: 5 } },
  runtimes: [
    { architecture: 'x64', backend: 'vulkan', runtime },
    { architecture: 'x64', backend: 'cpu', runtime: { ...runtime, id: 'llama-b1-cpu' } },
    { architecture: 'arm64', backend: 'cuda', runtime: { ...runtime, id: 'llama-b1-cuda' } },
    {
      architecture: 'arm64',
      backend: 'cuda',
      profile: 'windows-arm64-cuda-b11750',
      runtime: { ...runtime, id: 'llama-b11750-cuda' },
    },
  ],
});
const card = { vendor: 'NVIDIA', model: 'NVIDIA GeForce RTX 4070', driverVersion: '32.0' };
const snapshot: DeviceSnapshot = {
  os: { platform: 'win32', architecture: 'x64' },
  cpu: { manufacturer: 'GenuineIntel', model: 'Intel(R) Core(TM) i7' },
  gpus: [card],
  memory: { totalBytes: 2 ** 34 },
};
const arm64: DeviceSnapshot = { ...snapshot, os: { platform: 'win32', architecture: 'arm64' } };
const compose = (input: Partial<DeviceManifestInput> = {}) =>
  composeDeviceArtifactManifest({ snapshot, source, ...input });

test('chooses the runtime for the computer', () => {
  const configure = (input: Partial<DeviceManifestInput>) =>
    resolveDeviceConfiguration({ snapshot, source, ...input });
  expect(compose()).toMatchObject({ id: 'small-win32-x64-vulkan', runtime: { id: 'llama-b1' } });
  expect(compose({ snapshot: { ...snapshot, gpus: [] } }).runtime.id).toBe('llama-b1-cpu');
  expect(compose({ snapshot: arm64 }).runtime.id).toBe('llama-b1-cuda');
  expect(() => compose({ backend: 'cuda' })).toThrow(
    'The cuda backend is only supported on Windows ARM64',
  );
  expect(() => compose({ snapshot: arm64, backend: 'vulkan' })).toThrow(
    'The Vulkan backend is only supported on Windows x64',
  );
  expect(configure({ adaptiveGpuPlanning: true })).toMatchObject({
    isAdaptive: true,
    configuration: { inference: { fit: 'on' } },
  });
  expect(
    configure({ adaptiveGpuPlanning: true }).configuration.inference.gpuLayers,
  ).toBeUndefined();
  expect(configure({ adaptiveGpuPlanning: true, backend: 'cpu' }).isAdaptive).toBe(false);
  const onlyCpu = { ...source.configuration, inference: { backends: ['cpu' as const] } };
  expect(configure({ modelConfiguration: onlyCpu }).backend).toBe('cpu');
  expect(() => configure({ modelConfiguration: onlyCpu, backend: 'vulkan' })).toThrow(
    'does not support the vulkan backend',
  );
});

test('another model or runtime gives another version', () => {
  const usual = compose();
  const other = {
    ...source.configuration,
    id: 'other',
    version: '7',
    model: { ...model, id: 'big' },
  };
  expect(compose({ modelConfiguration: other })).toMatchObject({
    id: 'other-win32-x64-vulkan',
    version: `${usual.version}-7`,
    model: { id: 'big' },
  });
  const profile = 'windows-arm64-cuda-b11750' as const;
  const special = { ...source.configuration, runtimeProfile: profile };
  expect(compose({ modelConfiguration: special, snapshot: arm64 })).toMatchObject({
    version: `${profile}-1`,
    runtime: { id: 'llama-b11750-cuda' },
  });
  expect(() => compose({ modelConfiguration: special })).toThrow(
    'The selected model runtime requires Windows ARM64 CUDA',
  );
  const newer = compose({ runtimeArtifact: runtime });
  expect(newer.version).toMatch(new RegExp(`^${usual.version}-runtime-[0-9a-f]{64}$`));
  expect(compose({ runtimeArtifact: { ...runtime } }).version).toBe(newer.version);
  const changed = { ...runtime, sizeBytes: 11 };
  expect(compose({ runtimeArtifact: changed }).version).not.toBe(newer.version);
});

test('checks a local build of the server', () => {
  const files = [
    'ggml.dll',
    'ggml-base.dll',
    'GGML-Vulkan.dll',
    'llama.dll',
    'ggml-cpu-haswell.dll',
  ];
  const configuration = (names: string[], changes: object = {}, optimizations: object = {}) => ({
    runtime: {
      ...runtime,
      requiredFiles: names.map((relativePath) => ({
        relativePath,
        sizeBytes: 1,
        sha256: 'b'.repeat(64),
      })),
      ...changes,
    },
    optimizations,
  });
  const intel = { id: 'llama-b11750-intel-opt-x' };
  const parsed = parseLocalVulkanRuntimeConfiguration(
    configuration(files, intel, { intelFull: true }),
  );
  expect(compose({ runtimeConfiguration: parsed }).runtime.id).toBe(intel.id);
  expect(() => parseLocalVulkanRuntimeConfiguration(configuration(files, intel))).toThrow(
    'Full Intel runtime identity requires intelFull metadata',
  );
  for (const names of [
    files.slice(1),
    files.slice(0, 4),
    [...files, 'GGML.dll'],
    [...files, 'llama-server.exe'],
  ]) {
    expect(() => parseLocalVulkanRuntimeConfiguration(configuration(names))).toThrow(
      'Local Vulkan runtime library inventory is incomplete or duplicated',
    );
  }
});

test('reads a local configuration only where no link leads', async () => {
  const root = temporaryDirectory();
  const drive = {
    locate: (name: string) => path.join(root, name.replaceAll('\\', '/').replace(/^c:/i, 'C')),
    nameOf: (location: string) => path.relative(root, location).replace('C', 'C:'),
  };
  const read = (file: string) => readLocalVulkanRuntimeConfiguration(file, drive);
  mkdirSync(path.join(root, 'C/Models'), { recursive: true });
  const file = path.join(root, 'C/Models/runtime.json');
  const limit = 256 * 1024;
  writeFileSync(file, `\uFEFF{"a":1}`.padEnd(limit - 2));
  expect(await read(String.raw`c:\Models\runtime.json`)).toEqual({ a: 1 });
  writeFileSync(file, '{}'.padEnd(limit + 1));
  await expect(read('C:/Models/runtime.json')).rejects.toThrow('exceeds 256 KiB');
  symlinkSync(path.join(root, 'C/Models'), path.join(root, 'C/Junction'));
  await expect(read('C:/Junction/runtime.json')).rejects.toThrow(
    'cannot use redirected directories',
  );
  renameSync(file, path.join(root, 'real.json'));
  symlinkSync(path.join(root, 'real.json'), file);
  await expect(read('C:/Models/runtime.json')).rejects.toThrow(
    'must be a regular file without links',
  );
  for (const name of [
    'runtime.json',
    String.raw`\\server\share\a`,
    'C:/a/../b',
    'C:/nul.json',
    'C:/a:b',
  ]) {
    await expect(read(name)).rejects.toThrow('requires a local absolute Windows file path');
  }
});

test('recognises computers with Intel or only AMD graphics', () => {
  const select = (changes: Partial<DeviceSnapshot>, backend = 'vulkan') =>
    selectVulkanVendorOptimization({ ...snapshot, ...changes }, backend);
  const intel = { vendor: 'Intel(R) Corporation', model: 'Intel(R) Iris(R) Xe Graphics' };
  const amd = {
    vendor: 'Advanced Micro Devices, Inc.',
    model: 'AMD Radeon 780M',
    driverVersion: '31',
  };
  const cpu = { manufacturer: 'AuthenticAMD', model: 'AMD Ryzen 7' };
  expect(select({ gpus: [card, intel] })).toBe('intel');
  expect(select({ gpus: [{ model: 'Display', id: String.raw`pci\ven_8086&dev_1` }] })).toBe(
    'intel',
  );
  expect(select({ gpus: [intel] }, 'cpu')).toBeUndefined();
  expect(select({ gpus: [amd], cpu })).toBe('amd');
  expect(select({ gpus: [amd, card], cpu })).toBeUndefined();
  expect(select({ gpus: [amd] })).toBeUndefined();
  expect(select({ gpus: [], cpu })).toBeUndefined();
});

test('the environment sets batch sizes', async () => {
  const { configuration } = source;
  const [batch, micro] = [
    'NUVIKWORK_LOCAL_MODEL_BATCH_SIZE',
    'NUVIKWORK_LOCAL_MODEL_MICRO_BATCH_SIZE',
  ];
  expect(applyBatchSizeOverrides(configuration, {})).toBe(configuration);
  expect(() => applyBatchSizeOverrides(configuration, { [micro]: '64' })).toThrow(
    'An explicit micro batch override requires a configured batch size',
  );
  expect(() => applyBatchSizeOverrides(configuration, { [batch]: '1e3' })).toThrow(batch);
  const artifacts = await resolveDeviceArtifacts({
    device: { snapshot, source },
    settings: {},
    dataDirectory: temporaryDirectory(),
    fetch,
    environment: { [batch]: '512', [micro]: '128' },
  });
  expect(artifacts.configuration.inference).toMatchObject({ batchSize: 512, microBatchSize: 128 });
  expect(artifacts).toMatchObject({ backend: 'vulkan', manifest: compose() });
  expect(artifacts.findUpdate).toBeUndefined();
});
