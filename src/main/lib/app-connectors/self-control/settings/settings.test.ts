import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSelfControl } from '../test/self-control-window.ts';
import { AutoLaunch } from './auto-launch/auto-launch.ts';
import { setLinuxAutoLaunchRegistered } from './auto-launch/linux-autostart.ts';
import { WindowsLoginItems } from './auto-launch/windows-login-items.ts';
import { applyMainProcessSetting } from './system-settings.ts';
import { computeAggregateRemainingPercent } from './usage.ts';
import { disableVm, type VmDeps } from './virtual-machine.ts';

function createLinux(env: NodeJS.ProcessEnv = {}, program = 'bin/node') {
  const home = temporaryDirectory();
  const execPath = path.join(home, program);
  mkdirSync(path.dirname(execPath), { recursive: true });
  writeFileSync(execPath, '');
  chmodSync(execPath, 0o755);
  const configHome = path.join(home, '.config');
  const file = path.join(configHome, 'autostart/app.desktop');
  const startArguments = ['/opt/100% app/run.mjs'];
  return {
    deps: { configHome, env, execPath, startArguments, id: 'app' },
    file,
    home,
  };
}

it('starts with the desktop session on Linux, from a program that stays', async () => {
  const { deps, file } = createLinux();
  await setLinuxAutoLaunchRegistered(true, deps);
  expect(readFileSync(file, 'utf8')).toContain(`Exec="${deps.execPath}" "/opt/100%% app/run.mjs"`);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const { mtimeMs } = statSync(file);
  await setLinuxAutoLaunchRegistered(true, deps);
  expect(statSync(file).mtimeMs).toBe(mtimeMs);
  await setLinuxAutoLaunchRegistered(false, deps);
  await setLinuxAutoLaunchRegistered(false, deps);
  expect(() => statSync(file)).toThrow('ENOENT');

  const mounted = createLinux({}, '.mount_x/node');
  const noProgram = 'No stable Linux auto-launch executable is available';
  await expect(setLinuxAutoLaunchRegistered(true, mounted.deps)).rejects.toThrow(noProgram);
  const image = mounted.deps.execPath;
  await setLinuxAutoLaunchRegistered(true, {
    ...mounted.deps,
    env: { APPIMAGE: ` ${image} ` },
    execPath: '/x',
  });
  expect(readFileSync(mounted.file, 'utf8')).toContain(`Exec="${image}"\n`);
  const folder = { ...deps, env: { APPIMAGE: mounted.home } };
  await expect(setLinuxAutoLaunchRegistered(true, folder)).rejects.toThrow('not a regular file');
});

it('starts at login on Windows, and removes every entry of the launcher', async () => {
  const launcher = String.raw`C:\App\Launcher.exe`;
  const entries = new Map([
    ['app', `"${launcher}"`],
    ['Old name', `"${launcher.toUpperCase()}"`],
    ['With arguments', `"${launcher}" --hidden`],
    ['Other', String.raw`C:\Other.exe`],
  ]);
  const runProgram: RunProgram = async (_file, args) => {
    const [command, key = '', , name = ''] = args;
    if (command === 'delete') entries.delete(name);
    if (command === 'add') entries.set(name, args[args.indexOf('/d') + 1]!);
    const lines = Array.from(entries, ([entry, value]) => `    ${entry}    REG_SZ    ${value}`);
    const stdout = key.startsWith('HKCU') ? `\r\n${key}\r\n${lines.join('\r\n')}\r\n` : '';
    return { exitCode: 0, stdout, stderr: '', timedOut: false, truncated: false };
  };
  const autoLaunch = new AutoLaunch({
    ...createLinux().deps,
    platform: 'win32',
    isPackaged: true,
    home: '',
    windowsLauncher: () => launcher,
    windowsLoginItems: new WindowsLoginItems({ runProgram, log }),
  });
  await autoLaunch.setRegistered(false);
  expect([...entries.keys()]).toEqual(['With arguments', 'Other']);
  await autoLaunch.setRegistered(true);
  expect(entries.get('app')).toBe(`"${launcher}"`);
});

