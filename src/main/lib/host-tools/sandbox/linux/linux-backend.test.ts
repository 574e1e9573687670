import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestSandbox } from '../test/test-sandbox.ts';
import { VzxLinuxBackend } from './linux-backend.ts';
import { parseFinalResult, type ProbeResult } from './linux-runtime.ts';
import { resolveProtectedTarget } from './protected-target.ts';

const launcher = '/app/vzx-linux-launcher';
const installed = [launcher, '/usr/bin/bwrap', '/usr/bin/socat', '/usr/bin/apt'];
const appArmor = '/proc/sys/kernel/apparmor_restrict_unprivileged_userns';
const without = (file: string): string[] => installed.filter((other) => other !== file);

function createBackend({ files = installed, stderr = '', version = '1', arch = 'x64' }) {
  const calls: string[] = [];
  const run = (file: string): ProbeResult => {
    calls.push(file);
    return file === launcher
      ? { status: 0, stdout: version, stderr: '' }
      : { status: stderr ? 1 : 0, stdout: '', stderr };
  };
  const host = { run, exists: (file: string) => files.includes(file) };
  return { calls, backend: new VzxLinuxBackend({ resourceRoot: '/app', arch, host }) };
}

test.each([
  [
    { files: without('/usr/bin/bwrap') },
    'BWRAP',
    /not installed/,
    /program bubblewrap.*apt install/,
  ],
  [{ files: without('/usr/bin/socat') }, 'BWRAP', /socat/, /program socat.*apt install/],
  [
    { files: [...installed, appArmor], stderr: 'setting up uid map: Permission denied' },
    'USERNS',
    /^\/usr\/bin\/bwrap: setting up uid map/,
    /AppArmor.*apparmor_parser/,
  ],
  [
    { stderr: 'No permissions to create new namespace' },
    'USERNS',
    /No permissions/,
    /user namespaces.*sysctl/,
  ],
  [{ files: without(launcher) }, 'BWRAP', /^Linux VZX runtime verification failed$/, /^null$/],
  [{ version: '2' }, 'BWRAP', /protocol mismatch: vzx-linux-launcher$/, /^null$/],
  [{ arch: 'riscv64' }, 'BWRAP', /does not support architecture riscv64/, /^null$/],
])('with %j the status says why, and no command runs', async (host, code, reason, remedy) => {
  const { backend, calls } = createBackend(host);
  expect(backend.probe()).toMatchObject({
    ready: false,
    errorCode: `VZX_LINUX_${code}_UNAVAILABLE`,
  });
  const callCount = calls.length;
  expect(JSON.stringify(backend.getRemedy() ?? null)).toMatch(remedy);
  await expect(backend.prepareHost()).rejects.toThrow(reason);
  const { exitCode, output } = await createTestSandbox(temporaryDirectory(), backend).run(
    'echo escaped',
  );
  expect([exitCode, output.includes('escaped')]).toEqual([126, false]);
  expect(calls).toHaveLength(callCount);
});

test('a malformed final result is refused', () => {
  const flags = { timedOut: false, cancelled: false, safeDeleteNotCompleted: false };
  const result = { ...flags, exitCode: 1, signal: null, error: null };
  expect(() => parseFinalResult(result)).toThrow('malformed');
  expect(() => parseFinalResult({ ...result, cleanupCompleted: true, exitCode: 1.5 })).toThrow(
    'malformed',
  );
});

test.each([
  ['docs/a/../b.txt', '/work/docs/b.txt'],
  ['notes.txt', '/work/notes.txt'],
  ['notes.txt/x', undefined],
  ['docs2/a', undefined],
  ['docs/keys/a', undefined],
  ['docs', undefined],
  ['./', undefined],
  ['docs/../../x', undefined],
  ['docs/a\0', undefined],
])('the protected target of %j is %s', (relativePath, expected) => {
  const grant = { access: 'readwrite', trash: true };
  const grants = [
    { ...grant, path: 'docs', objectType: 'directory' as const },
    { ...grant, path: 'notes.txt', objectType: 'file' as const },
  ];
  const root = {
    rootId: 'r',
    source: '/work',
    permissions: { sensitivePaths: ['docs/keys'], grants },
  };
  expect(resolveProtectedTarget([root], { rootId: 'r', relativePath })?.target).toBe(expected);
});
