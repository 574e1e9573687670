import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { DeviceFacts } from './device-facts.ts';
import {
  interpretUpgradeResponse,
  normalizeUpdateCheckFailure,
  pickDownloadResources,
  summarizeBizUpdateResponseForLog,
} from './update-decision.ts';

test.each([
  [{ upgradeAction: 'upgrade' }, { action: 'idle' }],
  [{ upgradeAction: 'limit', upgradeInfo: {} }, { action: 'idle' }],
  [{ upgradeAction: 'explode', upgradeInfo: {} }, { action: 'idle' }],
  [
    { upgradeAction: 'upgrade', upgradeInfo: { forceSilent: 'true', forceUpgrade: true } },
    { action: 'upgrade', silent: false, forceUpgrade: true },
  ],
  [
    {
      upgradeAction: 'rollback',
      upgradeInfo: { forceRollback: 1, rollBackInstallVersion: '1.0.0' },
    },
    { action: 'rollback', forceRollback: false, rollBackInstallVersion: '1.0.0' },
  ],
])('reads the answer %j', (answer, expected) => {
  expect(interpretUpgradeResponse(answer)).toMatchObject(expected);
});

const full = {
  resourceType: 'full',
  url: 'https://updates.example/full',
  sha512: 'a'.repeat(128),
  size: 5,
};
const delta = { ...full, resourceType: 'delta', targetVersion: '1.0.0' };
test.each([
  ['the full package alone', [full], ['full']],
  ['a delta beside it', [delta, full], ['full', 'delta']],
  ['no delta of another version', [{ ...delta, targetVersion: '0.9.0' }, full], ['full']],
  ['no delta without a digest', [{ ...delta, sha512: '' }, full], ['full']],
  ['nothing without a full package', [delta, { ...full, url: '' }], []],
  ['nothing without a digest', [{ ...full, sha512: '' }], []],
  ['nothing over plain http', [{ ...full, url: 'http://updates.example/full' }], []],
  ['nothing from a malformed list', 'full', []],
])('installs %s', (_case, resources, expected) => {
  expect(Object.keys(pickDownloadResources(resources, '1.0.0') ?? {})).toEqual(expected);
});

test.each([
  ['unavailable', 'HTTP 401', 'authentication_failed'],
  ['unavailable', 'identity_scope_changed', 'identity_scope_unavailable'],
  ['unavailable', 'wrong signature', 'service_unavailable'],
  ['rejected', 'release_signature_invalid', 'package_signature_failed'],
  ['rejected', 'release_line_mismatch', 'package_integrity_failed'],
  ['rejected', 'HTTP 400', 'response_rejected'],
] as const)('a check that is %s with "%s" failed by %s', (kind, message, expected) => {
  expect(normalizeUpdateCheckFailure(kind, message)).toBe(expected);
});

test('signed download addresses stay out of the log', () => {
  const download_url = 'https://updates.example/full?signature=secret#part';
  const answer = { update: { full_package: { download_url, size_bytes: '5' } }, token: 'secret' };
  const summary = summarizeBizUpdateResponseForLog(answer);
  expect(JSON.stringify(summary)).not.toContain('secret');
  expect(summary?.update?.full_package).toMatchObject({
    url: 'https://updates.example/full',
    size_bytes: null,
  });
});

const gigabyte = 1024 ** 3;
const internal = { BusType: 17, Size: 512 * gigabyte };
test.each([
  ['counts internal disks only', [internal, { BusType: 7, Size: 1 }], { totalDisk: 512 }],
  ['gives up on an unknown bus', [internal, { BusType: 14, Size: 1 }], {}],
  ['finds no internal disk', [{ BusType: 7, Size: 1 }], {}],
  ['gets no answer', undefined, undefined],
])('the hardware query %s', async (_case, disks, expected) => {
  const memory = [{ Capacity: 8 * gigabyte }, { Capacity: 8 * gigabyte }];
  const facts = new DeviceFacts({
    environment: { SystemRoot: 'C:\\Windows' },
    readCpuModels: () => ['  ', ' Fast One '],
    runProgram: async () => ({
      exitCode: 0,
      stdout: disks ? `\uFEFF${JSON.stringify({ memory, disks })}` : 'oops',
      stderr: '',
      timedOut: false,
      truncated: false,
    }),
    log: silentLogger,
  });
  expect(await facts.getWindowsHardwareInfo()).toEqual({
    cpuModel: 'Fast One',
    ...(expected && { totalMemory: 16, ...expected }),
  });
});

test('reads the ids of the distributor and of the Linux distribution', async () => {
  const create = (environment: NodeJS.ProcessEnv, readOsRelease = async () => 'ID="debian"\n') =>
    new DeviceFacts({
      environment,
      readOsRelease,
      runProgram: async () => ({
        exitCode: 0,
        stdout: 'HKLM\r\n    COMPUTERDistributorProfileId    REG_SZ    shop 7 \r\n',
        stderr: '',
        timedOut: false,
        truncated: false,
      }),
      log: silentLogger,
    });
  const windows = create({ windir: 'C:\\Windows' });
  expect(await windows.getWindowsComputerDistributorProfileId()).toBe('shop 7');
  expect(await create({}).getWindowsComputerDistributorProfileId()).toBeUndefined();
  expect(await create({}).readLinuxDistroId()).toBe('debian');
  expect(await create({ NUVIKWORK_LINUX_DISTRO_ID: 'kylin' }).readLinuxDistroId()).toBe('kylin');
  const missing = create({}, () => Promise.reject(new Error('ENOENT')));
  expect(await missing.readLinuxDistroId()).toBeUndefined();
});
