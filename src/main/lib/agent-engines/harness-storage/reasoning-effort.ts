const HOST_REASONING_EFFORT_LEVEL = 'high';

export interface ReasoningEffortPlan {
  requestedLevel: string;
  supported: boolean;
  behavior: 'unsupported' | 'inherit' | 'tiered' | 'thinking-toggle';
  /** The place in the engine's configuration that takes the value. */
  field?: string;
  value?: string;
  source?: string;
}

const managedFields: Partial<Record<string, string>> = {
  opencode: 'provider.models.managedReasoningEffort',
  vudivadaz: 'generationConfig.managedReasoningEffort',
};

/** Returns how an engine is told how hard its model should think. */
export function resolveHarnessReasoningEffort(
  engine: string,
  model: string,
  managedEffort?: { effort: string; source: string },
  catalogEffort?: string,
): ReasoningEffortPlan {
  if (engine === 'zid') {
    return {
      requestedLevel: HOST_REASONING_EFFORT_LEVEL,
      supported: false,
      behavior: 'unsupported',
    };
  }
  if (engine === 'dovri-cli' || catalogEffort === 'inherit') {
    return { requestedLevel: 'inherit', supported: true, behavior: 'inherit' };
  }
  const field = managedFields[engine];
  if (managedEffort && field) {
    return { ...tiered(field, managedEffort.effort), source: managedEffort.source };
  }
  if (engine === 'codex' && catalogEffort) {
    return { ...tiered('model_reasoning_effort', catalogEffort), source: 'catalog' };
  }
  return resolveSupportedHarnessReasoningEffort(engine, model);
}

function resolveSupportedHarnessReasoningEffort(
  engine: string,
  model: string,
): ReasoningEffortPlan {
  if (engine === 'opencode') return tiered('agent.variant', HOST_REASONING_EFFORT_LEVEL);
  if (engine === 'codex') return tiered('model_reasoning_effort', HOST_REASONING_EFFORT_LEVEL);
  const id = model.trim().toLowerCase();
  return {
    ...tiered('model.reasoningEffort', HOST_REASONING_EFFORT_LEVEL),
    ...(/^nuvik3\.8-max(?:$|[-_].)/.test(id) && { value: 'xhigh' }),
    ...(id.startsWith('nuvik3.7') && { behavior: 'thinking-toggle' }),
  };
}

function tiered(field: string, value: string): ReasoningEffortPlan {
  return { requestedLevel: value, supported: true, behavior: 'tiered', field, value };
}
