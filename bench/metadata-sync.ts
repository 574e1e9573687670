import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { eq } from 'drizzle-orm';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { readReceipt } from '#main/lib/device-sync/metadata/metadata-reports.ts';
import { DesktopMetadataSyncRepository } from '#main/lib/device-sync/metadata/sync-repository.ts';
import { DesktopMetadataSyncService } from '#main/lib/device-sync/metadata/sync-service.ts';
import { DirectoryStore } from '#services/local-backend/directory/directory-store.ts';
import { testIdentityScope } from '#test/identity.ts';
import { withBenchDatabase } from './database.ts';
import { medianTime, report } from './figures.ts';

// Measures how soon 10,000 tasks are in the directory, without the network, and what syncing costs afterwards.

const total = 10_000;
const { identityKey } = testIdentityScope();
const folder = mkdtempSync(path.join(tmpdir(), 'bench-directory-'));
const directory = new DirectoryStore(folder);

function createTasks(): void {
  for (let index = 0; index < total; index += 1) {
    const task = {
      id: `task-${index}`,
      name: `What the customer wrote, part ${index}`,
      identityKey,
    };
    getDatabase().insert(chats).values(task).run();
  }
}

function renameTask(index: number): void {
  const database = getDatabase();
  const named = database.update(chats).set({ name: `Another name ${index}` });
  runMetadataWrite(database, 'chats', named.where(eq(chats.id, `task-${index}`)));
}

async function run(): Promise<void> {
  writeTransaction(createTasks);
  const unrecordedMs = medianTime(100, renameTask);
  const scope = {
    authority: 'bench',
    userId: 'owner',
    orgId: null,
    identityKey,
    industry: 'standard',
    namespace: 'standard',
    isolated: true,
    authorizationId: '',
    deviceId: 'desk',
  };
  const repository = new DesktopMetadataSyncRepository({ scope });
  const service = new DesktopMetadataSyncService({
    repository,
    client: {
      async report({ deviceId, items }) {
        const receipts = directory.report('owner', deviceId, items);
        return { outcomes: items.map((item, index) => readReceipt(item, receipts[index])) };
      },
      async listRecords({ deviceId, type, cursor: after = '' }) {
        const items = directory.listOfDevice('owner', deviceId, type, { after, limit: 1000 });
        return { items, next_cursor: items.length === 1000 ? items.at(-1)!.id : null };
      },
    },
    joinChangesMs: 0,
  });
  const start = performance.now();
  repository.register();
  repository.recheckScope();
  const stopCapture = repository.startCapture();
  service.wake();
  while (repository.initializationProgress().phase !== 'completed') await setTimeout(5);
  const value = performance.now() - start;
  report({ name: '10,000 tasks: all are in the shared directory', value, unit: 'ms', aim: 5000 });
  while (repository.isAuditDue()) await setTimeout(5);

  // Collects the garbage of the upload.
  await setTimeout(5000);
  const idle = process.cpuUsage();
  await setTimeout(10_000);
  const { user, system } = process.cpuUsage(idle);
  const idlePart = (user + system) / 10_000_000;
  report({ name: '10,000 tasks: syncing while nothing changes', value: idlePart * 100, unit: '%' });
  const baseline = { name: 'while remote access is off', value: unrecordedMs };
  const renamedMs = medianTime(100, renameTask);
  report({
    name: '10,000 tasks: one is renamed and recorded',
    value: renamedMs,
    unit: 'ms',
    baseline,
  });
  await service.dispose();
  stopCapture();
}

try {
  await withBenchDatabase(run);
} finally {
  directory.close();
  rmSync(folder, { recursive: true });
}
