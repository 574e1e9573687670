import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { buildLocalFileAttachmentPath } from '#main/lib/files/attachments/attachment-path.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { createTestTurn } from '#main/lib/permissions/test/test-permissions.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getPathAccess } from '../shell/sandbox-policy.ts';
import { SandboxConversations, sandboxConversations } from './conversations.ts';
import { getSandbox } from './sandbox.ts';

beforeAll(() => {
  AppProfile.bootstrap(profileDefinition);
  const [userData, sdkRoot] = ['data', 'sdk'].map((name) =>
    mkdtempSync(path.join(tmpdir(), `${name}-`)),
  ) as [string, string];
  installIdentityStartupRoots({ userData, sdkRoot }, { userData, sdkRoot });
  return () => [userData, sdkRoot].forEach((folder) => rmSync(folder, { recursive: true }));
});

test.each([
  ['guest', 'SandboxFileAccess', undefined],
  ['guest', 'SandboxNetworkAccess', 'source'],
  ['owner', 'SandboxFileAccess', 'source'],
] as const)(
  'in a chat app, the %s is asked about %s there or in the window',
  (requester, toolName, answeredBy) =>
    runWithTestIdentity(async () => {
      openTestDatabase();
      const conversations = new SandboxConversations();
      const approvals = { answeredBy: 'source' } as const;
      const policy = { ...DEFAULT_TURN_POLICY, requester, approvals };
      const turn = createTestTurn({ source: 'im', policy });
      conversations.noteTurn(turn);
      const { subChatId } = turn;
      const description = { title: 'Read notes?', subject: '/home/user/notes' };
      const question = { subChatId, toolName, input: {}, description };
      const withdrawal = new AbortController();
      const answer = conversations.ask(question, withdrawal.signal);
      await expect.poll(() => runtimeInteractionCoordinator.snapshot()).toHaveLength(1);
      const [asked] = runtimeInteractionCoordinator.snapshot();
      withdrawal.abort();
      expect((await answer).approved).toBe(false);
      expect(asked!.answeredBy).toBe(answeredBy);
    }),
);

test("guests and applications do not see the owner's documents in the sandbox", () =>
  runWithTestIdentity(() => {
    openTestDatabase();
    const getAccess = (more: Partial<TurnPolicy>): string => {
      const turn = createTestTurn({ policy: { ...DEFAULT_TURN_POLICY, ...more } });
      sandboxConversations.noteTurn(turn);
      onTestFinished(() => sandboxConversations.clear(turn.subChatId));
      const policy = getSandbox().getPolicy(turn.subChatId, temporaryDirectory());
      return getPathAccess(policy, path.join(homedir(), 'Documents/pay.csv'));
    };
    expect(getAccess({})).toBe('readonly');
    expect(getAccess({ requester: 'guest' })).toBe('none');
    // The application reads the answers, also when the user asks.
    const application = { appId: 'clock', sessionId: '1', serverName: 'clock' };
    expect(getAccess({ application })).toBe('none');
  }));

test.each([
  [
    'what a connector has written',
    sandboxConversations.noteConnectorFile.bind(sandboxConversations),
  ],
  ['the skills', activeSkillDirectoryStore.activate.bind(activeSkillDirectoryStore)],
] as const)("a guest's commands do not see %s of the owner's turns", (_, open) =>
  runWithTestIdentity(() => {
    openTestDatabase();
    const folder = temporaryDirectory();
    const file = path.join(folder, 'pay.csv');
    writeFileSync(file, '');
    const turn = createTestTurn();
    const { subChatId, policy } = turn;
    const getAccess = (requester: TurnPolicy['requester']): string => {
      sandboxConversations.noteTurn({ ...turn, policy: { ...policy, requester } });
      return getPathAccess(getSandbox().getPolicy(subChatId, temporaryDirectory()), file);
    };
    onTestFinished(() => sandboxConversations.clear(subChatId));
    getAccess('owner');
    open(subChatId, file);
    const accesses = (['owner', 'guest', 'owner'] as const).map(getAccess);
    expect(accesses).toEqual(['readonly', 'none', 'readonly']);
  }),
);

test('the sandbox shows the attached files of temporary folders, and not what links lead to', () =>
  runWithTestIdentity(() => {
    openTestDatabase();
    const conversation = createTestConversation();
    const folder = temporaryDirectory();
    const [file, other, link] = ['offer.docx', 'key.txt', 'link.docx'].map((name) =>
      path.join(folder, name),
    ) as [string, string, string];
    for (const each of [file, other]) writeFileSync(each, '');
    symlinkSync(other, link);
    const { subChatId } = conversation;
    const parts = [file, link].map((filePath, partIndex) => {
      const place = { messageId: 'm', partIndex, referenceIndex: 0, sourceId: 'a'.repeat(64) };
      const resourcePath = buildLocalFileAttachmentPath({ subChatId, ...place });
      return { type: 'data-file' as const, data: { filePath, resourcePath } };
    });
    appendMessage({ ...conversation, message: { id: 'm', role: 'user', parts } });
    onTestFinished(() => sandboxConversations.clear(subChatId));
    const listAttached = (requester: TurnPolicy['requester']) => {
      const policy = { ...DEFAULT_TURN_POLICY, requester };
      sandboxConversations.noteTurn(createTestTurn({ ...conversation, policy }));
      return sandboxConversations.readFolders(subChatId, temporaryDirectory()).attachedFiles;
    };
    expect([listAttached('owner'), listAttached('guest')]).toEqual([[file], [file]]);
    // The owner has attached it in the window, where the people of the chat app see nothing.
    getDatabase().update(chats).set({ chatType: 'im' }).run();
    expect([listAttached('owner'), listAttached('guest')]).toEqual([[file], []]);
  }));

test("a background command of the owner's asks the owner, whoever has written since", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const conversations = new SandboxConversations();
    const ownersTurn = createTestTurn();
    const { subChatId } = ownersTurn;
    conversations.noteTurn(ownersTurn);
    const ask = conversations.captureAsk(subChatId);
    const approvals = { answeredBy: 'source' } as const;
    const policy = { ...DEFAULT_TURN_POLICY, requester: 'guest', approvals } as const;
    conversations.noteTurn({ ...ownersTurn, policy });
    const description = { title: 'Open a.example?', subject: 'curl a.example' };
    const question = { subChatId, toolName: 'SandboxNetworkAccess', input: {}, description };
    const answer = ask(question, new AbortController().signal);
    await expect.poll(() => runtimeInteractionCoordinator.snapshot()).toHaveLength(1);
    const [asked] = runtimeInteractionCoordinator.snapshot();
    expect(asked!.answeredBy).toBeUndefined();
    const approval = { approved: true, scope: 'task' } as const;
    runtimeInteractionCoordinator.respond({ interactionId: asked!.interactionKey, ...approval });
    // The guest's commands must not use what the owner has approved.
    expect(await answer).toMatchObject({ approved: true, scope: 'once' });
  }));

test('a scheduled run to which the user has agreed full access has it in the sandbox, too', () =>
  runWithTestIdentity(() => {
    openTestDatabase();
    const conversations = new SandboxConversations();
    const approvals = { answeredBy: 'window', agreedAccess: 'full' } as const;
    const turn = createTestTurn({ source: 'cron', policy: { ...DEFAULT_TURN_POLICY, approvals } });
    conversations.noteTurn(turn);
    expect(conversations.hasFullAccess(turn.subChatId)).toBe(true);
    conversations.noteTurn(createTestTurn());
    expect(conversations.hasFullAccess(turn.subChatId)).toBe(false);
  }));
