import type { InProcessLocalModelProxy } from '../model-proxy/model-proxy.ts';
import { createLocalInferenceModelConnectionStrategy } from '../model-connections/local-inference.ts';
import {
  GEMINI_GENERATE_CONTENT_PROTOCOL,
  LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID,
  MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID,
  type ModelConnectionRequest,
  type ModelConnectionStrategy,
  type RuntimeModelConnectionService,
} from '../model-connections/model-connection.ts';

type ModelProxy = Pick<
  InProcessLocalModelProxy,
  'openRoute' | 'closeRoute' | 'takeLastFailure' | 'getAnswerNotes' | 'close'
> &
  Partial<Pick<InProcessLocalModelProxy, 'cancelPendingStart'>>;

/** Connects engines to the model on this device directly, and to any other through the proxy. */
export function createRuntimeModelConnectionService(deps: {
  modelProxy: ModelProxy;
  localInferenceStrategy?: ModelConnectionStrategy;
}): RuntimeModelConnectionService {
  const {
    modelProxy,
    localInferenceStrategy: local = createLocalInferenceModelConnectionStrategy(),
  } = deps;
  const managed = createManagedMaasModelConnectionStrategy(modelProxy);
  return {
    open(request) {
      const isLocal = request.providerStrategyId === LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID;
      return (isLocal ? local : managed).open(request);
    },
    cancelPendingOpen: (error) => modelProxy.cancelPendingStart?.(error),
    async close() {
      await Promise.all([managed.close(), local.close()]);
    },
  };
}

function createManagedMaasModelConnectionStrategy(modelProxy: ModelProxy): ModelConnectionStrategy {
  const id = MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID;
  return {
    id,
    async open(request) {
      const { runtimeScopeId, sessionId, ownKeyModelKey, modelProtocol: protocol } = request;
      const { routeId, baseUrl, apiKey } = await modelProxy.openRoute({
        runtimeScopeId,
        sessionId,
        ownKeyModelKey,
        keepsLocalKey: request.keepsLocalKey,
        geminiNative: protocol === GEMINI_GENERATE_CONTENT_PROTOCOL,
        contextPolicy: toContextPolicy(request),
      });
      let isCurrent = true;
      return Object.freeze({
        strategyId: id,
        protocol,
        baseUrl,
        invocationTarget: baseUrl,
        apiKey,
        generation: `${id}:${routeId}`,
        isCurrent: () => isCurrent,
        takeLastFailure: () => modelProxy.takeLastFailure(routeId),
        getAnswerNotes: () => modelProxy.getAnswerNotes(routeId),
        release() {
          if (isCurrent) modelProxy.closeRoute(routeId);
          isCurrent = false;
        },
      });
    },
    close: () => modelProxy.close(),
  };
}

function toContextPolicy(request: ModelConnectionRequest) {
  const { modelProtocol, modelId, modelLimits: limits } = request;
  const { getModelRequestContext: getRequestContext, onModelContextPressure: onPressure } = request;
  if (modelProtocol !== 'openai-chat' || !modelId || !limits || !getRequestContext)
    return undefined;
  return { modelId, limits, onPressure, getRequestContext };
}
