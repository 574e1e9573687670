import { isRecord } from '#shared/json.ts';
import { BRIDGE_EVENTS } from '#shared/tracking-events/markets.ts';
import type { MarketBridgeProtocol } from './protocol.ts';

/** A finished call of a page that is not our own. */
export interface BridgeInvocation {
  method: string;
  /** The embedded application that the page belongs to, if it is one. */
  appId?: string;
  origin: string;
  ok: boolean;
  params: unknown;
  result?: unknown;
  error?: string;
  durationMs: number;
}

interface BridgeInvokeEvent {
  event_type: (typeof BRIDGE_EVENTS)[keyof typeof BRIDGE_EVENTS];
  channel: string;
  app_id?: string;
  origin?: string;
  method: string;
  result: string;
  object_id?: string;
  error?: string;
  duration_ms: number;
}

/** The methods that change something. Successful reads are too frequent to record. */
const trackedMethods: ReadonlySet<string> = new Set<keyof MarketBridgeProtocol>([
  'page.toIndex',
  'expertKit.remove',
  'skill.remove',
  'skill.jorlKitInstall',
  'skill.update',
  'skill.installFromUrl',
  'skill.installFromZip',
  'skill.market.install',
  'skill.market.update',
  'skill.enable',
  'skill.disable',
  'connector.save',
  'connector.update',
  'connector.market.install',
  'connector.auth',
  'connector.resolveConflict',
  'connector.setToolEnabled',
]);

/** The fields that name what a call is about, the most telling first. */
const idFields = [
  'skillId',
  'skill_id',
  'folderName',
  'skillName',
  'pluginId',
  'pluginFolderName',
  'serverName',
  'serverId',
  'connectorId',
  'name',
];

/** Returns a function that records the calls of framed market pages. It never throws. */
export function createSkillBridgeInvokeTracker(
  track: (event: BridgeInvokeEvent) => void,
): (invocation: BridgeInvocation) => void {
  return createBridgeInvokeTracker('skillbridge', track);
}

/** Returns a function that records the calls that reach the named bridge. It never throws. */
export function createBridgeInvokeTracker(
  channel: string,
  track: (event: BridgeInvokeEvent) => void,
): (invocation: BridgeInvocation) => void {
  return ({ method, appId, origin, ok, params, result, error, durationMs }) => {
    if (ok && !trackedMethods.has(method)) return;
    const objectId = readObjectId(params) ?? (ok ? readObjectId(result) : undefined);
    const isAccepted = isRecord(result) && result.accepted === true;
    try {
      track({
        event_type: ok ? BRIDGE_EVENTS.INVOKE : BRIDGE_EVENTS.INVOKE_FAILED,
        channel,
        ...(appId ? { app_id: appId } : { origin }),
        method,
        result: ok ? (isAccepted ? 'accepted' : 'success') : 'failure',
        ...(objectId && { object_id: objectId }),
        ...(!ok && { error: (error ?? '').slice(0, 500) }),
        duration_ms: Math.round(durationMs),
      });
    } catch {
      // A call must not fail because it could not be counted.
    }
  };
}

function readObjectId(value: unknown): string | undefined {
  if (!isRecord(value)) return undefined;
  const found = idFields.map((field) => value[field]).find((id) => typeof id === 'string' && id);
  return found as string | undefined;
}
