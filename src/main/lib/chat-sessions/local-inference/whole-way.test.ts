import { expect, onTestFinished, test } from 'vitest';
import { registerLocalInferenceProductService } from '#main/lib/agent-engines/local-inference/product.ts';
import { getLocalModelRuntime } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import { getLocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import {
  openTestProduct,
  publishTestModel,
} from '#main/lib/agent-engines/local-inference/test/test-product.ts';
import {
  readSessionModelExecutionRouteState,
  writeSessionRoute,
} from '#main/lib/agent-engines/session-routes/session-route-store.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createEngineChat } from '../engine-turns/test/engine-chat.ts';
import { createLocalModelScope } from './local-model-turns.ts';

test('answers a turn with the model that the user has installed on this device', async (context) => {
  const chat = await createEngineChat('opencode', context);
  const product = await openTestProduct(temporaryDirectory());
  await product.setModelSource(await publishTestModel());
  expect(await product.run()).toBe(true);
  await product.stop();
  const stopSession = () => product.stop();
  onTestFinished(registerLocalInferenceProductService(product, { stopSession }));
  const scope = createLocalModelScope({
    sessions: getLocalModelSessions(),
    runtime: getLocalModelRuntime(),
    routes: chat.routes,
    loadProduct: async () => product,
  });
  onTestFinished(chat.extensions.scopes.register(scope));

  // The engine has a session with another model, so the new one is in force only from the next turn on.
  chat.arrange([{ text: 'From elsewhere' }]);
  await chat.ask('Hi');
  await chat.asUser(async () => {
    const { v2 } = readSessionModelExecutionRouteState('sub-chat')!.routes;
    writeSessionRoute('sub-chat', { ...v2!, harness: 'opencode' }, undefined);
    const targetModeKey = 'local-inference';
    await chat.routes.switchModel({ subChatId: 'sub-chat', targetModeKey });
  });
  await chat.ask('Only for this computer');
  expect(chat.lastAnswer().parts).toMatchObject([{ text: 'Hello' }]);
  expect(product.getRuntimeSnapshot()).toEqual({ phase: 'ready' });
  // Neither the turn nor the task's title may go to a model elsewhere.
  const { received } = chat.account.backend.faultInjector;
  expect(JSON.stringify(received)).not.toContain('Only for this computer');

  await chat.asUser(() => getLocalModelSessions().endLocalModelSession('sub-chat'));
  expect(product.getRuntimeSnapshot()).toEqual({ phase: 'stopped' });
}, 120_000);
