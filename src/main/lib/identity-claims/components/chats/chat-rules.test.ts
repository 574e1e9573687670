import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { agentTurnInputs } from '#main/lib/data/turn-inputs/schema.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createDevice, migrate } from '../test/migrate.ts';
import { findManagedDirectory, listChatDirectoryIds } from '../workspaces/chat-directories.ts';
import { visitChatWorkspaceLifecycleReferences } from './file-references.ts';
import { validateChatHistoryRows } from './history-rows.ts';
import { isSharedConversationResource, resolvePrivateReferenceRoot } from './private-areas.ts';
import { rewriteJsonPaths } from './rewrite-json.ts';
import { resetQueuePause } from './settle-rows.ts';

const entry = (id: string) => ({ id, role: 'user', parts: [{ type: 'text', text: id }] });
const row = { chatId: 'chat-0', subChatId: 'more', role: 'user', parts: '[]' } as const;

describe('messages in the form of early versions', () => {
  const migrateWith = async (text: string, existing: { id: string; sequence: number }[]) => {
    const device = createDevice((database) => {
      const subChat = { id: 'more', chatId: 'chat-0', messages: text };
      database.insert(subChats).values(subChat).run();
      for (const { id, sequence } of existing) {
        database
          .insert(messages)
          .values({ ...row, id, messageId: id, sequence })
          .run();
      }
    });
    const failure = (await migrate(device)) as { code?: string } | undefined;
    const select = `SELECT message_id FROM messages WHERE sub_chat_id = 'more' ORDER BY sequence`;
    return failure?.code ?? getDatabase().$client.prepare(select).pluck().all();
  };

  it.each([
    [
      'become rows beside those that exist',
      [entry('a'), entry('b')],
      [{ id: 'a', sequence: 0 }],
      ['a', 'b'],
    ],
    [
      'are refused if two have one id',
      [entry('a'), entry('a')],
      [],
      'CLAIM_LEGACY_MESSAGE_DUPLICATE',
    ],
    [
      'are refused if their place is taken',
      [entry('a')],
      [{ id: 'b', sequence: 0 }],
      'CLAIM_LEGACY_SEQUENCE_CONFLICT',
    ],
    [
      'are refused if they are no list',
      { role: 'user' },
      [],
      'CLAIM_LEGACY_MESSAGE_SOURCE_INVALID',
    ],
  ])('%s', async (_case, list, existing, expected) => {
    expect(await migrateWith(JSON.stringify(list), existing)).toEqual(expected);
  });
});

it('an early version may have lacked columns and tables', async () => {
  const device = createDevice();
  const { $client } = connectDatabase(device.database);
  $client.exec(`
    DROP TABLE message_pieces; DROP TABLE media_generation_tasks; DROP TABLE voice_input_hotwords;
    ALTER TABLE messages DROP COLUMN metadata; ALTER TABLE sub_chats DROP COLUMN model_level;
    ALTER TABLE scheduled_tasks DROP COLUMN missed_run_policy`);
  $client.close();
  expect(await migrate(device)).toBeUndefined();
  const { $client: target } = getDatabase();
  expect(target.prepare('SELECT missed_run_policy FROM scheduled_tasks').pluck().get()).toBe(
    'prompt',
  );
  expect(target.prepare('SELECT count(*) FROM messages').pluck().get()).toBe(16);
});

it('a damaged text comes as it is, and keeps nothing else from coming', async () => {
  const device = createDevice();
  const { $client } = connectDatabase(device.database);
  const damaged = '{ @[image: file://';
  $client.prepare(`UPDATE messages SET parts = ? WHERE id = 'chat-1-0'`).run(damaged);
  $client.prepare(`UPDATE chats SET ext = ? WHERE id = 'chat-1'`).run(damaged);
  $client.close();
  expect(await migrate(device)).toBeUndefined();
  const { $client: target } = getDatabase();
  const read = (query: string) => target.prepare(query).pluck().get();
  expect(read(`SELECT parts FROM messages WHERE id = 'chat-1-0'`)).toBe(damaged);
  expect(read('SELECT count(*) FROM messages')).toBe(16);
});

it('a message that was still waiting is not sent by itself', async () => {
  const device = createDevice((database) => {
    const content = JSON.stringify({ params: { prompt: 'Hi', cwd: '/x' } });
    const input = { id: 'i', chatId: 'chat-0', subChatId: 'sub-0', messageId: 'm', content };
    const queued = { state: 'queued', position: 0, source: 'desktop' } as const;
    database
      .insert(agentTurnInputs)
      .values({ ...input, ...queued })
      .run();
  });
  expect(await migrate(device)).toBeUndefined();
  expect(getDatabase().select().from(agentTurnInputs).get()).toMatchObject({
    state: 'start_failed',
  });
});

