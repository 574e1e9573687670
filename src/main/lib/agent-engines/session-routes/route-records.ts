import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { SubChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import {
  type ModelExecutionHarness,
  type ModelExecutionRouteV2,
  type ModelThinking,
  readModelExecutionRouteV2,
  toModelExecutionRouteV1,
} from '#shared/models/session-route.ts';
import {
  type ModelExecutionRouteV1,
  readModelExecutionRouteV1,
} from '#shared/profile/model-route.ts';
import type { ResolvedModelRoute } from '../models/model-routes.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';

type StoredRouteState = 'absent' | 'valid' | 'invalid';

/** The two stored forms of a conversation's route. */
export interface StoredRoutes {
  v1?: ModelExecutionRouteV1;
  v2?: ModelExecutionRouteV2;
  v1State: StoredRouteState;
  v2State: StoredRouteState;
}

export function parseStoredRoutes(ext: {
  modelExecutionRoute?: unknown;
  modelExecutionRouteV2?: unknown;
}): StoredRoutes {
  const v1 = readModelExecutionRouteV1(ext.modelExecutionRoute) ?? undefined;
  const v2 = readModelExecutionRouteV2(ext.modelExecutionRouteV2);
  const v1State = stateOf(ext.modelExecutionRoute, v1);
  return { v1, v2, v1State, v2State: stateOf(ext.modelExecutionRouteV2, v2) };
}

function stateOf(stored: unknown, parsed: object | undefined): StoredRouteState {
  if (parsed) return 'valid';
  return stored ? 'invalid' : 'absent';
}

/** The values from which a conversation's route is resolved again. */
interface UpgradeSeed {
  /** Null if no model was ever chosen. */
  modeKey: string | null;
  /** This engine holds the conversation's transcript, so the conversation must stay on it. */
  harness: ModelExecutionHarness;
  versionFrom: 0 | 1 | 2;
  /** True if the conversation is older than stored routes. */
  legacy: boolean;
}

/** Uses the newest valid form. Throws if a route is stored but invalid, because its engine is then unknown. */
export function selectUpgradeSeed(
  { v1, v2, v1State, v2State }: StoredRoutes,
  fallbackModeKey: string | null,
): UpgradeSeed {
  if (v2) {
    const { modeKey, harness } = v2;
    return { modeKey, harness, versionFrom: 2, legacy: false };
  }
  if (v1) {
    const { modeKey, harness, source } = v1;
    return { modeKey, harness, versionFrom: 1, legacy: source === 'legacy' };
  }
  if (v1State === 'invalid' || v2State === 'invalid') {
    throw new SessionModelRouteError(
      'model_route_upgrade_failed',
      'Persisted model execution route is invalid',
    );
  }
  return { modeKey: fallbackModeKey, harness: 'dovri-cli', versionFrom: 0, legacy: true };
}

/** Converts a resolved route to the form that conversations store. */
export function toV2(
  route: ResolvedModelRoute,
  routeSource = route.routeSource,
  catalogProvider?: string,
): ModelExecutionRouteV2 {
  return { version: 2, ...route, ...(catalogProvider && { catalogProvider }), routeSource };
}

export interface NewSubChatModelFields {
  modelLevel: string;
  ext: string;
}

/** Returns the model columns of a new `sub_chats` row. */
export function buildNewSubChatModelExecutionFields(fields: {
  modelLevel: string;
  modelExecutionRouteV2: ModelExecutionRouteV2;
  modelThinking?: ModelThinking;
  ext?: Record<string, unknown>;
}): NewSubChatModelFields {
  const { modelLevel, modelThinking, ext } = fields;
  const route = readModelExecutionRouteV2(fields.modelExecutionRouteV2);
  if (route?.modeKey !== modelLevel) {
    throw new Error('Invalid model execution route for new sub-chat');
  }
  const stored = setRoute(new SubChatFields(ext && JSON.stringify(ext)), route, modelThinking);
  return { modelLevel, ext: JSON.stringify(stored) };
}

/** Stores the route in both forms, because older readers know only version 1. */
export function setRoute(
  fields: SubChatFields,
  route: ModelExecutionRouteV2,
  modelThinking: ModelThinking | undefined,
): SubChatFields {
  return fields.setAll(modelFields, {
    modelExecutionRoute: toModelExecutionRouteV1(route),
    modelExecutionRouteV2: route,
    modelThinking,
  });
}
