import { expect, it } from 'vitest';
import { AuthTokenService } from '#main/auth/auth-token-service.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { InterruptionTargets } from '../timeline/interruption-targets.ts';
import { NativeFeedback } from '../timeline/native-feedback.ts';
import { AnswerFeedback } from './answer-feedback.ts';

async function openFeedback() {
  const { backend, manager } = await signInTestAccount();
  openTestDatabase();
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const getOwner = () => 'owner';
  const feedback = new AnswerFeedback({
    native: new NativeFeedback({
      accounts: manager,
      tokens: new AuthTokenService({ accounts: () => manager, log: silentLogger }),
      profile,
      getOwner,
      getSessionApiBaseUrl: () => serviceOrigins.api,
      getDeploymentEnvironment: () => 'production',
      getDeviceId: () => null,
      getClientHeaders: () => ({}),
    }),
    interruptions: new InterruptionTargets({ accounts: manager, getOwner }),
    fetch: backend.fetch,
  });
  const scope = captureLocalIdentityScope();
  const conversation = createTestConversation({ identityKey: scope.identityKey });
  const answer = (id: string, metadata: object, place = conversation) => {
    const all = { source: 'sdk-projection', assistantMessageId: id, requestSetId: id, ...metadata };
    const message = { id, role: 'assistant' as const, parts: [], metadata: all };
    saveMessage({ ...place, message });
    return { ...place, messageId: id };
  };
  return { feedback, backend, scope, answer };
}

it('stores the opinion of an answer once, and shows one that was changed elsewhere', async () => {
  const { feedback, scope, answer, backend } = await openFeedback();
  await runWithChatIdentityScope(scope, async () => {
    const done = answer('done', { status: 'completed', sessionId: 's' });
    const like = { attitude: 'like' as const, expectedRevision: 0, requestId: 'r1' };
    expect(await feedback.read(done)).toMatchObject({ attitude: 'none', revision: 0 });
    const liked = { attitude: 'like', reasonOptionIds: [], comment: '', revision: 1 };
    expect(await feedback.write(done, like)).toEqual({ isSaved: true, view: liked });
    expect(await feedback.write(done, like)).toEqual({ isSaved: true, view: liked });
    const late = { comment: 'Good', expectedRevision: 0, requestId: 'r2' };
    expect(await feedback.write(done, late)).toEqual({ isSaved: false, view: liked });
    expect(await feedback.read(done)).toEqual(liked);
    expect(getMessageById(done.subChatId, 'done')?.metadata).toMatchObject({
      feedbackReportedTarget: { sessionId: 's', turnId: 'done' },
    });
    expect(await feedback.readForm(done)).toMatchObject({ templateKey: 'turn_comment' });

    const again = { attitude: 'dislike' as const, expectedRevision: 1, requestId: 'r3' };
    const disliked = { ...liked, attitude: 'dislike', revision: 2 };
    expect(await feedback.write(done, again)).toEqual({ isSaved: true, view: disliked });
    const file = { ...done, artifact: '/work/report.md' };
    const wrong = { ...late, comment: 'Too long' };
    expect(await feedback.write(file, wrong)).toMatchObject({ isSaved: true });
    expect(await feedback.read(file)).toMatchObject({ attitude: 'none', comment: 'Too long' });
    const good = { attitude: 'like' as const, expectedRevision: 1, requestId: 'r4' };
    expect(await feedback.write(file, good)).toMatchObject({ view: { ...liked, revision: 2 } });
    expect(await feedback.read(done)).toEqual(disliked);
    expect(await feedback.read({ sessionId: 's', turnId: 'done' })).toEqual(disliked);
    const fork = {
      depth: 1,
      rootChatId: done.chatId,
      sourceChatId: done.chatId,
      sourceChatName: null,
      sourceSubChatId: done.subChatId,
      sourceMessageId: 'done',
    };
    const { identityKey } = scope;
    const copy = createTestConversation({ identityKey, ext: JSON.stringify({ fork }) });
    const copied = { status: 'completed', forkFeedbackSourceMessageId: 'done' };
    expect(await feedback.read(answer('done', copied, copy))).toEqual(disliked);

    backend.faultInjector.arrange([{ path: '/api/v1/answer-feedback/s/done', status: 500 }]);
    await expect(feedback.read(done)).rejects.toThrow('ANSWER_FEEDBACK_FAILED');
  });
});

it('takes feedback on an answer that was cut off, but not on one that is running', async () => {
  const { feedback, scope, answer } = await openFeedback();
  await runWithChatIdentityScope(scope, async () => {
    const running = answer('running', { status: 'streaming' });
    const patch = { attitude: 'like' as const, expectedRevision: 0, requestId: 'r' };
    expect(await feedback.read(running)).toBeNull();
    await expect(feedback.write(running, patch)).rejects.toThrow('ANSWER_FEEDBACK_UNAVAILABLE');
  });
  await runWithChatIdentityScope(scope, async () => {
    const cut = answer('cut', { status: 'cancelled', sessionId: 's' });
    const comment = { comment: 'It stopped', expectedRevision: 0, requestId: 'r' };
    expect(await feedback.write(cut, comment)).toMatchObject({ isSaved: true });
    expect(await feedback.read(cut)).toMatchObject({ comment: 'It stopped' });
  });
});
