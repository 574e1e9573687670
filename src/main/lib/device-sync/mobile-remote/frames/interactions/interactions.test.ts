import { beforeEach, expect, test, vi } from 'vitest';
import { decodeCloudRecords } from '#main/lib/cloud-tasks/records/decode-records.ts';
import { projectCloudRecords } from '#main/lib/cloud-tasks/records/project-records.ts';
import {
  DefaultRuntimeInteractionCoordinator,
  type InteractionRequest,
} from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { readQuestions } from '#main/lib/permissions/interactions/questions.ts';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { silentLogger } from '#shared/logger.ts';
import { pagesConfirmationPresentation } from '#shared/pages/access.ts';
import { hostileApprovals } from '#test/hostile-approvals.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { createProjectionContext } from '../projection-context.ts';
import { createQuestionLogger } from './diagnostics.ts';
import { createExecutionContextProvider } from './execution-context.ts';
import { InteractionBridge } from './interaction-bridge.ts';
import {
  createRemoteFeedbackBridge,
  readRemoteFeedbackStatus,
  REMOTE_FEEDBACK_METHOD,
} from './remote-feedback.ts';

type Frame = JsonRpcMessage & { id?: string; params?: Record<string, unknown> };
type Call = Partial<InteractionRequest>;

beforeEach(() => void openTestDatabase());

function openBridge(resolveCommandIntent?: () => Promise<string>) {
  const interactions = new DefaultRuntimeInteractionCoordinator({
    windows: { broadcastToAllWindows: () => {} },
    isRecommendedAutoSelectEnabled: () => false,
    log: silentLogger,
  });
  const context = createProjectionContext({
    sessionId: 'task',
    subChatId: 'sub-chat',
    workspaceId: 'ws_1',
    workspaceRoot: '/home/alice/site',
    homeDirectory: '/home/alice',
    memoryDirectory: '',
  });
  const frames: Frame[] = [];
  const settled: SettledInteraction[] = [];
  const bridge = runWithTestIdentity(
    () =>
      new InteractionBridge({
        interactions,
        resolveContext: (subChatId) => (subChatId === 'sub-chat' ? context : undefined),
        outboundTurnId: () => 'turn',
        publish: (_sessionId, frame) => frames.push(frame as Frame),
        ...(resolveCommandIntent && { resolveCommandIntent }),
        logQuestion: () => {},
      }),
  );
  const ask = (call: Call): string =>
    runWithTestIdentity(() =>
      interactions.register(
        {
          subChatId: 'sub-chat',
          interactionId: 'call',
          kind: 'permission',
          toolName: 'Bash',
          toolInput: { command: 'ls' },
          surfaceDetails: { title: 'Run a command', subject: 'ls' },
          ...call,
        } as InteractionRequest,
        (resolution) => settled.push(resolution),
      ),
    );
  const respond = (message: object, sessionId = 'task'): boolean =>
    runWithTestIdentity(() => bridge.answer(sessionId, { jsonrpc: '2.0', ...message } as Frame));
  const choose = (requestId: string, optionId: string, more: object = {}): boolean =>
    respond({
      id: 1,
      method: 'session/question_response',
      params: {
        sessionId: 'task',
        permissionRequestId: requestId,
        outcome: 'selected',
        optionId,
        ...more,
      },
    });
  /** Returns what the window for tasks on other computers shows. */
  const shown = () => {
    const events = frames.map((frame, index) => {
      const raw = JSON.parse(JSON.stringify(frame)) as Frame;
      const { params } = raw;
      const method = 'method' in raw ? raw.method : null;
      return { eventId: String(index), turnId: 'turn', raw, method, update: params?.update };
    });
    const records = decodeCloudRecords(
      events as unknown as Parameters<typeof decodeCloudRecords>[0],
    );
    return projectCloudRecords(records).messages.flatMap(({ parts }) => parts);
  };
  return { interactions, bridge, frames, settled, ask, respond, choose, shown };
}

