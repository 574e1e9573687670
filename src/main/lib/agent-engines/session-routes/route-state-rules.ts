import {
  type ModelExecutionHarness,
  type ModelExecutionRouteV2,
  readModelExecutionRouteV2,
} from '#shared/models/session-route.ts';
import { LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID } from '../model-connections/model-connection.ts';
import { sdkCatalogProviderId } from '../models/sdk-catalog-provider.ts';
import type { StoredRoutes } from './route-records.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';
import type { SessionRouteState } from './session-route-store.ts';

/** Returns the model selection that is not yet in force. Throws if it does not fit the conversation. */
export function readPendingModelRoute(state: SessionRouteState): ModelExecutionRouteV2 | undefined {
  const { stored, routes, modelLevel } = state;
  if (stored.pendingModelExecutionRouteV2 === undefined) return undefined;
  const pending = readModelExecutionRouteV2(stored.pendingModelExecutionRouteV2);
  const fits =
    pending?.harness === 'opencode' &&
    pending.harness === (routes.v2 ?? routes.v1)?.harness &&
    pending.modeKey === modelLevel;
  if (fits) return pending;
  throw new SessionModelRouteError(
    'model_route_upgrade_failed',
    'Pending model selection does not match the session',
  );
}

/** Returns the route to continue on. Throws if the device now has another local model than the conversation had. */
export function upgradeLocalInferenceRoute(
  { v1, v2 }: StoredRoutes,
  fresh: ModelExecutionRouteV2,
): ModelExecutionRouteV2 {
  if (!v2 && v1?.modeKey === fresh.modeKey && v1.modelId !== fresh.modelId) {
    throw new SessionModelRouteError(
      'model_route_upgrade_failed',
      'Persisted local inference model requires explicit continuation',
    );
  }
  if (v2?.modeKey !== fresh.modeKey) return fresh;
  const fields = ['harness', 'modelId', 'apiProtocol'] as const;
  const isLocal = v2.providerStrategyId === LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID;
  if (isLocal && fields.every((field) => v2[field] === fresh[field])) return v2;
  throw new SessionModelRouteError(
    'model_route_upgrade_failed',
    'Persisted local inference route does not match the managed local strategy',
  );
}

/** Returns the SDK engine's own catalogue provider if the conversation depends on it. */
export function sessionCatalogProvider(
  { routes, sessionId, isCronChat, isAppAgentChat }: SessionRouteState,
  harness: ModelExecutionHarness,
  policy: { legacySessionsUseSdkCatalog: boolean },
): typeof sdkCatalogProviderId | undefined {
  if (harness !== 'dovri-cli' || routes.v2?.catalogSource === 'local-inference') return undefined;
  if (isCronChat) return sdkCatalogProviderId;
  if (isAppAgentChat) return undefined;
  if (routes.v2?.catalogProvider === sdkCatalogProviderId) return sdkCatalogProviderId;
  const predatesRoutes = sessionId !== null && (!routes.v2 || routes.v2.routeSource === 'legacy');
  return predatesRoutes && policy.legacySessionsUseSdkCatalog ? sdkCatalogProviderId : undefined;
}
