import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { updateAwarenessSettings } from '#main/lib/memory/awareness-settings.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { firstText } from '#main/lib/host-tools/registry/tool-results.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { listDailyEntries, updateDailyEntry } from '../awareness-files/daily-entries.ts';
import { listMemoryEntries } from '../awareness-files/entry-list.ts';
import { memoryChanged } from '../memory-events.ts';
import { awarenessMutationJobLock } from '../mutation-lock.ts';
import { getNudgeLogs, getNudgeStats } from '../nudges/nudge-log.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import {
  getDailyNotePath,
  getTodayDate,
  parseChatBlocks,
  readConversationNote,
  readDailyNote,
  removeChatBlocks,
} from './daily-notes.ts';
import { createAwarenessMemoryUtilityTool, createMemoryTools } from './memory-tools.ts';
import { handleMemoryWrite } from './memory-write.ts';
import { migrationSelectionTool } from './migration-selection-tool.ts';

useMemoryHome();

type Caller = ReturnType<typeof createTestConversation>;
const tools = createMemoryTools();
let calls = 0;

async function call(name: string, input: object, caller: Caller, callId = `call-${++calls}`) {
  const tool = tools.find((each) => each.name === name)!;
  const context = { ...caller, callId, turnId: 'turn', signal: new AbortController().signal };
  const result = await callTool(tool, { ...input }, context as HostToolCall);
  return { isError: result.isError === true, ...JSON.parse(firstText(result)) };
}

test('what is remembered in one task is found from another, but not by another identity', async () => {
  openTestDatabase();
  const fact = { action: 'add', target: 'user', content: '我喜欢喝绿茶', importance: 'critical' };
  const search = { query: '绿茶' };
  await runWithTestIdentity(async () => {
    const first = createTestConversation({ owner: 'ann', name: 'Shopping' });
    const parts = [{ type: 'text', text: '你好！我喜欢喝绿茶' }] as const;
    saveMessage({ ...first, message: { id: 'wish', role: 'user', parts, metadata: {} } });
    expect(await call('memory', fact, first)).toMatchObject({
      success: true,
      outcome: 'applied',
      entryCount: 1,
    });
    const { results } = await call(
      'memory_search',
      search,
      createTestConversation({ owner: 'ann' }),
    );
    expect(results).toMatchObject([{ path: 'USER.md', text: '我喜欢喝绿茶', score: 1 }]);
    const { chatId } = first;
    expect(await listMemoryEntries()).toMatchObject([
      { text: '我喜欢喝绿茶', importance: 'critical', source: { chatId, name: 'Shopping' } },
    ]);
    expect(getNudgeLogs().logs).toMatchObject([
      { title: '[add] 我喜欢喝绿茶', subChatId: first.subChatId, awarenessTarget: 'user' },
    ]);
  }, 'ann');
  await runWithTestIdentity(async () => {
    const bob = createTestConversation({ owner: 'bob' });
    expect(await call('memory_search', search, bob)).toMatchObject({ success: true, results: [] });
    expect(await call('memory_get', { path: 'USER.md' }, bob)).toMatchObject({ isError: true });
    expect(getNudgeLogs()).toEqual({ logs: [], total: 0 });
    expect(getNudgeStats()).toMatchObject({ saved: 0 });
  }, 'bob');
});

test('a call that arrives twice is applied once, and a listener cannot fail a write', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const caller = createTestConversation({ owner: 'replay' });
    const text = 'Invoices are due on Friday. Reports are due on Monday.';
    const parts = [{ type: 'text', text }] as const;
    saveMessage({ ...caller, message: { id: 'due', role: 'user', parts, metadata: {} } });
    const stop = memoryChanged.on(() => {
      throw new Error('The window is gone');
    });
    const add = { action: 'add', target: 'memory', content: 'Invoices are due on Friday' };
    const content = 'Reports are due on Monday';
    const other = { action: 'add', target: 'memory', content };
    expect(await call('memory', add, caller, '1')).toMatchObject({ outcome: 'applied' });
    expect(await call('memory', other, caller, '2')).toMatchObject({ outcome: 'applied' });
    expect(await call('memory', add, caller, '1')).toMatchObject({
      idempotentReplay: true,
      message: 'Operation already completed.',
    });
    expect(await call('memory', other, caller, '1')).toMatchObject({ outcome: 'no_change' });
    const empty = { action: 'add', target: 'memory' };
    expect(await call('memory', empty, caller)).toMatchObject({ isError: true });
    stop();
  }, 'replay'));

