import { expect, test } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import {
  assertSupportedWindowsHost,
  createWindowsDeviceProbe,
  parseWindowsDeviceProbe,
  resolveStandaloneWindowsArchitecture,
} from './device-probe.ts';
import { parseWindowsNvidiaSmi } from './nvidia-telemetry.ts';
import { runStandaloneWindowsCommand, trustedWindowsExecutables } from './windows-command.ts';

const mebibyte = 1024 ** 2;
const header = 'name, driver_version, memory.total [MiB], memory.free [MiB]';

/** What PowerShell 5 has written on a laptop with two graphics cards. */
const laptop = {
  os: { Caption: 'Microsoft Windows 11 Pro', Version: '10.0.26100', BuildNumber: '26100' },
  cpu: {
    Manufacturer: 'GenuineIntel',
    Name: 'Intel(R) Core(TM) Ultra 7 155H',
    NumberOfCores: 16,
    NumberOfLogicalProcessors: 22,
  },
  gpu: [
    {
      Name: 'Intel(R) Arc(TM) Graphics',
      VideoProcessor: 'Intel(R) Arc(TM) Graphics Family',
      PNPDeviceID: String.raw`PCI\VEN_8086&DEV_7D55`,
      AdapterRAM: 134_217_728,
      DriverVersion: '32.0.101.6078',
    },
    {
      Name: 'NVIDIA GeForce RTX 4060 Laptop GPU',
      PNPDeviceID: String.raw`PCI\VEN_10DE&DEV_28E0`,
      AdapterRAM: 4_293_918_720,
      DriverVersion: '32.0.15.6603',
    },
  ],
  physicalMemory: [{ Capacity: 17_179_869_184 }, { Capacity: 17_179_869_184 }],
  system: { TotalPhysicalMemory: 33_822_867_456 },
  nvidia: `${header}\r\n\r\nNVIDIA GeForce RTX 4060 Laptop GPU, 566.03, 8188 MiB, 7900 MiB\r\n`,
};

test('the probe describes the computer, with the memory that the NVIDIA tool reports', async () => {
  let timeout = 0;
  const probe = createWindowsDeviceProbe({
    environment: { PROCESSOR_ARCHITECTURE: 'AMD64' },
    async runCommand(_args, limit) {
      timeout = limit;
      return { stdout: `\uFEFF${JSON.stringify(laptop)}` };
    },
    getMachineArchitecture: () => 'x86_64',
    binaryArchitecture: 'x64',
    getFreeMemory: () => 1000,
  });
  expect(await probe.inspect()).toEqual({
    os: {
      platform: 'win32',
      architecture: 'x64',
      name: 'Microsoft Windows 11 Pro',
      release: '10.0.26100',
      build: '26100',
    },
    cpu: {
      manufacturer: 'GenuineIntel',
      model: 'Intel(R) Core(TM) Ultra 7 155H',
      physicalCores: 16,
      logicalCores: 22,
    },
    gpus: [
      {
        id: String.raw`PCI\VEN_8086&DEV_7D55`,
        vendor: 'Intel',
        model: 'Intel(R) Arc(TM) Graphics',
        memoryBytes: 134_217_728,
        driverVersion: '32.0.101.6078',
      },
      {
        id: String.raw`PCI\VEN_10DE&DEV_28E0`,
        vendor: 'NVIDIA',
        model: 'NVIDIA GeForce RTX 4060 Laptop GPU',
        memoryBytes: 8188 * mebibyte,
        availableMemoryBytes: 7900 * mebibyte,
        driverVersion: '566.03',
      },
    ],
    memory: { totalBytes: 34_359_738_368, availableBytes: 1000 },
  });
  expect(timeout).toBeGreaterThan(5000);
});

test('a probe with missing values leaves them out', () => {
  const gpu = { Name: null, AdapterRAM: null, PNPDeviceID: String.raw`PCI\VEN_10DE&DEV_1` };
  const nvidia = 'NVIDIA RTX A2000, , 6138 MiB, 6000 MiB';
  const system = { TotalPhysicalMemory: 1000 };
  const json = JSON.stringify({ os: null, gpu, physicalMemory: null, system, nvidia });
  expect(parseWindowsDeviceProbe(json)).toEqual({
    osName: 'Windows',
    cpu: {},
    gpus: [
      {
        id: gpu.PNPDeviceID,
        vendor: 'NVIDIA',
        model: 'GPU 1',
        memoryBytes: 6138 * mebibyte,
        availableMemoryBytes: 6000 * mebibyte,
      },
    ],
    memory: { totalBytes: 1000 },
  });
  expect(() => parseWindowsDeviceProbe('Get-CimInstance : Access denied')).toThrow(SyntaxError);
});

