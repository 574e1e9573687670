import { MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID } from '../model-connections/model-connection.ts';

interface OpenCodeModelRoute {
  providerID: string;
  modelID: string;
  baseURL: string;
}

/** Returns the routes for OpenCode's token budget and image upload, where those apply. */
export function resolveOpenCodeModelCapabilities(turn: {
  engineId: string;
  /** The engine's environment. */
  config: Readonly<Record<string, string | undefined>>;
  strategyId: string;
  nativeImageInput: boolean;
}): { budgetRoute?: OpenCodeModelRoute; uploadRoute?: OpenCodeModelRoute } {
  const {
    OPENCODE_PROVIDER_NAME: providerID,
    OPENCODE_MODEL: modelID,
    OPENCODE_PROVIDER_BASE_URL: baseURL,
  } = turn.config;
  if (turn.engineId !== 'opencode' || !providerID || !modelID || !baseURL) return {};
  const route = { providerID, modelID, baseURL };
  return {
    ...(turn.strategyId === MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID && { budgetRoute: route }),
    ...(turn.nativeImageInput && { uploadRoute: route }),
  };
}

/** Names the model behind OpenCode's MCP calls, but only if the session is known to have used no other. */
export function resolveOpenCodeUpstreamMcpModelAttribution({
  projection,
  expectedModel,
  attribution: { modelValue, modelSafetyTag },
}: {
  projection: { hasMixedModels?: boolean; model?: string } | undefined;
  expectedModel: string;
  attribution: { modelValue: string; modelSafetyTag?: string };
}): Readonly<{ model: string; safetyTag?: string }> | null {
  const isCertain = projection?.hasMixedModels === false && projection.model === expectedModel;
  if (!isCertain || !modelValue.trim()) return null;
  return Object.freeze({ model: modelValue, ...(modelSafetyTag && { safetyTag: modelSafetyTag }) });
}
