import { assertEngineCompatible } from '#main/lib/agent-engines/admission/compatibility.ts';
import type {
  EngineId,
  EngineModelEndpoint,
} from '#main/lib/agent-engines/events/engine-session.ts';
import {
  buildHostModelConnection,
  resolveEngineModelProtocol,
} from '#main/lib/agent-engines/models/engine-model-connection.ts';
import type { ModelConnection } from '#main/lib/agent-engines/model-connections/model-connection.ts';
import type { SessionRoute } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import type { HookEventName } from '#platform/agent-sdk/hooks.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { executionEnvironmentOf } from '../environment/policy-environment.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

/** The harnesses that run as a child process. */
export const engineModeHarnesses = ['opencode', 'codex', 'vudivadaz', 'zid'] as const;

/** The host runs all of these itself, around the engine's prompts and tool calls. */
const implementedHookEvents: readonly HookEventName[] = [
  'SessionStart',
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'Stop',
  'SessionEnd',
];

/** Returns undefined for a route that runs on the in-process agent. */
export function buildEngineModeFromExecutionRoute({
  harness,
}: Pick<ModelExecutionRouteV2, 'harness'>): { engine: EngineId } | undefined {
  const engine = engineModeHarnesses.find((id) => id === harness);
  return engine && { engine };
}

/** Returns true for an engine that runs the host's sub-agents itself. */
export function takesSubAgents(engine: EngineId): boolean {
  return engine === 'vudivadaz';
}

/** Throws `HarnessSafetyAdmissionError` if the engine cannot honour the turn's policy. */
export function admitTurn(
  engine: EngineId,
  { mode, policy }: Pick<RunningTurn, 'mode' | 'policy'>,
  hookEvents: readonly string[],
): void {
  assertEngineCompatible(
    {
      engine,
      interactionMode: mode,
      requiredProfileHookEvents: hookEvents,
      implementedProfileHookEvents: implementedHookEvents,
      // A list of allowed tools denies every other one.
      disallowedTools: policy.allowedTools ? ['*'] : policy.disallowedTools,
      additionalSubAgents: takesSubAgents(engine) ? [] : Object.keys(policy.subAgents),
    },
    executionEnvironmentOf(policy),
  );
}

export function toEngineModelEndpoint(
  { route, thinking, supportsImages, ownKey }: SessionRoute,
  connection: ModelConnection,
): EngineModelEndpoint {
  const { modelId, limits } = route;
  const engineRoute = {
    engine: route.harness,
    model: modelId,
    modelProtocol: connection.protocol,
    modelProtocolResolution: 'fixed',
  } as const;
  const { baseUrl, apiKey, providerName } = buildHostModelConnection(engineRoute, connection);
  return {
    baseUrl,
    apiKey,
    providerName,
    apiProtocol: resolveEngineModelProtocol(engineRoute),
    modelId,
    contextWindow: limits.contextWindow,
    maxOutputTokens: limits.maxOutputTokens,
    supportsImages,
    isOwnKey: ownKey !== undefined,
    reasoningEffort: thinking?.effort ?? undefined,
    takeLastFailure: () => connection.takeLastFailure(),
    getAnswerNotes: () => connection.getAnswerNotes(),
  };
}
