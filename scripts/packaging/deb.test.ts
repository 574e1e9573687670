import { spawn, spawnSync } from 'node:child_process';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { requireSystemProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeDebianPackage } from './deb.ts';

function run(program: string, args: string[], variables: NodeJS.ProcessEnv = {}): string {
  const env = { ...process.env, ...variables };
  const { status, stdout, stderr } = spawnSync(program, args, { encoding: 'utf8', env });
  if (status !== 0) throw new Error(stderr);
  return stdout;
}

it('a Debian package replaces the installed version, but not the one that is running', (context) => {
  requireSystemProgram('dpkg-deb', context);
  const folder = temporaryDirectory();
  const system = path.join(folder, 'system');
  const root = path.join(system, 'opt/nuvikwork');
  mkdirSync(system);
  const versions = () => readdirSync(root).filter((name) => /^\d/.test(name));

  const install = (version: string): string => {
    const directory = path.join(folder, version);
    const file = path.join(folder, `${version}.deb`);
    mkdirSync(directory, { recursive: true });
    writeFileSync(path.join(directory, 'node'), `#!/bin/sh\necho ${version}`, { mode: 0o755 });
    writeFileSync(path.join(directory, 'manifest.json'), '{}', { mode: 0o600 });
    const launcher = path.join(import.meta.dirname, 'launcher.sh');
    writeDebianPackage(directory, { version, launcher, cfg: { currentVersion: version } }, file);
    expect(run('dpkg-deb', ['--contents', file])).not.toContain('------ root');
    // The package manager does the same, but only for administrators.
    const control = path.join(folder, `${version}-control`);
    run('dpkg-deb', ['--extract', file, system]);
    run('dpkg-deb', ['--control', file, control]);
    run(path.join(control, 'postinst'), ['configure'], { DPKG_ROOT: system });
    return control;
  };

  install('1.0.0');
  const program = path.join(root, '1.0.0/program');
  copyFileSync('/bin/sleep', program);
  const running = spawn(program, ['60']);
  onTestFinished(() => void running.kill('SIGKILL'));
  const control = install('1.0.1');
  expect(versions()).toEqual(['1.0.0', '1.0.1']);
  expect(readFileSync(path.join(root, '1.0.0/node'), 'utf8')).toContain('1.0.0');
  expect(run(path.join(root, 'nuvikwork'), [])).toBe('1.0.1\n');
  run(path.join(control, 'prerm'), ['upgrade'], { DPKG_ROOT: system });
  expect(versions()).toHaveLength(2);
  run(path.join(control, 'prerm'), ['remove'], { DPKG_ROOT: system });
  expect(versions()).toEqual([]);
});
