import { readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, test, vi } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  classifyWorkbenchDelivery,
  collectDeliveryMutationPaths,
  type DeliveryInspection,
} from './delivery-record.ts';
import { FileWorkbenchDeliveryRepository } from './delivery-repository.ts';
import { WorkbenchDeliveryRegistry, WorkbenchDeliveryService } from './delivery-service.ts';
import { followWorkbenchTurns } from './start.ts';

afterEach(() => {
  vi.useRealTimers();
});

type State = DeliveryInspection['units'][number]['state'];

const inspect = (states: State[], more: Partial<DeliveryInspection> = {}): DeliveryInspection => ({
  scope: 'declared_task',
  requirementsKnown: true,
  closed: true,
  units: states.map((state, index) => ({
    id: String(index),
    path: 'a',
    required: true,
    state,
    reasons: [],
  })),
  ...more,
});

describe('the outcome of a delivery', () => {
  const valid = inspect(['valid']);
  const mixed = inspect(['valid', 'invalid']);
  it.each([
    ['success', valid, 'completed', {}],
    ['cancelled', valid, 'cancelled', { cancellationSource: 'user' }],
    ['pending', valid, 'cancelled', { cancellationSource: 'system' }],
    ['pending', valid, 'completed', { awaitingInput: true }],
    ['pending', valid, 'completed', { rejected: true }],
    ['pending', inspect(['valid'], { requirementsKnown: false }), 'completed', {}],
    ['pending', inspect(['valid'], { activity: 'non_delivery' }), 'completed', {}],
    ['pending', inspect([]), 'completed', {}],
    ['pending', inspect(['valid', 'unverified']), 'completed', {}],
    ['pending', inspect(['valid'], { closed: false }), 'completed', {}],
    ['success', inspect(['valid'], { closed: false }), 'failed', {}],
    ['partial_success', mixed, 'completed', {}],
    [
      'failed',
      { ...mixed, units: mixed.units.map((unit) => ({ ...unit, independentlyUsable: false })) },
      'completed',
      {},
    ],
    ['failed', inspect(['missing']), 'completed', {}],
  ] as const)('is "%s"', (outcome, inspection, turnOutcome, flags) => {
    expect(classifyWorkbenchDelivery(inspection, turnOutcome, flags)).toBe(outcome);
  });

  it('rests on the files that tool calls name', () => {
    const toolDiffs = [
      { path: 'a', newText: '' },
      { path: ' ', newText: '' },
    ];
    const locations = [{ path: 'b' }, { path: 'a' }];
    const write = (file_path: string) => ({ toolName: 'Write', input: { file_path } });
    expect(
      collectDeliveryMutationPaths({ toolDiffs, toolMetadata: { kind: 'edit', locations } }),
    ).toEqual(['a', 'b']);
    expect(collectDeliveryMutationPaths({ toolDiffs, toolMetadata: { kind: 'move' } })).toEqual([]);
    expect(collectDeliveryMutationPaths(write('c'))).toEqual(['c']);
    expect(collectDeliveryMutationPaths(write('c'.repeat(5000)))).toEqual([]);
    expect(collectDeliveryMutationPaths({ ...write('c'), toolName: 'Read' })).toEqual([]);
  });
});

const openService = (directory = temporaryDirectory()) => {
  const repository = new FileWorkbenchDeliveryRepository(directory);
  const onError = vi.fn<(error: unknown) => void>();
  const registry = new WorkbenchDeliveryRegistry();
  return {
    repository,
    onError,
    service: new WorkbenchDeliveryService({ repository, registry, onError }),
  };
};

const startedTurn = (turnId: string) => ({
  turnId,
  chatId: 'chat',
  subChatId: 'sub-chat',
  workbenchId: 'notes',
  attemptId: 'answer',
  startedAtMs: 1,
});

it.each([
  ['cancelled', 4],
  ['pending', 6],
])('counts an early cancellation as "%s" after %d minutes', async (outcome, minutes) => {
  const { service, repository } = openService();
  vi.useFakeTimers({ toFake: ['Date'] });
  service.markCancellation('turn', 'user');
  service.markCancellation('turn', 'system');
  vi.setSystemTime(Date.now() + minutes * 60_000);
  service.start(startedTurn('turn'));
  service.observe({ type: 'turn.cancelled', turnId: 'turn' });
  await eventually(() => repository.list('sub-chat')).toHaveLength(1);
  expect(await repository.list('sub-chat')).toMatchObject([{ outcome }]);
});

it('removes old records, and returns only those of the conversation', async () => {
  const directory = temporaryDirectory();
  const { service, repository } = openService(directory);
  for (const turnId of ['old', 'new']) {
    service.start(startedTurn(turnId));
    service.observe({ type: 'turn.failed', turnId, error: { message: 'x' } });
  }
  await eventually(
    () => readdirSync(directory).filter((name) => name.endsWith('.json')).length,
  ).toBe(2);
  writeFileSync(path.join(directory, 'damaged.json'), '{');
  utimesSync(path.join(directory, 'old.json'), 0, 0);
  await repository.prune();
  expect(await repository.list('sub-chat')).toMatchObject([{ turnId: 'new' }]);
  expect(await repository.list('another')).toEqual([]);
});

test('a turn on a workbench is recorded with the files that it has written', async () => {
  const chat = await createTestChat();
  const { service, repository, onError } = openService();
  const fileOf = (name: string): string => path.join(chat.directory, 'work', name);
  const stop = followWorkbenchTurns({
    extensions: chat.extensions,
    turnEvents: chat.turnEvents,
    getService: () => service,
    getWorkDirectory: () => null,
  });
  onTestFinished(stop);
  const ask = async (name: string): Promise<void> => {
    chat.account.backend.models.arrange([
      {
        toolCalls: [{ name: 'Write', input: { file_path: fileOf(name), content: 'Profits rise' } }],
      },
      { text: 'Done' },
    ]);
    await chat.submit('Write the report');
    await chat.idle();
  };
  await ask('draft.md');
  chat.extensions.policies.register((policy) => ({ ...policy, workbench: { vadavorId: 'notes' } }));
  await ask('report.md');
  await eventually(() => repository.list('sub-chat')).toMatchObject([
    {
      workbenchId: 'notes',
      outcome: 'success',
      inspection: {
        scope: 'observed_outputs',
        units: [{ path: fileOf('report.md'), state: 'valid' }],
      },
    },
  ]);

  chat.account.backend.models.arrange([{ text: 'I work', end: 'hang' }]);
  await chat.submit('Write another');
  await eventually(() => chat.sessions.getRunningTurn('sub-chat')?.steerReady).toBe(true);
  await chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
  await eventually(() => repository.list('sub-chat')).toMatchObject([
    { outcome: 'cancelled' },
    { outcome: 'success' },
  ]);
  expect(onError).not.toHaveBeenCalled();
});
