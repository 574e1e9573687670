import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SupervisedProcess } from './child-process.ts';

const start = (script: string) => {
  const program = new SupervisedProcess(process.execPath, ['-e', script]);
  onTestFinished(() => program.kill());
  return program;
};

test('reports how a program ended, or why it could not be started', async () => {
  const broken = start(`console.error('no space left'); process.exit(3)`);
  broken.collectErrorText();
  expect(await broken.exited).toEqual({ code: 3, signal: null });
  expect(broken.errorText).toBe('no space left');

  const missing = new SupervisedProcess('/missing/program', []);
  await expect(missing.started).rejects.toThrow('ENOENT');
  expect(await missing.exited).toEqual({ code: null, signal: null });
  await missing.end('test');
});

test('ends a program in stages, and what it has left running', async () => {
  const polite = start(`
    process.stdin.on('end', () => process.exit(7)).resume();
    const child = require('child_process').spawn('sleep', ['60'], { stdio: 'ignore' });
    console.log(child.pid);
  `);
  const [childId] = (await once(polite.child.stdout, 'data')) as [Buffer];
  await polite.end('test');
  expect(await polite.exited).toEqual({ code: 7, signal: null });
  await eventually(() => isRunning(Number(childId))).toBe(false);

  const stubborn = start(`
    process.on('SIGTERM', () => {});
    setInterval(() => {}, 1000);
    console.log('ready');
  `);
  await once(stubborn.child.stdout, 'data');
  await stubborn.end('test');
  expect(await stubborn.exited).toEqual({ code: null, signal: 'SIGKILL' });
});

test.runIf(process.platform === 'linux')(
  'no helper program outlives an application that is killed',
  async () => {
    const program = path.join(temporaryDirectory(), 'stubborn');
    const script = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);`;
    writeFileSync(program, `#!${process.execPath}\n${script}`, { mode: 0o755 });
    const fixture = path.join(import.meta.dirname, '../test/doomed-application.ts');
    const application = spawn(process.execPath, ['--import', 'tsx', fixture, program], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    onTestFinished(() => void application.kill('SIGKILL'));
    await once(application.stdout, 'data');

    const { pid } = application;
    const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ');
    const helpers = children.filter((child) =>
      /stubborn|detector-worker/.test(readFileSync(`/proc/${child}/cmdline`, 'utf8')),
    );
    expect(helpers).toHaveLength(5);
    application.kill('SIGKILL');
    await eventually(() => helpers.map(Number).filter(isRunning)).toEqual([]);
  },
  60_000,
);

test('lets a child on Node report that it ran out of memory, where this process would', async () => {
  const { directory, reportOnFatalError } = process.report;
  onTestFinished(() => void Object.assign(process.report, { directory, reportOnFatalError }));
  const reports = temporaryDirectory();
  Object.assign(process.report, { directory: reports, reportOnFatalError: true });
  const script = 'const all = []; for (;;) all.push(Array.from({ length: 1e5 }, () => ({})))';
  const args = ['--max-old-space-size=20', '-e', script];
  const { child, exited } = new SupervisedProcess(process.execPath, args, { stdio: 'ignore' });
  expect(await exited).toEqual({ code: null, signal: 'SIGABRT' });
  expect(readdirSync(reports)).toEqual([expect.stringContaining(`.${child.pid}.`)]);
});
