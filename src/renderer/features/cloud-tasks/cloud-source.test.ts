import { expect, it, onTestFinished, vi } from 'vitest';
import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import { Conversation } from '#renderer/platform/conversation/conversation/conversation.ts';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { createCloudSource } from './cloud-source.ts';
import { CloudTaskCache } from './cloud-task-cache.ts';
import {
  testScope as scope,
  testSnapshot,
  testTaskId as taskId,
  type TestTurn,
} from './test-task.ts';

const text = (words: string): TurnViewPart => ({ type: 'text', partId: 'p', text: words });
const call: TurnViewPart = {
  type: 'tool-invocation',
  partId: 'c',
  toolCallId: 'c',
  toolName: 'Bash',
  state: 'success',
  toolInputText: '{"command":"ls"}',
};
const done: TestTurn = {
  id: 'one',
  question: 'Begin',
  state: 'completed',
  answer: [text('Done.')],
};

async function openConversation(first: CloudSessionSnapshot, send = async () => true) {
  const changes = new Emitter<CloudSessionSnapshot>();
  let subscriptionId = '';
  const answerQuestion = vi.fn<(input: object) => void>();
  const { cloudTasks } = createRpcApi(
    connectTestProcedures({
      'cloudTasks.openTask': (input) => {
        ({ subscriptionId } = input);
        return first;
      },
      'cloudTasks.closeTask': () => {},
      'cloudTasks.answerQuestion': answerQuestion,
      'cloudTasks.taskChanges': async function* () {
        for await (const snapshot of eventStream(changes.on)) {
          yield { owner: '1', subscriptionId, taskId, snapshot };
        }
      },
    }).raw,
    '',
  );
  const cache = new CloudTaskCache({ rpc: cloudTasks, scope, taskId });
  onTestFinished(cache.open());
  const source = createCloudSource({ cache, rpc: cloudTasks, scope, taskId, send });
  const conversation = new Conversation({ source, onNextFrame: (work) => work() });
  onTestFinished(source.follow((event) => conversation.receive(event)));
  await conversation.open();
  const show = async (snapshot: CloudSessionSnapshot): Promise<void> => {
    const isReceived = new Promise<void>((resolve) => cache.subscribe(resolve));
    changes.emit(snapshot);
    await isReceived;
  };
  const rowsOf = () => conversation.getState().rows;
  return { source, conversation, show, rowsOf, answerQuestion };
}

it('takes feedback on finished answers, and on those that the user has stopped', async () => {
  const turns: TestTurn[] = [
    done,
    { id: 'two', question: 'More', state: 'completed', isCancelled: true, answer: [text('Hm')] },
    { id: 'three', question: 'Again', state: 'failed' },
  ];
  const { source } = await openConversation(testSnapshot(turns));
  const find = (scene: 'RESULT' | 'INTERRUPTION') =>
    turns.map(({ id }) => source.findFeedbackTarget?.(`answer:${id}`, scene));
  expect(find('RESULT')).toEqual([{ sessionId: taskId, turnId: 'one' }, undefined, undefined]);
  expect(find('INTERRUPTION')).toEqual([
    undefined,
    { sessionId: taskId, turnId: 'two' },
    undefined,
  ]);
});

it('draws only the end of a growing answer again', async () => {
  const turn: TestTurn = { id: 'two', question: 'More', state: 'running' };
  const { conversation, show, rowsOf } = await openConversation(testSnapshot([done]));
  await show(testSnapshot([done, turn]));
  expect(conversation.getState().turn?.turnId).toBe('two');
  await show(testSnapshot([done, { ...turn, answer: [call, text('I am')] }]));
  const before = rowsOf();
  await show(testSnapshot([done, { ...turn, answer: [call, text('I am writing')] }]));
  const changed = rowsOf().filter((row, index) => row !== before[index]);
  expect(changed).toMatchObject([{ kind: 'text', text: 'I am writing' }]);

  const answer = [call, text('I am writing.')];
  await show(testSnapshot([done, { ...turn, state: 'completed', answer }]));
  expect(conversation.getState().turn).toBeUndefined();
  expect(rowsOf().map(({ kind }) => kind)).toEqual([
    'day',
    'question',
    'text',
    'answer-end',
    'question',
    'steps',
    'text',
    'answer-end',
  ]);
});

const explanation = {
  type: 'api-error' as const,
  errorCode: 429,
  errorKey: '429',
  errorMessage: 'Slow down',
  retryable: true as const,
  primaryAction: { type: 'retry' as const },
  conversationDisposition: 'keep' as const,
  failureFingerprint: '',
};

