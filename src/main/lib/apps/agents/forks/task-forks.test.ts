import { expect, test } from 'vitest';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { eventually } from '#test/eventually.ts';
import { appId, openTask } from '../sessions/tasks/test/open-task.ts';
import { AppTaskForks } from './task-forks.ts';

/** Opens a task for an application, which has got an answer there. */
async function openAnsweredTask(isInstalled = () => true) {
  const task = await openTask();
  const { chat, chatForks, turns, caller, session } = task;
  const forks = new AppTaskForks(() => ({ ...task, chats: chatForks }), isInstalled);
  chatForks.registerDeskForks(forks);
  chat.account.backend.models.arrange([{ text: 'Take the train' }]);
  const request = { sessionId: session.id, clientRequestId: 'plan', mode: 'followup' } as const;
  const input = [
    {
      type: 'message' as const,
      role: 'user' as const,
      content: [{ type: 'input_text' as const, text: 'Plan it' }],
    },
  ];
  const { response } = await chat.asUser(() => turns.inputs.submit(caller, { ...request, input }));
  const readStatus = () => chat.asUser(() => turns.retrieve(caller, response!.id)).status;
  await eventually(readStatus).toBe('completed');
  return { ...task, forks, responseId: response!.id };
}

test('an application copies a task from an answer once, with its state and its history', async () => {
  const { chat, sessions, caller, session, forks, responseId } = await openAnsweredTask();
  const fork = (change = {}) =>
    chat.asUser(() =>
      forks.forkFromResponse(caller, { responseId, clientRequestId: 'copy', ...change }),
    );
  const [copy, repeated] = await Promise.all([fork(), fork()]);
  expect(repeated).toEqual(copy);
  expect(copy).toMatchObject({ kind: 'desk', state: session.state, extension: session.extension });
  const { target } = chat.asUser(() => sessions.retrieve(caller, copy.id))!;
  const messages = chat.asUser(() => getAllMessagesBySubChat(target.subChatId));
  expect(JSON.stringify(messages)).toContain('Take the train');
  await expect(fork({ state: 'other' })).rejects.toMatchObject({
    code: 'IDEMPOTENCY_CONFLICT',
    message: 'Fork request parameters changed',
  });
  const reinstalled = { ...caller, installationId: 'next' };
  const request = { responseId, clientRequestId: 'copy' };
  await expect(
    chat.asUser(() => forks.forkFromResponse(reinstalled, request)),
  ).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  expect(await fork({ state: 'other', clientRequestId: 'second' })).toMatchObject({
    state: 'other',
  });
  const stranger = { ...caller, appId: 'com.example.other' };
  const foreign = { responseId, clientRequestId: 'foreign' };
  await expect(chat.asUser(() => forks.forkFromResponse(stranger, foreign))).rejects.toMatchObject({
    code: 'RESPONSE_NOT_FOUND',
  });
});

test('a copy that the user makes belongs to the application too, unless that is gone', async () => {
  let isInstalled = true;
  const { chat, databases, chatForks, sessions, caller, target } = await openAnsweredTask(
    () => isInstalled,
  );
  const modes: PermissionMode[] = [];
  chat.extensions.policies.register((policy) => {
    modes.push(getTurnMode(policy, 'full_access'));
    return policy;
  });
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const { chatId, subChatId } = target;
  const [, answer] = chat.asUser(() => getAllMessagesBySubChat(subChatId));
  const fork = () =>
    chat.asUser(() => chatForks.forkChatFromMessage({ chatId, subChatId, messageId: answer!.id }));
  const copy = await fork();
  const findSession = (id: string) => chat.asUser(() => sessions.findBySubChat(id)?.session);
  expect(findSession(copy.subChats[0]!.id)).toMatchObject({ createdBy: { appId } });
  expect(chat.asUser(() => sessions.list(caller)).data).toHaveLength(2);

  const forkWithoutApplication = async (): Promise<void> => {
    const plain = await fork();
    expect(findSession(plain.subChats[0]!.id)).toBeUndefined();
    expect(chat.asUser(() => getChatRecord(plain.id))?.deletedAt).toBeNull();
    // What the application has written is still there.
    const conversation = { chatId: plain.id, subChatId: plain.subChats[0]!.id };
    const { outcome } = await chat.asUser(() =>
      chat.submitter.submit({ ...conversation, source: 'desktop', prompt: 'Go on' }),
    );
    await outcome;
    expect(modes.splice(0)).toEqual(['request_approval']);
  };
  // The user may have kept its data.
  isInstalled = false;
  await forkWithoutApplication();
  isInstalled = true;
  databases.remove(appId);
  await forkWithoutApplication();
});
