import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import type {
  AuxiliaryAnswer,
  AuxiliaryQuery,
} from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { deleteChat } from '#main/lib/data/chats/delete-chats.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { indexPendingMessages } from '#main/lib/data/messages/search-index.ts';
import { practiceModelId } from '#shared/agent-services.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { createDesktopUnreadRepository } from '#main/lib/desktop/unread/unread-repository.ts';
import { openDatabase } from '../../database/agent-database.ts';
import type { CapabilityContext } from '../../../runtime/app-runtime.ts';
import { RequestLimit } from '../../request-limit.ts';
import { AgentSessionService } from '../own-agent/agent-sessions.ts';
import { AppSessionManagement } from './app-sessions.ts';
import { createSessionsCapability } from './sessions-capability.ts';
import { createResponse, storeResponse } from './test/stored-responses.ts';

const appId = 'com.example.follow-ups';
const day = 24 * 60 * 60 * 1000;

interface Answer {
  readonly assistantText: string;
  readonly modelId?: string;
  readonly truncated?: boolean;
}

/** Opens the sessions of an application. Each has answered once, in a conversation of its own. */
function openSessions(said: Readonly<Record<string, string>>, idleDays = 0) {
  const database = openDatabase(':memory:', appId);
  const questions: AuxiliaryQuery[] = [];
  const changes: string[] = [];
  const answers: (Answer | Promise<Answer>)[] = [];
  const limit = new RequestLimit();
  const management = new AppSessionManagement({
    databases: { forApp: () => database },
    models: {
      async query(question) {
        questions.push(question);
        const { modelId = 'small', ...answer } = (await answers.shift())!;
        const complete = { toolCalls: [], hasPendingToolCalls: false, truncated: false };
        return { ...complete, ...answer, route: { modelId } } as unknown as AuxiliaryAnswer;
      },
    },
    limit,
    onChanged: ({ sessionId }) => void changes.push(sessionId),
    runAsOwner: (work) => runWithChatIdentityScope(testIdentityScope(), work),
  });
  const time = Date.now() - idleDays * day;
  const conversations = Object.entries(said).map(([id, text]) => {
    new AgentSessionService(database).create({ id, agent: { source: 'host' }, state: null });
    const owner = { appId, appSessionId: id };
    const chat = createTestConversation({ ext: JSON.stringify({ agentExecutionOwner: owner }) });
    const parts = [{ type: 'text' as const, text }];
    appendMessage({ ...chat, message: { id: `message-${id}`, role: 'user', parts } });
    const createdAt = new Date(time).toISOString();
    const input = [
      {
        type: 'message' as const,
        role: 'user' as const,
        content: [{ type: 'input_text' as const, text }],
      },
    ];
    const response = createResponse(`r-${id}`, { sessionId: id, createdAt, input });
    storeResponse(database, appId, response, chat);
    createDesktopUnreadRepository().addFinishedTurn(chat.chatId, response.id);
    return [id, chat] as const;
  });
  indexPendingMessages(Infinity);
  const sessions = management.nkappManagement({ appId, installationId: 'i' }, () => {});
  return {
    sessions,
    management,
    limit,
    questions,
    answers,
    changes,
    chats: new Map(conversations),
  };
}

const summary = {
  overview: 'A letter',
  goal: '',
  completed: ['Draft'],
  nextSteps: [1],
  artifacts: null,
};
const written = { assistantText: `\`\`\`json\n${JSON.stringify(summary)}\n\`\`\`` };

beforeEach(() => void openTestDatabase());

it('finds sessions by their names and by what was said there, and none of the user’s own tasks', () =>
  runWithTestIdentity(async () => {
    const { sessions, chats } = openSessions({
      a: 'Remind Ann of the invoice',
      b: 'Water the plants',
    });
    const parts = [{ type: 'text' as const, text: 'My private invoice' }];
    appendMessage({ ...createTestConversation(), message: { id: 'own', role: 'user', parts } });
    const [renamed] = sessions.batchUpdate([
      { sessionId: 'b', expectedRevision: 0, title: 'Invoice for the garden' },
    ]);
    expect(renamed!.errorCode).toBeNull();
    const { subChatId } = chats.get('b')!;
    expect(getSubChatById(subChatId)!.name).toBe('Invoice for the garden');
    renameSubChat({ id: subChatId, name: 'Garden invoice' });
    expect([renamed!.entry, sessions.retrieve('b')]).toMatchObject([
      { title: 'Invoice for the garden' },
      { title: 'Garden invoice' },
    ]);
    const search = async (query: string, mode: 'keyword' | 'semantic' = 'keyword') =>
      (await sessions.search({ query, mode })).map(({ session, snippet }) => [session.id, snippet]);
    expect(await search('invoice')).toEqual([
      ['b', null],
      ['a', 'Remind Ann of the invoice'],
    ]);
    expect(await search('x'.repeat(2048))).toEqual([]);
    await expect(search('x'.repeat(2049))).rejects.toThrow('2048');
    await expect(search('a', 'fuzzy' as 'keyword')).rejects.toMatchObject({
      code: 'INVALID_REQUEST',
    });
  }));

