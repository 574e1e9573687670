import type { ModelSettings } from '#platform/agent-sdk/options.ts';
import { modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import type { ReasoningEffort } from '#shared/models/session-route.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';

const thinkingBudgets: Record<ReasoningEffort, number> = {
  low: 4096,
  medium: 12_288,
  high: 32_768,
};

/** Thinking counts as output, so half of the limit is kept for the answer. */
export function toThinkingBudget(
  effort: ReasoningEffort | undefined,
  maxOutputTokens: number,
): number | undefined {
  return effort && Math.min(thinkingBudgets[effort], Math.floor(maxOutputTokens / 2));
}

export function toModelSettings({
  route,
  thinking,
  supportsImages,
  ownKey,
}: SessionRoute): ModelSettings {
  const { contextWindow = 0, maxOutputTokens = 0 } = route.limits;
  return {
    id: route.modelId,
    format: modelApiFormatSchema.safeParse(route.apiProtocol).data,
    ownKey,
    reasoningEffort: thinking?.effort ?? undefined,
    contextWindow,
    maxOutputTokens,
    readsImages: supportsImages,
    thinkingBudget: toThinkingBudget(thinking?.effort ?? undefined, maxOutputTokens),
  };
}
