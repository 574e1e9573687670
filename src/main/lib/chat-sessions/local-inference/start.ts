import { getSessionModelRouteService } from '#main/lib/agent-engines/engines.ts';
import { getLocalInferenceProduct } from '#main/lib/agent-engines/local-inference/exposure/start.ts';
import { getLocalModelRuntime } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import { getLocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getChatSessions } from '../chat-sessions.ts';
import {
  createLocalModelScope,
  releaseLocalModelOf,
  releaseOnRemoval,
} from './local-model-turns.ts';

/** Lets conversations run on the model of this device, one at a time, until disposed. */
export function startLocalModelTurns(): Dispose {
  const scope = createLocalModelScope({
    sessions: getLocalModelSessions(),
    runtime: getLocalModelRuntime(),
    routes: getSessionModelRouteService(),
    loadProduct: getLocalInferenceProduct,
  });
  return getChatSessions().extensions.scopes.register(scope);
}

export function releaseLocalModelOfRemovedChats(): Dispose {
  return releaseOnRemoval(getReleaseDeps(), createCategoryLogger('LocalModel'));
}

/** Frees the model that chats held when they were put away, and says which conversations still hold it. */
export async function endLocalModelSessionsOf(
  chatIds: readonly string[],
): Promise<{ localModelEndPending: string[] }> {
  return { localModelEndPending: await releaseLocalModelOf(chatIds, getReleaseDeps()) };
}

function getReleaseDeps(): Parameters<typeof releaseOnRemoval>[0] {
  return { sessions: getLocalModelSessions(), loadProduct: getLocalInferenceProduct };
}
