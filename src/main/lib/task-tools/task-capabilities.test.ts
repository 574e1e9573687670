import { expect, test } from 'vitest';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import { taskEventBus } from '#main/lib/chat-sessions/task-event-bus.ts';
import { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { readQuestions } from '#main/lib/permissions/interactions/questions.ts';
import { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { TaskCapabilities } from './task-capabilities.ts';
import { McpTaskManager } from './task-manager.ts';
import { normalizeAnswers } from './task-records.ts';

/** Opens the capabilities for the agent of one task. Turns are stand-ins, and everything else is real. */
function openTasks() {
  openTestDatabase();
  const caller = createTestConversation({ name: 'Caller' });
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows() {} },
    isRecommendedAutoSelectEnabled: () => false,
    log,
  });
  const turn = new RunningTurn({ ...caller, identityScope: testIdentityScope() });
  const manager = new McpTaskManager({
    creation: { createChat: () => Promise.reject(new Error('Not started here')) },
    submitter: { submit: () => Promise.reject(new Error('Nothing is submitted here')) } as never,
    sessions: {
      getRunningTurn: (subChatId) => (subChatId === caller.subChatId ? turn : undefined),
      hasPendingExecution: () => false,
      stopByUser: async () => false,
    },
    interactions,
    approvals: new PendingApprovals({ interactions, confirmations: { has: () => false }, log }),
    getPermissionMode: () => 'request_approval',
  });
  const context = { sourceChatId: caller.chatId, subChatId: caller.subChatId };
  const { call, user } = createTestCapabilities(
    (registrar) => new TaskCapabilities({ manager: () => manager }).register(registrar),
    context,
  );
  return { caller, interactions, manager, call, user };
}

test('an agent lists the tasks of its identity and mode, and learns why one has failed', () =>
  runWithTestIdentity(async () => {
    const { call, user, manager } = openTasks();
    const failed = createTestConversation({ name: 'Report', archivedAt: new Date() });
    createTestConversation({ name: 'Other mode', sessionNamespace: 'other' });
    const foreign = createTestConversation({ name: 'Foreign', owner: 'bob' });
    updateChatTaskStatus(failed.chatId, 'failed');
    const stop = manager.subscribeToTaskEvents();
    taskEventBus.emit('task:failed', { subChatId: failed.subChatId, error: 'No credits left' });
    stop();

    expect(await call('nuvikwork.tasks', 'query', { limit: 500 })).toMatchObject({
      message: 'Found 2 task(s)',
      data: { limit: 100, total: 2, summary: { total: 2, failed: 1, running: 0 } },
    });
    const current = await call('nuvikwork.tasks', 'query', { includeArchived: false });
    expect(current.data).toMatchObject({ tasks: [{ title: 'Caller', archived: false }] });
    const byStatus = await call('nuvikwork.tasks', 'query', { status: 'failed' });
    expect(byStatus.data).toMatchObject({ total: 1, tasks: [{ chatId: failed.chatId }] });
    expect(await call(`nuvikwork.tasks.${failed.chatId}`, 'query')).toMatchObject({
      data: { title: 'Report', failure: 'No credits left', pendingRequest: null },
    });
    await expect(call(`nuvikwork.tasks.${foreign.chatId}`, 'query')).rejects.toThrow('not found');
    const execute = (chatId: string, params?: Record<string, unknown>) =>
      call(`nuvikwork.tasks.${chatId}`, 'execute', params);
    await execute(failed.chatId, { operation: 'stop' });
    const message = 'Correct the payee';
    const write = { operation: 'send_message', message };
    await expect(execute(failed.chatId, write)).rejects.toThrow('Nothing is submitted here');
    expect(user.questions).toMatchObject([
      { title: 'Stop the task “Report”' },
      { title: 'Write to the task “Report”', subject: message },
    ]);
    await expect(execute(failed.chatId)).rejects.toThrow('Unsupported operation');
    await expect(execute(foreign.chatId)).rejects.toThrow('IDENTITY_OWNER_MISMATCH');
    expect(user.questions).toHaveLength(2);
  }));

test("an agent answers and refuses only its own tasks' requests, and grants nothing that it may not do", () =>
  runWithTestIdentity(async () => {
    const { call, caller, interactions } = openTasks();
    const ext = JSON.stringify({ startedByChatId: caller.chatId });
    const child = createTestConversation({ sourceChatId: caller.chatId, ext });
    const stranger = createTestConversation();
    const settled: SettledInteraction[] = [];
    const ask = (subChatId: string, toolName: string, toolInput = {}) => {
      const call = { interactionId: toolName, subChatId, toolName, toolInput };
      const asked =
        toolName === 'AskUserQuestion'
          ? { kind: 'question' as const, questions: readQuestions(toolName, toolInput) }
          : { kind: 'permission' as const, surfaceDetails: { title: toolName, subject: 'ls' } };
      interactions.register({ ...call, ...asked }, (how) => settled.push(how));
    };
    const questions = [{ question: 'Which size?', header: 'Size', options: [] }];
    ask(child.subChatId, 'Bash');
    ask(child.subChatId, 'AskUserQuestion', { questions });
    ask(stranger.subChatId, 'Bash');
    const key = `nuvikwork.tasks.${child.chatId}`;
    const respond = (response: string, more = {}, task = key) =>
      call(task, 'execute', { operation: 'respond', response, ...more });

    expect((await call(key, 'query')).data).toMatchObject({
      pendingRequest: { type: 'permission', toolName: 'Bash' },
    });
    await expect(respond('approve')).rejects.toThrow('Only the user');
    await expect(respond('bypass')).rejects.toThrow('Only the user');
    await expect(respond('deny', {}, `nuvikwork.tasks.${stranger.chatId}`)).rejects.toThrow(
      'only to tasks that you have started',
    );
    expect(settled).toEqual([]);
    expect(await respond('deny')).toMatchObject({ success: true });
    expect(settled.pop()).toMatchObject({
      approved: false,
      denial: { kind: 'policy-blocked', reasonCode: 'subtask.parent-denied' },
      message: expect.stringContaining('The parent task declined'),
    });
    expect(await respond('answer', { answers: 'Large' })).toMatchObject({
      error: 'Missing answers for AskUser response.',
    });
    const answers = { questions: [{ selectedOptions: ['Large'] }, { selectedOptions: ['Red'] }] };
    expect(await respond('answer', { answers })).toMatchObject({ success: true });
    expect(Object.values(settled.pop()?.updatedInput?.answers ?? {})).toEqual(['Large']);
  }));

test.each([
  [{ questions: [{ selectedOptions: ['A', 'B'] }, { selectedOptions: ['C'] }] }, { One: 'A, B' }],
  [
    { One: 'text', Two: { selectedOptions: ['C'] }, Three: 4 },
    { One: 'text', Two: 'C' },
  ],
  [{ One: { selectedOptions: [] } }, undefined],
])('normalises the answers %j', (answers, expected) => {
  expect(normalizeAnswers(answers, [{ header: 'One' }])).toEqual(expected);
});
