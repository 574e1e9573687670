import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { readAddressMap } from '#services/local-backend/backend.ts';
import { Accounts } from '#services/local-backend/sign-in/accounts.ts';
import { createMappedFetch } from '#services/local-backend/test-backend.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { eventsPageSchema, SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';

/** Starts the built services, which end with their IPC channel. */
async function startServices(folder: string): Promise<ChildProcess> {
  const program = path.resolve('dist/local-backend/index.js');
  const child = spawn(process.execPath, [program, '--folder', folder], {
    env: { PATH: process.env.PATH, HOME: folder },
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout!, 'data');
  return child;
}

test.skipIf(await findConfinementObstacle())(
  'a task goes on while the application is closed, and the services end after it',
  async () => {
    const folder = temporaryDirectory();
    const first = await startServices(folder);
    const accounts = new Accounts({ folder, localName: 'Alex', accessTokenSeconds: 600 });
    const { accessToken } = accounts.signIn(accounts.identities[0]);
    const call = async (method: string, target: string, key = '', text = '') => {
      const response = await createMappedFetch(readAddressMap(folder)!)(
        serviceOrigins.api + target,
        {
          method,
          headers: { authorization: `Bearer ${accessToken}`, 'idempotency-key': key },
          body: text ? JSON.stringify({ prompt: [{ type: 'text', text }] }) : undefined,
        },
      );
      return (await response.json()) as Record<string, unknown>;
    };
    const command = 'until [ -e go ]; do sleep 0.1; done';
    const { session_id: id } = await call('POST', SESSIONS_PATH, 'one', `run ${command}`);
    first.disconnect();
    first.stdout!.destroy();

    // The application starts again, and finds the task with its first process.
    const second = await startServices(folder);
    expect(await call('GET', `${SESSIONS_PATH}/${String(id)}`)).toMatchObject({
      session_status: 'running',
    });
    writeFileSync(path.join(folder, 'tasks', String(id), 'work/go'), '');
    await eventually(() => isRunning(first.pid!)).toBe(false);
    const read = async () => {
      const page = await call('GET', `${SESSIONS_PATH}/${String(id)}/events`).catch(() => ({}));
      return eventsPageSchema.safeParse(page).data?.events.at(-1);
    };
    await eventually(read).toMatchObject({ id: 'one', result: { stopReason: 'end_turn' } });

    second.disconnect();
    await eventually(() => isRunning(second.pid!)).toBe(false);
  },
);
