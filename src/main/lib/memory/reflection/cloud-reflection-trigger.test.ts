import { expect, it, onTestFinished } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  type CloudMemoryService,
  type CloudReflectionSnapshot,
  connectCloudMemory,
} from '../cloud-memory-access.ts';
import { cloudReflectionChecks, shouldRunCloudReflection } from './cloud-reflection-trigger.ts';
import { getNudgeLogs } from '../nudges/nudge-log.ts';
import { MemoryReflectionTask } from './memory-reflection-task.ts';
import { ReflectionRetryWindow } from './retry-window.ts';

const hour = 60 * 60_000;
const snapshot: CloudReflectionSnapshot = {
  datasetId: 'data',
  coreETag: 'new',
  records: [{ scope: 'user', content: 'Likes tea' }],
  usage: { user: { used_bytes: 71 } },
  limits: { user: { limit_bytes: 100 } },
};

/** Connects a cloud memory that the tests change as they need. */
function connect(changes: Partial<CloudMemoryService> = {}): CloudMemoryService {
  const service: CloudMemoryService = {
    sync: async () => {},
    getDirectory: () => '',
    getCore: () => undefined,
    pendingReflection: () => undefined,
    recoverReflection: async () => undefined,
    reflectionSnapshot: async () => snapshot,
    runReflection: () => Promise.reject(new Error('unexpected')),
    removeSessions: async () => {},
    ...changes,
  };
  const disconnect = connectCloudMemory({
    isCloudAccount: () => true,
    getRolloutPolicy: () => ({ enabled: true, cloudReflectionEnabled: true }),
    getService: () => service,
  });
  onTestFinished(disconnect);
  return service;
}

it('waits between reflections of the cloud memory, unless a file is nearly full', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const service = connect();
    const decide = (now = Date.now()) => shouldRunCloudReflection(service, now);
    // Nothing is known about this memory yet.
    expect(await decide()).toEqual({ target: 'memory', triggerReason: 'interval' });
    cloudReflectionChecks.save('data', 'old');
    expect(await decide()).toBeNull();
    const later = Date.now() + 7 * hour;
    expect(await decide(later)).toEqual({ target: 'user', triggerReason: 'threshold' });
    cloudReflectionChecks.save('data', 'new');
    expect(await decide(later + 100 * hour)).toBeNull();
  });
});

it.for([
  ['synced', 'receipt'],
  ['pending', undefined],
])('completes an unfinished reflection and starts no other: %s', async ([replica, checked]) => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const service = connect({
      pendingReflection: () => ({ key: 'k', datasetId: 'data' }),
      recoverReflection: async () => ({ replica: replica!, receipt: { core_etag: 'receipt' } }),
    });
    expect(await shouldRunCloudReflection(service)).toBeNull();
    expect(cloudReflectionChecks.checked()?.coreETag).toBe(checked);
  });
});

it('does not try again all day what keeps failing, unless the user asks for it', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    let runs = 0;
    let status = 'error';
    connect({
      async runReflection() {
        runs += 1;
        return { status, title: '', preview: '', durationMs: 0 };
      },
    });
    const unexpected = () => Promise.reject(new Error('unexpected'));
    const task = new MemoryReflectionTask({
      models: { query: unexpected, resolveRouteLease: unexpected },
      listSkills: unexpected,
      retryWindow: new ReflectionRetryWindow(),
    });
    const run = (isAutomatic: boolean) =>
      task.run({
        reviewId: 'review',
        decision: { target: 'memory', triggerReason: 'interval' },
        signal: new AbortController().signal,
        isAutomatic,
      });
    for (let check = 0; check < 5; check += 1) await run(true);
    expect(runs).toBe(3);
    await run(false);
    expect(runs).toBe(4);
    // A run that gives way to a task is tried again, each time without a line in the journal.
    status = 'cancelled';
    await run(false);
    expect(getNudgeLogs().total).toBe(4);
  });
});