test('a phone approves a command, and the request closes everywhere', () => {
  const { ask, choose, bridge, settled, shown } = openBridge();
  const subject = 'rm -r /home/alice/site/old /home/alice/x';
  const id = ask({ surfaceDetails: { title: 'Delete files', subject, taskCoverage: 'Deletions' } });
  const card = { type: 'confirmation', title: 'Delete files', description: subject };
  expect(shown()).toMatchObject([{ ...card, state: 'pending' }]);
  expect(bridge.pending('task')).toMatchObject([
    { permissionRequestId: id, answerSupported: true },
  ]);
  expect(choose(id, 'allow-task')).toBe(true);
  expect(settled).toMatchObject([{ approved: true, scope: 'task', decisionSurface: 'phone' }]);
  expect(shown()).toMatchObject([{ ...card, state: 'approved' }]);
  expect(bridge.pending('task')).toEqual([]);
});

test('of two answers at once, one counts, and the request closes once', () => {
  for (const isPhoneFirst of [true, false]) {
    const { interactions, ask, choose, settled, frames } = openBridge();
    const id = ask({});
    const atDesktop = (): boolean =>
      runWithTestIdentity(() => interactions.respond({ interactionId: id, approved: false }));
    const answers = isPhoneFirst
      ? [choose(id, 'allow'), atDesktop()]
      : [atDesktop(), choose(id, 'allow')];
    expect(answers).toEqual([true, false]);
    expect(settled.map(({ approved }) => approved)).toEqual([isPhoneFirst]);
    const outcome = isPhoneFirst ? 'approved' : 'rejected';
    expect(frames.slice(1)).toMatchObject([
      {
        params: {
          update: {
            _meta: {
              dovri: { confirmationId: id, confirmationStatus: outcome, permission: { outcome } },
            },
          },
        },
      },
    ]);
  }
});

const secret = 'PGPASSWORD=hunter2-horse psql';

test.each<[string, Call, string]>([
  [
    'a form',
    { kind: 'confirmation', payload: { presentation: pagesConfirmationPresentation } },
    'REQUIRES_FORM',
  ],
  [
    'a change of the application',
    { kind: 'confirmation', isWindowOnly: true },
    'INSUFFICIENT_DISPLAY',
  ],
  ['a secret', { surfaceDetails: { title: 'Run', subject: secret } }, 'INSUFFICIENT_DISPLAY'],
  [
    'a long text',
    { surfaceDetails: { title: 'Edit “notes.txt”', subject: 'x'.repeat(8001), form: 'change' } },
    'INSUFFICIENT_DISPLAY',
  ],
  [
    'a long input and no description',
    {
      surfaceDetails: { title: 'Use a tool', subject: '' },
      toolInput: { text: 'x'.repeat(40_000) },
    },
    'INSUFFICIENT_DISPLAY',
  ],
  [
    'a secret input and no description',
    {
      surfaceDetails: { title: 'Use a tool', subject: '' },
      toolInput: { password: 'hunter2-horse' },
    },
    'INSUFFICIENT_DISPLAY',
  ],
])('a request with %s waits for the computer', (_name, call, unsupportedReason) => {
  const { ask, choose, bridge, settled, frames, shown } = openBridge();
  const id = ask(call);
  expect(bridge.pending('task')).toMatchObject([{ answerSupported: false, unsupportedReason }]);
  expect(() => choose(id, 'allow')).toThrow('at the computer');
  expect(settled).toEqual([]);
  expect(JSON.stringify(frames)).not.toContain('hunter2');
  expect(shown()).toMatchObject([{ type: 'permission' }]);
});

test('a phone shows all that it lets the user approve', () => {
  const { ask, bridge } = openBridge();
  const shown = hostileApprovals.filter(([, surfaceDetails, decisive]) => {
    const id = ask({ surfaceDetails });
    const request = bridge.pending('task').find((open) => open.permissionRequestId === id);
    if (request?.answerSupported === false) return false;
    const { content } = request!.toolCall as { content: { content: { text: string } }[] };
    expect(content.map((block) => block.content.text).join('\n')).toContain(decisive);
    return true;
  });
  expect(shown.length).toBeGreaterThan(hostileApprovals.length / 2);
});

