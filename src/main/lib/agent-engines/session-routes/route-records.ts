import {
  type ModelExecutionHarness,
  type ModelExecutionRouteV2,
  type ModelThinking,
  readModelExecutionRouteV2,
  toModelExecutionRouteV1,
} from '#shared/models/session-route.ts';
import { readModelExecutionRouteV1 } from '#shared/profile/model-route.ts';
import type { ResolvedModelRoute } from '../models/model-routes.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';

type Ext = Readonly<Record<string, unknown>>;

/** From which a conversation's route is made anew. */
export interface UpgradeSeed {
  /** The model as the user chose it; null when nobody did. */
  modeKey: string | null;
  /** The engine that has the history of the conversation, and so has to go on with it. */
  harness: ModelExecutionHarness;
  versionFrom: 0 | 1 | 2;
  /** It began before there were routes. */
  legacy: boolean;
}

/** The newest form counts. One that is there and cannot be read is no reason to begin another way. */
export function selectUpgradeSeed(ext: Ext, fallbackModeKey: string | null): UpgradeSeed {
  const current = readModelExecutionRouteV2(ext.modelExecutionRouteV2);
  if (current) {
    const { modeKey, harness } = current;
    return { modeKey, harness, versionFrom: 2, legacy: false };
  }
  const older = readModelExecutionRouteV1(ext.modelExecutionRoute);
  if (older) {
    const { modeKey, harness, source } = older;
    return { modeKey, harness, versionFrom: 1, legacy: source === 'legacy' };
  }
  if (ext.modelExecutionRouteV2 || ext.modelExecutionRoute) {
    throw new SessionModelRouteError(
      'model_route_upgrade_failed',
      'Persisted model execution route is invalid',
    );
  }
  return { modeKey: fallbackModeKey, harness: 'dovri-cli', versionFrom: 0, legacy: true };
}

/** A resolved route as conversations keep it. */
export function toV2(
  route: ResolvedModelRoute,
  routeSource = route.routeSource,
): ModelExecutionRouteV2 {
  return { version: 2, ...route, routeSource };
}

export interface NewSubChatModelFields {
  modelLevel: string;
  ext: string;
}

/** What a new row of `sub_chats` gets of its model. */
export function buildNewSubChatModelExecutionFields(fields: {
  modelLevel: string;
  modelExecutionRouteV2: ModelExecutionRouteV2;
  modelThinking?: ModelThinking;
  ext?: Ext;
}): NewSubChatModelFields {
  const { modelLevel, modelThinking, ext = {} } = fields;
  const route = readModelExecutionRouteV2(fields.modelExecutionRouteV2);
  if (route?.modeKey !== modelLevel) {
    throw new Error('Invalid model execution route for new sub-chat');
  }
  return { modelLevel, ext: JSON.stringify(withRoute(ext, route, modelThinking)) };
}

/** Also in the first form, for readers that know no other. */
export function withRoute(
  ext: Ext,
  route: ModelExecutionRouteV2,
  modelThinking: ModelThinking | undefined,
): Record<string, unknown> {
  return {
    ...ext,
    modelExecutionRoute: toModelExecutionRouteV1(route),
    modelExecutionRouteV2: route,
    modelThinking,
  };
}
