import { expect, it, vi } from 'vitest';
import { messages } from '#main/lib/data/messages/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { taskEventBus } from '#main/lib/chat-sessions/task-event-bus.ts';
import { productionLogin } from '#shared/profile/manifest/browser-login-deployments.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { InterruptionTargets } from './interruption-targets.ts';
import { NativeFeedback } from './native-feedback.ts';
import { AuthTokenService } from '#main/auth/auth-token-service.ts';
import { silentLogger } from '#shared/logger.ts';

async function createNativeFeedback(environment = 'production') {
  const { manager, signInAs } = await signInTestAccount();
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const feedback = new NativeFeedback({
    accounts: manager,
    tokens: new AuthTokenService({ accounts: () => manager, log: silentLogger }),
    profile,
    getOwner: () => JSON.stringify(manager.getActiveIdentity()),
    getSessionApiBaseUrl: () => `${serviceOrigins.api}/`,
    getDeploymentEnvironment: () => environment,
    getDeviceId: () => 'device',
    getClientHeaders: (mode) => ({ 'X-Mode': mode }),
  });
  return { feedback, manager, signInAs };
}

it('authorises feedback on an old answer until another identity signs in', async () => {
  const { feedback, manager, signInAs } = await createNativeFeedback();
  let isWanted = true;
  const context = await feedback.captureNativeHistoricalFeedbackContext(() => {
    if (!isWanted) throw new Error('closed');
  });
  expect(context).toMatchObject({
    apiBaseUrl: productionLogin.origin,
    headers: {
      'X-Mode': 'standard',
      Authorization: `Bearer ${manager.getAccessToken()}`,
      'X-Nuvikwork-Controller-Device-Id': 'device',
      'X-Client-Source': 'desktop',
    },
  });
  context.assertCurrent();
  isWanted = false;
  expect(context.assertCurrent).toThrow('closed');
  isWanted = true;

  const reader = feedback.captureFeedbackReadOwner(() => isWanted);
  reader.assertCurrent();
  await signInAs('local-harbour');
  expect(context.signal.aborted).toBe(true);
  expect(context.assertCurrent).toThrow('Feedback context changed');
  expect(reader.assertOwner).toThrow('Feedback identity changed');
  context.release();
});

it('sends nothing without a token, or if somebody else signed in while it was refreshed', async () => {
  const { feedback, manager } = await createNativeFeedback('test');
  const identity = feedback.captureNativeIdentity();
  expect(identity.apiBaseUrl).toBe(`${serviceOrigins.api}/`);
  expect(() => feedback.createAuthorizedContext(identity, () => {}, undefined)).toThrow(
    'Feedback authentication is unavailable',
  );
  vi.spyOn(manager, 'getAccessTokenInfo').mockReturnValue(null);
  vi.spyOn(manager, 'ensureFreshAccessTokenInfo').mockImplementation(async () => {
    await manager.logout();
    return null;
  });
  await expect(feedback.captureNativeHistoricalFeedbackContext(() => {})).rejects.toThrow(
    'Feedback login changed',
  );
});

it('knows the turn that was cut off at the end of a conversation', async () => {
  openTestDatabase();
  const conversation = createTestConversation();
  const { subChatId } = conversation;
  let scope = testIdentityScope();
  const listeners = new Set<() => void>();
  const targets = new InterruptionTargets({
    accounts: {
      getLocalIdentityStatus: () => ({ scope }),
      onLocalIdentityStatusChanged: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
    getOwner: () => 'owner',
  });
  const seen: unknown[] = [];
  const observer = { next: (found: unknown) => seen.push(found), error: () => seen.push('ended') };
  const waiting = runWithTestIdentity(() => {
    targets.observeNativeInterruptionTargets(subChatId, observer);
    return targets.resolveNativeInterruptionTarget(subChatId);
  });
  expect(await waiting).toBeNull();

  const signOut = followTestIdentity(() => scope);
  const resolved = targets.resolveNativeInterruptionTarget(subChatId, true);
  getDatabase()
    .insert(messages)
    .values({
      ...conversation,
      messageId: 'm',
      sequence: 1,
      role: 'assistant',
      parts: '[]',
      metadata: JSON.stringify({ status: 'cancelled', requestSetId: 'root', sessionId: 's' }),
    })
    .run();
  taskEventBus.emit('task:cancelled', { subChatId });
  const target = { subChatId, messageId: 'm', sessionId: 's', turnId: 'root' };
  expect(await resolved).toEqual(target);
  expect(seen).toEqual([[], [target]]);
  scope = testIdentityScope('other');
  for (const listener of listeners) listener();
  expect(seen).toEqual([[], [target], 'ended']);
  signOut();
});
