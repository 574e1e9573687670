import { expect, onTestFinished, test, vi } from 'vitest';
import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { describeOutside } from '#main/lib/security/outside-approval.ts';
import type { PendingApproval, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { createToolDenial } from '#shared/chat-session/tool-denial.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { openTestDatabase } from '#test/database.ts';
import {
  DefaultRuntimeInteractionCoordinator,
  type InteractionRequest,
} from './interaction-coordinator.ts';
import {
  createRuntimeInteractionDenial,
  type InteractionResolution,
  normalizeResolution,
} from './interaction-settlement.ts';
import { PendingApprovals } from './pending-approvals.ts';
import { readQuestions } from './questions.ts';
import { ToolConfirmationRegistry } from './tool-confirmation-registry.ts';

const t = createTranslator('en');

function openCoordinator(isAutoSelectEnabled: () => boolean = () => true) {
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: isAutoSelectEnabled,
    log: silentLogger,
  });
  const confirmations = new ToolConfirmationRegistry();
  const approvals = new PendingApprovals({ interactions, confirmations, log: silentLogger });
  const settled: InteractionResolution[] = [];
  const register = (
    kind: PendingInteraction['kind'],
    interactionId: string,
    more: Partial<InteractionRequest> = {},
  ): string => {
    const surfaceDetails = { title: 'Run a command', subject: 'ls' };
    const call = { subChatId: 'sub-chat', toolName: 'Bash', toolInput: {}, surfaceDetails };
    const request = { ...call, ...more, kind, interactionId } as InteractionRequest;
    return interactions.register(request, (resolution) => settled.push(resolution));
  };
  return { interactions, confirmations, approvals, settled, register };
}

test('questions that nobody answers get the recommended answer, one after the other', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAutoSelectEnabled = true;
  const { interactions, register, settled } = openCoordinator(() => isAutoSelectEnabled);
  const ask = (...labels: string[]): string => {
    const options = labels.map((label) => ({ label, description: '' }));
    const toolInput = { questions: [{ question: 'Which?', header: 'Colour', options }] };
    return register('question', 'call', { toolInput, questions: readQuestions('call', toolInput) });
  };
  const kept = runWithTestIdentity(() => {
    ask('Red', 'Blue (Recommended)');
    ask('绿色（推荐）', '黄色');
    return ask('Black (recommended)', 'White');
  });
  // The countdown of this question has not started yet.
  expect(runWithTestIdentity(() => interactions.disableQuestionAutoSelect(kept))).toBe(true);
  const answers = () => settled.map(({ updatedInput }) => updatedInput?.answers);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(answers()).toEqual([{ 0: 'Blue (Recommended)' }]);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(answers()).toEqual([{ 0: 'Blue (Recommended)' }, { 0: '绿色（推荐）' }]);

  runWithTestIdentity(() => {
    interactions.respond({ interactionId: kept, approved: false });
    ask('One (recommended)');
    ask('Two (recommended)');
  });
  isAutoSelectEnabled = false;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(answers().slice(3)).toEqual([{ 0: 'One (recommended)' }]);
});