it.each([
  [
    { message: 'No model', data: { code: 'MODEL_REQUIRED' }, explanation },
    {
      errorText: expect.stringMatching(/^The model of this task is no longer available/) as string,
    },
  ],
  [
    { message: 'interrupted' },
    { errorText: expect.stringMatching(/^The task was interrupted/) as string },
  ],
  [{ message: 'Slow down', explanation }, explanation],
])('says why a turn has failed that had no answer: %j', async (fields, part) => {
  const turn: TestTurn = { id: 'two', question: 'More', state: 'running' };
  const { show, rowsOf } = await openConversation(testSnapshot([done, turn]));
  const error = { code: -32603, ...fields };
  await show(testSnapshot([done, { ...turn, state: 'failed', error }]));
  await vi.waitFor(() => expect(rowsOf().at(-2)).toMatchObject({ kind: 'failure', parts: [part] }));
});

it('shows a message while it is delivered, and takes it back if it is refused', async () => {
  let settle = (_isSent: boolean): void => {};
  const send = () =>
    new Promise<boolean>((resolve, reject) => {
      settle = (isSent) => (isSent ? resolve(true) : reject(new Error('NOT_FOUND')));
    });
  const { source, conversation, show, rowsOf } = await openConversation(testSnapshot([done]), send);
  const message = (userMessageId: string) => ({
    userMessageId,
    prompt: 'More',
    userMessageParts: [{ type: 'text' as const, text: 'More' }],
    mode: 'agent' as const,
  });
  const questions = () => rowsOf().filter(({ kind }) => kind === 'question').length;
  const refused = source.send!(message('two'));
  expect(questions()).toBe(2);
  settle(false);
  await expect(refused).rejects.toThrow('NOT_FOUND');
  await vi.waitFor(() => expect(questions()).toBe(1));

  const sent = source.send!(message('three'));
  const turn: TestTurn = { id: 'three', question: 'More', state: 'running', answer: [text('Yes')] };
  await show(testSnapshot([done, turn]));
  settle(true);
  await sent;
  expect(questions()).toBe(2);
  expect(conversation.getState().rows.at(-2)).toMatchObject({ kind: 'text', text: 'Yes' });
});

it('moves a message that waits from the conversation to the queue', async () => {
  const { source, conversation, show, rowsOf } = await openConversation(
    testSnapshot([done]),
    async () => false,
  );
  const questions = () => rowsOf().filter(({ kind }) => kind === 'question').length;
  const userMessageParts = [{ type: 'text' as const, text: 'More' }];
  await source.send!({ userMessageId: 'two', prompt: 'More', userMessageParts, mode: 'agent' });
  await vi.waitFor(() => expect(questions()).toBe(1));
  expect(conversation.getState().turn).toBeUndefined();
  const message = { attemptId: 'two', text: 'More', fileCount: 0, registeredAt: 0 };
  const waiting = [{ ...message, isHeld: true, canWithdraw: true }];
  await show({ ...testSnapshot([done]), waiting });
  expect(conversation.getState().queue).toMatchObject({
    paused: true,
    items: [{ id: 'two', promptPreview: 'More', state: 'queued' }],
  });
  const turn: TestTurn = { id: 'two', question: 'More', state: 'running' };
  await show(testSnapshot([done, turn]));
  expect(conversation.getState().queue).toMatchObject({ paused: false, items: [] });
  expect(questions()).toBe(2);
});

it('passes on the answers to a question, and shows them when the task goes on', async () => {
  const questions = [
    {
      question: 'Which?',
      header: 'Which',
      options: [{ label: 'A', description: '' }],
      multiSelect: false,
      allowCustomInput: true,
    },
  ];
  const asked: TurnViewPart = {
    type: 'question',
    partId: 'k',
    questionKey: 'k',
    questions,
    state: 'pending',
  };
  const turn: TestTurn = { id: 'one', question: 'Go', state: 'running', answer: [asked] };
  const open = { requestId: 'r', interactionKey: 'k', turnId: 'one' };
  const question = { key: 'k', toolCallId: 'c', questions };
  const { source, conversation, show, answerQuestion } = await openConversation(
    testSnapshot([turn], [{ ...open, question }]),
  );
  const [interaction] = conversation.getState().interactions;
  expect(interaction).toMatchObject({ kind: 'question', questions: [{ responseKey: 'Which?' }] });
  const answers = { 'Which?': 'A' };
  await source.interactions!.respond({
    kind: 'approval',
    toolUseId: 'k',
    approved: true,
    updatedInput: { answers },
  });
  expect(answerQuestion.mock.lastCall?.[0]).toMatchObject({ taskId, questionKey: 'k', answers });
  await show(testSnapshot([{ ...turn, answer: [{ ...asked, state: 'answered', answers }] }]));
  expect(conversation.getState().interactions).toEqual([]);
  expect(conversation.getState().rows.find(({ kind }) => kind === 'steps')).toMatchObject({
    parts: [{ toolName: 'AskUserQuestion', state: 'output-available', answers }],
  });
});
