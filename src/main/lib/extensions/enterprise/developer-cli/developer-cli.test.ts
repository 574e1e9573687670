import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runProgram, type RunProgram, type RunResult } from '#main/lib/system/run-program.ts';
import { buildZip, serveFiles } from '#main/lib/system/test/archives.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { comparePrerelease, compareVersions } from '#shared/extension-market/compare-versions.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createExecError, extractExecError } from './cli-errors.ts';
import { CliProvisioning } from './cli-provisioning.ts';
import { selectPackageUrl } from './package-url.ts';
import { cleanupOldPathMarker, XEPO_PATH_MARKER } from './shell-profile.ts';
import { addToWindowsPath } from './windows-path.ts';
import { XepoCli } from './xepo-cli.ts';

const result = (changes: Partial<RunResult>): RunResult => ({
  exitCode: 0,
  stdout: '',
  stderr: '',
  timedOut: false,
  truncated: false,
  ...changes,
});

/** Writes a program that prints its arguments and exits with the given code. */
function writeProgram(directory: string, exitCode: number): void {
  const file = path.join(directory, 'xepo');
  const version = '[ "$1" = "--version" ] && echo "xepo 1.4.0" && exit 0';
  writeFileSync(
    file,
    `#!/bin/sh\n${version}\necho "$@"\necho "broken\nmore" >&2\nexit ${exitCode}\n`,
  );
  chmodSync(file, 0o700);
}

function openXepo({ fixed, onPath }: { fixed?: number; onPath?: number }) {
  const [installed, other] = [temporaryDirectory(), temporaryDirectory()];
  if (fixed !== undefined) writeProgram(installed, fixed);
  if (onPath !== undefined) writeProgram(other, onPath);
  const events: unknown[] = [];
  const config = { minVersion: '1.3.0' };
  const xepo = new XepoCli({
    installDirectory: () => installed,
    skillsLocation: () => '/skills',
    platformConfig: () => config,
    run: runProgram,
    tracking: { trackImmediate: async (event) => events.push(event) > 0 },
    platform: 'linux',
    environment: { PATH: `${other}:/usr/bin:/bin` },
    log,
  });
  return { xepo, events, config };
}

test('runs the installed tool, or else the one on the PATH', async () => {
  const working = openXepo({ fixed: 0 });
  expect((await working.xepo.xepoSkillInstall('report', '1.2.0')).stdout).toBe(
    'skill install report@1.2.0 --location /skills\n',
  );
  expect(await working.xepo.isXepoInstalled()).toBe(true);
  working.config.minVersion = '1.4.1';
  expect(await working.xepo.isXepoInstalled()).toBe(false);
  expect(await openXepo({}).xepo.isXepoInstalled()).toBe(false);
  for (const name of ['--help', '../x', '']) {
    await expect(working.xepo.xepoSkillInstall(name)).rejects.toThrow('Invalid skill name');
  }

  const { xepo, events } = openXepo({ fixed: 2, onPath: 2 });
  await expect(xepo.xepoSkillUninstall('report')).rejects.toMatchObject({
    operationCode: 46_600,
    exitCode: 2,
    kind: 'process_error',
    message: expect.stringContaining('"message":"broken"'),
  });
  expect(events).toHaveLength(1);
  await expect(openXepo({}).xepo.xepoSkillInstall('report')).rejects.toMatchObject({
    kind: 'not_found',
  });
});

test('says why a program has failed', () => {
  const describe = (changes: Partial<RunResult>) =>
    extractExecError(createExecError('xepo', result(changes)));
  expect(describe({ exitCode: null, timedOut: true })).toMatchObject({ kind: 'timeout' });
  expect(describe({ exitCode: 1, truncated: true })).toMatchObject({ kind: 'buffer_overflow' });
  expect(extractExecError('text')).toMatchObject({ kind: 'process_error', stderr: 'text' });
});

