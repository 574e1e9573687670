#!/usr/bin/env node
// Plays the VM program in tests: the "guest" is a Bubblewrap container that sees only the mounted folders.
import { spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';

const args = process.argv.slice(2);
const option = (name) => args[args.indexOf(name) + 1];
const read = (file) => (fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : '');
const answer = (result) => process.stdout.write(JSON.stringify(result));

if (args.includes('--help')) process.exit(0);
const socket = option('--socket');
if (!fs.existsSync(socket)) {
  process.stderr.write('connection refused');
  process.exit(1);
}
const state = path.join(path.dirname(socket), 'guest');
fs.mkdirSync(path.join(state, 'bin'), { recursive: true });
const mountHelper = path.join(state, 'bin/dovri-mount');
if (!fs.existsSync(mountHelper)) {
  fs.writeFileSync(mountHelper, '#!/bin/sh\ncat >> /tmp/mounts\n', { mode: 0o755 });
}

function listMounts() {
  const requests = read(path.join(state, 'mounts')).split('\n').filter(Boolean);
  return requests.flatMap((line) => {
    const { cwd, additionalDirectories, readOnly } = JSON.parse(line);
    const root = `/sessions/${createHash('sha256').update(cwd).digest('hex').slice(0, 16)}/mnt`;
    const extras = additionalDirectories.map((each) => [each, `${root}/${path.basename(each)}`]);
    return [[cwd, root], ...extras].flatMap((pair) => [readOnly ? '--ro-bind' : '--bind', ...pair]);
  });
}

function runInGuest(command, extra, options) {
  const system = ['/usr', '/bin', '/lib', '/lib64'].flatMap((each) => [
    '--ro-bind-try',
    each,
    each,
  ]);
  const own = ['--ro-bind', path.dirname(mountHelper), '/usr/local/bin', '--bind', state, '/tmp'];
  const isolation = ['--unshare-user', '--unshare-pid', '--clearenv', '--dev', '/dev'];
  const mounts = [...system, ...own, ...listMounts()];
  return spawn('bwrap', [...isolation, ...extra, ...mounts, 'bash', '-c', command], options);
}

function runTask(action) {
  const taskId = action === 'start' ? randomUUID() : option('--task-id');
  const file = (suffix) => path.join(state, `${taskId}.${suffix}`);
  if (action === 'start') {
    const log = fs.openSync(file('log'), 'w');
    const command = `(\n${args.at(-1)}\n); echo $? > /tmp/${taskId}.exit`;
    const child = runInGuest(command, [], { detached: true, stdio: ['ignore', log, log] });
    fs.writeFileSync(file('pid'), String(child.pid));
    child.unref();
  } else if (action === 'stop') {
    process.kill(-Number(read(file('pid'))), 'SIGKILL');
    fs.writeFileSync(file('exit'), '137');
  }
  const exit = read(file('exit'));
  const outcome = exit ? { status: 'exited', exitCode: Number(exit) } : { status: 'running' };
  answer({ taskId, ...outcome, ...(action === 'logs' && { logs: read(file('log')) }) });
}

if (args[0] === 'task') runTask(args[1]);
else {
  const child = runInGuest(args.at(-1), ['--die-with-parent'], { stdio: 'inherit' });
  child.on('exit', (code) => process.exit(code ?? 1));
}
