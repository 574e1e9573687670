import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { findNpm } from '#main/lib/host-tools/runtimes/find-npm.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { WhatsAppAddOn } from './whatsapp-add-on.ts';

const manifestDirectory = path.join(applicationDirectory(), 'resources/add-ons/whatsapp');
const finished = { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
let directory: string;
let npm: RunProgram;

/** Installs a package with the client's name. */
const installClient: RunProgram = async (_program, args, options) => {
  expect(args).toEqual(expect.arrayContaining(['ci', '--ignore-scripts', '--omit=peer']));
  const target = path.join(options!.cwd!, 'node_modules/baileys');
  await mkdir(target, { recursive: true });
  await writeFile(path.join(target, 'package.json'), '{"main":"client.js"}');
  await writeFile(path.join(target, 'client.js'), '');
  return finished;
};

beforeEach(async () => {
  directory = path.join(temporaryDirectory(), 'whatsapp');
  npm = installClient;
});

const openAddOn = (program: string[] | undefined = ['npm']) =>
  new WhatsAppAddOn({
    manifestDirectory,
    directory,
    prepareEnvironment: async () => ({}),
    findNpm: async () => program,
    runProgram: (...call) => npm(...call),
    log,
  });

it('pins every package of the client by its digest', async () => {
  const lock = await readFile(path.join(manifestDirectory, 'package-lock.json'), 'utf8');
  const { packages } = JSON.parse(lock) as { packages: Record<string, { integrity?: string }> };
  const { '': _root, ...others } = packages;
  const unpinned = Object.entries(others).filter(([, it]) => !it.integrity?.startsWith('sha512-'));
  expect(unpinned).toEqual([]);
  // Each user's npm has a registry of its own.
  expect(lock).not.toContain('"resolved"');
});

it('installs nothing until the user wants it', async () => {
  const addOn = openAddOn();
  await expect(addOn.getEntry()).rejects.toThrow('WHATSAPP_ADD_ON_MISSING');
  expect(await addOn.getState()).toEqual({ state: 'absent' });
  const installing = addOn.install();
  expect((await addOn.getState()).state).toBe('installing');
  await installing;
  expect(await addOn.getState()).toEqual({ state: 'installed' });
  expect(await addOn.getEntry()).toContain('node_modules/baileys/client.js');
  await addOn.remove();
  expect(await addOn.getState()).toEqual({ state: 'absent' });
});

it('replaces an earlier version without asking again', async () => {
  await mkdir(path.join(directory, 'earlier'), { recursive: true });
  const addOn = openAddOn();
  expect(await addOn.getState()).toEqual({ state: 'absent' });
  await addOn.getEntry();
  expect(await readdir(directory)).not.toContain('earlier');
});

it('leaves nothing behind after a failure or a cancellation', async () => {
  const addOn = openAddOn();
  npm = async () => ({ ...finished, exitCode: 1 });
  const error = 'WHATSAPP_ADD_ON_INSTALLATION_FAILED';
  await expect(addOn.install()).rejects.toThrow(error);
  expect(await addOn.getState()).toEqual({ state: 'absent', error });

  npm = (_program, _args, options) => untilAborted(new Promise(() => {}), options!.signal);
  const installing = addOn.install();
  installing.catch(() => {});
  expect((await addOn.getState()).state).toBe('installing');
  await addOn.cancel();
  await expect(installing).rejects.toThrow('WHATSAPP_ADD_ON_MISSING');
  expect(await addOn.getState()).toEqual({ state: 'absent' });
  expect(await readdir(directory)).toEqual([]);

  const withoutNpm = openAddOn([]);
  await expect(withoutNpm.install()).rejects.toThrow('WHATSAPP_ADD_ON_NPM_MISSING');
});

it('starts npm without a shell on every system', async () => {
  const find = (platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) =>
    findNpm({ platform, environment, exists: async (file) => !file.includes('empty') });
  expect(await find('linux', { PATH: 'relative:/empty:/usr/bin' })).toEqual(['/usr/bin/npm']);
  expect(await find('win32', { Path: String.raw`C:\empty;C:\node` })).toEqual([
    String.raw`C:\node\node.exe`,
    String.raw`C:\node\node_modules\npm\bin\npm-cli.js`,
  ]);
  expect(await find('linux', { PATH: '/empty' })).toBeUndefined();
});