test('equal graphics cards are paired in their order, and further ones are added', () => {
  const card = { Name: 'NVIDIA GeForce RTX 4090' };
  const row = (free: number) => `NVIDIA GeForce RTX 4090, 566.03, 24564 MiB, ${free} MiB`;
  const nvidia = [row(1), row(2), row(3), 'NVIDIA NPU, 1, 5 MiB, 5 MiB'].join('\n');
  const { gpus } = parseWindowsDeviceProbe(JSON.stringify({ gpu: [card, card], nvidia }));
  expect(gpus.map(({ id, availableMemoryBytes }) => [id, availableMemoryBytes])).toEqual([
    [undefined, mebibyte],
    [undefined, 2 * mebibyte],
    ['nvidia-2', 3 * mebibyte],
  ]);
  const unreadable = [
    `A, 1, [N/A], 5 MiB`,
    'B, 1, 5 MiB, 6 MiB',
    'C, 1, 5 MiB',
    'D, 1, 5 MiB, 5 MiB',
  ];
  expect(parseWindowsNvidiaSmi([header, ...unreadable].join('\n'))).toMatchObject([
    { id: 'nvidia-2', model: 'D' },
  ]);
});

test.each([
  [{ machineArchitecture: 'ARM64' }, 'arm64'],
  [
    {
      machineArchitecture: 'x86_64',
      binaryArchitecture: 'x64',
      processorArchitectureWow64: 'ARM64',
    },
    'arm64',
  ],
  [{ machineArchitecture: 'x86_64', binaryArchitecture: 'x64' }, 'x64'],
  [{ binaryArchitecture: 'x64', processorArchitecture: 'ARM64' }, 'arm64'],
  [{ binaryArchitecture: 'ia32', processorArchitecture: 'AMD64' }, 'x64'],
  [{ machineArchitecture: 'i686' }, 'unknown'],
])('the architecture of %j is %s', (reported, architecture) => {
  expect(resolveStandaloneWindowsArchitecture(reported)).toBe(architecture);
});

test('only supported versions of Windows pass', () => {
  const check = (architecture: string, osRelease: string) => () =>
    assertSupportedWindowsHost({ architecture, osRelease });
  expect(check('x64', '10.0.19045')()).toBe('x64');
  expect(check('x64', '10.0.latest')).toThrow(
    'Windows 10 build 19041 or newer is required for x64',
  );
  expect(check('arm64', '10.0.19045')).toThrow('Windows 11 build 22000 or newer');
  expect(check('ia32', '10.0.26100')).toThrow('requires an x64 or ARM64 Windows host; got ia32');
});

test('PowerShell runs from the system folder only', async () => {
  const { powershell, nvidiaSmi } = trustedWindowsExecutables({ SystemRoot: String.raw`D:\Win` });
  expect(powershell).toBe(String.raw`D:\Win\System32\WindowsPowerShell\v1.0\powershell.exe`);
  expect(nvidiaSmi[1]).toBe(String.raw`D:\Program Files\NVIDIA Corporation\NVSMI\nvidia-smi.exe`);

  const result = { exitCode: 0, stdout: 'Yes', stderr: '', timedOut: false, truncated: false };
  const run = (changes: Partial<typeof result>, SystemRoot = String.raw`D:\Win`, isFile = true) => {
    const runProgram: RunProgram = async (file) => {
      expect(file).toBe(powershell);
      return { ...result, ...changes };
    };
    const deps = { environment: { SystemRoot }, runProgram, isRegularFile: async () => isFile };
    return runStandaloneWindowsCommand(['-Command', '1'], undefined, deps);
  };
  expect(await run({})).toEqual({ stdout: 'Yes', stderr: '' });
  await expect(run({ exitCode: 1, stderr: 'No' })).rejects.toThrow('exit code 1: No');
  await expect(run({ timedOut: true })).rejects.toThrow('5000 ms');
  await expect(run({ truncated: true })).rejects.toThrow('8 MiB');
  await expect(run({}, String.raw`\\server\share`)).rejects.toThrow('Windows system root must be');
  await expect(run({}, undefined, false)).rejects.toThrow('is not a regular local file');
});
