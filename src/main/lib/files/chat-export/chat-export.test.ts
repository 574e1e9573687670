import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { BACKGROUND_SHELL_COMPLETION_KIND } from '#shared/chat-session/shell-notice.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { exportChat } from './chat-export.ts';
import { buildMarkdownExport, buildTextExport } from './export-formats.ts';
import { getChatConversationStats } from './export-records.ts';

test('only the owner can export a task, to the chosen file', async () => {
  openTestDatabase();
  const folder = temporaryDirectory();
  const ids = createTestConversation({ name: 'Plan / "Q3"' });
  const save =
    (ending: string) =>
    async (_window: null, { name }: { name?: string }): Promise<string> =>
      path.join(folder, path.parse(name!).name + ending);
  await runWithTestIdentity(async () => {
    for (const [id, role, text] of [
      ['a', 'user', 'Hello'],
      ['b', 'assistant', 'Good **morning**'],
    ] as const) {
      appendMessage({ ...ids, message: { id, role, parts: [{ type: 'text', text }] } });
    }
    expect(await exportChat({ chatId: ids.chatId }, { save: async () => null })).toBeNull();
    await exportChat({ chatId: ids.chatId }, { save: save('.md') });
    await exportChat({ chatId: ids.chatId }, { save: save('.txt') });
  });
  const read = (file: string): string =>
    readFileSync(path.join(folder, file), 'utf8').replace(/\d{4}-.*Z/, 'NOW');
  expect(read('Plan Q3.md')).toBe(
    '# Plan / "Q3"\n\n**Exported:** NOW\n\n---\n\n### **You**\n\nHello\n\n### **Assistant**\n\nGood **morning**\n\n',
  );
  expect(read('Plan Q3.txt')).toBe(
    '# Plan / "Q3"\nexported: NOW\n\n---\n\nYou:\nHello\n\nAssistant:\nGood **morning**\n\n',
  );
  const other = runWithTestIdentity(
    () => exportChat({ chatId: ids.chatId }, { save: save('.md') }),
    'bob',
  );
  await expect(other).rejects.toThrow('IDENTITY_OWNER_MISMATCH');
});

/** Creates a task with a message, as an older version has left it. */
function createOldTask(): string {
  const database = openTestDatabase();
  const { chatId } = createTestConversation();
  const message = { id: 'a', role: 'user', parts: [{ type: 'text', text: 'Hello' }] };
  database
    .update(subChats)
    .set({ messages: JSON.stringify([message]) })
    .run();
  return chatId;
}

test('exports a task that is still stored as an older version left it', async () => {
  const chatId = createOldTask();
  const file = path.join(temporaryDirectory(), 'task.txt');
  await runWithTestIdentity(() => exportChat({ chatId }, { save: async () => file }));
  expect(readFileSync(file, 'utf8')).toContain('You:\nHello');
});

test('counts the messages of such a task', async () => {
  const chatId = createOldTask();
  const stats = await runWithTestIdentity(() => getChatConversationStats({ chatId }));
  expect(stats.messageCount).toBe(1);
});

test('counts messages and tool calls, and exports no conversation of another task', async () => {
  openTestDatabase();
  const [ids, other] = [createTestConversation(), createTestConversation()];
  await runWithTestIdentity(async () => {
    const parts = ['Thinking', 'Read', 'Read', 'Bash', 'TaskText'].map((toolName, index) => ({
      type: `tool-${toolName}` as const,
      toolName,
      toolCallId: String(index),
      state: 'output-available' as const,
      input: {},
    }));
    appendMessage({ ...ids, message: { id: 'a', role: 'system', parts: [] } });
    appendMessage({ ...ids, message: { id: 'b', role: 'assistant', parts } });
    expect(await getChatConversationStats(ids)).toEqual({
      messageCount: 2,
      userMessageCount: 0,
      assistantMessageCount: 1,
      toolCalls: 3,
      toolUsage: { Read: 2, Bash: 1 },
      subChatCount: 1,
    });
    const foreign = { chatId: ids.chatId, subChatId: other.subChatId };
    await expect(exportChat(foreign, { save: async () => null })).rejects.toThrow('CHAT_NOT_FOUND');
  });
});

