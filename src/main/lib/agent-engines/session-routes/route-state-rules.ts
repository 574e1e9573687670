import {
  type ModelExecutionHarness,
  type ModelExecutionRouteV2,
  readModelExecutionRouteV2,
} from '#shared/models/session-route.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';
import type { SessionRouteState } from './session-route-store.ts';

const sdkCatalogProvider = 'zezezizi';

/** Returns the model selection that is not yet in force. Throws if it does not fit the conversation. */
export function readPendingModelRoute(state: SessionRouteState): ModelExecutionRouteV2 | undefined {
  const { ext, routes, modelLevel } = state;
  if (ext.pendingModelExecutionRouteV2 === undefined) return undefined;
  const pending = readModelExecutionRouteV2(ext.pendingModelExecutionRouteV2);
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

/** Throws if the saved thinking level was chosen on a different route than `candidate`. */
export function assertSessionThinkingRouteUnchanged(
  { thinking }: SessionRouteState,
  candidate: ModelExecutionRouteV2,
): void {
  const fields = ['modeKey', 'harness', 'modelId', 'catalogScopeId'] as const;
  if (!thinking || fields.every((field) => thinking.route[field] === candidate[field])) return;
  throw new SessionModelRouteError(
    'model_route_catalog_scope_mismatch',
    'Saved thinking intensity requires the original model route',
  );
}

/** Returns the SDK engine's own catalogue provider if the conversation depends on it. */
export function sessionCatalogProvider(
  { routes, sessionId, isCronChat, isAppAgentChat }: SessionRouteState,
  harness: ModelExecutionHarness,
  policy: { legacySessionsUseSdkCatalog: boolean },
): typeof sdkCatalogProvider | undefined {
  if (harness !== 'dovri-cli' || routes.v2?.catalogSource === 'local-inference') return undefined;
  if (isCronChat) return sdkCatalogProvider;
  if (isAppAgentChat) return undefined;
  if (routes.v2?.catalogProvider === sdkCatalogProvider) return sdkCatalogProvider;
  const predatesRoutes = sessionId !== null && (!routes.v2 || routes.v2.routeSource === 'legacy');
  return predatesRoutes && policy.legacySessionsUseSdkCatalog ? sdkCatalogProvider : undefined;
}
