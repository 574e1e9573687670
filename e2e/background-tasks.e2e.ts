import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { addressMapFile, readAddressMap } from '#services/local-backend/backend.ts';
import { Accounts } from '#services/local-backend/sign-in/accounts.ts';
import { createMappedFetch } from '#services/local-backend/test-backend.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { delay } from '#shared/async/abort.ts';
import {
  eventsPageSchema,
  type SessionEvent,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { failIfRunning } from '../scripts/setup.mjs';

const obstacle = await findConfinementObstacle();

/** Starts the built services, which follow their IPC channel. */
async function startServices(folder: string, build = 'dist'): Promise<ChildProcess> {
  const program = path.resolve(build, 'local-backend/index.js');
  const child = spawn(process.execPath, [program, '--folder', folder], {
    env: { PATH: process.env.PATH, HOME: folder },
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout!, 'data');
  return child;
}

/** Ends the application, and the terminal that it was started in. */
function leave(services: ChildProcess): void {
  services.disconnect();
  services.stdout!.destroy();
}

/** Returns a user of the services that use the folder. */
function signIn(folder: string) {
  const accounts = new Accounts({ folder, localName: 'Alex', accessTokenSeconds: 600 });
  const { accessToken } = accounts.signIn(accounts.identities[0]);
  const call = async (method: string, target: string, key = '', text = '') => {
    const response = await createMappedFetch(readAddressMap(folder)!)(serviceOrigins.api + target, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, 'idempotency-key': key },
      body: text ? JSON.stringify({ prompt: [{ type: 'text', text }] }) : undefined,
    });
    return (await response.json()) as Record<string, unknown>;
  };
  const readEvents = async (id: string): Promise<SessionEvent[]> => {
    const page = await call('GET', `${SESSIONS_PATH}/${id}/events`).catch(() => ({}));
    return eventsPageSchema.safeParse(page).data?.events ?? [];
  };
  const start = async (text: string): Promise<string> =>
    String((await call('POST', SESSIONS_PATH, 'one', text)).session_id);
  const lastEvent = (id: string) => eventually(async () => (await readEvents(id)).at(-1));
  return { call, readEvents, start, lastEvent };
}

const waitForFile = 'run until [ -e go ]; do sleep 0.1; done';

test.skipIf(obstacle)(
  'a task goes on while the application is closed, and the services end with the last of both',
  async () => {
    const folder = temporaryDirectory();
    const first = await startServices(folder);
    const { call, start, lastEvent } = signIn(folder);
    const id = await start(waitForFile);
    leave(first);

    // The application starts again, and finds the task with its first process.
    const second = await startServices(folder);
    expect(await call('GET', `${SESSIONS_PATH}/${id}`)).toMatchObject({
      session_status: 'running',
    });
    writeFileSync(path.join(folder, 'tasks', id, 'work/go'), '');
    await lastEvent(id).toMatchObject({ id: 'one', result: { stopReason: 'end_turn' } });
    // That process still serves the application, whose connections must not break.
    expect(isRunning(first.pid!)).toBe(true);

    leave(second);
    await eventually(() => isRunning(second.pid!) || isRunning(first.pid!)).toBe(false);
  },
);

test.skipIf(obstacle)(
  'an update ends services without an application, and their tasks can go on',
  async () => {
    const folder = temporaryDirectory();
    const first = await startServices(folder);
    const { call, start, lastEvent } = signIn(folder);
    const id = await start(waitForFile);
    const exit = vi.spyOn(process, 'exit').mockImplementation(() => {
      throw new Error('The update has ended');
    });
    const complaint = vi.spyOn(console, 'error').mockReturnValue();
    onTestFinished(() => void vi.restoreAllMocks());
    await expect(failIfRunning(addressMapFile(folder))).rejects.toThrow('The update has ended');
    expect(complaint).toHaveBeenCalledWith(expect.stringContaining('still running'));

    leave(first);
    exit.mockClear();
    await failIfRunning(addressMapFile(folder));
    expect(exit).not.toHaveBeenCalled();
    await eventually(() => isRunning(first.pid!)).toBe(false);
    await startServices(folder);
    await lastEvent(id).toMatchObject({ id: 'one', error: { message: 'interrupted' } });
    await call('POST', `${SESSIONS_PATH}/${id}/prompts`, 'two', 'run echo again');
    await lastEvent(id).toMatchObject({ id: 'two', result: { stopReason: 'end_turn' } });
  },
);

test.skipIf(obstacle)('another build takes over once the running task has ended', async () => {
  const folder = temporaryDirectory();
  const first = await startServices(folder);
  const { start, lastEvent } = signIn(folder);
  const id = await start(waitForFile);
  leave(first);
  const build = path.join(temporaryDirectory(), 'dist');
  cpSync('dist/local-backend', path.join(build, 'local-backend'), { recursive: true });
  symlinkSync(path.resolve('node_modules'), path.join(build, '../node_modules'));
  const second = await startServices(folder, build);
  expect(isRunning(first.pid!)).toBe(true);
  writeFileSync(path.join(folder, 'tasks', id, 'work/go'), '');
  await eventually(() => isRunning(first.pid!)).toBe(false);
  await lastEvent(id).toMatchObject({ id: 'one', result: { stopReason: 'end_turn' } });
  expect(isRunning(second.pid!)).toBe(true);
});

test.skipIf(obstacle)('50 kills at any moment lose and double nothing', async () => {
  const logs = await Promise.all(Array.from({ length: 5 }, () => surviveKills(10)));
  for (const { accepted, begun, ended, done } of logs) {
    expect(new Set(begun)).toEqual(new Set(accepted));
    expect(begun).toHaveLength(accepted.length);
    expect(ended.map(({ id }) => id)).toEqual(begun);
    expect(new Set(done).size).toBe(done.length);
    const finished = ended.filter(({ result }) => result).map(({ id }) => id);
    expect(done).toEqual(expect.arrayContaining(finished));
  }
});

/** Kills the services while they run the prompts of a task. Returns what they have accepted and done. */
async function surviveKills(count: number) {
  const folder = temporaryDirectory();
  const prompts = Array.from({ length: count }, (_, index) => `prompt-${index}`);
  let services = await startServices(folder);
  const { call, readEvents, start } = signIn(folder);
  const id = await start('run echo one >> done.txt');
  const send = (key: string) =>
    call('POST', `${SESSIONS_PATH}/${id}/prompts`, key, `run echo ${key} >> done.txt`);
  for (const key of prompts) {
    const sent = send(key).catch(() => undefined);
    await delay(Math.random() * 1500);
    services.kill('SIGKILL');
    await once(services, 'close');
    await sent;
    services = await startServices(folder);
  }
  // Whoever got no answer asks again.
  for (const key of prompts)
    await eventually(() => send(key)).toEqual({ session_id: id, turn_id: key });
  const readStatus = async () => (await call('GET', `${SESSIONS_PATH}/${id}`)).session_status;
  await eventually(readStatus).toBe('idle');
  const events = await readEvents(id);
  const done = readFileSync(path.join(folder, 'tasks', id, 'work/done.txt'), 'utf8');
  services.kill('SIGKILL');
  await eventually(() => findAgents(id)).toEqual([]);
  return {
    accepted: ['one', ...prompts],
    begun: events.filter(({ method }) => method === 'session/prompt').map((event) => event.id),
    ended: events.filter(({ method }) => method === undefined),
    done: done.trim().split('\n'),
  };
}

function findAgents(taskId: string): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`/workspace/${taskId}`);
    } catch {
      return false;
    }
  });
}