test('suggests a name that the file system takes, however long that of the task is', async () => {
  openTestDatabase();
  const { chatId } = createTestConversation({ name: '季'.repeat(200) });
  const folder = temporaryDirectory();
  const save = async (_window: null, { name }: { name?: string }) => path.join(folder, name!);
  const file = await runWithTestIdentity(() => exportChat({ chatId }, { save }));
  expect(readFileSync(file!, 'utf8')).toContain('季');
});

test('shows mentions in a message of the user as they were written', () => {
  const text = 'Compare @[file:local:docs/plan.md] with @[pasted:4:text|a.txt]';
  const part = { type: 'text', text } as const;
  const messages = [
    { role: 'user', parts: [part] },
    { role: 'user', parts: [{ ...part, literal: true }] },
  ];
  const exported = buildTextExport('', undefined, [{ messages }]);
  expect(exported).toContain('Compare @plan.md with @[pasted:4:text|a.txt]');
  expect(exported).toContain(text);
});

test('the Markdown header names the branch and the pull request', () => {
  const text = buildMarkdownExport({
    chatName: '',
    branch: 'main',
    prUrl: 'http://a/1',
    allMessages: [],
  });
  expect(text).toMatch(
    /^# Untitled Chat\n\n.*\n\n\*\*Branch:\*\* `main`\n\n\*\*PR:\*\* \[http:\/\/a\/1]\(http:\/\/a\/1\)\n\n---\n\n$/,
  );
});

test('an exported task reads as in the window: it says who wrote what, and has no data for the agent', () => {
  const file = (path: string, metadata: object) => ({
    type: 'artifact',
    state: 'output-available',
    artifactId: path,
    disposition: 'unknown',
    mediaType: 'file',
    path,
    metadata,
  });
  const capture = { version: 1, source: { name: 'a.md' }, quote: 'Long words' };
  const source = { type: 'description', description: 'The user marked a place' };
  const messages = [
    {
      role: 'user',
      parts: [
        { type: 'text', text: 'Improve it', editorBody: 'start' },
        { type: 'browser-tab-selection', data: [{ browserClientId: 'x', tabId: 4, title: 'A' }] },
        {
          type: 'data-annotation',
          data: { schemaVersion: 1, annotationId: 'a', source, comment: 'Shorter', capture },
        },
      ],
    },
    {
      role: 'assistant',
      parts: [
        file('/w/page-1.png', { kind: 'created', isRemoved: true }),
        file('/w/report.docx', { kind: 'created' }),
        {
          type: 'artifact-link',
          eventData: { title: 'Plan [1]', targetUrl: 'https://a.example/1' },
        },
        { type: 'api-error', errorMessage: 'Too many requests' },
      ],
    },
    {
      role: 'user',
      parts: [{ type: 'text', text: 'Output' }],
      metadata: { systemNotificationKind: BACKGROUND_SHELL_COMPLETION_KIND },
    },
    {
      role: 'user',
      parts: [{ type: 'text', text: 'Hello' }],
      metadata: { source: 'channel', senderName: 'Li Wei' },
    },
    { role: 'system', parts: [{ type: 'text', text: 'Internal' }] },
  ] as unknown as StoredMessage[];
  const [, body] = buildMarkdownExport({ chatName: '', allMessages: [{ messages }] }).split(
    '---\n\n',
  );
  expect(body).toBe(`### **You**

Improve it

1. a.md

Long words

Shorter

### **Assistant**

> File \`/w/report.docx\`

> File [Plan \\[1\\]](https://a.example/1)

> Error: Too many requests

### **Background command**

Output

### **Li Wei**

Hello

`);
});
