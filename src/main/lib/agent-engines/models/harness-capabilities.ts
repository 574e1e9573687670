import type {
  ModelApiProtocol,
  ModelExecutionHarness,
  ModelLimits,
} from '#shared/models/session-route.ts';
import type { CatalogModel } from './catalog-model.ts';
import type { PhysicalModelRoute } from './model-execution.ts';

interface HarnessCapabilities {
  /** The model APIs that the engine speaks. The model proxy translates nothing. */
  protocols: readonly ModelApiProtocol[];
  /** How the engine is told the size of the context window. */
  contextWindowTransport: 'sdk-option' | 'configuration-file';
  /** Applies to a model that states no output limit, where the engine cannot work without one. */
  defaultMaxOutputTokens?: number;
}

const configured = {
  contextWindowTransport: 'configuration-file',
  defaultMaxOutputTokens: 8192,
} as const;

const capabilities: Record<ModelExecutionHarness, HarnessCapabilities> = {
  'dovri-cli': {
    protocols: ['anthropic', 'openai', 'openai_responses'],
    contextWindowTransport: 'sdk-option',
  },
  vudivadaz: { protocols: ['anthropic', 'openai'], ...configured },
  opencode: {
    protocols: ['anthropic', 'openai', 'openai_responses', 'gemini-generate-content'],
    ...configured,
  },
  codex: { protocols: ['openai_responses'], ...configured },
  zid: { protocols: ['anthropic', 'openai'], ...configured },
};

export function requireHarnessCapabilities(harness: ModelExecutionHarness): HarnessCapabilities {
  return capabilities[harness];
}

export function applyManagedRouteLimitDefaults(
  harness: ModelExecutionHarness,
  limits: ModelLimits,
): { limits: ModelLimits; maxOutputFallbackApplied: boolean } {
  const { defaultMaxOutputTokens: maxOutputTokens } = requireHarnessCapabilities(harness);
  if (limits.maxOutputTokens || !maxOutputTokens)
    return { limits, maxOutputFallbackApplied: false };
  return { limits: { ...limits, maxOutputTokens }, maxOutputFallbackApplied: true };
}

interface EffectiveModelLimits extends ModelLimits {
  source:
    | 'desktop-compatibility'
    | 'route-limits'
    | 'legacy-context-config'
    | 'catalog-default'
    | 'harness-managed';
  application: HarnessCapabilities['contextWindowTransport'];
}

/** Returns each limit from the route, else from the model, else from the engine's defaults. */
export function resolveModelLimits(
  { capabilities: model }: Pick<CatalogModel, 'capabilities'>,
  route: Pick<PhysicalModelRoute, 'limits'>,
  harness: ModelExecutionHarness,
): EffectiveModelLimits {
  const known: ModelLimits = {};
  for (const name of ['contextWindow', 'maxInputTokens', 'maxOutputTokens'] as const) {
    const tokens = route.limits?.[name] ?? model[name];
    if (tokens) known[name] = tokens;
  }
  const { limits, maxOutputFallbackApplied } = applyManagedRouteLimitDefaults(harness, known);
  const findSource = (): EffectiveModelLimits['source'] => {
    if (maxOutputFallbackApplied) return 'desktop-compatibility';
    if (route.limits) return 'route-limits';
    if (Object.keys(known).length === 0) return 'harness-managed';
    return model.contextConfig ? 'legacy-context-config' : 'catalog-default';
  };
  const application = requireHarnessCapabilities(harness).contextWindowTransport;
  return { ...limits, source: findSource(), application };
}
