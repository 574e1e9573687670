import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';

// The bundle lies inside the project, so that it finds its packages and resources.
const program = path.resolve(`node_modules/.cache/startup-test-${process.pid}`);
const userData = '.config/ZevudAzevUD';
const database = `${userData}/data/agents.identity-v2.db`;
const marker = `${userData}/data/.local-identity-format.json`;

beforeAll(async () => {
  await build({
    entryPoints: ['src/main/index.ts'],
    outdir: program,
    bundle: true,
    splitting: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
}, 60_000);
afterAll(() => rmSync(program, { recursive: true, force: true }));

interface Start {
  process: ChildProcess;
  /** Resolves to the output so far once it contains the text or the process has exited. */
  waitForOutput: (text: string) => Promise<string>;
}

/** Starts the application without a display, so it prints its address and needs no browser. */
function start(home: string, ...args: string[]): Start {
  const env = { PATH: process.env.PATH, HOME: home, TMPDIR: home };
  const child = spawn(process.execPath, [path.join(program, 'index.js'), ...args], { env });
  onTestFinished(() => void child.kill('SIGKILL'));
  let output = '';
  const waitForOutput = (text: string): Promise<string> =>
    new Promise((resolve) => {
      const listen = (chunk: Buffer | string): void => {
        output += String(chunk);
        if (output.includes(text)) resolve(output);
      };
      listen('');
      child.stdout.on('data', listen);
      child.stderr.on('data', listen);
      child.on('close', () => resolve(output));
    });
  return { process: child, waitForOutput };
}

const started = 'Open this address';
/** These tests start whole processes on a machine that may be busy with other tests. */
const slow = { timeout: 60_000 };

it('starts on a new machine, once at a time, and again after it was killed', slow, async () => {
  const home = temporaryDirectory();
  const first = start(home);
  expect(await first.waitForOutput(started)).toContain(started);
  expect(readdirSync(path.join(home, userData, 'data'))).toEqual(
    expect.arrayContaining([path.basename(marker), path.basename(database)]),
  );
  const second = start(home);
  expect(await second.waitForOutput('already running')).toContain('already running');
  if (second.process.exitCode === null) await once(second.process, 'exit');
  expect(second.process.exitCode).toBe(0);

  first.process.kill('SIGKILL');
  await once(first.process, 'exit');
  // The application needs no log.
  rmSync(path.join(home, userData, 'logs'), { recursive: true });
  writeFileSync(path.join(home, userData, 'logs'), '');
  const next = start(home);
  expect(await next.waitForOutput(started)).toContain(started);
  next.process.kill('SIGTERM');
  const last = start(home);
  expect(await last.waitForOutput(started)).not.toContain('already running');
  expect(next.process.exitCode).toBe(0);
  last.process.kill('SIGTERM');
  expect(await once(last.process, 'exit')).toEqual([0, null]);
  expect(readdirSync(path.join(home, userData)).filter((name) => name.startsWith('Sing'))).toEqual(
    [],
  );
});

it('exits at once when a browser starts it as its native-messaging host', slow, async () => {
  const home = temporaryDirectory();
  const { process: child } = start(home, '/x/native-messaging-host.sh');
  expect(await once(child, 'exit')).toEqual([0, null]);
  expect(readdirSync(home)).toEqual([]);
});

it('says what to do when it cannot start, and changes nothing', slow, async () => {
  const flag = `${userData}/identity-isolation.flag`;
  const cases: [Record<string, string | null>, string][] = [
    [{ [marker]: '{}' }, database],
    [{ [database]: '', [marker]: '{"version":1,"stage":"phase8"}' }, 'a newer version'],
    [{ [flag]: '7\n' }, flag],
    [{ '.config': null }, 'Connect the drive'],
    [{ '.zevudazevud': 'x' }, '.zevudazevud'],
    [{ [`${userData}/SingletonLock`]: null }, 'on another computer'],
  ];
  const answers = cases.map(async ([files, sentence]) => {
    const home = temporaryDirectory();
    for (const [name, content] of Object.entries(files)) {
      const file = path.join(home, name);
      mkdirSync(path.dirname(file), { recursive: true });
      if (content === null) symlinkSync('/nowhere-1', file);
      else writeFileSync(file, content);
    }
    const { process: child, waitForOutput } = start(home);
    const output = await waitForOutput('never');
    expect(output).toContain(sentence);
    expect(output).not.toContain('    at ');
    expect(child.exitCode).toBe(1);
    const after = Object.entries(files).map(([name, content]) => [
      name,
      content && readFileSync(path.join(home, name), 'utf8'),
    ]);
    expect(Object.fromEntries(after)).toEqual(files);
  });
  await Promise.all(answers);
});
