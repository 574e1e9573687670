import { translate } from '#shared/locale/translate.ts';

/**
 * The one model there is, in every role that the application has for models. Its id tells the application
 * whose thinking is in a conversation; the gateway has it answer under any.
 */
export function modelCatalogue(connectedModel: string | undefined, language: string): object {
  const route = {
    modelId: connectedModel || 'practice',
    apiProtocol: 'anthropic',
    limits: { contextWindow: 200_000, maxInputTokens: 168_000, maxOutputTokens: 32_000 },
  };
  const model = {
    key: 'standard',
    enabled: true,
    order: 1,
    displayName: connectedModel || translate(language, 'practiceModel.name'),
    modelProvider: connectedModel ? 'custom' : 'practice',
    isVl: true,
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
    execution: { preferredHarness: 'dovri-cli', routes: { 'dovri-cli': route } },
  };
  const utilityRoutes = [
    { purpose: 'promotion-qualification', level: 'lite' },
    { purpose: 'media-read-image', level: 'standard' },
  ].map((role) => ({ ...role, modelKey: model.key, ...route }));
  return {
    catalogVersion: `1-${connectedModel ?? 'practice'}`,
    scenes: { nkwork: [model] },
    utilityRoutes,
    subtaskModelKeys: { default: model.key },
  };
}
