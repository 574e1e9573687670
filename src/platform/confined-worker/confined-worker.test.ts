import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import path from 'node:path';
import { build } from 'rolldown';
import { describe, expect, onTestFinished, test } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type ConfinedWorker,
  findConfinementObstacle,
  startConfinedWorker,
} from './confined-worker.ts';

const obstacle = await findConfinementObstacle();
const isRoot = process.getuid?.() === 0;

test('the tests of this file can run', ({ skip }) => {
  if (obstacle && !process.env.CI) skip(obstacle);
  expect(obstacle).toBeUndefined();
});

/** Bundled once, because the worker sees no other files of ours. */
const program = build({
  input: path.join(import.meta.dirname, 'test/worker-program.ts'),
  platform: 'node',
  write: false,
}).then(({ output }) => output[0].code);

describe.runIf(obstacle === undefined).for([
  ['root', isRoot],
  ['an ordinary user', true],
] as const)('as %s', ([user, canRun]) => {
  async function start(isDebugged: boolean): Promise<ConfinedWorker['peer']> {
    const root = temporaryDirectory();
    const [app, own] = [path.join(root, 'app'), path.join(root, 'program')];
    for (const folder of [app, own]) mkdirSync(folder);
    copyFileSync(path.join(import.meta.dirname, 'test/attacks.js'), path.join(app, 'attacks.mjs'));
    writeFileSync(path.join(own, 'program.mjs'), await program);
    writeFileSync(path.join(own, 'debugger.mjs'), '');
    chmodSync(root, 0o755);
    const worker = await startConfinedWorker({
      folder: app,
      program: { folder: own, file: 'program.mjs', arguments: ['/app/attacks.mjs'] },
      bubblewrap: user === 'root' || !isRoot ? undefined : startAsNobody(root),
      pulseMs: 2000,
      ...(isDebugged && { debuggerFile: 'debugger.mjs' }),
      answer: () => 'from the host',
    });
    onTestFinished(() => worker.stop());
    return worker.peer;
  }

  async function attack(name: string, input: object = {}, isDebugged = false): Promise<unknown> {
    return (await start(isDebugged)).call(name, input, 20_000);
  }

  test.runIf(canRun)('a worker answers, and asks its host', async () => {
    expect(await attack('answers', { name: 'Ann' })).toBe('hello Ann, from the host');
  });

  test.runIf(canRun).for([
    ['readsFiles', 'ERR_ACCESS_DENIED'],
    ['readsHostMemory', 'ERR_ACCESS_DENIED'],
    ['writesItsPackage', 'ERR_ACCESS_DENIED'],
    ['runsPrograms', 'ERR_ACCESS_DENIED'],
    ['startsThreads', 'ERR_ACCESS_DENIED'],
    ['loadsMachineCode', 'ERR_DLOPEN_DISABLED'],
    ['opensDebugger', 'ERR_ACCESS_DENIED'],
    ['sendsTooMuch', 'MESSAGE_TOO_LARGE'],
    ['fillsHeap', 'WORKER_EXITED'],
    ['neverReturns', 'WORKER_EXITED'],
    ['breaksProtocol', 'WORKER_EXITED'],
  ])('%s ends in %s', async ([name = '', code]) => {
    await expect(attack(name)).rejects.toMatchObject({ code });
  });

  test.runIf(canRun).for([
    ['readsFiles', 'ENOENT'],
    ['writesItsPackage', 'EROFS'],
    ['runsPrograms', 'EPERM'],
    ['loadsMachineCode', 'ERR_DLOPEN_DISABLED'],
    ['fillsHeap', 'WORKER_EXITED'],
  ])('%s ends in %s while the worker is debugged', async ([name = '', code]) => {
    await expect(attack(name, {}, true)).rejects.toMatchObject({ code });
  });

  test.runIf(canRun).for(['fillsBuffers', 'fillsWasm'])('%s fails at the limit', async (name) => {
    // Whether the call fails or the whole worker depends on which allocation comes last.
    await expect(attack(name)).rejects.toThrow(/memory|allocat|ended/i);
  });

  test.runIf(canRun).for([
    ['usual', false],
    ['debugged', true],
  ] as const)('a %s worker reaches no servers, sockets or processes', async ([, isDebugged]) => {
    const port = await startServer((_request, response) => response.end('secret'));
    await expect(attack('reachesLoopback', { port }, isDebugged)).rejects.toThrow('fetch failed');
    const socket = path.join(temporaryDirectory(), 'socket');
    const server = createServer().listen(socket);
    onTestFinished(() => void server.close());
    await once(server, 'listening');
    await expect(attack('reachesSockets', { socket }, isDebugged)).rejects.toMatchObject({
      code: 'ENOENT',
    });
    const victim = spawn('sleep', ['60']);
    onTestFinished(() => void victim.kill());
    await expect(attack('endsOthers', { pid: victim.pid }, isDebugged)).rejects.toMatchObject({
      code: 'ESRCH',
    });
    expect(victim.signalCode).toBeNull();
  });
});

function startAsNobody(root: string): string {
  const program = path.join(root, 'bwrap');
  const script = `#!/bin/sh\nexec /usr/bin/setpriv --reuid=65534 --regid=65534 --clear-groups /usr/bin/bwrap "$@"\n`;
  writeFileSync(program, script);
  chmodSync(program, 0o755);
  return program;
}
