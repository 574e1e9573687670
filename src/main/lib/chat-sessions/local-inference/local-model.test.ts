import { expect, onTestFinished, test } from 'vitest';
import { LocalModelRuntime } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import { LocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import {
  createLocalInferenceProductModelBridge,
  getLocalInferenceProductModelBridge,
  registerLocalInferenceProductModelBridge,
} from '#main/lib/agent-engines/model-connections/local-inference.ts';
import {
  readSessionModelExecutionRouteState,
  writeSessionRoute,
} from '#main/lib/agent-engines/session-routes/session-route-store.ts';
import { archiveChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestLifecycle } from '../lifecycle/test/test-lifecycle.ts';
import { createTestChat } from '../test/test-chat.ts';
import { continueOnNewerModel } from './continue-conversation.ts';
import {
  createLocalModelScope,
  releaseLocalModelOf,
  releaseOnRemoval,
} from './local-model-turns.ts';

/** A signed-in user with one answered conversation, and a computer whose server is never ready. */
async function createLocalChat() {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }]);
  const lifecycle = createTestLifecycle(chat);
  const device = { modelId: 'model-1', stops: 0 };
  const limits = { contextWindow: 8000, maxOutputTokens: 1000 };
  const offer = () => {
    const model = { ...limits, modelId: device.modelId, displayName: 'M', manifestVersion: '1' };
    return registerLocalInferenceProductModelBridge(
      createLocalInferenceProductModelBridge({
        model: { ...model, isReasoning: false },
        service: { getState: () => ({}), currentReadyEndpoint: () => undefined },
      }),
    );
  };
  let withdraw = offer();
  onTestFinished(() => withdraw());
  const product = {
    getModelId: () => device.modelId,
    getRuntimeSnapshot: () => ({ phase: 'failed' as const }),
    getState: () => ({ phase: 'failed' as const, selected: true, updatedAt: 0 }),
    restoreInstalledRuntime: async () => ({ phase: 'failed' as const }),
    dispose: async () => {},
  };
  const localModel = new LocalModelSessions({
    getProduct: () => product,
    getModelBridge: getLocalInferenceProductModelBridge,
    getStopSession: () => async () => void (device.stops += 1),
    log: silentLogger,
  });
  const runtime = new LocalModelRuntime({ getProduct: () => product, sessions: localModel });
  const scope = createLocalModelScope({
    sessions: localModel,
    runtime,
    routes: chat.routes,
    loadProduct: async () => {},
  });
  onTestFinished(chat.extensions.scopes.register(scope));
  onTestFinished(
    releaseOnRemoval({ sessions: localModel, loadProduct: async () => {} }, silentLogger),
  );

  const { chatId, subChatId } = await lifecycle.beginAndWait('first');
  const route = await chat.asUser(() => chat.routes.resolveNewRoute('local-inference'));
  chat.asUser(() => writeSessionRoute(subChatId, route, undefined));
  const installNewerModel = (): void => {
    withdraw();
    device.modelId = 'model-2';
    withdraw = offer();
  };
  return { ...chat, ...lifecycle, chatId, subChatId, device, localModel, installNewerModel };
}

test('a turn without a running server says so, and its task frees the model when it is archived', async () => {
  const chat = await createLocalChat();
  const { chatId, subChatId, device } = chat;
  await chat.submit('Only for the local model', { chatId, subChatId });
  await chat.sessions.getRunningTurn(subChatId)?.completion;
  const [, , , answer] = chat.asUser(() => getAllMessagesBySubChat(subChatId));
  expect(JSON.stringify(answer?.parts)).toContain('was not sent to a model on the internet');
  expect(chat.lastModelRequest()).not.toContain('Only for the local model');
  const put = { sessions: chat.localModel, loadProduct: async () => {} };
  chat.asUser(() => archiveChatsBatch([chatId]));
  expect(await chat.asUser(() => releaseLocalModelOf([chatId], put))).toEqual([]);
  expect(device.stops).toBe(1);
});

test('a conversation goes on in a new task on the newer model', async () => {
  const chat = await createLocalChat();
  const { asUser, subChatId, localModel: sessions, forks, routes } = chat;
  asUser(() => sessions.claimLocalModelSession(subChatId));
  const proceed = () => asUser(() => continueOnNewerModel(subChatId, { sessions, forks, routes }));
  await expect(proceed()).rejects.toThrow('LOCAL_MODEL_SESSION_CONTINUATION_UNAVAILABLE');
  chat.installNewerModel();
  const continued = await proceed();
  expect(chat.textsOf(continued.subChatId)).toEqual(['first', 'One.']);
  asUser(() => {
    expect(readSessionModelExecutionRouteState(continued.subChatId)).toMatchObject({
      sessionId: null,
      routes: { v2: { modelId: 'model-2', catalogSource: 'local-inference' } },
    });
    expect(sessions.readSnapshot(subChatId).state?.phase).toBe('ended');
    expect(sessions.claimLocalModelSession(continued.subChatId)).toBe(true);
  });
});
