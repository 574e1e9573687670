import { TRPCClientError } from '@trpc/client';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { mapArtifactHttpError, summarizeArtifactBatch } from './actions/results.ts';
import { describeCreationsError } from './creations/use-creations.ts';
import { type FeedHandlers, subscribeArtifactFeed } from './page/feed.ts';
import { ArtifactPresetProvisioner } from './page/preset-provisioner.ts';
import { mergeArtifactPages } from './page/use-artifact-list.ts';
import {
  ArtifactTaskHandleRegistry,
  prepareArtifactConversationDraft,
  type TaskHandle,
} from './tasks/artifact-tasks.ts';
import { startNewTaskWithArtifacts } from './tasks/new-task.ts';
import { artifactTaskRecoveryMode } from './tasks/recovery.ts';
import { countSettledUploads } from './uploads/upload-outcomes.ts';

const failure = (details: object) =>
  TRPCClientError.from({ error: { message: 'Failed', code: -32_603, data: { details } } });

it('merges lists only as far as both are known', () => {
  const items = (...sizes: number[]) =>
    sizes.map((size) => ({ id: `${size}`, size, resourceType: 'duxo_file' }) as ArtifactItem);
  const merge = (nextCursor?: string) =>
    mergeArtifactPages([[{ items: items(9, 5), nextCursor }], [{ items: items(7, 2) }]], {
      sortBy: 'size',
    }).map(({ size }) => size);
  expect([merge('more'), merge()]).toEqual([
    [9, 7, 5],
    [9, 7, 5, 2],
  ]);
});

it('restarts the feed while the sign-in recovers, and reports that once', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const started: FeedHandlers[] = [];
  const reasons: string[] = [];
  const subscribe = (handlers: FeedHandlers) => {
    started.push(handlers);
    return { unsubscribe: () => {} };
  };
  subscribeArtifactFeed(subscribe, (reason) => reasons.push(reason), true);
  for (const message of ['IDENTITY_AUTHORIZATION_PAUSED', 'IDENTITY_AUTHORIZATION_PAUSED']) {
    started.at(-1)!.onError(new Error(message));
    vi.advanceTimersByTime(1000);
  }
  for (const handlers of started) {
    handlers.onStarted();
    handlers.onData({ reason: 'local' });
  }
  started.at(-1)!.onError(new Error('Another failure'));
  vi.advanceTimersByTime(1000);
  expect([reasons, started.length]).toEqual([['auth_ready', 'local'], 3]);
});

it('asks for presets once, after the list has settled', async () => {
  const deps = {
    isCurrent: () => true,
    ensurePresets: vi.fn<() => Promise<{ created: boolean }>>(async () => ({ created: true })),
    refresh: vi.fn<() => void>(),
  };
  const provisioner = new ArtifactPresetProvisioner(deps);
  provisioner.activate();
  provisioner.update({ cloudAvailable: true, cloudError: new Error('Offline') }, true);
  expect(deps.ensurePresets).not.toHaveBeenCalled();
  provisioner.update({ cloudAvailable: true }, true);
  provisioner.update({ cloudAvailable: true }, true);
  await expect.poll(() => deps.refresh).toHaveBeenCalledOnce();
});

it('describes failures for users and for analytics', () => {
  const abort = new DOMException('Stopped', 'AbortError');
  const missing = failure({ httpStatus: '404' });
  const summarize = (...errors: unknown[]) =>
    summarizeArtifactBatch({
      succeeded: [],
      failed: errors.map((error) => ({ item: { name: 'a' }, error })),
    });
  expect([
    summarize(abort, abort),
    summarize(missing, abort),
    summarize(abort, missing),
  ]).toMatchObject([
    { result: 'cancelled' },
    { failure_reason: 'not_found' },
    { failure_reason: 'unknown' },
  ]);
  expect(mapArtifactHttpError(failure({ artifactCode: 'EBUSY', httpStatus: '500' }))).toBe(
    'artifactSpace.removal.fileInUse',
  );
  expect(describeCreationsError({ status: 429, code: '', retryAfterMs: 1500 })).toContain('in 2 s');
});

it('announces each upload outcome once, when all have settled', () => {
  const count = (status: 'uploading' | 'failed') =>
    Object.values(
      countSettledUploads('scope', [
        { id: 'a', status: 'completed' },
        { id: 'b', status },
      ]),
    );
  expect((['uploading', 'failed', 'failed', 'uploading', 'failed'] as const).map(count)).toEqual([
    [0, 0],
    [1, 1],
    [0, 0],
    [0, 0],
    [0, 1],
  ]);
});

describe('tasks from artifacts', () => {
  const scope = { accountId: 'user', tenantId: '', appModeId: 'standard' };
  const recoveryOf = (namespaceKey: string, appModeId = scope.appModeId) =>
    artifactTaskRecoveryMode(
      {
        scope: { ...scope, appModeId },
        namespaceKey,
        windowStorageId: 'main',
        isCurrent: () => true,
      },
      'item',
    );
  const request = {
    chatId: crypto.randomUUID(),
    subChatId: crypto.randomUUID(),
    userMessageId: crypto.randomUUID(),
    prompt: 'Hello',
    mode: 'agent' as const,
    cwd: '',
  };

  it.each([
    [[], 1],
    [['stageFirstTurn'], 0],
  ] as const)(
    'runs only the missing steps after a reload, with %j done',
    async (finished, stagings) => {
      const recovery = recoveryOf('owner');
      recovery.save({ submissionId: 'first', request, scope, finishedSteps: [...finished] });
      const registry = new ArtifactTaskHandleRegistry();
      expect(registry.resumeArtifactTask('other', 'item', recoveryOf('other'))).toBeUndefined();
      expect(recoveryOf('owner', 'legal').read()).toBeUndefined();
      const handle = registry.resumeArtifactTask('owner', 'item', recovery) as TaskHandle;
      const steps = {
        stageFirstTurn: vi.fn<() => Promise<void>>(async () => {}),
        preserveInput: vi.fn<() => void>(),
      };
      await Promise.all([
        registry.submitArtifactTask(handle, steps),
        registry.submitArtifactTask(handle, steps),
      ]);
      expect(steps.stageFirstTurn).toHaveBeenCalledTimes(stagings);
      expect(steps.preserveInput).toHaveBeenCalledOnce();
      expect(registry.resumeArtifactTask('owner', 'item', recovery)).toBeUndefined();
    },
  );

  it.each([
    ['free', 'free'],
    ['sent', 'new'],
    ['origin', 'new'],
  ])('reserves, after the draft "%s", the draft "%s"', async (earlierId, expected) => {
    const { raw } = connectTestProcedures({
      'chats.getOrCreateSessionDraft': ({ forceNew }) => ({
        subChatId: forceNew ? 'new' : 'origin',
        status: 'draft',
      }),
      'chats.getSessionDraft': ({ subChatId }) => ({
        subChatId,
        status: subChatId === 'sent' ? 'created' : 'draft',
      }),
    });
    const { chats } = createRpcApi(raw, '');
    const { record } = await prepareArtifactConversationDraft(chats, () => true, earlierId);
    expect(record.subChatId).toBe(expected);
  });

  it('applies nothing once the identity has changed', async () => {
    const deps = {
      isCurrent: () => false,
      resolve: () => Promise.reject(new Error('Nothing is selected')),
      openComposer: () => true,
      changeDraft: vi.fn<() => void>(),
    };
    await expect(startNewTaskWithArtifacts(deps, [], { text: 'Hello' })).rejects.toMatchObject({
      code: 'stale-target',
    });
    expect(deps.changeDraft).not.toHaveBeenCalled();
  });
});
