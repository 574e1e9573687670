import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type {
  AuxiliaryAnswer,
  AuxiliaryQuery,
} from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import type { ServiceRequest } from '#main/auth/api/service-client.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { markChatsDeleted, restoreDeletedChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { onPromotionChanged } from './promotion-link.ts';
import { demoSessions, importDemoSessions } from './demo-sessions.ts';
import { ProbeRunner } from './probe-runner.ts';
import { readDemoReplayMessages } from './replay-messages.ts';
import { startDemoTasks } from './start.ts';

const key = 'internal:demo-session:test';
const choice = { cases: [{ id: 'report', title: 'A report' }], selectedCaseId: 'report' };
const current = () => {};

beforeAll(() => AppProfile.bootstrap(profileDefinition));
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  openTestDatabase();
});

async function importExample() {
  const place = createTestConversation();
  const message = {
    id: 'q',
    role: 'user',
    parts: [{ type: 'text', text: 'Hi' }],
    metadata: {},
  } as const;
  appendMessage({ ...place, message });
  const receipt = await importDemoSessions(key, choice, current, [{ caseId: 'report', ...place }]);
  return { ...place, instanceId: receipt.replay!.instanceId };
}

/** Answers the queries of the probe and its reports in turn. An error is thrown. */
function createProbes(answers: (string | Error | { toolCalls: unknown[] })[]) {
  const queries: AuxiliaryQuery[] = [];
  const reports: unknown[] = [];
  const service = { isDown: false };
  const owner = { isKnown: true };
  const runner = new ProbeRunner({
    captureOwner() {
      if (owner.isKnown) return 'owner';
      throw new Error('The account is not known yet');
    },
    models: {
      async query(query) {
        queries.push(query);
        const answer = answers[queries.length - 1]!;
        if (answer instanceof Error) throw answer;
        const given = typeof answer === 'string' ? { assistantText: answer } : answer;
        return { assistantText: 'A text', toolCalls: [], ...given } as unknown as AuxiliaryAnswer;
      },
    },
    client: {
      async send({ json }: ServiceRequest) {
        if (service.isDown) throw new Error('unreachable');
        reports.push(json);
        return {} as never;
      },
    },
  });
  const request = { key, campaignId: 'spring', casePrompt: 'Write it', assertCurrent: current };
  return { qualify: () => runner.qualify(request), queries, reports, service, owner };
}

test('an example is imported and announced once, and replayed until the user has watched it', () =>
  runWithTestIdentity(async () => {
    const announced: string[] = [];
    onTestFinished(onConversationChanged(({ chatId }) => announced.push(chatId)));
    const { chatId, subChatId, instanceId } = await importExample();
    expect(getChatRecord(chatId)?.hasReplay).toBe(true);
    const other = [{ caseId: 'report', ...createTestConversation() }];
    const again = await importDemoSessions(key, choice, current, other);
    expect(again.targets).toEqual([{ caseId: 'report', chatId, subChatId }]);
    expect(announced).toEqual([chatId]);

    const first = await readDemoReplayMessages(key, current);
    const second = await readDemoReplayMessages(key, current, first);
    expect(second.replayMessages).toBe(first.replayMessages);
    const answer = {
      id: 'a',
      role: 'assistant',
      parts: [{ type: 'text', text: 'Yes' }],
      metadata: {},
    } as const;
    appendMessage({ chatId, subChatId, message: answer });
    const third = await readDemoReplayMessages(key, current, second);
    expect(third.replayMessages.map(({ id }) => id)).toEqual(['q', 'a']);
    const reading = readDemoReplayMessages(key, current);
    appendMessage({ chatId, subChatId, message: { ...answer, id: 'b' } });
    await expect(reading).rejects.toThrow('Promotion replay history changed');

    expect(() => demoSessions.completeReplay(key, 'other', current)).toThrow(
      'Promotion replay is missing',
    );
    const ended = () => {
      throw new Error('ended');
    };
    expect(() => demoSessions.completeReplay(key, instanceId, ended)).toThrow('ended');
    demoSessions.completeReplay(key, instanceId, current);
    expect(demoSessions.read(key)?.replay?.status).toBe('completed');
    expect(getChatRecord(chatId)?.hasReplay).toBeUndefined();

    markChatsDeleted([chatId]);
    await expect(readDemoReplayMessages(key, current)).rejects.toThrow(
      'Promotion replay target is missing',
    );
  }));