it('has a model summarise a session, and finds it by meaning', () =>
  runWithTestIdentity(async () => {
    const { sessions, questions, answers } = openSessions({
      a: 'Write to Ann',
      b: 'Water the plants',
    });
    answers.push({ assistantText: 'I would rather not.' }, written);
    const [first, second] = [sessions.summarize('a'), sessions.summarize('a')];
    await expect(first).rejects.toMatchObject({ code: 'INTERNAL_ERROR' });
    await second;
    await sessions.summarize('a');
    expect(questions).toHaveLength(2);
    expect(questions[1]!.prompt).toContain('Write to Ann');
    expect(sessions.retrieve('a')).toMatchObject({
      summary: { overview: 'A letter', completed: ['Draft'], nextSteps: [], artifacts: [] },
      summaryStale: false,
    });
    answers.push({ assistantText: '{"found": [0, 0, 7, "x"]}' });
    expect(await sessions.search({ query: 'mail', mode: 'semantic' })).toMatchObject([
      { session: { id: 'a' }, snippet: 'A letter' },
    ]);
  }));

it('counts what an application asks a model among its requests', () =>
  runWithTestIdentity(async () => {
    const { sessions, questions, answers, limit } = openSessions({ a: 'Write to Ann' });
    for (let count = 0; count < 98; count += 1) limit.count(appId);
    answers.push(written, { assistantText: '{"found": []}' });
    await sessions.summarize('a');
    const search = { query: 'mail', mode: 'semantic' } as const;
    await sessions.search(search);
    await expect(sessions.search(search)).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' });
    expect(questions).toHaveLength(2);
  }));

it.each<[string, Answer | Error, object]>([
  ['is cut off', { ...written, truncated: true }, { message: '会话管理模型未返回完整的文本结果' }],
  [
    'comes from the practice model',
    { ...written, modelId: practiceModelId },
    { code: 'CAPABILITY_UNAVAILABLE' },
  ],
  [
    'takes too long',
    new DeadlineError(),
    { message: '会话管理模型响应超时', code: 'DEADLINE_EXCEEDED' },
  ],
])('stores no summary that %s', (_case, answer, failure) =>
  runWithTestIdentity(async () => {
    const { sessions, answers } = openSessions({ a: 'Write to Ann' });
    answers.push(answer instanceof Error ? Promise.reject(answer) : answer);
    await expect(sessions.summarize('a')).rejects.toMatchObject(failure);
    expect(sessions.retrieve('a')!.summary).toBeNull();
  }),
);

it('asks two models at a time, and gives up the place of a caller that is cancelled', () =>
  runWithTestIdentity(async () => {
    const { sessions, management, questions, answers } = openSessions({
      a: 'A',
      b: 'B',
      c: 'C',
      d: 'D',
    });
    let finish!: (answer: Answer) => void;
    const pending = new Promise<Answer>((resolve) => (finish = resolve));
    answers.push(pending, pending, written);
    const caller = new AbortController();
    const first = [sessions.summarize('a'), sessions.summarize('b')];
    const cancelled = sessions.summarize('c', { signal: caller.signal });
    const last = sessions.summarize('d');
    await vi.waitFor(() => expect(questions).toHaveLength(2));
    caller.abort();
    await expect(cancelled).rejects.toMatchObject({ code: 'INVOCATION_CANCELLED' });
    expect(questions).toHaveLength(2);
    finish(written);
    await Promise.all([...first, last]);
    expect(questions).toHaveLength(3);
    await management.dispose();
    await expect(sessions.summarize('c')).rejects.toMatchObject({ code: 'INVOCATION_CANCELLED' });
  }));

it('recommends sessions that nobody has used for long, page by page', () =>
  runWithTestIdentity(() => {
    const { sessions } = openSessions({ a: 'A', b: 'B', c: 'C', d: 'D' }, 45);
    sessions.batchUpdate([{ sessionId: 'b', expectedRevision: 0, pinned: true }]);
    const request = { kind: 'cleanup', sessionId: 'c', excludeSessionIds: ['x', 'y'] } as const;
    const first = sessions.recommend(request, 2);
    const cursor = first.nextCursor!;
    const again = { ...request, excludeSessionIds: ['y', 'x'], cursor };
    const found = [first, sessions.recommend(again, 2)].map(({ data }) =>
      data.map(({ session, reason }) => `${session.id}: ${reason}`),
    );
    expect(new Set(found.flat())).toEqual(
      new Set(['a: Not used for 45 days', 'd: Not used for 45 days']),
    );
    expect(() => sessions.recommend({ ...request, sessionId: 'a', cursor }, 2)).toThrow(
      'list has changed',
    );
    const excludeSessionIds = Array.from({ length: 1001 }, (_, id) => `${id}`);
    expect(() => sessions.recommend({ kind: 'cleanup', excludeSessionIds }, 2)).toThrow('1000');
  }));