test('only the entry that the user has seen is forgotten', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const write = (action: string, more: object, confirm = async () => true) =>
      handleMemoryWrite({ action, target: 'memory', ...more }, { writer: 'agent', confirm });
    await write('add', { content: 'Ann gets drafts' });
    const isForgotten = async (): Promise<boolean> => {
      const content = 'Ann gets no contracts without a lawyer';
      await write('replace', { old_text: 'Ann', content });
      return true;
    };
    expect(await write('remove', { old_text: 'Ann' }, isForgotten)).toMatchObject({
      outcome: 'rejected',
    });
    expect(await listMemoryEntries()).toHaveLength(1);
  }, 'forgetful'));

test('tasks that write daily notes at once keep each other’s, and only their own', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const callers = Array.from({ length: 6 }, () => createTestConversation({ owner: 'daily' }));
    const note = (content: string, title = 'Report <!-- x -->\nnext') => ({
      action: 'add',
      target: 'daily',
      content,
      title,
    });
    await Promise.all(
      callers.map((caller, index) => call('memory', note(`Note ${index}`), caller)),
    );
    const [first, second] = callers as [Caller, Caller];
    expect(await call('memory', note('Note 0'), first)).toMatchObject({ outcome: 'no_change' });
    expect(await call('memory', note('Done'), first)).toMatchObject({ outcome: 'applied' });
    const foreign = `<!-- /memory-chat:${first.chatId} -->`;
    expect(await call('memory', note(foreign), second)).toMatchObject({ outcome: 'rejected' });
    expect(await call('memory', note('a\u202Eb'), second)).toMatchObject({ outcome: 'rejected' });
    const read = () => parseChatBlocks(readFileSync(getDailyNotePath(getTodayDate()), 'utf8'));
    expect(read()).toHaveLength(6);
    expect(
      read()
        .find(({ chatId }) => chatId === first.chatId)
        ?.text.split('\n')
        .slice(1, 3),
    ).toEqual(['## Session: Report x next', 'Done']);
    await removeChatBlocks([first.chatId]);
    expect(read().map(({ chatId }) => chatId)).not.toContain(first.chatId);
    expect(read()).toHaveLength(5);
  }, 'daily'));

test('each conversation of a task has its own daily note, and all go with the task', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const caller = createTestConversation({ owner: 'im', chatType: 'im' });
    const { chatId, subChatId } = caller;
    // What "/new" in a chat app does.
    createSubChatRecord({ id: 'second', chatId, mode: 'agent' });
    const write = (conversation: string, content: string) => {
      const input = { action: 'add', target: 'daily', content, title: 'Slack' };
      return call('memory', input, { chatId, subChatId: conversation });
    };
    await write(subChatId, 'Moved the Lisbon trip to May 12');
    await write('second', 'Translated the menu');
    await write('second', 'Translated the menu and the wine list');
    const today = getTodayDate();
    const { entries } = await listDailyEntries({ query: '', limit: 10 });
    expect(entries.map((entry) => [entry.chatId, entry.text])).toEqual([
      [chatId, 'Translated the menu and the wine list'],
      [chatId, 'Moved the Lisbon trip to May 12'],
    ]);
    expect(await readConversationNote(today, chatId, subChatId)).toContain('Lisbon');
    await updateDailyEntry(entries[0]!, 'Translated a menu');
    await write('second', 'Booked a table');
    expect(await readDailyNote(today)).not.toContain('menu');
    await removeChatBlocks([chatId]);
    expect(await readDailyNote(today)).toBe('');
  }, 'im'));

