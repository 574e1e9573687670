import { chmodSync, mkdirSync, realpathSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished, vi } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { findListeningPorts } from '#test/listening-ports.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { acquireSingleInstanceLock, bootstrap, prepareBootstrap } from './bootstrap.ts';
import { SourceInstanceLease } from './source-instance-lease.ts';
import { readLocalIdentityStartup } from './startup-snapshot.ts';
import { attemptAutoRepair, buildFixCommand, detectTempData } from './user-data-check.ts';

function createLaunch(isLockFree: boolean) {
  const root = realpathSync(temporaryDirectory());
  const source = { userData: path.join(root, 'data'), sdkRoot: path.join(root, '.sdk') };
  const lease = new SourceInstanceLease();
  onTestFinished(() => lease.close());
  const requestLock = vi.fn<() => boolean>(() => isLockFree);
  return { userData: source.userData, source, lease, requestLock };
}

it('installs nothing in another directory, behind another instance, or with identities off', () => {
  const moved = { ...createLaunch(true), userData: '/elsewhere' };
  expect(() => bootstrap(moved)).toThrow('SELECTIVE_STARTUP_DIRECTORY_MISMATCH');
  expect(bootstrap(createLaunch(false))).toBe(false);
  const off = { ...createLaunch(false), policy: { active: false } };
  expect(bootstrap(off)).toBe(true);
  expect(off.requestLock).not.toHaveBeenCalled();
  expect(readLocalIdentityStartup()).toBeNull();
});

it('repairs a directory without opening it to other users', () => {
  const directory = path.join(temporaryDirectory(), 'user');
  mkdirSync(directory, { mode: 0o500 });
  expect(attemptAutoRepair(directory).success).toBe(true);
  expect(statSync(directory).mode & 0o777).toBe(0o700);
  expect(attemptAutoRepair('/dev/null/x')).toMatchObject({ success: false, actions: [] });
});

it('names a command that makes data writable which came back from a read-only backup', async () => {
  const directory = temporaryDirectory();
  const [logs, settings] = [path.join(directory, 'logs'), path.join(directory, 'session.json')];
  mkdirSync(logs);
  writeFileSync(settings, '{}');
  for (const target of [logs, settings, directory]) chmodSync(target, 0o500);
  await runProgram('sh', ['-c', `sudo() { "$@"; }; ${buildFixCommand(directory)}`]);
  const modes = [directory, logs, settings].map((target) => statSync(target).mode & 0o700);
  expect(modes).toEqual([0o700, 0o700, 0o700]);
});

it("offers to copy the user's own temporary data, whichever files it has", async () => {
  const [root, target] = [temporaryDirectory(), temporaryDirectory()];
  const found = path.join(root, 'ZevudAzevUDDev');
  mkdirSync(path.join(found, 'data'), { recursive: true });
  for (const name of ['data/agents.db', 'mcp.json']) writeFileSync(path.join(found, name), '');
  expect(detectTempData(root)).toEqual({ path: found, hasDatabase: true });
  expect(detectTempData(root, statSync(found).uid + 1)).toBeUndefined();
  const script = `sudo() { "$@"; }; ${buildFixCommand(target, found)} && ls . data`;
  const { stdout } = await runProgram('sh', ['-c', script], { cwd: target });
  expect(stdout).toMatch(/mcp\.json.*agents\.db/s);
});

// The start-up state can be installed only once per process, so this test comes last.
it('holds a lease in place of the lock on HarmonyOS', async () => {
  const launch = { ...createLaunch(false), platform: 'openharmony' };
  expect(() => bootstrap(launch)).toThrow('SELECTIVE_RECOVERY_PLATFORM_UNSUPPORTED');
  const listPorts = () => findListeningPorts([process.pid]).map(({ port }) => port);
  const otherPorts = listPorts();
  await prepareBootstrap(launch);
  const port = listPorts().find((candidate) => !otherPorts.includes(candidate))!;
  const link = path.join(temporaryDirectory(), 'link');
  symlinkSync(launch.userData, link);
  await expect(new SourceInstanceLease().acquire(link)).rejects.toThrow('EXCLUSIVE_LOCK_REQUIRED');
  await expect(launch.lease.acquire(link)).rejects.toThrow('SELECTIVE_LOCK_ALREADY_ACQUIRED');
  // Every program of this computer can connect to the lease's port, but gets nothing and cannot end the lease.
  const stranger = connect(port, '127.0.0.1');
  stranger.write('GET / HTTP/1.1\r\n\r\n');
  expect(await text(stranger).catch(() => '')).toBe('');
  launch.lease.assertHeld();
  expect(() => launch.lease.assert(path.dirname(link))).toThrow('EXCLUSIVE_LOCK_REQUIRED');
  expect([bootstrap(launch), bootstrap(launch)]).toEqual([true, true]);
  expect(acquireSingleInstanceLock(launch)).toBe(true);
  expect(readLocalIdentityStartup()).toMatchObject({ mode: 'shared' });
});
