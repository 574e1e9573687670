import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  areDeviceFactsCompleteForRules,
  type DeviceAccessRule,
  type DeviceFactsRecord,
  matchDeviceAccessRule,
} from '../device-rules.ts';
import {
  DeviceAccessProbe,
  isDeviceFactsRecord,
  probeWindowsGpuNames,
  type RunWindowsCommand,
} from './device-facts.ts';
import { resolveLocalInferenceExposure } from './exposure.ts';

const gib = 1024 ** 3;
const facts: DeviceFactsRecord = {
  architecture: 'x64',
  manufacturer: ' Example Inc. ',
  model: 'Book 1',
  cpuManufacturer: 'GenuineIntel',
  cpuName: ' Intel(R) Core(TM) Ultra 7',
  installedMemoryBytes: 16 * gib,
};
const spark = 'NVIDIA RTX Spark N1X (20-core Blackwell RTX GPU)';

test.each<[DeviceAccessRule['device'], object, boolean]>([
  [{ manufacturer: 'example inc.', model: 'BOOK 1' }, {}, true],
  [{ manufacturer: 'example inc.', model: 'Book 2' }, {}, false],
  [{ cpuNamePrefix: 'intel(r) core' }, {}, true],
  [{ cpuNamePrefix: ' intel' }, {}, false],
  [{ minimumInstalledMemoryGiB: 16 }, {}, true],
  [{ minimumInstalledMemoryGiB: 16 }, { installedMemoryBytes: 16 * gib - 1 }, false],
  [{ minimumInstalledMemoryGiB: 1 }, { installedMemoryBytes: Number.NaN }, false],
  [{ gpuFamily: 'nvidia-rtx-spark' }, { gpuNames: ['Basic display', ` ${spark} `] }, true],
  [{ gpuFamily: 'nvidia-rtx-spark' }, { gpuNames: [spark.replace('N1X', 'N3')] }, false],
  [{ gpuFamily: 'nvidia-rtx-spark' }, { gpuNames: ['NVIDIA RTX Spark N1X'] }, false],
  [{ gpuFamily: 'nvidia-rtx-spark' }, {}, false],
])('matches the rule %o with %o: %s', (device, changes, isAllowed) => {
  const other = { device: { model: 'unknown' } };
  const found = { ...facts, ...changes };
  expect(matchDeviceAccessRule({ allow: [other, { device }] }, found)).toBe(isAllowed);
});

test('requires the registry condition of the same rule', () => {
  const registry = { hive: 'HKLM', view: '64', key: 'A', valueName: 'b', equals: 1 } as const;
  const policy = { allow: [{ device: { model: 'x' } }, { device: { model: 'Book 1' }, registry }] };
  const matches = (registryMatches: boolean[]) =>
    matchDeviceAccessRule(policy, { ...facts, registryMatches });
  expect([matches([true, false]), matches([false, true]), matches([])]).toEqual([
    false,
    true,
    false,
  ]);
});

test('accepts only complete facts', () => {
  const arm = { ...facts, architecture: 'arm64', cpuManufacturer: undefined };
  const check = (value: object, isStrict = false) => isDeviceFactsRecord(value, isStrict);
  expect(check({ ...facts, more: 1 })).toEqual(facts);
  expect(check({ ...facts, more: 1 }, true)).toBeUndefined();
  expect(check({ ...facts, cpuManufacturer: ' ' })).toBeUndefined();
  expect(check({ ...facts, installedMemoryBytes: null })).toBeUndefined();
  expect(check({ ...facts, architecture: 'unknown' })).toBeUndefined();
  const unknownMemory = check({ ...arm, installedMemoryBytes: null });
  expect(unknownMemory?.installedMemoryBytes).toBeNaN();
  const rule = { device: { cpuNamePrefix: 'Intel', minimumInstalledMemoryGiB: 1 } };
  expect(areDeviceFactsCompleteForRules(facts, [rule])).toBe(true);
  expect(areDeviceFactsCompleteForRules(unknownMemory!, [rule])).toBe(false);
  const otherArchitecture = { device: { ...rule.device, architecture: 'x64' as const } };
  expect(areDeviceFactsCompleteForRules(unknownMemory!, [otherArchitecture])).toBe(true);
});