test('a user who deletes the example too early chooses another one', () =>
  runWithTestIdentity(async () => {
    onTestFinished(startDemoTasks());
    const announced = vi.fn<() => void>();
    onTestFinished(onPromotionChanged(announced));
    const first = await importExample();
    markChatsDeleted([first.chatId]);
    expect(announced).toHaveBeenCalledOnce();
    expect(demoSessions.read(key)).toBeUndefined();
    const second = await importExample();
    expect(demoSessions.read(key)?.targets).toMatchObject([{ chatId: second.chatId }]);
    restoreDeletedChatsBatch([first.chatId]);
    expect(getChatRecord(first.chatId)?.hasReplay).toBeUndefined();

    // Once watched, it is no longer needed.
    demoSessions.completeReplay(key, second.instanceId, current);
    markChatsDeleted([second.chatId]);
    const { qualify } = createProbes(['Done']);
    expect((await qualify()).replay).toMatchObject({
      status: 'completed',
      probeStatus: 'succeeded',
    });
  }));

test('a probe that cannot begin is tried again later', () =>
  runWithTestIdentity(async () => {
    await importExample();
    const { qualify, owner } = createProbes(['Done']);
    owner.isKnown = false;
    expect((await qualify()).replay).toMatchObject({ probeStatus: 'failed' });
    owner.isKnown = true;
    vi.setSystemTime(Date.now() + 30_000);
    expect((await qualify()).replay).toMatchObject({ probeStatus: 'succeeded' });
  }));

test('a failed probe is repeated after a pause, and every outcome is reported once', () =>
  runWithTestIdentity(async () => {
    const { instanceId } = await importExample();
    const { qualify, queries, reports, service } = createProbes([{ toolCalls: [{}] }, ' ', 'Done']);
    service.isDown = true;
    const failed = await qualify();
    expect(failed.replay).toMatchObject({
      probeStatus: 'failed',
      probeAttemptCount: 1,
      probeExecution: { turnId: instanceId, ownerKey: 'owner', outcome: { status: 'failed' } },
    });
    expect(queries[0]).toMatchObject({
      purpose: 'promotion-qualification',
      level: 'lite',
      billingTurnId: instanceId,
      prompt: '请用一句话概括下面任务的交付目标：\n\nWrite it',
    });
    await qualify();
    expect(queries).toHaveLength(1);

    vi.setSystemTime(Date.now() + 30_000);
    await qualify();
    vi.setSystemTime(Date.now() + 60_000);
    service.isDown = false;
    const [succeeded] = await Promise.all([qualify(), qualify()]);
    expect(queries).toHaveLength(3);
    expect(succeeded.replay).toMatchObject({ probeStatus: 'succeeded', probeAttemptCount: 3 });
    const executions = [
      ...succeeded.replay!.previousProbeExecutions!,
      succeeded.replay!.probeExecution!,
    ];
    expect(executions.map(({ reported }) => reported)).toEqual([true, true, true]);
    expect(new Set(executions.map(({ turnId }) => turnId)).size).toBe(3);
    expect(reports).toMatchObject([
      { status: 'failed' },
      { status: 'failed' },
      { status: 'completed' },
    ]);
    await qualify();
    expect([queries.length, reports.length]).toEqual([3, 3]);
  }));

test('keeps the first outcome of an attempt, and ends one that a crash has cut off', () =>
  runWithTestIdentity(async () => {
    const { instanceId } = await importExample();
    const execution = {
      turnId: instanceId,
      ownerKey: 'owner',
      sessionId: 'one',
      sessionName: '',
      promptPreview: '',
      sessionCreatedAt: 10,
      startedAt: 10,
    };
    const finish = (status: string, endedAt: number, session?: string) =>
      demoSessions.finishProbeExecution(key, instanceId, { status, endedAt }, current, session);
    expect(() => finish('completed', 20)).toThrow('Promotion probe execution is missing');
    const prepare = () => demoSessions.prepareProbeExecution(key, instanceId, execution, current);
    expect([prepare().isNew, prepare().isNew]).toEqual([true, false]);
    const confirm = () => demoSessions.confirmProbeReported(key, instanceId, current);
    expect(confirm).toThrow('Promotion probe outcome is missing');
    expect(() => finish('completed', 5)).toThrow('Promotion probe end precedes its start');
    expect(() => finish('completed', 20, 'two')).toThrow('Promotion probe execution changed');

    // The application starts again while the attempt is open.
    const { qualify, reports } = createProbes(['Done']);
    expect((await qualify()).replay).toMatchObject({
      probeStatus: 'succeeded',
      probeAttemptCount: 2,
    });
    expect(reports).toMatchObject([
      { session_id: 'one', status: 'interrupted' },
      { status: 'completed' },
    ]);
    expect(finish('failed', Date.now()).replay.probeStatus).toBe('succeeded');
    const record = demoSessions.recordReplayProbe(key, instanceId, 'failed', current);
    expect(record.replay.probeStatus).toBe('succeeded');
  }));