it('starts at login on macOS, and a development build does so only on Linux', async () => {
  const { deps, home, file } = createLinux();
  const common = {
    ...deps,
    platform: 'darwin',
    home,
    windowsLauncher: () => undefined,
    windowsLoginItems: new WindowsLoginItems({
      runProgram: () => Promise.reject(new Error()),
      log,
    }),
  };
  const agent = path.join(home, 'Library/LaunchAgents/app.plist');
  await new AutoLaunch({ ...common, isPackaged: false }).setRegistered(true);
  expect(() => statSync(agent)).toThrow('ENOENT');
  await new AutoLaunch({ ...common, platform: 'linux', isPackaged: false }).setRegistered(true);
  expect(readFileSync(file, 'utf8')).toContain('Name=NuvikWork\n');
  await new AutoLaunch({ ...common, isPackaged: true }).setRegistered(true);
  expect(readFileSync(agent, 'utf8')).toContain(`<string>${deps.execPath}</string>`);
  await new AutoLaunch({ ...common, isPackaged: true }).setRegistered(false);
  expect(() => statSync(agent)).toThrow('ENOENT');
});

it('does not promise a development build to start at login', async () => {
  const { act, system } = createSelfControl();
  const start = () => act('nuvikwork.settings.system', 'update', { autoLaunchEnabled: true });
  expect((await start()).message).toContain('Changed autoLaunchEnabled');
  system.autoLaunch = { ...system.autoLaunch, isSupported: false };
  expect((await start()).message).toContain('has no effect yet');
});

it('takes a switch that a model has written as text', async () => {
  const { act, system } = createSelfControl();
  await act('nuvikwork.settings.system', 'update', { key: 'preventSleepEnabled', value: 'true' });
  expect(system.setPreventSleep).toHaveBeenCalledWith(true);
});

it('stores nothing that could not be applied', async () => {
  const { system } = createSelfControl();
  system.autoLaunch.setRegistered = () => Promise.reject(new Error('Read-only'));
  await expect(applyMainProcessSetting('autoLaunchEnabled', true, system)).rejects.toThrow(
    'Read-only',
  );
  expect(system.saveAutoLaunch).not.toHaveBeenCalled();
  await expect(applyMainProcessSetting('closeWindowAction', 'Minimize', system)).rejects.toThrow(
    'Invalid closeWindowAction: Minimize. Valid values: ask, minimize, quit',
  );
  await expect(applyMainProcessSetting('other', 1, system)).rejects.toThrow(
    'Unhandled system setting: other',
  );
  await applyMainProcessSetting('closeWindowAction', 'ask', system);
  expect(system.saveCloseWindowAction).toHaveBeenCalledExactlyOnceWith('ask');
});

const quota = (total: number, remaining: number) => ({ total, remaining, used: 0, percentage: 0 });
const organisation = (cap: number, used: number, remaining: number, available = true) => ({
  orgResourcePackage: { available, cap, used, remaining },
});

it.each([
  { usage: { userQuota: quota(100, -5), addOnQuota: quota(100, 50) }, percent: 25 },
  { usage: organisation(-1, 40, 60), percent: 60 },
  { usage: organisation(100, 130, 0), percent: 0 },
  { usage: organisation(-1, 40, 60, false), percent: undefined },
  { usage: { userQuota: quota(0, 10) }, percent: undefined },
])('has $percent % left of $usage', ({ usage, percent }) => {
  const all = { userQuota: null, addOnQuota: null, orgResourcePackage: null, ...usage };
  expect(computeAggregateRemainingPercent(all, true)).toBe(percent);
});

it('takes commands out of the virtual machine even if that does not stop', async () => {
  let environment = 'vm';
  const deps = {
    find: () => ({
      cancelVmDownloads() {},
      stopVirtualHost: () => Promise.reject(new Error('Busy')),
    }),
    environment: {
      isExecutionEnvironmentManagedByPolicy: () => false,
      getShellExecutionEnvironment: () => environment,
      setShellExecutionEnvironment: (next: string) => (environment = next),
    },
    markVmV2UserOverridden() {},
  } as unknown as VmDeps;
  expect(await disableVm(deps)).toEqual({ success: false, error: 'Failed to disable VM: Busy' });
  expect(environment).toBe('local');
});