test('memory_get reads the agent’s notes in pages, and nothing else', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const caller = createTestConversation({ owner: 'reader' });
    const note = { action: 'add', target: 'daily', content: 'x', title: 'x' };
    const { date } = await call('memory', note, caller);
    const text = Array.from({ length: 3000 }, (_, index) => `line ${index + 1}`).join('\n');
    writeFileSync(getDailyNotePath(date), text);
    const path = `memory/${date}.md`;
    const first = await call('memory_get', { path }, caller);
    const second = await call('memory_get', { path, cursor: first.cursor }, caller);
    expect(first.content + second.content).toBe(text);
    expect(await call('memory_get', { path, from: 2, lines: 2 }, caller)).toMatchObject({
      content: 'line 2\nline 3',
      totalLines: 3000,
    });
    for (const other of ['../../x.md', '/etc/passwd', '.memory-meta.json', '.cloud-memory/x.md']) {
      expect(await call('memory_get', { path: other }, caller)).toMatchObject({
        error: `Not a memory file: ${other}`,
      });
    }
    expect(await call('memory_get', { path: ' ' }, caller)).toMatchObject({
      error: 'Missing required parameter: path',
    });
  }, 'reader'));

test('the tools are offered unless the user or the task’s application has switched memory off', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const plain = {
      requester: 'owner' as const,
      chatType: 'task',
      boundToIm: false,
      executionEnv: null,
    };
    const isOffered = (chat: Caller) =>
      tools[0]!.isVisible!({ ...plain, sourceChatId: chat.chatId });
    const owner = 'switches';
    const ext = JSON.stringify({ awarenessDisabled: true });
    expect(isOffered(createTestConversation({ owner }))).toBe(true);
    expect(isOffered(createTestConversation({ owner, ext }))).toBe(false);
    updateAwarenessSettings({ awarenessEnabled: false });
    expect(isOffered(createTestConversation({ owner }))).toBe(false);
  }, 'switches'));

test('a review that has waited for another job writes nothing about a task deleted meanwhile', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    let finish = (): void => {};
    const tidied = new Promise<void>((resolve) => {
      finish = resolve;
    });
    const tidying = awarenessMutationJobLock.runExclusive('default', () => tidied);
    const deletion = new AbortController();
    const note = { action: 'add', target: 'daily', content: 'Visited Ada' };
    const writing = handleMemoryWrite(note, {
      writer: 'host-sink',
      sourceChatId: 'deleted',
      assertWriteAllowed: () => deletion.signal.throwIfAborted(),
    });
    deletion.abort();
    finish();
    await expect(writing).rejects.toThrow('aborted');
    await tidying;
    expect(existsSync(getDailyNotePath(getTodayDate()))).toBe(false);
  }, 'deletion'));

test('a reflection writes under the identity that started it', async () => {
  openTestDatabase();
  await runWithTestIdentity(async () => {
    const mutationLease = { scopeId: 'default' };
    const options = { sourceChatId: null, correlationId: 'review', mutationLease };
    const tool = createAwarenessMemoryUtilityTool(options);
    const input = { action: 'add', target: 'memory', content: 'Tidied' };
    await runWithTestIdentity(async () => {
      await expect(tool.execute(input, { toolCallId: '1' })).rejects.toThrow(
        'IDENTITY_SCOPE_STALE',
      );
    }, 'other');
    await tool.execute(input, { toolCallId: '1' });
    expect(getNudgeLogs().logs).toMatchObject([{ title: '[add] Tidied', reviewId: 'review' }]);
  }, 'reflection');
});

test.each([[[]], [['a', 'x']], [['a', 3]]])('the selection %j selects nothing', async (ids) => {
  const selected = new Set<string>();
  const tool = migrationSelectionTool(new Set(['a', 'b']), selected, true);
  await tool.execute({ ids }, { toolCallId: '1' });
  expect(selected).toEqual(new Set());
  await tool.execute({ ids: ['b'] }, { toolCallId: '2' });
  expect(selected).toEqual(new Set(['b']));
});
