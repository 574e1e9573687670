import {
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { DeviceSnapshot } from '../artifacts/types.ts';
import { readPeMachine } from '../artifacts/verification.ts';
import { installRuntime, windowsProgram } from '../test/runtime-files.ts';
import {
  installManagedVcRuntime,
  removeManagedVcRuntimeTempDirectory,
} from './managed-vc-runtime.ts';
import {
  checkGpuDriverRequirement,
  checkMemoryRequirement,
  LocalInferencePrerequisiteChecker,
} from './preflight.ts';
import {
  assertAdrenoOpenClAvailable,
  assertVcRuntimeAvailable,
  assertVulkanLoaderAvailable,
  readInstallVolumeFileSystem,
  resolveInstallVolumeDirectory,
} from './windows-prerequisites.ts';

/** A drive C: in a directory of this computer. */
function createDrive() {
  const root = temporaryDirectory();
  const locate = (file: string) => path.join(root, ...file.split('\\').slice(1));
  const system32 = locate(String.raw`C:\Windows\System32`);
  mkdirSync(system32, { recursive: true });
  return {
    locate,
    addLibrary: (name: string, content: string | Buffer = windowsProgram('true')) =>
      writeFileSync(path.join(system32, name), content),
    deps: {
      environment: { SystemRoot: String.raw`C:\Windows` },
      readMetadata: async (file: string) => lstatSync(locate(file)),
      readPeMachine: (file: string) => readPeMachine(locate(file)),
    },
  };
}

const device = (architecture: 'x64' | 'arm64', gpu?: Partial<DeviceSnapshot['gpus'][number]>) => ({
  os: { platform: 'win32', architecture },
  cpu: {},
  gpus: gpu ? [{ model: 'Card', ...gpu }] : [],
  memory: {},
});

test('finds the existing part of an install path, and refuses links', async () => {
  const { locate, deps } = createDrive();
  mkdirSync(locate(String.raw`C:\Data\real`), { recursive: true });
  symlinkSync(locate(String.raw`C:\Data`), locate(String.raw`C:\Link`));
  const resolve = (directory: string) =>
    resolveInstallVolumeDirectory(directory, deps.readMetadata, 'win32');

  expect(await resolve(String.raw`C:\Data\new\deeper`)).toBe(String.raw`C:\Data`);
  const crossing = { code: 'WINDOWS_INSTALL_REPARSE_POINT', category: 'disk' };
  await expect(resolve(String.raw`C:\Link\real`)).rejects.toMatchObject(crossing);
  await expect(resolve(String.raw`C:\Link\new`)).rejects.toMatchObject(crossing);
  await expect(resolve(String.raw`\\server\share`)).rejects.toThrow('local Windows drive');

  const commands: string[][] = [];
  const runCommand = async (args: readonly string[]) => {
    commands.push([...args]);
    return { stdout: 'ntfs\r\n' };
  };
  const read = (run: typeof runCommand) =>
    readInstallVolumeFileSystem(String.raw`C:\Data\it's`, { ...deps, runCommand: run });
  expect(await read(runCommand)).toBe('NTFS');
  expect(commands.flat().join(' ')).not.toContain('Data');
  await expect(read(async () => ({ stdout: '' }))).rejects.toMatchObject({
    code: 'WINDOWS_INSTALL_VOLUME_UNAVAILABLE',
  });
});

test('names the driver or library that is missing', async () => {
  const { addLibrary, deps } = createDrive();
  const vulkan = (one: ReturnType<typeof device>) => assertVulkanLoaderAvailable(one, deps);
  const card = { driverVersion: '1' };
  await expect(vulkan(device('arm64', card))).rejects.toThrow('select CPU explicitly');
  await expect(vulkan(device('x64', {}))).rejects.toThrow('select CPU explicitly');
  await expect(vulkan(device('x64', card))).rejects.toThrow('A native Windows x64 Vulkan loader');
  const arm = windowsProgram('true');
  arm.writeUInt16LE(0xaa_64, 76);
  addLibrary('vulkan-1.dll', arm);
  await expect(vulkan(device('x64', card))).rejects.toThrow('A native Windows x64 Vulkan loader');
  addLibrary('vulkan-1.dll');
  await vulkan(device('x64', card));

  const adreno = device('arm64', { vendor: 'Qualcomm', model: 'Adreno X1-85' });
  await expect(assertAdrenoOpenClAvailable(device('arm64', card), deps)).rejects.toMatchObject({
    code: 'WINDOWS_ADRENO_UNAVAILABLE',
  });
  await expect(assertAdrenoOpenClAvailable(adreno, deps)).rejects.toMatchObject({
    code: 'WINDOWS_OPENCL_RUNTIME_UNAVAILABLE',
  });
  addLibrary('OpenCL.dll', 'any');
  await assertAdrenoOpenClAvailable(adreno, deps);

  const vc = () => assertVcRuntimeAvailable('x64', deps);
  await expect(vc()).rejects.toMatchObject({ code: 'WINDOWS_VC_RUNTIME_UNAVAILABLE' });
  for (const name of ['vcruntime140.dll', 'vcruntime140_1.dll']) addLibrary(name);
  addLibrary('msvcp140.dll', 'damaged');
  await expect(vc()).rejects.toThrow('could not be safely validated: msvcp140.dll');
  addLibrary('msvcp140.dll');
  await vc();
});

test('provides the Visual C++ libraries of the runtime while the server runs', async () => {
  const libraries = ['vcruntime140.dll', 'vcruntime140_1.dll', 'msvcp140.dll'];
  const files = Object.fromEntries(libraries.map((name) => [`redist/${name}`, name]));
  const artifacts = installRuntime(temporaryDirectory(), files);
  expect(await installManagedVcRuntime('x64', installRuntime(temporaryDirectory()))).toBe(
    undefined,
  );

  const { directory, identity } = (await installManagedVcRuntime('x64', artifacts))!;
  expect(readdirSync(directory).toSorted()).toEqual(libraries.toSorted());
  const other = { ...identity, birthtimeNs: 1n };
  await expect(removeManagedVcRuntimeTempDirectory(directory, other)).rejects.toThrow(
    'identity changed; cleanup refused',
  );
  await removeManagedVcRuntimeTempDirectory(directory, identity);
  await removeManagedVcRuntimeTempDirectory(directory, identity);

  writeFileSync(path.join(artifacts.runtimeRoot, 'redist/msvcp140.dll'), 'changed');
  await expect(installManagedVcRuntime('x64', artifacts)).rejects.toThrow('is damaged');
});

test.each([
  [{ totalBytes: 8 }, { minimumTotalMemoryBytes: 8 }, 'passed', 8, undefined],
  [{ totalBytes: 7 }, { minimumTotalMemoryBytes: 8 }, 'failed', 7, 'MEMORY_INSUFFICIENT'],
  [
    { totalBytes: 99 },
    { minimumTotalMemoryBytes: 8, minimumAvailableMemoryBytes: 4 },
    'failed',
    'unknown',
    'AVAILABLE_MEMORY_INSUFFICIENT',
  ],
])('memory %j for %j: %s', (memory, requirements, status, actual, code) => {
  const check = checkMemoryRequirement({ memory }, requirements);
  expect(check).toMatchObject({ status, actual, ...(code && { code }) });
});

test.each([
  [{}, {}, 'skipped', undefined],
  [{}, { requireGpu: true }, 'passed', 'gpu_without_driver'],
  [{}, { requireGpu: true, requireDriverVersion: true }, 'failed', 'gpu_without_driver'],
  [undefined, { requireGpu: true }, 'failed', 'missing_gpu'],
])('the graphics card %j for %j: %s', (card, requirements, status, actual) => {
  const check = checkGpuDriverRequirement(device('x64', card), requirements);
  expect(check).toMatchObject({ status, ...(actual && { actual }) });
});

test('reports every unmet requirement in one go', async () => {
  const checker = new LocalInferencePrerequisiteChecker({
    fetch,
    readFileSystem: async () => ({ bavail: 3n, bsize: 4n }),
    probeNetwork: () => Promise.reject(new Error('offline')),
    now: () => 5,
  });
  const requirements = {
    installDirectory: '/models',
    minimumFreeDiskBytes: 13,
    minimumTotalMemoryBytes: 1,
    networkProbeUrl: 'https://models.example',
    networkProbeTimeoutMs: 1000,
  };
  const inspect = (changes = {}) => checker.inspect(device('x64'), { ...requirements, ...changes });
  expect(await inspect()).toMatchObject({
    checkedAt: 5,
    passed: false,
    checks: [
      { id: 'disk', actual: 12, code: 'DISK_SPACE_INSUFFICIENT' },
      { id: 'memory', actual: 'unknown' },
      { id: 'network', code: 'NETWORK_UNAVAILABLE' },
      { id: 'driver', status: 'skipped' },
    ],
  });
  const { checks } = await inspect({ networkProbeUrl: 'file:///models', minimumFreeDiskBytes: 12 });
  expect(checks.map(({ status }) => status)).toEqual(['passed', 'failed', 'skipped', 'skipped']);

  // One byte of the model is missing.
  const { manifest, modelPath, rootDir: installDirectory } = installRuntime(temporaryDirectory());
  const staged = path.join(installDirectory, 'staging/model', manifest.model.fileName);
  mkdirSync(path.dirname(staged), { recursive: true });
  renameSync(modelPath, staged);
  truncateSync(staged, manifest.model.sizeBytes - 1);
  const continued = await inspect({ installDirectory, manifest });
  expect(continued.checks[0]).toMatchObject({ status: 'passed', expected: 9 });
});
