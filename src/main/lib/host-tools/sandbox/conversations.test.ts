import { expect, test } from 'vitest';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { createTestTurn } from '#main/lib/permissions/test/test-permissions.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { SandboxConversations } from './conversations.ts';

test.each([
  ['guest', 'a protected place', 'These are keys', undefined],
  ['guest', 'an ordinary place', undefined, 'source'],
  ['owner', 'a protected place', 'These are keys', 'source'],
] as const)(
  'in a chat app, the %s is asked about %s there or in the window',
  (requester, _place, warning, answeredBy) =>
    runWithTestIdentity(async () => {
      openTestDatabase();
      const conversations = new SandboxConversations();
      const approvals = { answeredBy: 'source' } as const;
      const policy = { ...DEFAULT_TURN_POLICY, requester, approvals };
      const turn = createTestTurn({ source: 'im', policy });
      conversations.noteTurn(turn);
      const { subChatId } = turn;
      const description = { title: 'Read .ssh?', subject: '/home/user/.ssh', warning };
      const question = { subChatId, toolName: 'SandboxFileAccess', input: {}, description };
      const withdrawal = new AbortController();
      const answer = conversations.ask(question, withdrawal.signal);
      await expect.poll(() => runtimeInteractionCoordinator.snapshot()).toHaveLength(1);
      const [asked] = runtimeInteractionCoordinator.snapshot();
      withdrawal.abort();
      expect((await answer).approved).toBe(false);
      expect(asked!.answeredBy).toBe(answeredBy);
    }),
);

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
