import { readFileSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { launchVzxBash } from '../../shell/service/launch-bash.ts';
import { ShellExecutionService } from '../../shell/service/shell-execution-service.ts';
import type { ShellExecutionRequest } from '../../shell/shell-execution.ts';
import { registerVmBackend } from '../../shell/vm-backend.ts';
import { createTestMachine } from '../test/test-machine.ts';
import { getVmMountPath } from '../vm-paths.ts';
import { translateCommonCliVmInvocation } from './cli-invocation.ts';
import { resolvePackageInstallCwd } from './package-installs.ts';
import { runTaskByIdOperation } from './task-operations.ts';

// Each step starts several processes.
vi.setConfig({ testTimeout: 90_000 });

async function openShell(overrides?: Parameters<typeof createTestMachine>[0]) {
  const machine = await createTestMachine(overrides);
  const launch = machine.shell.launch.bind(machine.shell);
  onTestFinished(registerVmBackend({ prepare: async () => ({ success: true }), launch }));
  const service = new ShellExecutionService({
    launch: launchVzxBash,
    temporaryDirectory,
    environment: () => ({}),
    log: silentLogger,
  });
  const cwd = path.join(temporaryDirectory(), "Ann's files");
  mkdirSync(cwd);
  const run = (command: string, request: Partial<ShellExecutionRequest> = {}) => {
    const { signal } = new AbortController();
    return service.executeTracked('sub', { command, cwd, signal, environment: 'vm', ...request });
  };
  return { ...machine, service, cwd, run };
}

test('the first command boots the machine and works in the mounted folders', async () => {
  const { run, cwd, additionalDirectories, events } = await openShell();
  const first = await run('mkdir a; cd a; echo "$DEVIZOVEV_SOURCE_CHAT_ID" > id; exit 3');
  expect(first.exitCode).toBe(3);
  expect(readFileSync(path.join(cwd, 'a/id'), 'utf8')).toBe("chat'; id\n");
  expect(events).toMatchObject([{ status: 'starting' }, { status: 'healthy' }]);
  expect((await run('pwd')).stdout).toBe(`${getVmMountPath(cwd)}/a\n`);

  const extra = temporaryDirectory();
  writeFileSync(path.join(extra, 'note'), 'hello');
  const readNote = () => run(`cat ../${path.basename(extra)}/note`);
  expect((await readNote()).exitCode).toBe(1);
  additionalDirectories.push(extra);
  expect((await readNote()).stdout).toBe('hello');
});

test("a loaded skill's scripts run in the guest, which cannot change them", async () => {
  const { run, readOnlyDirectories } = await openShell();
  const skill = temporaryDirectory();
  writeFileSync(path.join(skill, 'run.sh'), 'echo ran');
  readOnlyDirectories.push(skill);
  const script = `${getVmMountPath(skill)}/run.sh`;
  expect(await run(`bash ${script} && echo changed > ${script}`)).toMatchObject({
    exitCode: 1,
    stdout: expect.stringContaining('ran'),
  });
  expect(readFileSync(path.join(skill, 'run.sh'), 'utf8')).toBe('echo ran');
});

test('an attributed command finds its variables in the guest, whatever they contain', async () => {
  const { run, service } = await openShell();
  service.useAttribution(async ({ agentCommand }) =>
    agentCommand.startsWith('zrv') ? { DOVRI_MODEL: "Ann's; $(id)" } : undefined,
  );
  const print = 'echo "$DOVRI_MODEL"';
  expect((await run(`zrv 2>/dev/null; ${print}`)).stdout).toBe("Ann's; $(id)\n");
  expect((await run(print)).stdout).toBe('\n');
  expect((await run(`zrv 2>/dev/null; ${print}`, { environment: 'local' })).stdout).toBe(
    "Ann's; $(id)\n",
  );
});

test('the Chinese edition names a registry for installs, and for nothing else', async () => {
  const fallbackRegistry = 'https://packages.example/';
  const { run } = await openShell({ isCn: true, fallbackRegistry });
  const install = await run('npm() { cat "$npm_config_globalconfig"; }; npm install');
  expect(install.stdout).toBe(`registry=${fallbackRegistry}\n`);
  expect((await run('echo "$npm_config_globalconfig"')).stdout).toBe('\n');
});

test('folders are mounted once, again for a new one, and again after a stop', async () => {
  const { host, exec, cwd, tasks } = await openShell();
  const [a, b] = [temporaryDirectory(), temporaryDirectory()];
  const countAfter = async (directories: string[]) => {
    await host.ensureRunning();
    await exec.ensureVmMounts(cwd, directories);
    return Number(await exec.execInVm('wc -l < /tmp/mounts', 5));
  };
  const counts = [await countAfter([a]), await countAfter([]), await countAfter([b])];
  await host.stop();
  expect(await exec.ensureVmMounts(cwd)).toBeUndefined();
  await expect(exec.execInVm('true', 5)).rejects.toThrow('code 1: connection refused');
  await expect(runTaskByIdOperation('x', 'status', tasks)).rejects.toThrow('still starting');
  expect([...counts, await countAfter([b])]).toEqual([1, 1, 2, 3]);
});

test('nothing runs on the host when the machine cannot start', async () => {
  const { run, server } = await openShell();
  server.files.clear();
  expect(await run('echo ran')).toMatchObject({
    exitCode: 126,
    stdout: expect.stringMatching(/HTTP 404.*Nothing was run/),
  });
});

test('a background command reports its output, an equal install joins it, and a stop ends it', async () => {
  const { run, tasks, status, exec } = await openShell();
  await run('true');
  const done = run('until [ -e /tmp/go ]; do sleep 0.1; done; echo done; exit 2', {
    inBackground: true,
  });
  const waitFor = (file: string) => exec.execInVm(`until ls ${file}; do sleep 0.1; done`, 60);
  await waitFor('/tmp/*.pid');
  status.broadcastVmStatus('unhealthy');
  await exec.execInVm('touch /tmp/go', 60);
  await waitFor('/tmp/*.exit');
  status.broadcastVmStatus('healthy');
  expect(await done).toMatchObject({ stdout: 'done\n', exitCode: 2 });

  const stop = new AbortController();
  let output = '';
  const request = {
    inBackground: true,
    signal: stop.signal,
    onOutput: (text: string) => void (output += text),
  };
  const install = () => run('echo begun; sleep 600; npm install', request);
  const both = Promise.all([install(), install()]);
  await expect.poll(() => output, { timeout: 60_000 }).toMatch(/Reusing active[^]*begun/);
  stop.abort();
  expect(await both).toMatchObject([{ aborted: true }, { aborted: true }]);
  const taskId = /task: (\S+)/.exec(output)![1]!;
  expect(await runTaskByIdOperation(taskId, 'status', tasks)).toMatchObject({ status: 'exited' });
});

test.each([
  ["cd 'my app' && pnpm i", '/mnt/my app'],
  ['ls; cd /other/../b && yarn add x', '/b'],
  ['npm install', '/mnt'],
  ['npm init', null],
])('the install directory of %s is %s', (command, expected) => {
  expect(resolvePackageInstallCwd(command, '/mnt')).toBe(expected);
});

test('a command line from the guest gets host paths, and cannot leave the mount', () => {
  const mount = getVmMountPath('/w');
  const translate = (argv: string[], cwd = mount) =>
    translateCommonCliVmInvocation(cwd, argv, ['/w', '/x/docs', '/a/twin', '/b/twin'], ['/sent']);
  expect(translate([`@${getVmMountPath('/sent')}/photo.png`]).argv).toEqual(['@/sent/photo.png']);
  expect(translate(['/usr/bin/env', `--out=${mount}/docs/a`, `${mount}/b`, 'c=d'])).toEqual({
    cwd: '/w',
    argv: ['/usr/bin/env', '--out=/x/docs/a', '/w/b', 'c=d'],
  });
  expect(() => translate([], `${mount}x`)).toThrow('CLI_CWD_OUTSIDE_VM_MOUNT');
  expect(() => translate(['/sessions/other/mnt'])).toThrow('outside current mount');
  expect(() => translate([`${mount}/../x`])).toThrow('Invalid CLI VM path');
  expect(() => translate([`${mount}/twin`])).toThrow('Ambiguous');
});
