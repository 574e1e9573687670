import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createOrTouchWorkspaceProject } from '../../projects/workspace-projects.ts';
import { markChatsDeleted } from '../archive-chats.ts';
import { updateChatTaskStatus } from '../chat-records.ts';
import type { ChatFields } from '../core/define-chat-field.ts';
import {
  AgentExecutionConversationRepository,
  AgentExecutionConversations,
  AgentExecutionTargetConflictError,
  type ExecutionOwner,
} from './execution-conversations.ts';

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