it('serves the code of an application as long as it is installed', () =>
  runWithTestIdentity(async () => {
    const { management, answers } = openSessions({ a: 'Write to Ann' });
    let isCurrent = true;
    const serve = createSessionsCapability(management, () => isCurrent);
    const call = async (operation: string, payload?: object, remainingMs = 10_000) => {
      const { signal } = new AbortController();
      const context = { signal, deadlineAt: Date.now() + remainingMs };
      return serve(
        { appId, installationId: 'i' },
        operation,
        payload,
        context as CapabilityContext,
      );
    };
    let finish!: (answer: Answer) => void;
    answers.push(new Promise((resolve) => (finish = resolve)));
    expect(await call('summarize', { sessionId: 'a' }, 0)).toMatchObject({ summary: null });
    finish(written);
    await vi.waitFor(async () => {
      const found = { data: [{ id: 'a', summary: { overview: 'A letter' } }] };
      expect(await call('list', { view: 'attention' })).toMatchObject(found);
    });
    const updates = [{ sessionId: 'a', expectedRevision: 0, archived: true }];
    expect(await call('update', { updates })).toMatchObject([{ errorCode: null }]);
    expect(await call('search', { query: 'ann' })).toMatchObject([{ session: { id: 'a' } }]);
    expect(await call('recommendCleanup')).toEqual({ data: [], nextCursor: null });
    await expect(call('markRead', { sessionId: 'b', activityVersion: '1' })).rejects.toThrow(
      'not found',
    );
    await expect(call('delete')).rejects.toMatchObject({ code: 'OPERATION_NOT_SUPPORTED' });
    isCurrent = false;
    await expect(call('list')).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  }));

it('renames sessions whose conversations the user has deleted', () =>
  runWithTestIdentity(async () => {
    const { sessions, chats } = openSessions({ a: 'One', b: 'Two', c: 'Three' });
    markChatsDeleted([chats.get('a')!.chatId]);
    await deleteChat(chats.get('b')!.chatId, async () => {});
    const updates = ['a', 'b', 'c'].map((sessionId) => ({
      sessionId,
      expectedRevision: 0,
      title: sessionId,
    }));
    const renamed = sessions.batchUpdate(updates);
    expect(renamed.map(({ entry }) => entry?.title)).toEqual(['a', 'b', 'c']);
  }));

it('applies no two changes with one revision', () =>
  runWithTestIdentity(async () => {
    const { sessions } = openSessions({ a: 'One' });
    const change = { sessionId: 'a', expectedRevision: 0 };
    const updates = [
      { ...change, title: 'First' },
      { ...change, title: 'Second' },
    ];
    expect(() => sessions.batchUpdate(updates)).toThrow('Invalid management batch');
    expect(sessions.retrieve('a')?.managementRevision).toBe(0);
  }));

it('tells the application what the user has read and renamed in a window', () =>
  runWithTestIdentity(() => {
    onTestFinished(getSessionUnread().watchInBackground());
    const { sessions, changes, chats } = openSessions({ a: 'One', b: 'Two' });
    const listUnread = () => sessions.list({ view: 'attention' }).data.map(({ id }) => id);
    expect(listUnread()).toHaveLength(2);
    const { chatId } = chats.get('a')!;
    const unread = createDesktopUnreadRepository();
    unread.bindTurn(chatId, 'answer', 'r-a');
    changes.length = 0;
    unread.localRead(chatId, 'owner', ['answer'], '');
    expect([listUnread(), changes]).toEqual([['b'], ['a']]);
    unread.addFinishedTurn(chatId, 'next');
    expect(listUnread()).toHaveLength(2);

    const { version } = sessions.retrieve('b')!.activity!;
    changes.length = 0;
    for (const _time of [1, 2]) sessions.markRead('b', version);
    renameSubChat({ id: chats.get('b')!.subChatId, name: 'Letter' });
    expect(changes).toEqual(['b', 'b']);
  }));

it('tells the application of a change that comes from outside an operation', () => {
  onTestFinished(installTestIdentity());
  const { changes, chats } = runWithTestIdentity(() => openSessions({ a: 'One' }));
  changes.length = 0;
  notifyManagedConversationChanged(chats.get('a')!.chatId, 'updated');
  expect(changes).toEqual(['a']);
});
