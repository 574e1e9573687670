import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { ExecutionEnvironment } from './compatibility.ts';

export const TURN_SAFETY_INTERNAL_HEADERS = {
  executionEnvironment: 'x-internal-execution-env',
  planSignature: 'x-internal-safety-plan',
};

interface TurnSafetyPlan {
  executionEnvironment: ExecutionEnvironment;
  requiredHostToolHookIds: readonly string[];
  implementedHostToolHookIds: readonly string[];
  signature: string;
}

interface SafetyPlanInput {
  executionEnvironment: ExecutionEnvironment;
  deniedToolNames: readonly string[];
  requiredHostToolHookIds?: readonly string[];
  resolveRequiredHookIds?: (environment: ExecutionEnvironment) => readonly string[];
  workspaceHostToolHookIds?: readonly string[];
  projectPreviousHostEnvironment?: boolean;
}

interface TurnSafetyPlans {
  current: TurnSafetyPlan;
  previousHost?: { location: ExecutionEnvironment; safetyPlan: TurnSafetyPlan };
}

/** Returns the turn's plan and, on request, the plan that it would have had in the other host environment. */
export function resolveTurnSafetyPlans(input: SafetyPlanInput): TurnSafetyPlans {
  const { executionEnvironment } = input;
  const current = planFor(executionEnvironment, input);
  if (!input.projectPreviousHostEnvironment || executionEnvironment === 'vm') return { current };
  const location = executionEnvironment === 'local' ? 'vzx' : 'local';
  const safetyPlan = planFor(location, input);
  const isComplete =
    safetyPlan.requiredHostToolHookIds.length === safetyPlan.implementedHostToolHookIds.length;
  return isComplete ? { current, previousHost: { location, safetyPlan } } : { current };
}

function planFor(environment: ExecutionEnvironment, input: SafetyPlanInput): TurnSafetyPlan {
  const { requiredHostToolHookIds = [], workspaceHostToolHookIds = [], deniedToolNames } = input;
  const plan = {
    executionEnvironment: environment,
    requiredHostToolHookIds: [
      ...requiredHostToolHookIds,
      ...(input.resolveRequiredHookIds?.(environment) ?? []),
    ],
    implementedHostToolHookIds: environment === 'vm' ? workspaceHostToolHookIds : [],
  };
  return { ...plan, signature: canonicalJsonDigest([plan, deniedToolNames.toSorted()]) };
}
