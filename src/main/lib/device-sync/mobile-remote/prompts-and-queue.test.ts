import { describe, expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { createProjectionContext } from './frames/projection-context.ts';
import { parseRemoteAttachmentBlocks, splitRemotePrompt } from './prompt-blocks.ts';
import {
  assertQueueHasRoom,
  maxRemoteQueueDepth,
  projectQueue,
  toResumeError,
} from './queue-projection.ts';
import { assertSessionCapacity, createSessionCapacity } from './session-capacity.ts';

const hidden = (text: string, meta: object = {}) => ({
  type: 'text',
  text,
  _meta: { hidden: true, ...meta },
});
const visible = { type: 'text', text: ' Look at this ' };
const fill = (count: number, bytes: number) =>
  Array.from({ length: count }, () => hidden('x'.repeat(bytes)));

describe('the prompt of a phone', () => {
  test.each([
    ['texts', [visible, { text: 'now' }], { prompt: 'Look at this \nnow' }],
    [
      'reminders',
      [visible, hidden('a'), hidden('b 😀', { reminder: true })],
      {
        prompt: 'Look at this',
        promptReminders: ['a', 'b 😀'],
      },
    ],
    [
      'a file and a reminder',
      [{ type: 'resource_link', uri: 'a' }, hidden('a')],
      {
        prompt: '',
        promptReminders: ['a'],
      },
    ],
  ])('can consist of %s', (_name, prompt, expected) => {
    expect(splitRemotePrompt({ prompt })).toEqual(expected);
  });

  test.each([
    ['nothing that the user sees', [hidden('a')]],
    ['a blank reminder', [visible, hidden(' ')]],
    ['a refused reminder', [visible, hidden('a', { reminder: false })]],
    ['half a character', [visible, hidden('a\uD83D')]],
    ['too many reminders', [visible, ...fill(11, 1)]],
    ['too long reminders', [visible, ...fill(1, 100_001)]],
  ])('is refused with %s', (_name, prompt) => {
    expect(() => splitRemotePrompt({ prompt })).toThrow('Invalid hidden prompt attachments');
  });

  test('names its files', () => {
    const links = [
      { type: 'resource_link', uri: ' dovri-artifact://ws_1/a/b.txt ', name: ' ' },
      { type: 'resource_link', uri: 'c', name: 'C', mimeType: 'text/plain' },
    ];
    expect(parseRemoteAttachmentBlocks({ prompt: [visible, ...links] })).toEqual([
      { name: 'b.txt', uri: 'dovri-artifact://ws_1/a/b.txt' },
      { name: 'C', uri: 'c', mimeType: 'text/plain' },
    ]);
    for (const [uri, name, named] of [
      [' ', 'report', 'report'],
      ['a/%2E%2E/b', '', 'a/%2E%2E/b'],
    ]) {
      const prompt = [{ type: 'resource_link', uri, name }];
      expect(() => parseRemoteAttachmentBlocks({ prompt })).toThrow(
        `resource_link attachment uri is unusable: ${named}`,
      );
    }
  });
});

const item = (overrides: Partial<TurnInputQueueItem>): TurnInputQueueItem => ({
  id: 'input',
  messageId: 'input',
  prompt: '',
  promptPreview: '',
  attachmentCount: 0,
  queuedAt: '',
  state: 'queued',
  version: 1,
  source: 'desktop',
  deliveryPolicy: 'session-default',
  blockedByPause: false,
  editing: false,
  ...overrides,
});

const projection = createProjectionContext({
  sessionId: 'task',
  subChatId: 'sub-chat',
  workspaceId: 'ws_1',
  workspaceRoot: '/home/alice/site',
  homeDirectory: '/home/alice',
  memoryDirectory: '',
});

describe('the queue on a phone', () => {
  test('shows the waiting messages without what must stay on the computer', () => {
    const items = [
      item({ id: 'notice', hiddenFromUserQueue: true }),
      item({ id: 'gone', state: 'consumed' }),
      item({ id: 'a', editing: true, errorCode: 'wait' }),
      item({
        id: 'b',
        editing: true,
        callerContext: { externalTurnId: 'turn' },
        prompt: 'Read @[file:local:/home/alice/tax.pdf] in /home/alice',
        userMessageParts: [{ type: 'data-image', data: { filePath: '/home/alice/photo.png' } }],
      }),
      item({ id: 'c', state: 'start_failed', errorCode: 'wait', errorMessage: '/home/alice' }),
    ];
    const summary = 'Read  tax.pdf  in ~ photo.png';
    const queue = projectQueue(
      { subChatId: '', queueVersion: 7, followUpMode: 'queue', paused: false, items },
      {
        capabilities: { resume: true, remove: true },
        activeTurnId: null,
        projection,
      },
    );
    expect(queue).toMatchObject({ revision: 7, depth: 2, pauseReason: null });
    expect(queue.items).toMatchObject([
      { inputId: 'a', position: 0, editOwner: 'desktop', queuedReason: 'wait', allowedActions: [] },
      { inputId: 'b', position: 1, editOwner: null, externalTurnId: 'turn', summary },
      {
        inputId: 'c',
        state: 'failed',
        queuedReason: null,
        error: { message: '~', reason: null },
        allowedActions: ['remove'],
      },
    ]);
  });

  test('shows no part of a secret, wherever a long message is cut', () => {
    const summarize = (prompt: string): string =>
      projectQueue(
        {
          subChatId: '',
          queueVersion: 1,
          followUpMode: 'queue',
          paused: false,
          items: [item({ prompt })],
        },
        { capabilities: { resume: true, remove: true }, activeTurnId: null, projection },
      ).items[0]!.summary;
    for (const start of [150, 180, 199, 1960, 1990]) {
      const text = `${'word '.repeat(start / 5)} sk-proj-4f9a8b7c6d5e4f3a2b1c0d9e ${'end '.repeat(500)}`;
      expect(summarize(text)).not.toMatch(/sk-|4f9a/);
      expect(summarize(text).length).toBeGreaterThan(100);
    }
  });

  test('takes no more than it can hold', () => {
    const items = Array.from({ length: maxRemoteQueueDepth }, () => item({}));
    expect(() => assertQueueHasRoom({ items: items.slice(1) })).not.toThrow();
    expect(() => assertQueueHasRoom({ items })).toThrow('prompt queue is full');
  });

  test.each([
    ['CAPABILITY_UNAVAILABLE', { reason: 'SESSION_BUSY' }],
    ['SELECTIVE_MIGRATION_IN_PROGRESS', { reason: 'RUNTIME_NOT_READY' }],
    ['IM_CHAT_OPERATION_BLOCKED', { reason: 'RUNTIME_NOT_READY' }],
    ['CHAT_IN_TRASH', { code: 'CHAT_IN_TRASH' }],
  ] as const)('explains why it does not go on after %s', (code, expected) => {
    expect(toResumeError(new CodedError(code))).toMatchObject(expected);
  });
});

test('the capacity counts each active session once', () => {
  const capacity = createSessionCapacity({ limit: 2, log: silentLogger });
  for (const id of ['a', 'b', 'a']) assertSessionCapacity(id, capacity, silentLogger);
  expect(() => assertSessionCapacity('c', capacity, silentLogger)).toThrow('another session');
  capacity.release('a');
  capacity.release('a');
  expect(capacity.tryAcquire('c')).toEqual({ granted: true });
  expect(capacity.activeSessionIds()).toEqual(['b', 'c']);
});