test('an answer must come from the session, name an option and arrive in time', () => {
  const { ask, respond, choose, settled } = openBridge();
  const id = ask({ approvals: { answeredBy: 'window', timeoutMs: 1000 } });
  const result = { outcome: { outcome: 'selected', optionId: 'allow' } };
  expect(respond({ id, result }, 'other-task')).toBe(false);
  expect(() => choose(id, 'allow-task')).toThrow('no such option');
  expect(() => respond({ id, method: 'session/prompt', params: {} })).toThrow('invalid permission');
  vi.useFakeTimers({ now: Date.now() + 2000, toFake: ['Date'] });
  const isInTime = respond({ id, result });
  vi.useRealTimers();
  expect([isInTime, settled]).toEqual([false, []]);
  expect(respond({ id, result: { outcome: { outcome: 'cancelled' } } })).toBe(true);
  expect(settled).toMatchObject([{ approved: false, settlementReason: 'cancelled' }]);
});

test('a phone decides whether a long turn goes on', () => {
  const { ask, choose, settled } = openBridge();
  const call = { kind: 'budget', surfaceDetails: undefined, budget: { limit: 9, recentTools: [] } };
  choose(ask(call as unknown as Call), 'allow');
  choose(ask(call as unknown as Call), 'deny');
  expect(settled).toMatchObject([{ choice: 'continue' }, { choice: 'abort' }]);
});

const options = ['Red', 'Blue'].map((label) => ({ label, description: '' }));

function askQuestions(...questions: string[]) {
  const bridge = openBridge();
  const toolInput = {
    questions: questions.map((question) => ({
      question,
      options,
      multiSelect: question === 'All?',
    })),
  };
  const asked = readQuestions('call', toolInput);
  const toolName = 'AskUserQuestion';
  const id = bridge.ask({ kind: 'question', toolName, toolInput, questions: asked });
  const answer = (answers: unknown) =>
    bridge.respond({ id, result: { outcome: 'selected', optionId: 'allow', answers } });
  return { ...bridge, id, answer };
}

test('questions are answered by their texts or in their order', () => {
  const { answer, settled, shown } = askQuestions('In /home/alice?', 'All?');
  expect(shown()).toMatchObject([{ type: 'question', questions: [{ question: 'In ~?' }, {}] }]);
  expect(answer({ 'In ~?': 'No', 'All?': 'Red, Blue' })).toBe(true);
  expect(settled[0]?.updatedInput?.answers).toEqual({ 0: 'No', 1: ['Red', 'Blue'] });
  const same = askQuestions('Which?', 'Which?');
  expect(() => same.answer({ 'Which?': 'Red' })).toThrow('Invalid or ambiguous question answers');
  expect(() => same.choose(same.id, 'allow', { answerTexts: ['Red'] })).toThrow('ambiguous');
  expect(same.choose(same.id, 'allow', { answerTexts: ['Red', 'Mine'] })).toBe(true);
  expect(same.settled[0]?.updatedInput?.answers).toEqual({ 0: 'Red', 1: 'Mine' });
});

test('an option is chosen by the label that the phone shows', () => {
  const askFor = (labels: string[], multiSelect: boolean) => {
    const bridge = openBridge();
    const options = labels.map((label) => ({ label, description: '' }));
    const toolInput = { questions: [{ question: 'Which?', options, multiSelect }] };
    const questions = readQuestions('call', toolInput);
    const toolName = 'AskUserQuestion';
    const id = bridge.ask({ kind: 'question', toolName, toolInput, questions });
    return (text: string) => {
      bridge.choose(id, 'allow', { answerTexts: [text] });
      return bridge.settled[0]?.updatedInput?.answers;
    };
  };
  const folders = ['/home/alice/a', '/home/alice/b'];
  expect(askFor(folders, false)('~/b')).toEqual({ 0: folders[1] });
  expect(askFor(folders, true)('~/a, ~/b')).toEqual({ 0: folders });
  const secrets = ['4f9a8b7c6d5e4f3a2b1c0d9e', '5a9a8b7c6d5e4f3a2b1c0d9f'].map(
    (key) => `Use sk-proj-${key}`,
  );
  expect(() => askFor(secrets, false)('Use [REDACTED]')).toThrow('at the computer');
});

