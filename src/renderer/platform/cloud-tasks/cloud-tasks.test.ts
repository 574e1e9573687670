import { expect, it, vi } from 'vitest';
import { recordOf } from '#renderer/platform/annotations/reference.ts';
import { buildMessageParts } from '#renderer/platform/composer/message-parts.ts';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures, type TestProcedures } from '#renderer/test/main-process.ts';
import type { CloudDirectoryHead, CloudFeedPage } from '#shared/cloud-tasks/directory.ts';
import type { CloudCapabilities, CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import {
  cloudContinueTaskInputSchema,
  cloudCreateTaskInputSchema,
} from '#shared/cloud-tasks/window-draft.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { CodedError } from '#shared/errors.ts';
import { t } from '../locale/t.ts';
import { mapCloudActionError } from './cloud-errors.ts';
import { CloudTaskStore } from './cloud-task-store.ts';
import { toAnswer } from './message-parts.ts';
import { continueCloudTask, createCloudTask } from './send-message.ts';

const scope = { runtimeId: 'r', generation: 1 };

function item(id: string, title = id): CloudTaskItem {
  const time = '2026-05-20T12:00:00Z';
  return {
    ref: { id },
    title,
    status: 'idle',
    isPinned: false,
    unreadCount: 0,
    createdAt: time,
    updatedAt: time,
  };
}

const admission = { userId: 'ann', orgId: null, passed: true, contextKey: '' };
const capabilities: CloudCapabilities = {
  ready: true,
  scope,
  place: { kind: 'this-computer' },
  admission,
};
const head: CloudDirectoryHead = {
  scope,
  directoryGeneration: 1,
  revision: 0,
  fetchedAt: 1,
  items: [],
  updated: [],
  removedIds: [],
};

it('follows the tasks of the current scope only', async () => {
  let tellCapabilities = (_next: CloudCapabilities): void => {};
  let tellHead = (_next: CloudDirectoryHead): void => {};
  const unsubscribe = vi.fn<() => void>();
  const pages: ((page: Partial<CloudFeedPage>) => void)[] = [];
  const store = new CloudTaskStore({
    followCapabilities: ({ onData }) => {
      tellCapabilities = onData;
      return { unsubscribe };
    },
    followHead: ({ onData }) => {
      tellHead = onData;
      return { unsubscribe };
    },
    readPage: (request) =>
      new Promise((resolve) =>
        pages.push((page) => resolve({ ...request, items: [], hasMore: false, ...page })),
      ),
  });
  const stop = store.subscribe(() => {});
  const titles = () => store.getList()?.tasks.map(({ title }) => title);
  tellCapabilities(capabilities);
  tellHead(head);
  // This change arrives while the pages are being read, which do not have it yet.
  tellHead({ ...head, revision: 1, updated: [item('a', 'New name')], removedIds: ['b'] });
  const [pinned, recent] = pages.splice(0);
  pinned!({ items: [item('a'), item('b')], hasMore: true });
  recent!({ items: [item('c')] });
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  pages.pop()!({ items: [item('d')] });
  await vi.waitFor(() => expect(titles()).toEqual(['New name', 'd', 'c']));
  tellHead({ ...head, revision: 2, items: [item('e')] });
  expect(titles()).toEqual(['New name', 'd', 'c', 'e']);

  const next = { ...scope, generation: 2 };
  tellCapabilities({ ...capabilities, scope: next });
  expect(titles()).toBeUndefined();
  tellHead({ ...head, revision: 3, items: [item('e')] });
  expect(titles()).toBeUndefined();
  stop();
  // The capabilities and the head of each scope.
  expect(unsubscribe).toHaveBeenCalledTimes(3);
});

const message = {
  userMessageId: 'm',
  prompt: 'Sum up @report.pdf with @pdf',
  userMessageParts: [
    { type: 'text' as const, text: 'Sum up [it] with ', literal: true },
    { type: 'text' as const, text: '@[mcp-server:mail:Mail]' },
    {
      type: 'data-file' as const,
      data: { filename: 'report.pdf', filePath: '/home/ann/report.pdf', mediaType: '' },
    },
  ],
  mode: 'agent' as const,
};

function connect(procedures: TestProcedures) {
  const removed: string[] = [];
  const { cloudTasks } = createRpcApi(
    connectTestProcedures({
      'cloudTasks.addAttachment': () => [
        { id: 'file', name: 'report.pdf', status: 'selected', progress: 0 },
      ],
      'cloudTasks.removeAttachment': ({ id }) => void removed.push(id),
      ...procedures,
    }).raw,
    '',
  );
  return { cloudTasks, removed };
}

it('uploads the files of a message before it sends the message', async () => {
  let progress = 0;
  const continueTask = vi.fn<(input: object) => object>(() => ({ state: 'accepted' }));
  const { cloudTasks, removed } = connect({
    'cloudTasks.listAttachments': () => {
      progress += 50;
      const status = progress === 100 ? 'ready' : 'selected';
      return [{ id: 'file', name: 'report.pdf', status, progress }];
    },
    'cloudTasks.continueTask': continueTask,
  });
  await continueCloudTask(cloudTasks, { scope, taskId: 't', message });
  expect(continueTask.mock.lastCall?.[0]).toMatchObject({
    attemptId: 'm',
    attachmentIds: ['file'],
    text: 'Sum up [it] with @[mcp-server:mail:Mail]',
  });
  expect(removed).toEqual(['file']);
});

it('names the connectors of a new task, so that they are checked', async () => {
  const createTask = vi.fn<(input: object) => object>(() => ({
    taskId: 't',
    delivery: { state: 'accepted' },
  }));
  const continueTask = vi.fn<(input: object) => object>(() => ({ state: 'accepted' }));
  const serialized = '@[mcp-server:mail:Mail]';
  const mail = { serialized, requiredConnectorKey: 'mail' };
  const key = { kind: 'connector' as const, id: 'c1' };
  const { cloudTasks } = connect({
    'cloudTasks.resources': () => ({
      items: [
        { key, serialized, selection: mail },
        { key: { kind: 'skill', id: 'pdf' }, serialized: '@[skill:pdf]', selection: {} },
      ],
    }),
    'cloudTasks.createTask': createTask,
    'cloudTasks.continueTask': continueTask,
  });
  const sent = { ...message, userMessageParts: message.userMessageParts.slice(0, 2) };
  await createCloudTask(cloudTasks, { scope, message: sent });
  const input = cloudCreateTaskInputSchema.parse(createTask.mock.lastCall![0]);
  expect(input.resourceSelections).toEqual([{ key, ...mail }]);
  // The service refuses connectors that are added later, although the task finds them by the mention.
  await continueCloudTask(cloudTasks, { scope, taskId: 't', message: sent });
  expect(continueTask.mock.lastCall![0]).toMatchObject({ resourceSelections: [] });
});

it('sends what the user has marked', async () => {
  const continueTask = vi.fn<(input: object) => object>(() => ({ state: 'accepted' }));
  const file = '/workspace/t/work/output/report.txt';
  const { cloudTasks } = connect({ 'cloudTasks.continueTask': continueTask });
  const marked = recordOf({
    id: 'mark',
    source: { id: file, name: 'report.txt' },
    target: { kind: 'text', referenceSpace: 'source-text', quote: 'Friday' },
    comment: 'Monday',
  });
  const written = { text: '', mentions: [], attachments: [], annotations: [marked] };
  const userMessageParts = buildMessageParts(written);
  const sent = { ...message, prompt: '', userMessageParts };
  await continueCloudTask(cloudTasks, { scope, taskId: 't', message: sent });
  const input = cloudContinueTaskInputSchema.parse(continueTask.mock.lastCall![0]);
  expect(input.userMessageParts).toMatchObject([
    { type: 'text', text: '' },
    { data: { comment: 'Monday', capture: { quote: 'Friday', source: { id: file } } } },
  ]);

  const tooMany = Array.from({ length: 11 }, () => userMessageParts.at(-1)!);
  const refused = { ...sent, userMessageParts: tooMany };
  await expect(
    continueCloudTask(cloudTasks, { scope, taskId: 't', message: refused }),
  ).rejects.toMatchObject({ name: 'AbortError' });
  expect(continueTask).toHaveBeenCalledOnce();
});

it('leaves a message that was not sent to the message box', async () => {
  const dismissed = vi.fn<() => object>(() => ({}));
  const { cloudTasks, removed } = connect({
    'cloudTasks.listAttachments': () => [
      { id: 'file', name: 'report.pdf', status: 'failed', progress: 1, errorCode: 'FORBIDDEN' },
    ],
    'cloudTasks.createTask': () => ({ delivery: { state: 'failed', errorCode: 'STORAGE_FULL' } }),
    'cloudTasks.dismissCreateAttempt': dismissed,
  });
  const create = (next = message) => createCloudTask(cloudTasks, { scope, message: next });
  await expect(create()).rejects.toMatchObject({ name: 'AbortError' });
  expect(removed).toEqual(['file']);
  expect(dismissed).not.toHaveBeenCalled();
  const parts = message.userMessageParts.slice(0, 1);
  await expect(create({ ...message, userMessageParts: parts })).rejects.toMatchObject({
    name: 'AbortError',
  });
  expect(dismissed).toHaveBeenCalledOnce();
});

it.each([
  ['ARTIFACT_DELETED', /no longer exists/],
  ['ANNOTATION_BUDGET_EXCEEDED', /10 places at most/],
  ['QUOTA_EXCEEDED', /disk is full/],
  ['INVALID_ATTACHMENT', /has changed while/],
  ['FORBIDDEN', /another account/],
  ['anything', /Try again in a moment/],
])('says what to do after %s', (code, text) => {
  expect(t(mapCloudActionError(new Error(code)))).toMatch(text);
});

it('sends a message again under its id if the main process has exited', async () => {
  const { cloudTasks } = connect({
    'cloudTasks.addAttachment': () => {
      throw new CodedError('RPC_CHANNEL_CLOSED');
    },
  });
  const sent = continueCloudTask(cloudTasks, { scope, taskId: 't', message });
  await expect(sent).rejects.toThrow('RPC_CHANNEL_CLOSED');
});

it('shows an answer whose file has a malformed address', () => {
  const file = { type: 'resource', partId: 'r', name: '100%.txt' } as const;
  expect(toAnswer([{ ...file, resourceId: 'dovri-artifact://ws_1/100%.txt' }])).toMatchObject([
    { fileName: '100%.txt' },
  ]);
});

it('shows what the user has refused with the call that it was about', () => {
  const call = { type: 'tool-invocation', toolName: 'WebFetch', state: 'error' } as const;
  const question = { type: 'confirmation', presentation: 'default', title: 'SandboxNetworkAccess' };
  const parts = [
    { ...call, partId: '1', toolCallId: 'page' },
    { ...call, partId: '2', toolCallId: 'other' },
    { ...question, partId: '3', confirmationKey: 'a', toolCallId: 'page', state: 'rejected' },
    // A command has asked for this site.
    { ...question, partId: '4', confirmationKey: 'b', toolCallId: 'site', state: 'rejected' },
  ] as TurnViewPart[];
  const shown = toAnswer(parts);
  expect(shown).toMatchObject([
    { toolCallId: 'page', permission: { approved: false } },
    { toolCallId: 'other' },
    { type: 'permission-result', id: '4', approved: false },
  ]);
  expect(shown[1]).not.toHaveProperty('permission');
  // Only what has changed is drawn again.
  expect(toAnswer(parts)[0]).toBe(shown[0]);
});
