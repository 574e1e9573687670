import { practiceModelId } from '#shared/agent-services.ts';
import { translate } from '#shared/locale/translate.ts';
import { type ModelServer, defaultContextWindow } from './model-server.ts';

/** Returns what an agent must know about the connected model, or about the practice model. */
export function describeModel(server: ModelServer | undefined) {
  const { model, contextWindow = defaultContextWindow, hasVision = true } = server ?? {};
  const maxOutputTokens = Math.min(32_000, Math.floor(contextWindow / 4));
  return { modelId: model || practiceModelId, contextWindow, maxOutputTokens, hasVision };
}

/**
 * Returns a catalogue with one model in every role. The application uses the model id to tell whose thinking a
 * conversation holds; the gateway itself accepts any id.
 */
export function modelCatalogue(server: ModelServer | undefined, language: string): object {
  const { model: connectedModel } = server ?? {};
  const { modelId, contextWindow, maxOutputTokens, hasVision } = describeModel(server);
  const route = {
    modelId,
    apiProtocol: 'anthropic',
    limits: { contextWindow, maxInputTokens: contextWindow - maxOutputTokens, maxOutputTokens },
  };
  const model = {
    key: 'standard',
    enabled: true,
    order: 1,
    displayName: connectedModel || translate(language, 'practiceModel.name'),
    modelProvider: connectedModel ? 'custom' : 'practice',
    isVl: hasVision,
    isReasoning: true,
    availableContextWindows: [route.limits.contextWindow],
    thinkingPolicy: {
      defaultLevel: 'medium',
      levels: {
        off: { effort: 'none' },
        low: { effort: 'low' },
        medium: { effort: 'medium' },
        high: { effort: 'high' },
      },
    },
    // The local gateway charges nothing.
    priceFactor: 0,
    execution: {
      preferredHarness: 'dovri-cli',
      routes: {
        'dovri-cli': route,
        vudivadaz: route,
        opencode: route,
        // Requests for a connected server are forwarded as they are, and it speaks only Messages.
        ...(!server && { codex: { ...route, apiProtocol: 'openai_responses' } }),
      },
    },
  };
  const utilityRoutes = [
    { purpose: 'promotion-qualification', level: 'lite' },
    ...(hasVision ? [{ purpose: 'media-read-image', level: 'standard' }] : []),
  ].map((role) => ({ ...role, modelKey: model.key, ...route }));
  return {
    catalogVersion: server ? `1-${server.model}-${contextWindow}-${hasVision}` : '1-practice',
    scenes: { nkwork: [model] },
    utilityRoutes,
    subtaskModelKeys: { default: model.key },
  };
}
