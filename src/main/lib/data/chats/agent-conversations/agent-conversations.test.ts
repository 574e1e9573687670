import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getDatabase } from '../../db/database.ts';
import { createOrTouchWorkspaceProject } from '../../projects/workspace-projects.ts';
import { withPins } from '../../sidebar/layout-orders.ts';
import { readLayout, writeLayout } from '../../sidebar/sidebar-layout.ts';
import { markChatsDeleted } from '../archive-chats.ts';
import { updateChatTaskStatus } from '../chat-records.ts';
import type { ChatFields } from '../core/define-chat-field.ts';
import { chats, subChats } from '../schema.ts';
import {
  AgentExecutionConversationRepository,
  AgentExecutionConversations,
  AgentExecutionTargetConflictError,
  type ExecutionOwner,
} from './execution-conversations.ts';
import { NativeConversationRepository } from './native-conversations.ts';

const owner: ExecutionOwner = {
  appId: 'follow-ups',
  agent: { source: 'app', id: 'drafter', version: '1', digest: 'a' } as ExecutionOwner['agent'],
  appSessionId: 'session',
};

function createConversations() {
  openTestDatabase();
  const work = temporaryDirectory();
  const owners = ['owner', 'stranger'];
  let created = 0;
  const createChat = async ({ name, fields }: { name?: string; fields: ChatFields }) => {
    const user = owners[created];
    created += 1;
    const { id: projectId } = await createOrTouchWorkspaceProject({ path: work });
    return createTestConversation({
      owner: user,
      name,
      projectId,
      worktreePath: work,
      ext: JSON.stringify(fields),
    });
  };
  const conversations = new AgentExecutionConversations({ createChat });
  return { conversations, work, countCreated: () => created };
}

test('a session has one conversation, which outlives the trash and an update of its agent', async () => {
  const { conversations, work, countCreated } = createConversations();
  await runWithTestIdentity(async () => {
    expect(() => conversations.getExisting(owner)).toThrow('has no conversation');
    const ensure = () => conversations.ensure({ ...owner, title: ' Reminders ' });
    const [first, second] = await Promise.all([ensure(), ensure()]);
    expect(first).toMatchObject({ cwd: work });
    expect(second).toEqual(first);

    updateChatTaskStatus(first.chatId, 'completed');
    markChatsDeleted([first.chatId]);
    expect(() => conversations.getExisting(owner)).toThrow('has no conversation');
    const updated = { ...owner, agent: { ...owner.agent, version: '2' } };
    expect(await conversations.ensure(updated)).toEqual(first);
    expect(conversations.getExisting(owner)).toEqual(first);

    const repository = new AgentExecutionConversationRepository();
    const titlesOf = (claimed: ExecutionOwner) =>
      repository.getTitles([{ identity: first, owner: claimed }]);
    expect(titlesOf(updated)).toEqual(new Map([[first.chatId, 'Reminders']]));
    expect(() => titlesOf(owner)).toThrow(AgentExecutionTargetConflictError);
    const other = { ...owner, agent: { source: 'host' } };
    await expect(conversations.ensure(other)).rejects.toThrow(AgentExecutionTargetConflictError);
    expect(() => conversations.getExisting(other)).toThrow(AgentExecutionTargetConflictError);
    expect(countCreated()).toBe(1);
  });
  await runWithTestIdentity(() => conversations.ensure(owner), 'stranger');
  expect(countCreated()).toBe(2);
});

test("an application's state in a task of the user changes only at the expected version", () => {
  openTestDatabase();
  const ext = '{"queuePause":{}}';
  const { chatId, subChatId } = createTestConversation({ worktreePath: '/work' });
  const elsewhere = createTestConversation();
  getDatabase().update(subChats).set({ ext }).where(eq(subChats.id, subChatId)).run();
  const readRow = () => getDatabase().select().from(chats).where(eq(chats.id, chatId)).get()!;
  const readExt = (): unknown =>
    JSON.parse(getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get()!.ext!);
  const native = new NativeConversationRepository();
  runWithTestIdentity(() => {
    native.updateHostState(chatId, subChatId, { step: 1 }, 0);
    expect(() => native.updateHostState(chatId, subChatId, { step: 2 }, 0)).toThrow(
      'SESSION_VERSION_CONFLICT',
    );
    expect(() => native.updateHostState(chatId, elsewhere.subChatId, {}, 1)).toThrow('not found');
    expect(native.updateHostManagement(chatId, subChatId, () => null)).toBe(false);
    expect(readRow().version).toBe(1);
    expect(native.updateHostManagement(chatId, subChatId, (before) => [before ?? 'new'])).toBe(
      true,
    );
    expect(readRow().version).toBe(2);
    const hostAgentSession = { state: { step: 1 }, management: ['new'] };
    expect(readExt()).toEqual({ queuePause: {}, hostAgentSession });

    expect(native.target(chatId, subChatId)).toEqual({ cwd: '/work', archivedAt: null });
    expect(native.pinned(chatId)).toBe(false);
    writeLayout(withPins(readLayout(), { pinnedTaskIds: [chatId] }));
    expect(native.pinned(chatId)).toBe(true);

    const owned = createTestConversation({ ext: '{"agentExecutionOwner":{}}' });
    const ids = [chatId, owned.chatId, chatId, 'missing'];
    expect(native.availableSessionIds(ids, 'standard')).toEqual([chatId]);
    expect(native.availableSessionIds(ids, 'shop')).toEqual([]);
    expect(() => native.availableSessionIds(Array(501).fill(chatId), 'standard')).toThrow(
      'Too many session IDs',
    );

    expect(() => native.delete(chatId, 0)).toThrow('SESSION_VERSION_CONFLICT');
    native.delete(chatId, 2);
    expect(readRow()).toMatchObject({ version: 3, deletedAt: expect.any(Date) });
    expect(native.target(chatId, subChatId)).toBeNull();
  });
});