it('the pause of a queue ends, and pages notice it', () => {
  const paused = JSON.stringify({ a: 1, queuePause: {}, turnInputQueueVersion: 4 });
  const ended = { turnInputQueueVersion: 5, steerPresentationVersion: 1 };
  expect(JSON.parse(resetQueuePause(paused, false)!)).toEqual({ a: 1, ...ended });
  expect(resetQueuePause('{"a":1}', false)).toBe('{"a":1}');
  expect(JSON.parse(resetQueuePause(null, true)!)).toMatchObject({ turnInputQueueVersion: 1 });
  expect(resetQueuePause('[1]', true)).toBe('[1]');
});

it('recorded facts belong to their conversation and hold bytes', () => {
  const table = 'agent_trajectory_log' as const;
  const validate = (payload: string, subChatId = 's') =>
    validateChatHistoryRows(
      [{ table, row: { id: 'x', sub_chat_id: 's', payload }, subChatId }],
      ['id', 'sub_chat_id', 'payload'],
    );
  expect([validate('0A'), validate('')]).toMatchObject([[{ payload: '0A' }], [{ payload: '' }]]);
  expect(() => validate('0a')).toThrow('CLAIM_CHAT_HISTORY_INVALID');
  expect(() => validate('0A', 'other')).toThrow('CLAIM_CHAT_HISTORY_INVALID');
});

it('finds every file and folder that a queued message refers to', () => {
  const params = {
    prompt: '@[file:local:/a]',
    cwd: '/b',
    userSelectedDirectories: ['/c'],
    userMessageParts: [{ type: 'data-image', data: { filePath: '/d', url: 'file:///d' } }],
  };
  const found: string[] = [];
  const queued = { content: JSON.stringify({ params }) };
  visitChatWorkspaceLifecycleReferences('agent_turn_inputs', queued, (file) => found.push(file));
  expect(found.toSorted()).toEqual(['/a', '/b', '/c', '/d', 'file:///d']);
  expect(() =>
    visitChatWorkspaceLifecycleReferences('chats', { additional_directories: '[1]' }, () => {}),
  ).toThrow('CLAIM_CHAT_FILE_SOURCE_INVALID');
});

it('knows which folders and files were private to chats', () => {
  const sdkRoot = temporaryDirectory();
  const roots = { sdkRoot, userData: path.join(sdkRoot, 'user') };
  const at = (...names: string[]): string => path.join(sdkRoot, ...names);
  const chat = {
    id: 'c1',
    worktreePath: at('workspace/2026-01-05/plan'),
    outputDirectory: at('workspace/other/outputs'),
  };
  expect(listChatDirectoryIds(sdkRoot, chat)).toEqual(['c1', '2026-01-05/plan', 'other']);
  expect(() => listChatDirectoryIds('relative', chat)).toThrow('CLAIM_CHAT_DIRECTORY_INVALID');
  expect(findManagedDirectory(sdkRoot, at('workspace/2026-01-05/plan/a/b'))).toBe(
    '2026-01-05/plan',
  );
  expect(findManagedDirectory(sdkRoot, at('elsewhere/c1'))).toBeUndefined();

  const pasted = at('user/devizovev-sessions/s1/pasted/x.txt');
  expect(resolvePrivateReferenceRoot(`file://${pasted}`, roots)).toEqual({
    root: path.dirname(pasted),
    path: pasted,
    relative: 'x.txt',
  });
  const other = at('user/devizovev-sessions/s1/other');
  expect(() => resolvePrivateReferenceRoot(other, roots)).toThrow('CLAIM_UNSAFE_PATH');
  expect(resolvePrivateReferenceRoot(at('documents/x'), roots)).toBeNull();
  const media = at('user/data/channel/team1/media');
  const isShared = (file: string): boolean => isSharedConversationResource(file, roots);
  const files = [pasted, path.join(media, 'a.png'), at('workspace/c1/a'), other, media, 'a'];
  expect(files.map(isShared)).toEqual([true, true, true, false, false, false]);
});

it('rewrites texts at any depth, and nothing else', () => {
  let deep: unknown = '/old';
  for (let level = 0; level < 20_000; level += 1) deep = [deep];
  const value = JSON.parse('{"a":["/old",1,null,{"__proto__":{"b":"/old"}}],"c":true}') as unknown;
  const run = (input: unknown) => {
    const steps = rewriteJsonPaths(input, (text) => text.replace('/old', '/new'));
    for (;;) {
      const { done, value: result } = steps.next();
      if (done) return result;
    }
  };
  expect(JSON.stringify(run(value).value)).toBe(JSON.stringify(value).replaceAll('/old', '/new'));
  expect(run({ a: 1 })).toMatchObject({ changed: false });
  expect(run(deep).changed).toBe(true);
});
