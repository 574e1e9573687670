import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { type AppDatabase, getDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { company, confirm, me, OldDevice, openSampleChats } from './test/device.ts';

function createDevice(): OldDevice {
  const device = new OldDevice(temporaryDirectory());
  device.fill(openTestDatabase().$client.name, ['a', 'b', 'c']);
  return device;
}

/** Returns the owners of the chats whose folder is complete. */
function readOwners({ $client }: AppDatabase): Record<string, string | null> {
  const select = `SELECT id, identity_key AS owner, worktree_path AS folder FROM chats ORDER BY id`;
  const chats = $client.prepare<[], { id: string; owner: string; folder: string }>(select).all();
  return Object.fromEntries(
    chats.map(({ id, owner, folder }) => {
      expect(readFileSync(path.join(folder, 'report.md'), 'utf8')).toBe(`Report of ${id}`);
      return [id, owner];
    }),
  );
}

/** Lists the files of the device that are neither old nor in their place. */
function listLeftovers({ roots }: OldDevice): string[] {
  const names = readdirSync(roots.sdkRoot, { recursive: true }) as string[];
  return names.filter((name) => /\.claim-|\.tmp/.test(name));
}

const owners = { a: me, b: company, c: me };

describe('a migration', () => {
  it('copies everything to its account and leaves the source as it was', async () => {
    const device = createDevice();
    const source = readFileSync(device.database);
    const { store, runtime } = device.start(getDatabase);
    const jobId = runtime.start(confirm(owners));
    expect(() => runtime.start(confirm(owners))).toThrow('SELECTIVE_ATTEMPT_IN_PROGRESS');
    await runtime.whenFinished();
    expect(store.read()).toMatchObject({ status: 'isolated', attemptResult: 'succeeded', jobId });
    expect(readOwners(getDatabase())).toEqual(owners);
    expect(readFileSync(device.database).equals(source)).toBe(true);
    expect(existsSync(`${device.database}-wal`)).toBe(false);
    expect(listLeftovers(device)).toEqual([]);
    expect(() => runtime.cancel(jobId)).toThrow('SELECTIVE_ATTEMPT_STALE');
    // Copied data changes nothing about the next start.
    expect(device.start(getDatabase).store.resolve().mode).toBe('shared');
  });

  it.each([
    [
      'the source changes meanwhile',
      'DATA_CONFLICT',
      (device: OldDevice) => {
        const { $client } = connectDatabase(device.database);
        $client.exec(`UPDATE chats SET name = 'Renamed'`);
        $client.close();
      },
    ],
    [
      'a copy is not what was confirmed',
      'UNEXPECTED_ERROR',
      ({ roots }: OldDevice) => {
        const names = readdirSync(roots.sdkRoot, { recursive: true }) as string[];
        const copy = names.find((name) => /\.claim-[^/]*\/report\.md$/.test(name))!;
        writeFileSync(path.join(roots.sdkRoot, copy), 'Something else');
      },
    ],
  ])('leaves no trace if %s, and can be repeated', async (_case, reason, disturb) => {
    const device = createDevice();
    const { store, runtime } = device.start(getDatabase, {
      components: {
        async chats(claim) {
          const component = await openSampleChats(claim);
          const verify = async () => {
            if (claim.identityKey === company) disturb(device);
            return [];
          };
          return component && { ...component, verify };
        },
      },
    });
    runtime.start(confirm(owners));
    await runtime.whenFinished();
    expect(store.read()).toMatchObject({ status: 'failed', attemptFailureReason: reason });
    expect([readOwners(getDatabase()), listLeftovers(device)]).toEqual([{}, []]);

    const next = device.start(getDatabase);
    next.runtime.start(confirm(owners));
    await next.runtime.whenFinished();
    expect(readOwners(getDatabase())).toEqual(owners);
  });

  it('can be cancelled until the data is in its accounts', async () => {
    const device = createDevice();
    const { store, runtime } = device.start(getDatabase, {
      onChange() {
        const { jobId, status, attemptResult } = store.read()!;
        if (runtime.progress && status === 'preparing' && !attemptResult) runtime.cancel(jobId!);
      },
    });
    runtime.start(confirm(owners));
    await runtime.whenFinished();
    expect(store.read()).toMatchObject({ status: 'cancelled', attemptResult: 'cancelled' });
    expect([readOwners(getDatabase()), listLeftovers(device)]).toEqual([{}, []]);
  });

  it('in place makes the old database the main one at the next start', async () => {
    const device = createDevice();
    const { store, runtime } = device.start(getDatabase, {
      openDirectDatabase: () => device.openDirectDatabase(),
    });
    const jobId = runtime.start(confirm(owners));
    await runtime.whenFinished();
    expect(store.read()).toMatchObject({ status: 'isolated', databaseCommitted: true });
    const next = device.start(getDatabase);
    expect(next.store.resolve()).toMatchObject({ mode: 'isolated', state: { jobId } });
    const database = connectDatabase(device.database);
    expect(readOwners(database)).toEqual(owners);
    database.$client.close();
  });
});
