import { expect, it, onTestFinished, vi } from 'vitest';
import type { NotificationRequest } from '#main/lib/desktop/notifications/activation-uri.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { startDiskSpaceMonitor } from './disk-space-monitor.ts';
import { resolveDesktopNotificationSession } from './notified-session.ts';
import { TaskNotifier } from './task-notifier.ts';

function prepare() {
  const turns = new Emitter<{ subChatId: string; event: AgentTurnEvent }>();
  const interactions = new Emitter<{
    subChatId: string;
    pendingInteractions: { answeredBy?: string }[];
  }>();
  const state = { running: new Set<string>(), viewed: new Set<string>(), isEnabled: true };
  const shown: NotificationRequest[] = [];
  const notifier = new TaskNotifier({
    turnEvents: {
      subscribe: (listener) => turns.on(({ subChatId, event }) => listener(subChatId, event)),
    },
    interactions: { onChanged: interactions.on },
    isRunning: (id) => state.running.has(id),
    findTask: (id) => (id === 'hidden' ? undefined : { chatId: `chat-${id}`, name: id }),
    isEnabled: () => state.isEnabled,
    isViewed: (_scope, { subChatId }) => state.viewed.has(subChatId),
    show: (request) => void shown.push(request),
    t: createTranslator('en'),
    log,
  });
  notifier.start();
  const end = (subChatId: string, type = 'turn.completed'): void =>
    turns.emit({ subChatId, event: { type, turnId: 't' } as AgentTurnEvent });
  const wait = (subChatId: string, ...pendingInteractions: { answeredBy?: string }[]): void =>
    interactions.emit({ subChatId, pendingInteractions });
  const read = () => shown.map(({ title, body }) => `${title}: ${body}`);
  return { notifier, state, end, wait, read };
}

it('notifies of ended and waiting tasks that are not in view', async () => {
  await runWithTestIdentity(async () => {
    const { state, end, wait, read } = prepare();
    state.viewed.add('seen');
    state.running.add('queued');
    for (const silent of ['seen', 'queued', 'hidden']) end(silent);
    end('stopped', 'turn.cancelled');
    wait('answered', {});
    wait('answered');
    wait('phone', { answeredBy: 'source' });
    end('Taxes');
    end('Report', 'turn.failed');
    wait('Trip', {});
    wait('Trip', {}, {});
    await eventually(read).toHaveLength(3);
    expect(read()).toEqual([
      'Taxes: Finished',
      'Report: Failed. Open the task to see why.',
      'Trip: Needs your answer',
    ]);
    state.isEnabled = false;
    end('Late');
    state.isEnabled = true;
  });
});

it('finds the task of a session, unless it is gone or belongs to somebody else', () => {
  openTestDatabase();
  const { chatId, subChatId } = createTestConversation();
  const deleted = createTestConversation({ deletedAt: new Date() }).chatId;
  const foreign = createTestConversation({ owner: 'bob' }).chatId;
  const application = createTestConversation({ ext: '{"agentExecutionOwner":{}}' }).chatId;
  const resolve = (id: string) =>
    resolveDesktopNotificationSession('session', {
      captureScope: captureLocalIdentityScope,
      findMappedChatId: () => undefined,
      findMetadataChatId: () => id,
    });
  runWithTestIdentity(() => {
    expect(resolve(chatId)).toMatchObject({ chatId, subChatId });
    for (const gone of [deleted, application, 'unknown']) {
      expect(() => resolve(gone)).toThrow('NOT_FOUND');
    }
    expect(() => resolve(foreign)).toThrow('IDENTITY_OWNER_MISMATCH');
  });
});

it('warns of a full disk once each time that it fills up', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const free = [1500, 900, undefined, 800];
  const warnings: number[] = [];
  const stop = startDiskSpaceMonitor({
    async findLow() {
      const megabytes = free.shift();
      return megabytes ? [{ volumeLabel: '/', availableBytes: megabytes * 1024 ** 2 }] : [];
    },
    warn: (megabytesLeft) => void warnings.push(megabytesLeft),
  });
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  stop();
  expect(warnings).toEqual([1500, 800]);
});