test.each([
  [undefined, 'Invalid question answers'],
  [{ 'Which?': 'Red', more: 'x' }, 'Invalid or ambiguous question answers'],
  [{ toString: 'Red' }, 'Invalid question answer'],
  [{ 'Which?': ' ' }, 'Invalid question answer'],
  [{ 'Which?': 'x'.repeat(8001) }, 'Invalid question answer'],
])('the answers %j are refused', (answers, message) => {
  const { answer, settled } = askQuestions('Which?');
  expect(() => answer(answers)).toThrow(message);
  expect(settled).toEqual([]);
});

test('a command is explained once its meaning is known, unless it was answered before', async () => {
  let explain = (_text: string): void => {};
  const { ask, choose, frames } = openBridge(() => new Promise((resolve) => (explain = resolve)));
  const explanations = () =>
    frames.flatMap(
      (frame) => /"intentState":"ready","text":"([^"]*)"/.exec(JSON.stringify(frame))?.[1] ?? [],
    );
  ask({});
  expect(JSON.stringify(frames)).toContain('"intentState":"pending"');
  explain('Lists /home/alice');
  await vi.waitFor(() => expect(explanations()).toEqual(['Lists ~']));
  const answered = ask({});
  choose(answered, 'deny');
  const count = frames.length;
  explain('Lists files');
  await new Promise(setImmediate);
  expect(frames).toHaveLength(count);
});

test('an execution context agrees with itself', async () => {
  const read = (runtimeState: 'running' | 'action_required', readPending: () => object[]) =>
    createExecutionContextProvider({
      readBarrier: (_sessionId, run) => run(),
      readRuntimeState: () => runtimeState,
      readCurrentTurnId: () => 'turn',
      readPending: readPending as () => Record<string, unknown>[],
    }).getExecutionContext({ sessionId: 'task' });
  await expect(read('action_required', () => [{}])).resolves.toMatchObject({
    pendingRequests: [{}],
  });
  const inconsistent = 'execution context is not consistently available yet';
  await expect(read('running', () => [{}])).rejects.toThrow(inconsistent);
  await expect(read('action_required', () => [])).rejects.toThrow(inconsistent);
});

test('the log of questions is short, and says what it has left out', () => {
  const records: Record<string, unknown>[] = [];
  let now = 0;
  const log = createQuestionLogger({ now: () => now, write: (record) => records.push(record) });
  const record = { stage: 'close', result: 'published', requestId: 'runtime:12345678' } as const;
  for (let count = 0; count < 11; count++) log(record);
  expect(records).toHaveLength(10);
  now = -1;
  log(record);
  log(record);
  expect(records.slice(10)).toEqual([
    { ...record, requestId: '12345678', suppressed: 1 },
    { ...record, requestId: '12345678' },
  ]);
});

test('feedback belongs to the session that it names', async () => {
  const started: unknown[] = [];
  const published: unknown[] = [];
  const status = { requestId: 'r', state: 'completed' } as const;
  const bridge = createRemoteFeedbackBridge({
    assertAccess: () => {},
    start: async (_sessionId, request, publish) => {
      started.push(request);
      publish(status);
    },
    publish: (_sessionId, shown) => published.push(shown),
    onError: () => {},
  });
  const send = (params: object, method = REMOTE_FEEDBACK_METHOD) =>
    bridge.accept('task', { jsonrpc: '2.0', method, params: { ...params } });
  expect(send({}, 'session/prompt')).toBe(false);
  expect(() => send({ sessionId: 'other' })).toThrow('Feedback session does not match request');
  expect(() => send({ sessionId: 'task' })).toThrow('Invalid feedback request');
  expect(send({ sessionId: 'task', requestId: 'r', description: 'Slow' })).toBe(true);
  expect(started).toMatchObject([{ description: 'Slow', includesLog: false }]);
  expect(published).toEqual([status]);
  const update = (remoteFeedback: unknown) => ({
    sessionUpdate: 'session_info_update',
    _meta: { dovri: { remoteFeedback } },
  });
  expect(readRemoteFeedbackStatus(update(status))).toEqual(status);
  expect(readRemoteFeedbackStatus(update({ ...status, state: 'x' }))).toBeUndefined();
});
