import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, vi } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { NativeConversationRepository } from '#main/lib/data/chats/agent-conversations/native-conversations.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { sessionTitleChanges } from '#main/lib/data/chats/session-changes.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllPinnedTaskIds } from '#main/lib/data/sidebar/layout-orders.ts';
import { readLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import type { AgentResponse } from '../../../response-model.ts';
import { createResponse } from '../test/stored-responses.ts';
import {
  batchUpdateDeskManagement,
  NativeDeskSessionManagementRepository,
} from './task-management.ts';

const creator = { appId: 'com.example.follow-ups', installationId: 'installation' };

function openTaskSessions() {
  const chats = new Map(['a', 'b'].map((id) => [id, createTestConversation({ name: id })]));
  const responses: AgentResponse[] = [];
  const onChanged = vi.fn<() => void>();
  const markContentRead = vi.fn<(content: object) => boolean>();
  const unread = new Set(Array.from(chats.values(), ({ chatId }) => chatId));
  const repository = new NativeDeskSessionManagementRepository({
    sessions: {
      retrieve: ({ appId }, id) =>
        appId === creator.appId && chats.has(id) ? { target: chats.get(id)! } : null,
      listIds: () => [...chats.keys()],
      persistentSessionForParent: (chatId) =>
        Array.from(chats, ([sessionId, chat]) => ({ sessionId, ...chat })).find(
          (chat) => chat.chatId === chatId,
        ) ?? null,
      creatorFor: () => creator,
    },
    readResponses: ({ sessionId }, count) => (sessionId === 'a' ? responses.slice(-count) : []),
    conversations: new NativeConversationRepository(),
    onChanged,
    markContentRead,
    isUnread: (chatId) => unread.has(chatId),
  });
  return { chats, responses, repository, onChanged, markContentRead, unread };
}

beforeEach(() => void openTestDatabase());

it('changes the name, the pin and the archive state of the task, if the task is as the caller saw it', () => {
  runWithTestIdentity(() => {
    const { repository, chats } = openTaskSessions();
    const titles: string[] = [];
    const stop = sessionTitleChanges.on(({ name }) => titles.push(name));
    const revisionOf = (id: string) => repository.retrieve(creator, id)!.managementRevision;
    const update = (...updates: object[]) =>
      batchUpdateDeskManagement({ updates }, creator, repository).results.map(
        ({ errorCode, entry }) => errorCode ?? entry,
      );
    const first = {
      sessionId: 'a',
      expectedRevision: revisionOf('a'),
      pinned: true,
      title: 'Letter',
    };
    const results = update(
      first,
      { sessionId: 'b', expectedRevision: revisionOf('b'), archived: true },
      { sessionId: 'c', expectedRevision: 0, archived: true },
    );
    expect(results).toMatchObject([
      { title: 'Letter', pinned: true, archivedAt: null },
      { title: 'b', pinned: false, status: 'archived' },
      'SESSION_NOT_FOUND',
    ]);
    expect(update(first)).toEqual(['REVISION_CONFLICT']);
    expect(titles).toEqual(['Letter']);
    expect([...getAllPinnedTaskIds(readLayout())]).toEqual([chats.get('a')!.chatId]);
    const list = (view: string) => repository.list(creator, { view }).data.map(({ id }) => id);
    expect([list('recent'), list('pinned'), list('archived'), list('all')]).toEqual([
      ['a'],
      ['a'],
      ['b'],
      ['a', 'b'],
    ]);
    expect(
      update({ sessionId: 'a', expectedRevision: revisionOf('a'), pinned: false, title: null }),
    ).toMatchObject([{ title: null, pinned: false }]);
    expect(repository.retrieve({ ...creator, appId: 'com.example.other' }, 'a')).toBeNull();
    stop();
  });
});

it('refuses a batch as a whole if one of its updates is invalid', () => {
  runWithTestIdentity(() => {
    const { repository } = openTaskSessions();
    const valid = { sessionId: 'a', expectedRevision: 0, title: 'x'.repeat(200) };
    const cases: [unknown, string][] = [
      [[], 'Invalid management batch'],
      [[valid, valid], 'Invalid management batch'],
      [
        Array.from({ length: 101 }, (_, id) => ({ ...valid, sessionId: `${id}` })),
        'Invalid management batch',
      ],
      [[valid, { ...valid, sessionId: 'b', title: 'x'.repeat(201) }], 'Invalid title'],
      [[{ ...valid, expectedRevision: -1 }], 'Invalid management revision'],
      [[{ ...valid, pinned: 1 }], 'Invalid management flags'],
    ];
    for (const [updates, message] of cases) {
      expect(() => batchUpdateDeskManagement({ updates }, creator, repository)).toThrow(message);
    }
    expect(() => repository.list(creator, { agentId: 'a' })).toThrow('application Agent filter');
    expect(repository.retrieve(creator, 'a')!.title).toBe('a');
  });
});

it('marks the latest answer as read for the application and in the sidebar', () => {
  runWithTestIdentity(() => {
    const { repository, chats, responses, markContentRead, unread } = openTaskSessions();
    const { chatId, subChatId } = chats.get('a')!;
    const readActivity = () => repository.retrieve(creator, 'a')!.activity;
    expect(readActivity()).toBeNull();
    responses.push(createResponse('r1'));
    const { version: activityVersion, unread: isUnread } = readActivity()!;
    expect(isUnread).toBe(true);
    const receipt = { sessionId: 'a', activityVersion };
    repository.markRead(creator, { ...receipt, activityVersion: 'old' });
    expect([readActivity()!.unread, markContentRead.mock.calls]).toEqual([true, []]);
    markContentRead.mockImplementation(() => {
      throw new Error('busy');
    });
    expect(repository.markRead(creator, receipt).activity!.unread).toBe(false);
    expect(markContentRead).toHaveBeenCalledWith({ chatId, subChatId, messageIds: ['r1-message'] });
    responses.push(createResponse('r2', { status: 'failed' }));
    expect(readActivity()).toMatchObject({ attention: 'error', unread: true });
    // The user reads it in a window.
    unread.delete(chatId);
    expect(readActivity()).toMatchObject({ attention: 'error', unread: false });
  });
});

it('summarises the last twelve responses, and stores only a summary of the current state', () => {
  runWithTestIdentity(() => {
    const { repository, responses, onChanged, chats } = openTaskSessions();
    const sessions = repository.forCreator(creator);
    responses.push(...Array.from({ length: 13 }, (_, index) => createResponse(`r${index}`)));
    const source = sessions.readSummarySource('a')!;
    expect(source.evidence).toHaveLength(24);
    expect(source.evidence.slice(0, 2)).toEqual([
      { id: 'r1:user', role: 'user', text: 'Ask r1' },
      { id: 'r1', role: 'assistant', text: 'Answer r1' },
    ]);
    const { sourceVersion, sourceResponseId } = source;
    const summary = {
      overview: 'Questions',
      goal: '',
      completed: [],
      nextSteps: [],
      artifacts: [],
      updatedAt: '2027-01-01',
      sourceVersion,
      sourceResponseId,
    };
    const save = (change: object = {}) =>
      sessions.saveSummary('a', sourceVersion, { ...summary, ...change });
    expect(() => save({ sourceResponseId: 'r3' })).toThrow('accepted Native content version');
    expect(onChanged).not.toHaveBeenCalled();
    expect(save()).toMatchObject({ summary, summaryStale: false });
    responses.push(createResponse('r13', { status: 'in_progress', completedAt: undefined }));
    expect([save(), sessions.readSummarySource('a')]).toEqual([null, null]);
    expect(sessions.retrieve('a')).toMatchObject({ summaryStale: true });

    const damaged = { management: { summary: { overview: 1 } } };
    const ext = JSON.stringify({ hostAgentSession: damaged });
    getDatabase()
      .update(subChats)
      .set({ ext })
      .where(eq(subChats.id, chats.get('a')!.subChatId))
      .run();
    expect(() => sessions.retrieve('a')).toThrow('Native Session summary is invalid');
  });
});
