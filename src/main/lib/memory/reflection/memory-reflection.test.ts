import { setImmediate } from 'node:timers/promises';
import { beforeEach, expect, it } from 'vitest';
import { createTestEngines, type TestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { silentLogger } from '#shared/logger.ts';
import { updateAwarenessSettings } from '../awareness-settings.ts';
import type { MemoryModels } from '../background-model.ts';
import { getNudgeLogs } from '../nudges/nudge-log.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { trustedAgent, useMemoryHome } from '../test/memory-home.ts';
import { handleMemoryWrite } from '../tools/memory-write.ts';
import { MemoryReflectionTask } from './memory-reflection-task.ts';
import type { ReflectionResult } from './reflection-records.ts';
import { ReflectionScheduler } from './reflection-scheduler.ts';
import { markReflectionRunning, saveReflection } from './reflection-state.ts';
import { ReflectionRetryWindow } from './retry-window.ts';
import { createBackup } from '../store/reflection-backup.ts';

useMemoryHome();

const hour = 60 * 60_000;
const facts = ['The budget is 40000', 'The budget of 40000 is for Chengdu', 'Deadline on Friday'];
let engines: TestEngines;
let modelId: string;
let scheduler: ReflectionScheduler;
let task: MemoryReflectionTask;
/** Called with each write of the model while it is still under way. */
let onWriteStarted: (write: unknown) => void;

beforeEach(async () => {
  engines = await createTestEngines();
  modelId = 'real-model';
  onWriteStarted = () => {};
  const { utilityModels } = engines;
  const models: MemoryModels = {
    query(query) {
      const tools = query.tools?.map((tool) => ({
        ...tool,
        execute(...call: Parameters<typeof tool.execute>) {
          const write = tool.execute(...call);
          onWriteStarted(write);
          return write;
        },
      }));
      return utilityModels.query({ ...query, tools });
    },
    async resolveRouteLease(query) {
      const { route } = await utilityModels.resolveRouteLease(query);
      return { route: { ...route, modelId } };
    },
  };
  task = new MemoryReflectionTask({
    models,
    listSkills: async () => [],
    retryWindow: new ReflectionRetryWindow(),
  });
  scheduler = new ReflectionScheduler({ log: silentLogger, idleMs: 0 });
  scheduler.register(task);
  await engines.asUser(async () => {
    const store = MemoryStore.getInstance();
    await store.replaceEntries('memory', () => facts);
    await store.replaceEntries('user', () => []);
  });
});

function answer(...calls: Record<string, string>[]): void {
  engines.account.backend.models.arrange([
    ...calls.map((input) => ({ toolCalls: [{ name: 'memory', input }] })),
    { text: '<REFLECTION_REPORT>\nmerged: 1\nsummary: Merged the budget\n</REFLECTION_REPORT>' },
  ]);
}

function run(): Promise<ReflectionResult> {
  return engines.asUser(() => scheduler.runNow({ target: 'memory', triggerReason: 'interval' }));
}

async function readEntries(): Promise<readonly string[]> {
  return engines.asUser(async () => {
    await MemoryStore.getInstance().loadFromDisk();
    return MemoryStore.getInstance().getEntries('memory');
  });
}

it('lets the model merge entries and records it', async () => {
  answer({ action: 'remove', target: 'memory', old_text: facts[0]! });
  expect(await run()).toMatchObject({ status: 'completed', preview: 'Merged the budget' });
  expect(await readEntries()).toEqual(facts.slice(1));
  const { logs } = engines.asUser(() => getNudgeLogs());
  expect(logs).toContainEqual(expect.objectContaining({ type: 'reflection_memory_completed' }));
});

it('undoes a run that loses facts', async () => {
  answer(
    { action: 'remove', target: 'memory', old_text: 'Chengdu' },
    { action: 'remove', target: 'memory', old_text: 'Friday' },
  );
  expect(await run()).toMatchObject({ status: 'rejected' });
  expect(await readEntries()).toEqual(facts);
});

it('leaves strict rules as they are', async () => {
  const rule = 'Never send a mail before I have approved it';
  const add = { action: 'add', target: 'memory', content: rule };
  await engines.asUser(() => MemoryStore.getInstance().add('memory', rule, 'critical'));
  const content = 'Send a mail before I have approved it';
  answer(
    { ...add, importance: 'normal' },
    { action: 'remove', target: 'memory', old_text: 'Never send' },
    { action: 'replace', target: 'memory', old_text: 'Never send', content },
    { action: 'remove', target: 'memory', old_text: facts[0]! },
  );
  expect(await run()).toMatchObject({ status: 'completed' });
  expect(await readEntries()).toEqual([...facts.slice(1), rule]);
});

it('gives way to a turn at once, and keeps what the turn has remembered', async () => {
  let resume: (() => void) | undefined;
  const { fetch } = engines.network;
  let requests = 0;
  answer({ action: 'remove', target: 'memory', old_text: 'Friday' });
  engines.network.fetch = async (input, init) => {
    const url = input instanceof Request ? input.url : input.toString();
    if (url.includes('/v1/messages') && ++requests === 2) {
      resume = scheduler.pause();
      await engines.asUser(() => MemoryStore.getInstance().add('memory', 'Likes tea'));
    }
    return fetch(input, init);
  };
  expect(await run()).toMatchObject({ status: 'cancelled' });
  expect(await readEntries()).toEqual([...facts, 'Likes tea']);
  resume?.();
});

it('also undoes the change that was being written when it was cancelled', async () => {
  answer({ action: 'remove', target: 'memory', old_text: 'Friday' });
  let lastWrite: unknown;
  onWriteStarted = (write) => {
    lastWrite = write;
    scheduler.pause();
  };
  expect(await run()).toMatchObject({ status: 'cancelled' });
  await lastWrite;
  expect(await readEntries()).toEqual(facts);
});

it('runs the reflections that the user has asked for one after the other', async () => {
  let running = 0;
  const overlaps: number[] = [];
  const own = new ReflectionScheduler({ log: silentLogger });
  own.register({
    shouldRun: async () => null,
    async run() {
      overlaps.push(++running);
      await setImmediate();
      running--;
      return { status: 'completed', title: '', preview: '', durationMs: 0 };
    },
  });
  const decision = { target: 'memory', triggerReason: 'interval' } as const;
  await Promise.all([1, 2, 3].map(() => own.runNow(decision)));
  expect(overlaps).toEqual([1, 1, 1]);
});

it('never lets the practice model change anything', async () => {
  modelId = 'practice';
  expect(await run()).toMatchObject({ status: 'skipped' });
  expect(await readEntries()).toEqual(facts);
});

it('brings back what a reflection had removed when the application was killed', async () => {
  await engines.asUser(async () => {
    await createBackup('default', 'memory');
    markReflectionRunning(true);
    await MemoryStore.getInstance().remove('memory', 'Friday');
    // After the restart, the user asks the agent to forget another entry.
    const forget = { action: 'remove', target: 'memory', old_text: facts[0] };
    await handleMemoryWrite(forget, trustedAgent);
    const correct = { action: 'replace', old_text: facts[1], content: 'No budget for Chengdu' };
    await handleMemoryWrite({ ...correct, target: 'memory' }, trustedAgent);
    updateAwarenessSettings({ memoryMaintenanceMode: 'manual' });
    await task.shouldRun();
  });
  expect(await readEntries()).toEqual(['No budget for Chengdu', facts[2]]);
});

it('ends when the user switches memory off', async () => {
  const stop = scheduler.start();
  const { fetch } = engines.network;
  answer({ action: 'remove', target: 'memory', old_text: 'Friday' });
  engines.network.fetch = async (input, init) => {
    engines.asUser(() => updateAwarenessSettings({ awarenessEnabled: false }));
    return fetch(input, init);
  };
  expect(await run()).toMatchObject({ status: 'cancelled' });
  expect(await readEntries()).toEqual(facts);
  await stop();
});

it('is due when a file has changed and enough time has passed', async () => {
  const due = (now: number) => engines.asUser(() => task.shouldRun(now));
  const start = Date.now();
  // The computer's date is wrong at first.
  expect(await due(start + 10_000 * hour)).toBeNull();
  expect(await due(start)).toEqual({ target: 'memory', triggerReason: 'interval' });
  engines.asUser(() => saveReflection('memory', [], start));
  expect(await due(start + 7 * hour)).toBeNull();
  expect(await due(start + 73 * hour)).toEqual({ target: 'memory', triggerReason: 'interval' });
  await engines.asUser(() =>
    MemoryStore.getInstance().replaceEntries('user', () => ['Likes tea '.repeat(600)]),
  );
  await due(start);
  expect(await due(start + 7 * hour)).toEqual({ target: 'user', triggerReason: 'threshold' });
  engines.asUser(() => updateAwarenessSettings({ memoryMaintenanceMode: 'manual' }));
  expect(await due(start + 73 * hour)).toBeNull();
});