test('switching the automatic answers off or on applies to a question that is waiting', async () => {
  openTestDatabase();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAutoSelectEnabled = true;
  const { interactions, register, settled } = openCoordinator(() => isAutoSelectEnabled);
  const toolInput = { questions: [{ question: 'Which?', options: ['Red (recommended)'] }] };
  runWithTestIdentity(() => register('question', 'call', { toolInput }));
  const choose = (isEnabled: boolean): void => {
    isAutoSelectEnabled = isEnabled;
    runWithTestIdentity(() => interactions.followAutoSelectSetting());
  };
  choose(false);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(settled).toEqual([]);
  choose(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(settled).toMatchObject([{ approved: true, resolutionSource: 'system' }]);
});

test('an interaction is found by the id of its call, if that is the only one, and settled once', () => {
  openTestDatabase();
  const { interactions, register, settled } = openCoordinator();
  runWithTestIdentity(() => {
    const key = register('permission', 'one');
    register('permission', 'two');
    register('permission', 'two');
    expect(interactions.resolveInteractionKey('one')).toBe(key);
    expect(interactions.resolveInteractionKey('agent:helper:one')).toBe(key);
    for (const id of ['two', 'agent:two', 'agent:three', 'runtime:one']) {
      expect(interactions.resolveInteractionKey(id)).toBe(id);
    }
    const signal = interactions.getSignal('one');
    expect(interactions.respond({ interactionId: 'agent:one', approved: true })).toBe(true);
    expect(signal?.aborted).toBe(true);
    expect(interactions.respond({ interactionId: key, approved: false })).toBe(false);
  });
  const other = () => interactions.respond({ interactionId: 'two', approved: true });
  expect(runWithTestIdentity(other, 'somebody else')).toBe(false);
  expect(settled).toEqual([{ approved: true, settlementReason: 'resolved' }]);
});

test('an interaction that ends while the sign-in is renewed leaves the page afterwards', async () => {
  openTestDatabase();
  const scope = testIdentityScope();
  let endRenewal = (): void => {};
  const renewal = new Promise<void>((resolve) => (endRenewal = resolve));
  let isPaused = false;
  const restoreIdentity = installLocalIdentitySource({
    get activeScope() {
      return isPaused ? undefined : scope;
    },
    get pausedScope() {
      return isPaused ? scope : undefined;
    },
    requireScope: () => scope,
    waitForScope: () => renewal,
  });
  onTestFinished(restoreIdentity);
  const { interactions, register, settled } = openCoordinator();
  const shown: number[] = [];
  interactions.onChanged(({ pendingInteractions }) => shown.push(pendingInteractions.length));
  runWithChatIdentityScope(scope, () => register('permission', 'one'));
  isPaused = true;
  interactions.cancelMatching('The task has ended.');
  expect([settled.length, shown]).toEqual([1, [1]]);
  isPaused = false;
  endRenewal();
  await vi.waitFor(() => expect(shown).toEqual([1, 0]));
});

test('a user stop refuses every pending interaction of the conversation', () => {
  openTestDatabase();
  const { approvals, register, settled } = openCoordinator();
  runWithTestIdentity(() => {
    register('permission', 'one');
    register('question', 'two');
    register('permission', 'three', { subChatId: 'another' });
    expect(approvals.rejectPendingApprovalsForUserStop('sub-chat')).toBe(2);
  });
  const message = 'User stopped the task before the interaction was completed.';
  const refusal = { approved: false, message, interrupt: true, settlementReason: 'resolved' };
  expect(settled).toEqual([refusal, refusal]);
});

test('a request that nobody could check is refused, with advice for the agent', () => {
  openTestDatabase();
  const { interactions, register, settled } = openCoordinator();
  runWithTestIdentity(() => {
    register('permission', 'one', {
      surfaceDetails: { title: 'Create “a.txt”', subject: 'x'.repeat(1024 * 1024 + 1) },
    });
    expect(interactions.snapshot()).toEqual([]);
  });
  expect(settled).toMatchObject([
    { approved: false, denial: { message: expect.stringContaining('smaller steps') } },
  ]);
});

test('confirmation-gated tools are skipped among the pending permissions', () => {
  openTestDatabase();
  const { approvals, confirmations, register } = openCoordinator();
  confirmations.register('purge', async () => true);
  runWithTestIdentity(() => {
    register('permission', 'one', { toolName: 'mcp__server__purge' });
    register('question', 'two');
    register('repeated-tool', 'three');
    expect(approvals.getPendingPermissionForSubChat('sub-chat')?.interactionId).toBe('three');
    expect(approvals.getPendingAskUserQuestionForSubChat('sub-chat')?.interactionId).toBe('two');
    expect(approvals.getPendingApprovalForDecision('one')?.toolName).toBe('mcp__server__purge');
  });
  confirmations.register('server__purge', async () => true);
  expect(confirmations.resolveWithKey('mcp__server__purge')).toBeNull();
  expect(confirmations.resolveWithKey('purge')?.key).toBe('purge');
});

test('what changes the application is shown and answered in the window only', () => {
  openTestDatabase();
  const { approvals, interactions, register, settled } = openCoordinator();
  runWithTestIdentity(() => {
    const surfaceDetails = showApproval({ title: 'Switch on “Notes”?', subject: 'node' }, t);
    const changes = { surfaceDetails, isWindowOnly: true, answeredBy: 'source' } as const;
    const toolUseId = register('confirmation', 'one', changes);
    const [asked] = interactions.snapshot() as PendingApproval[];
    expect(describeOutside(asked!, 1000)).toBeUndefined();
    const answer = (surface?: string) =>
      approvals.respond({ kind: 'approval', toolUseId, approved: true }, surface);
    for (const surface of ['phone', 'agent', 'slack']) expect(answer(surface)).toBe(false);
    expect(answer()).toBe(true);
  });
  expect(settled).toMatchObject([{ approved: true, decisionSurface: 'desktop' }]);
});

test('a budget answer settles only a budget interaction', () => {
  openTestDatabase();
  const { approvals, register, settled } = openCoordinator();
  runWithTestIdentity(() => {
    register('permission', 'one');
    const budget = register('budget', 'two');
    expect(approvals.resolvePendingBudgetApproval('one', 'continue')).toBe(false);
    expect(approvals.resolvePendingBudgetApproval(budget, 'abort', 'agent')).toBe(true);
    register('budget', 'three');
    approvals.clearPendingBudgetApprovals('The task has ended.');
  });
  expect(settled).toMatchObject([
    { approved: false, choice: 'abort', settlementReason: 'resolved', decisionSurface: 'agent' },
    { approved: false, message: 'The task has ended.', settlementReason: 'cancelled' },
  ]);
});

test('a refusal keeps its denial, and an answer that contradicts itself refuses the call', () => {
  const denial = createToolDenial('policy-blocked', 'Not here.', { reasonCode: 'rule.here' });
  const told = { message: 'Not here.', reasonCode: 'rule.here', denial };
  expect(normalizeResolution({ approved: false, reasonCode: 'mine', denial })).toEqual({
    approved: false,
    settlementReason: 'resolved',
    ...told,
  });
  const broken = { ...denial, message: ' ' };
  for (const resolution of [
    { approved: true, denial },
    { approved: false, denial: broken },
  ]) {
    expect(normalizeResolution(resolution)).toMatchObject({
      approved: false,
      settlementReason: 'undeliverable',
      reasonCode: 'interaction.response-invalid',
    });
  }
});

test.each([
  ['resolved', 'user-rejected', 'interaction.user-rejected', 'No.'],
  ['policy-blocked', 'policy-blocked', 'interaction.policy-blocked', /blocked by policy/],
  ['timed-out', 'interaction-unresolved', 'interaction.timed-out', 'Nobody.'],
] as const)('"%s" is told as %s', (settlementReason, kind, reasonCode, message) => {
  const texts = { userMessage: 'No.', unresolvedMessage: 'Nobody.' };
  expect(
    createRuntimeInteractionDenial({ settlementReason, message: ' ', ...texts }),
  ).toMatchObject({ kind, reasonCode, message: expect.stringMatching(message) });
});

test('questions from any engine are normalised', () => {
  const options = ['Red', { value: 'blue' }, { label: 'Green', description: 'Calm' }, {}, '', null];
  expect(readQuestions('call', { questions: [{ question: 'Which?', options }] })).toMatchObject([
    {
      questionId: 'call:0',
      options: [
        { label: 'Red', description: '' },
        { label: 'blue', description: '', value: 'blue' },
        { label: 'Green', description: 'Calm' },
      ],
    },
  ]);
  expect(readQuestions('call', { questions: 'none' })).toEqual([]);
  // An answer counts as the user's own words, so it may hold nothing that they have not seen.
  const [hidden] = readQuestions('call', {
    questions: [{ options: ['Yes\u{e0061}\u{e006c}\u200b'] }],
  });
  expect(hidden?.options).toMatchObject([{ label: 'Yes' }]);
});

test('a question reports when its countdown starts late and when it is stopped', () => {
  openTestDatabase();
  const { interactions, register } = openCoordinator();
  const toolInput = { questions: [{ question: 'Which?', options: ['Red (recommended)'] }] };
  const events: string[] = [];
  runWithTestIdentity(() => {
    register('question', 'first', { toolInput });
    const second = register('question', 'second', { toolInput });
    interactions.configureQuestionAutoSelect(second, toolInput, ({ type }) => events.push(type));
    expect(events).toEqual([]);
    interactions.respond({ interactionId: 'first', approved: true });
    interactions.disableQuestionAutoSelect(second);
  });
  expect(events).toEqual([
    'ask-user-question-auto-select-started',
    'ask-user-question-auto-select-stopped',
  ]);
});
