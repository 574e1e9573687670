import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { hostname } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  acquireSingleInstanceLockWithRecovery,
  cleanupStaleLocks,
  readLockOwner,
} from './instance-lock.ts';

const host = hostname();
const deadPid = spawnSync('true').pid;

it.each([
  ['a dead process', `${host}-${deadPid}`, true],
  ['a process that got the number of a dead one', `${host}-${process.pid}`, true],
  ['a dead process from before this computer got its name', `${host}-1-${deadPid}`, true],
  ['no process at all', `${host}-0`, false],
  ['something else', 'file', false],
])('takes the lock only from a dead process of this computer: %s', (_whose, target, isTaken) => {
  const directory = temporaryDirectory();
  const lock = path.join(directory, 'SingletonLock');
  if (target === 'file') writeFileSync(lock, '');
  else symlinkSync(target, lock);
  const temporary = path.join(temporaryDirectory(), 'instance-a1B2c3');
  mkdirSync(path.join(temporary, 'browser'), { recursive: true });
  symlinkSync(path.join(temporary, 'SingletonSocket'), path.join(directory, 'SingletonSocket'));
  const warnings: string[] = [];
  const isHeld = acquireSingleInstanceLockWithRecovery({
    userDataPath: directory,
    requestLock: () => readdirSync(directory).length === 0,
    warn: (message) => warnings.push(message),
  });
  expect(isHeld).toBe(isTaken);
  expect(readdirSync(directory)).toHaveLength(isTaken ? 0 : 2);
  expect(existsSync(temporary)).toBe(!isTaken);
  expect(warnings).toHaveLength(target === 'file' ? 1 : 0);
});

it('leaves the lock to another computer, whose temporary directory is not here', () => {
  const directory = temporaryDirectory();
  symlinkSync(`${host}-1-${deadPid}`, path.join(directory, 'SingletonLock'));
  symlinkSync('/tmp/instance-000000/SingletonSocket', path.join(directory, 'SingletonSocket'));
  expect(readLockOwner(directory)).toMatchObject({ isLocal: false });
  const requestLock = () => readdirSync(directory).length === 0;
  expect(acquireSingleInstanceLockWithRecovery({ userDataPath: directory, requestLock })).toBe(
    false,
  );
});

it('leaves the lock to a process that runs', () => {
  const directory = temporaryDirectory();
  const socket = path.join(directory, 'socket');
  const server = createServer().listen(socket);
  onTestFinished(() => void server.close());
  symlinkSync(`${host}-${process.pid}`, path.join(directory, 'SingletonLock'));
  symlinkSync(socket, path.join(directory, 'SingletonSocket'));
  const requestLock = () => false;
  expect(acquireSingleInstanceLockWithRecovery({ userDataPath: directory, requestLock })).toBe(
    false,
  );
  expect(readdirSync(directory)).toHaveLength(3);
});

it('tells on macOS the owner from a program that got its number after a power failure', () => {
  const directory = temporaryDirectory();
  const lock = path.join(directory, 'SingletonLock');
  symlinkSync(`${host}-${process.pid}`, lock);
  // The file of the socket outlives its owner.
  symlinkSync(path.join(directory, 'socket'), path.join(directory, 'SingletonSocket'));
  expect(cleanupStaleLocks(directory, 'darwin')).toBe(false);
  lutimesSync(lock, 1, 1);
  expect(cleanupStaleLocks(directory, 'darwin')).toBe(true);
  expect(readdirSync(directory)).toEqual([]);
});

const mayUnshare = spawnSync('unshare', ['--net', 'true']).status === 0;

it.runIf(mayUnshare)('leaves the lock to a process that has a network of its own', async () => {
  const directory = temporaryDirectory();
  const socket = path.join(directory, 'socket');
  const program = `require('node:net').createServer().listen('${socket}', () => console.log('up'))`;
  const owner = spawn('unshare', ['--net', process.execPath, '--eval', program]);
  onTestFinished(() => void owner.kill());
  await once(owner.stdout, 'data');
  symlinkSync(`${host}-${owner.pid}`, path.join(directory, 'SingletonLock'));
  symlinkSync(socket, path.join(directory, 'SingletonSocket'));
  const requestLock = () => false;
  acquireSingleInstanceLockWithRecovery({ userDataPath: directory, requestLock });
  expect(readdirSync(directory)).toHaveLength(3);
});

it('removes the temporary directory of an owner that died before it opened its socket', () => {
  const directory = temporaryDirectory();
  const temporary = path.join(temporaryDirectory(), 'instance-a1b2c3');
  mkdirSync(temporary);
  symlinkSync(`${host}-${deadPid}`, path.join(directory, 'SingletonLock'));
  symlinkSync(temporary, path.join(directory, 'SingletonDirectory'));
  const requestLock = () => readdirSync(directory).length === 0;
  expect(acquireSingleInstanceLockWithRecovery({ userDataPath: directory, requestLock })).toBe(
    true,
  );
  expect(existsSync(temporary)).toBe(false);
});
