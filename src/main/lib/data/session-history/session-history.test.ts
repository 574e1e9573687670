import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { subChats } from '../chats/schema.ts';
import { appendMessages } from '../messages/message-writes.ts';
import { observeConversation, publishConversationFact } from './conversation-facts.ts';
import { SessionHistoryService } from './session-history-service.ts';
import { getSubChatSessionInfo } from './sub-chat-session-info.ts';

const service = new SessionHistoryService(() => '');
const answer = (id: string, parts: object[]) => ({
  id,
  role: 'assistant' as const,
  parts: parts as [],
});

test('an observer gets the whole history or a limit error', () => {
  openTestDatabase();
  const conversation = createTestConversation();
  const { subChatId } = conversation;
  runWithTestIdentity(() => {
    const ids = Array.from({ length: 230 }, (_, index) => `m${index}`);
    const messages = ids.map((id) => answer(id, [{ type: 'text', text: 'é'.repeat(100) }]));
    appendMessages({ ...conversation, messages });
    const read = service.readObservationMessages(subChatId, 1_000_000);
    expect(read.map(({ id }) => id)).toEqual(ids);
    expect(() => service.readObservationMessages(subChatId, 50_000)).toThrow('HISTORY_LIMIT');
    expect(() => service.readObservationMessages(subChatId, 10)).toThrow('HISTORY_LIMIT');
  });
});

test('the artifacts of a conversation include those of its legacy messages', async () => {
  const database = openTestDatabase();
  const { subChatId } = createTestConversation({ worktreePath: '/work/site' });
  const write = {
    type: 'tool-Write',
    toolCallId: 't',
    toolName: 'Write',
    state: 'output-available',
    input: { file_path: '/work/site/a.md', content: 'A' },
    output: { type: 'create', filePath: '/work/site/a.md' },
  };
  const route = { harness: 'codex' };
  database
    .update(subChats)
    .set({
      messages: JSON.stringify([answer('a', [write])]),
      ext: JSON.stringify({ historyRevision: 2, modelExecutionRoute: route }),
      sessionId: 's',
    })
    .where(eq(subChats.id, subChatId))
    .run();
  await runWithTestIdentity(async () => {
    const request = { subChatId, allowedDirectories: ['/work/site'] };
    expect((await service.getArtifactSnapshot(request)).files).toEqual([]);
    const { files } = await service.getArtifactSnapshot({ ...request, waitForBackfill: true });
    expect(files).toMatchObject([{ filePath: '/work/site/a.md', relativePath: 'a.md' }]);
    expect(getSubChatSessionInfo(subChatId)).toMatchObject({
      sessionId: 's',
      historyRevision: 2,
      harness: 'codex',
      historyReadStrategy: 'stored-messages',
      cwd: '/work/site',
    });
    const { artifacts } = service.readRemoteArtifactProjection({ ...request, cwd: '/work' });
    expect(artifacts).toMatchObject([{ relativePath: 'site/a.md' }]);
    expect(service.readTaskMessage(subChatId, 'a')?.parts).toEqual([write]);
    expect(service.readTaskMessage(subChatId, 'none')).toBeNull();
    expect(getSubChatSessionInfo('none')).toBeNull();
  });
});

test('finds a transcript after its working directory was renamed', async () => {
  const configDirectory = temporaryDirectory();
  const sdk = new SessionHistoryService(() => configDirectory);
  const file = mainSessionTranscriptPath('/work/old', 's', configDirectory);
  mkdirSync(path.dirname(file), { recursive: true });
  const attachment = { type: 'queued_command', commandMode: 'prompt', prompt: 'two' };
  const lines = [
    { type: 'user', message: { role: 'user', content: 'one' } },
    { type: 'attachment', attachment: { ...attachment, origin: { kind: 'bridge' } } },
    { type: 'attachment', attachment: { ...attachment, origin: { kind: 'timer' } } },
    { type: 'system', subtype: 'compaction' },
    { type: 'user', message: { role: 'user', content: 'three' } },
  ];
  writeFileSync(file, lines.map((line, uuid) => JSON.stringify({ uuid, ...line })).join('\n'));
  await runWithTestIdentity(async () => {
    const said = (await sdk.readSdkTranscript('s', '/work/new')).map(
      ({ message }) => message.content,
    );
    expect(said).toEqual(['one', 'two', 'three']);
    expect(await sdk.readSdkTranscript('s', '/work/old', { offset: 1, limit: 1 })).toMatchObject([
      { message: { content: 'two' } },
    ]);
    const withSystem = await sdk.readSdkTranscript('s', '/work/old', {
      includeSystemMessages: true,
    });
    expect(withSystem.map(({ message }) => message.role)).toEqual([
      'user',
      'user',
      'system',
      'user',
    ]);
    await expect(sdk.readSdkTranscript('t', '/work/old')).rejects.toThrow('Session t not found');
  });
});

test('facts reach observers and are not built when there are none', () => {
  openTestDatabase();
  const { subChatId } = createTestConversation();
  const heard: string[] = [];
  const publish = (hostTurnId: string) =>
    publishConversationFact(subChatId, () => {
      heard.push(`made ${hostTurnId}`);
      return { kind: 'interaction', hostTurnId, event: { type: 'finish' } };
    });
  const observe = () =>
    observeConversation(
      subChatId,
      (fact) => void heard.push(`heard ${'hostTurnId' in fact && fact.hostTurnId}`),
    );
  expect(() => runWithTestIdentity(observe, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
  publish('1');
  const stop = runWithTestIdentity(observe);
  publish('2');
  stop();
  publish('3');
  expect(heard).toEqual(['made 2', 'heard 2']);
});
