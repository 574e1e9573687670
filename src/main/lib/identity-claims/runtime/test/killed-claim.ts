import path from 'node:path';
import { getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { workWithLimitedLife } from '#test/limited-life.ts';
import { finishMovesSync } from '../staged-moves.ts';
import { confirm, divide, OldDevice } from './device.ts';

// A child process for the test that kills migrations. It does what the application does after a crash, and migrates again.

const [directory = '', road = 'copy'] = process.argv.slice(2);
const device = new OldDevice(directory);
const overrides =
  road === 'copy'
    ? { components: (await import('../../components/declared-components.ts')).claimComponents }
    : { openDirectDatabase: () => device.openDirectDatabase() };
const { store, runtime } = device.start(getDatabase, overrides);
const isActive = store.readActiveEnvironment() !== null;
const file = isActive ? device.database : path.join(directory, 'main.db');
initDatabase({ consume: () => connectDatabase(file) });
finishMovesSync(getDatabase());
const hasCome = getDatabase().$client.prepare(
  `SELECT 1 FROM identity_claim_jobs WHERE state = 'published'`,
);
await workWithLimitedLife(async () => {
  if (!hasCome.get()) {
    runtime.start(confirm(divide(device.listChats()), divide(device.listTasks())));
    await runtime.whenFinished();
  }
  const { status, attemptFailureReason } = store.read()!;
  if (status !== 'isolated' && !hasCome.get()) throw new Error(attemptFailureReason);
});