test('the user’s PATH on Windows is never lost', async () => {
  const addTo = async (answer: Partial<RunResult>) => {
    const written: string[] = [];
    const run: RunProgram = async (_file, args) => {
      // The registry tool cannot print every letter, so it only writes.
      if (args[0] === 'query') return result({ stdout: '    Path    REG_SZ    C:\\??\r\n' });
      if (args[0] !== 'add') return result(answer);
      written.push(args[args.indexOf('/d') + 1]!);
      return result({});
    };
    await addToWindowsPath(String.raw`C:\Tools`, { run, log });
    return written;
  };
  const value = (text: string | null) => ({ stdout: `${JSON.stringify({ path: text })}\r\n` });
  expect(await addTo(value(String.raw`C:\用户;%A%`))).toEqual([String.raw`C:\Tools;C:\用户;%A%`]);
  expect(await addTo(value(String.raw`C:\A;c:\tools`))).toEqual([]);
  expect(await addTo(value(null))).toEqual([String.raw`C:\Tools`]);
  expect(await addTo({ exitCode: null, timedOut: true })).toEqual([]);
  expect(await addTo({ exitCode: 1, stderr: 'Access is denied' })).toEqual([]);
  expect(await addTo({ stdout: '' })).toEqual([]);
});

test('removes only what earlier versions have added to the shell profile', async () => {
  const homeDirectory = temporaryDirectory();
  const profile = path.join(homeDirectory, '.zshrc');
  const own = 'export PATH="/own:$PATH" # ä';
  const added = `${XEPO_PATH_MARKER}\n# export PATH="/xepo:$PATH"\n`;
  writeFileSync(profile, `alias a=b\n${added}${own}\n`, 'latin1');
  const environment = { SHELL: '/bin/zsh' };
  await cleanupOldPathMarker({ homeDirectory, environment, platform: 'linux', log });
  expect(readFileSync(profile, 'latin1')).toBe(`alias a=b\n${own}\n`);
});

test('chooses the package and compares versions', () => {
  const spec = 'https://a/x.zip; https://a/x-arm64.zip ;https://a/x-amd64.zip;';
  const select = (arch: string) => selectPackageUrl(spec, { arch, log });
  expect([select('arm64'), select('x64'), select('ia32')]).toEqual([
    'https://a/x-arm64.zip',
    'https://a/x-amd64.zip',
    'https://a/x.zip',
  ]);
  expect(selectPackageUrl(' ; ', { log })).toBeNull();
  const ordered = [
    ['alpha'],
    ['alpha', 1],
    ['alpha', 'beta'],
    ['beta', 2],
    ['beta', 11],
    ['rc', 1],
    [],
  ];
  for (const [index, next] of ordered.slice(1).entries()) {
    expect(comparePrerelease(ordered[index]!, next)).toBeLessThan(0);
  }
  expect(compareVersions('1.10.0', '1.9.9')).toBeGreaterThan(0);
});

test('installs a tool only with the digest that the organisation has named', async () => {
  const { origin, files } = await serveFiles();
  const zip = await buildZip({ xepo: '#!/bin/sh\n' });
  files.set('/xepo.zip', zip);
  const directory = temporaryDirectory();
  const provisioning = new CliProvisioning({
    installDirectory: (tool) => path.join(directory, tool),
    fetch,
    onInstalled: async () => {},
    platform: 'linux',
    arch: 'x64',
    log,
  });
  const configure = (sha256?: string) => ({
    xepo: { 'linux-x64': { package_url: `${origin}/xepo.zip`, sha256 } },
  });
  expect(provisioning.canInstall(configure(), 'xepo')).toBe(false);
  await expect(provisioning.install(configure('0'.repeat(64)), 'xepo')).rejects.toThrow(
    'DOWNLOAD_DIGEST_MISMATCH',
  );
  expect(await provisioning.isInstalled('xepo')).toBe(false);
  await provisioning.install(configure(sha256Hex(zip)), 'xepo');
  expect(await provisioning.isInstalled('xepo')).toBe(true);
});