test('reads the names of the graphics cards, or none', async () => {
  const answer = (stdout: string) => probeWindowsGpuNames(async () => ({ stdout }));
  expect(await answer('["A","B"]\r\n')).toEqual(['A', 'B']);
  expect(await answer('"A"')).toBeUndefined();
  expect(await probeWindowsGpuNames(() => Promise.reject(new Error('no')))).toBeUndefined();
});

test('asks Windows for the facts once, and again on other hardware', async () => {
  const cacheFile = path.join(temporaryDirectory(), 'data', 'facts.json');
  const { architecture: _own, ...answer } = facts;
  const runCommand = vi.fn<RunWindowsCommand>(async () => ({ stdout: JSON.stringify(answer) }));
  const registryOutput = '\r\nHKEY_LOCAL_MACHINE\\A\r\n    enable me    REG_DWORD    0x1\r\n\r\n';
  const statuses: string[] = [];
  const read = (cpuName = 'Core') =>
    new DeviceAccessProbe({
      environment: { PROCESSOR_ARCHITECTURE: 'AMD64' },
      runCommand,
      runProgram: async (_file, args) => {
        expect(args).toEqual(['query', String.raw`HKLM\A`, '/v', 'enable me', '/reg:32']);
        const ended = { exitCode: 0, stderr: '', timedOut: false, truncated: false };
        return { ...ended, stdout: registryOutput };
      },
      binaryArchitecture: 'x64',
      getMachineArchitecture: () => 'x86_64',
      getCpuName: () => cpuName,
      getTotalMemory: () => 1,
      cacheFile,
      onCacheStatus: ({ status }) => statuses.push(status),
    }).read({
      allow: [1, 2, '1'].map((equals) => ({
        device: { model: 'Book 1' },
        registry: { hive: 'HKLM', view: '32', key: 'A', valueName: 'enable me', equals },
      })),
    });
  const snapshot = { facts: { ...facts, gpuNames: [] }, registryMatches: [true, false, false] };
  expect(await read()).toEqual(snapshot);
  expect(await read()).toEqual(snapshot);
  expect(runCommand).toHaveBeenCalledOnce();
  await read('Other');
  expect(runCommand).toHaveBeenCalledTimes(2);
  writeFileSync(cacheFile, readFileSync(cacheFile, 'utf8').replace('"x64"', '"x86"'));
  await read('Other');
  expect(statuses).toEqual([
    'missing',
    'written',
    'used',
    'outdated',
    'written',
    'outdated',
    'written',
  ]);
});

test.each([
  { name: 'an allowed device', isAllowed: true, isOffered: true, asksRegistry: false },
  { name: 'another device', isAllowed: false, isOffered: false, asksRegistry: true },
  { name: 'the preview switch', registry: true, isOffered: true, asksRegistry: true },
  { name: 'debugging', debugEnabled: true, isOffered: true, asksRegistry: false },
  { name: 'unreadable facts', isFailing: true, isOffered: false, asksRegistry: true },
])('decides on $name', async (given) => {
  const { isAllowed, registry = false, debugEnabled = false, isFailing, isOffered } = given;
  const registryEnabled = vi.fn<() => Promise<boolean>>(async () => registry);
  const resolveService = vi.fn<() => Promise<undefined>>(async () => undefined);
  await resolveLocalInferenceExposure(() => {}, {
    debugEnabled,
    registryEnabled,
    resolveService,
    settings: { deviceAccess: { allow: [{ device: { model: isAllowed ? 'Book 1' : 'x' } }] } },
    probeDeviceAccess: async () => {
      if (isFailing) throw new Error('no PowerShell');
      return { facts: { ...facts, gpuNames: [] }, registryMatches: [true] };
    },
    log: silentLogger,
  });
  expect(resolveService).toHaveBeenCalledTimes(isOffered ? 1 : 0);
  expect(registryEnabled).toHaveBeenCalledTimes(given.asksRegistry ? 1 : 0);
});

test('looks at nothing before the rollout', async () => {
  const probeDeviceAccess = vi.fn<() => Promise<undefined>>(async () => undefined);
  const log = { ...silentLogger, info: vi.fn<() => void>() };
  const options = { stage: 'disabled', debugEnabled: false, probeDeviceAccess, log } as const;
  expect(await resolveLocalInferenceExposure(() => {}, options)).toBeUndefined();
  expect(probeDeviceAccess).not.toHaveBeenCalled();
  expect(log.info).not.toHaveBeenCalled();
});
