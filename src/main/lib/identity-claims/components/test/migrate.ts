import { type AppDatabase, getDatabase } from '#main/lib/data/db/database.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { MigrationRuntimeDeps } from '../../runtime/migration-runtime.ts';
import { company, confirm, me, OldDevice } from '../../runtime/test/device.ts';
import { claimComponents } from '../declared-components.ts';
import { createOldSharedData } from './old-shared-data.ts';

const { workspaces, chats, cron, awareness, nkapp } = claimComponents;
export const components = { workspaces, chats, cron, awareness, nkapp };

/** Creates a computer with four chats in its old data, and an empty main database. */
export function createDevice(fill?: (oldDatabase: AppDatabase) => void): OldDevice {
  openTestDatabase();
  const device = new OldDevice(temporaryDirectory());
  createOldSharedData(device.roots, { chats: 4, fill });
  return device;
}

/** Gives two chats and the schedule to one account, and two chats to the other. Returns why it has failed, if it has. */
export async function migrate(
  device: OldDevice,
  overrides: Partial<MigrationRuntimeDeps> = {},
): Promise<unknown> {
  let failure: unknown;
  const { runtime } = device.start(getDatabase, {
    components,
    reportFailure: async (error) => void (failure = error),
    ...overrides,
  });
  const owners = { 'chat-0': me, 'chat-1': company, 'chat-2': company, 'chat-3': me };
  const { createPlan, ...start } = confirm(owners);
  const tasks = [{ id: 'task-1', identityKey: me }];
  runtime.start({ ...start, createPlan: (facts) => ({ ...createPlan(facts), tasks }) });
  await runtime.whenFinished();
  return failure;
}
