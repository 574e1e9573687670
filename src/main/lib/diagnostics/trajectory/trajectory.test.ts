import { expect, it } from 'vitest';
import { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { agentTrajectoryLog } from './schema.ts';
import { AgentTrajectoryLedger } from './trajectory-ledger.ts';
import {
  appendTrajectoryFacts,
  listRecentTrajectoryTurns,
  listTrajectoryFacts,
  type TrajectoryFact,
} from './trajectory-store.ts';

const flipBits = (bytes: Buffer): Buffer => Buffer.from(bytes.map((byte) => byte ^ 0xff));
const encryption = {
  encryptString: (text: string) => flipBits(Buffer.from(text)),
  decryptString(bytes: Uint8Array) {
    const text = flipBits(Buffer.from(bytes)).toString();
    if (text.includes('foreign key')) throw new Error('Cannot decrypt');
    return text;
  },
};

type Settings = ConstructorParameters<typeof AgentTrajectoryLedger>[0];

function startLedger(settings: Partial<Settings> = {}) {
  openTestDatabase();
  const { subChatId } = createTestConversation();
  const stream = new AgentTurnEventStream({ log: silentLogger });
  const ledger = new AgentTrajectoryLedger({
    encryption,
    stream,
    isRecording: () => true,
    allowContent: () => false,
    log: silentLogger,
    ...settings,
  });
  ledger.start();
  const runTool = (toolCallId: string, outcome?: 'output' | 'error') => {
    const call = { toolCallId, toolName: 'Bash', parentToolUseId: null };
    stream.observeSessionEvent(subChatId, {
      type: 'tool-input-available',
      ...call,
      input: { command: 'private command' },
    });
    if (outcome === 'output') {
      const event = { type: 'tool-output-available', ...call, output: 'private output' } as const;
      stream.observeSessionEvent(subChatId, event);
    }
    if (outcome === 'error') {
      const event = { type: 'tool-output-error', ...call, errorText: 'private errors' } as const;
      stream.observeSessionEvent(subChatId, event);
    }
  };
  const readTypes = (turnId: string) =>
    ledger.readTurn(subChatId, turnId).map(({ seq, eventType }) => `${seq} ${eventType}`);
  return { ledger, stream, subChatId, runTool, readTypes };
}

const factOf = (sourceEventId: string, occurredAt = new Date()): TrajectoryFact => ({
  eventType: 'x',
  sourceEventId,
  payload: Buffer.from('p'),
  occurredAt,
});

it('records the steps of a turn in order, without the texts of the conversation', async () => {
  const { ledger, stream, subChatId, runTool } = startLedger();
  stream.begin(subChatId, 't1');
  runTool('c1', 'output');
  runTool('c2', 'error');
  runTool('c3');
  const descriptor = { errorKey: 'serverError' };
  stream.fail(subChatId, { message: 'private reply of the model server', descriptor });
  const [turn] = await ledger.readRecentTurns(subChatId);
  expect(turn?.turnId).toBe('t1');
  expect(turn?.facts.map(({ eventType, body }) => [eventType, body])).toEqual([
    ['turn.started', {}],
    ['tool.completed', expect.objectContaining({ callId: 'c1', name: 'Bash' })],
    ['tool.failed', expect.objectContaining({ callId: 'c2', length: 14 })],
    ['tool.cancelled', expect.objectContaining({ callId: 'c3' })],
    ['turn.failed', { descriptor }],
  ]);
  expect(turn?.facts.flatMap(({ captureReasons }) => captureReasons)).toEqual([]);
  expect(JSON.stringify(turn)).not.toContain('private');
  const stored = getDatabase().select().from(agentTrajectoryLog).all();
  expect(stored.every(({ payload }) => !payload.includes('Bash'))).toBe(true);
});

it('includes the texts where that is allowed', async () => {
  const { ledger, stream, subChatId, runTool } = startLedger({ allowContent: () => true });
  stream.begin(subChatId, 't1');
  runTool('c1', 'output');
  stream.cancel(subChatId);
  await ledger.stop();
  expect(ledger.readTurn(subChatId, 't1')[1]).toMatchObject({
    body: { content: expect.stringMatching(/private command.*private output/) },
    captureReasons: ['allowed'],
  });
});

it('records each change of the plan, however fast they follow', async () => {
  const { ledger, stream, subChatId, readTypes } = startLedger({ now: () => 1 });
  stream.begin(subChatId, 't1');
  for (const toolCallId of ['p1', 'p2']) {
    const todos = [{ content: toolCallId, status: 'pending', activeForm: toolCallId }];
    const call = { toolCallId, toolName: 'TodoWrite', parentToolUseId: null };
    stream.observeSessionEvent(subChatId, {
      type: 'tool-input-available',
      ...call,
      input: { todos },
    });
  }
  await ledger.stop();
  expect(readTypes('t1').filter((type) => type.endsWith('plan.updated'))).toHaveLength(2);
});

it('closes the open tool calls when the next turn begins or the application ends', async () => {
  const { ledger, stream, subChatId, runTool, readTypes } = startLedger();
  stream.begin(subChatId, 't1');
  runTool('c1');
  stream.begin(subChatId, 't2');
  runTool('c2');
  await ledger.stop();
  expect(readTypes('t1')).toEqual(['1 turn.started', '2 tool.unfinished']);
  expect(readTypes('t2')).toEqual(['1 turn.started', '2 tool.unfinished']);
  stream.begin(subChatId, 't3');
  await ledger.stop();
  expect(readTypes('t3')).toEqual([]);
});

it('does not record a turn that began while recording was off', async () => {
  let isRecording = false;
  const { ledger, stream, subChatId, runTool, readTypes } = startLedger({
    isRecording: () => isRecording,
  });
  stream.begin(subChatId, 't1');
  isRecording = true;
  runTool('c1', 'output');
  stream.complete(subChatId);
  stream.begin(subChatId, 't2');
  await ledger.stop();
  expect([readTypes('t1'), readTypes('t2')]).toEqual([[], ['1 turn.started']]);
});

it('keeps little in memory, and goes on after failures', async () => {
  let failures = 0;
  const { ledger, stream, subChatId, runTool, readTypes } = startLedger({
    limits: { maxPendingFacts: 2 },
    store: {
      append(facts) {
        if (failures++ === 0) throw new Error('disk full');
        return appendTrajectoryFacts(facts);
      },
    },
  });
  stream.begin(subChatId, 't1');
  for (const id of ['c1', 'c2', 'c3', 'c4', 'c5']) runTool(id, 'output');
  expect(ledger.turn(subChatId, 't1')?.facts).toHaveLength(0);
  await ledger.stop();
  expect(readTypes('t1')).toEqual(['1 tool.completed', '2 tool.completed', '3 tool.completed']);
});

it('never disturbs a turn while the keyring is locked', async () => {
  const locked = startLedger({
    encryption: {
      ...encryption,
      encryptString: () => {
        throw new Error('locked');
      },
    },
  });
  locked.stream.begin(locked.subChatId, 't1');
  expect(locked.stream.complete(locked.subChatId)?.type).toBe('turn.completed');
  await locked.ledger.stop();
  expect(locked.readTypes('t1')).toEqual([]);
});

it('stores each event once, and numbers the facts of each turn without gaps', () => {
  const { ledger, subChatId } = startLedger();
  const append = (turnId: string, ...ids: string[]) =>
    appendTrajectoryFacts({ subChatId, turnId, facts: ids.map((id) => factOf(id)) });
  expect(append('t1')).toEqual({ status: 'empty' });
  expect(append('t1', 'a', 'b')).toMatchObject({ seqs: [1, 2], skippedSourceEventIds: [] });
  expect(append('t1', 'b', 'c', 'a', 'd')).toMatchObject({
    seqs: [3, 4],
    skippedSourceEventIds: ['b', 'a'],
  });
  expect(append('t2', 'e')).toMatchObject({ seqs: [1] });
  expect(listRecentTrajectoryTurns(subChatId, 5)).toHaveLength(2);
  expect(ledger.readTurn(subChatId, 't1')).toEqual([]);
});

it('leaves out what cannot be decrypted here', async () => {
  const { ledger, stream, subChatId, readTypes } = startLedger({ allowContent: () => true });
  stream.begin(subChatId, 't1');
  stream.fail(subChatId, { message: 'foreign key' });
  await ledger.stop();
  expect(readTypes('t1')).toEqual(['1 turn.started']);
});

it('removes old facts, those of deleted conversations, and the oldest beyond the budget', async () => {
  let now = Date.now();
  const limits = { pruneIntervalMs: 1000, maxRecords: 3, maxBytes: 1e6 };
  const { ledger, subChatId } = startLedger({ limits, retentionMs: 10_000, now: () => now });
  const prefix = 'nuvikwork-trajectory:1:';
  const append = (id: string, age: number, { owner = subChatId, payload = prefix } = {}) =>
    appendTrajectoryFacts({
      subChatId: owner,
      turnId: 't1',
      facts: [{ ...factOf(id, new Date(now - age)), payload: Buffer.from(payload) }],
    });
  const remaining = () =>
    getDatabase()
      .select()
      .from(agentTrajectoryLog)
      .all()
      .map(({ sourceEventId }) => sourceEventId);
  append('old', 10_001);
  append('deleted', 0, { owner: 'gone' });
  append('legacy', 0, { payload: 'plain text' });
  for (const [index, id] of ['e', 'd', 'c', 'b'].entries()) append(id, 4 - index);
  ledger.pruneIfDue();
  expect(remaining()).toEqual(['d', 'c', 'b']);
  append('a', 0);
  ledger.pruneIfDue();
  expect(remaining()).toHaveLength(4);
  now += 1000;
  ledger.pruneIfDue();
  expect(remaining()).toEqual(['c', 'b', 'a']);
  expect(listTrajectoryFacts({ subChatId, turnId: 't1' }).map(({ seq }) => seq)).toHaveLength(3);
});
