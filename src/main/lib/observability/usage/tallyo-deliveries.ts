import { createHash, randomUUID } from 'node:crypto';
import os from 'node:os';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { AWARENESS_EVENTS, SETTINGS_EVENTS, TOOL_EVENTS } from '#shared/tracking-events/tools.ts';
import { RESOURCE_USAGE_REPORT_EVENTS } from '#shared/tracking-events/resources.ts';
import type { TrackingEvent } from '../tracking-transport.ts';
import { getTrackingUserAttributes } from '../tracking-user.ts';
import { flattenTallyoEventPayload, resolveTallyoEventCode } from './tallyo-codes.ts';

type Parameters = Readonly<Record<string, string | number | boolean>>;

interface DeliveryIdentity {
  nuvikwork_uid: string;
  org_id: string;
}

/** An event that the pages' side of analytics records for the main process. */
export type TallyoDelivery = {
  id: string;
  event_type: string;
  code: string;
  params: Parameters;
  identity: DeliveryIdentity;
} & (
  | { kind: 'node-mirror'; gokey: 'OTHER'; clientVersion: string }
  | { kind: 'module'; module: string }
);

const sdkVersion = '1.0.0';

let commonParams: Readonly<Record<string, string>> | undefined;

/** Returns the parameters that describe the program and the computer. */
export function createTallyoCommonParams(): Readonly<Record<string, string>> {
  const version = getApplicationVersion();
  commonParams ??= Object.freeze({
    ide_version: version,
    zezezizi_version: version,
    os_version: os.release(),
    os_arch: `${process.arch}_${process.platform}`,
    sdk_type: 'sdk-ts',
    sdk_version: sdkVersion,
    running_mode: 'sdk',
    product_type: 'dovri',
    ide_type: 'Dovri Work',
    client_type: 'app',
    install_source: 'unknown',
    user_source_channel: 'common',
  });
  return commonParams;
}

/** Builds the delivery of an event of the main process. */
export function createNodeMirrorTallyoDelivery(
  event: TrackingEvent,
  orgId: string | null | undefined,
): TallyoDelivery {
  const { event_type, ...payload } = event;
  const org_id = orgId ?? '';
  return {
    kind: 'node-mirror',
    id: randomUUID(),
    event_type,
    code: resolveTallyoEventCode(event_type).code,
    gokey: 'OTHER',
    params: toWebParams({
      ...createTallyoCommonParams(),
      organization_id: org_id,
      ...flattenTallyoEventPayload(payload),
      timestamp: readTimestamp(event),
    }),
    identity: { nuvikwork_uid: getTrackingUserAttributes().user_id ?? '', org_id },
    clientVersion: getApplicationVersion(),
  };
}

/** Maps each module to the codes of its events, and to the properties that they may carry besides the common ones. */
const modules: Readonly<
  Record<string, { codes: Readonly<Record<string, string>>; properties: readonly string[] }>
> = {
  artifact: {
    codes: { artifact_created: '/nuvikwork.nuvikwork_artifact.created' },
    properties: ['artifact_type', 'file_type', 'session_kind'],
  },
  nkapp: {
    codes: { nkapp_runtime_activated: '/nuvikwork.nuvikwork_apps.runtime_activated' },
    properties: ['resolver_id', 'policy_revision', 'backend_id', 'worker_process_count'],
  },
};
const moduleFields = [
  'app_id',
  'event_id',
  'occurred_at',
  'nkapp_version',
  'nkapp_environment',
  'app_mode',
];

/** Returns the delivery of a module's event, or undefined if analytics does not know the event. */
export function createModuleTallyoDelivery(event: TrackingEvent): TallyoDelivery | undefined {
  const { module, event_type } = event;
  if (typeof module !== 'string' || !Object.hasOwn(modules, module)) return undefined;
  const { codes, properties } = modules[module]!;
  if (!Object.hasOwn(codes, event_type)) return undefined;
  const params: Record<string, string | number | boolean> = {
    module,
    event_type,
    timestamp: readTimestamp(event),
    app_version: getApplicationVersion(),
  };
  for (const key of [...moduleFields, ...properties]) {
    const value = event[key];
    const isText = typeof value === 'string' || typeof value === 'boolean';
    if (isText || isFiniteNumber(value)) params[key] = value;
  }
  const text = (value: unknown): string => (typeof value === 'string' ? value : '');
  const identity = { nuvikwork_uid: text(event.user_id), org_id: text(event.org_id) };
  const code = codes[event_type]!;
  return { kind: 'module', id: randomUUID(), module, event_type, code, params, identity };
}

/** Returns the id of one attempt to deliver a migration fact. It is the same whenever the attempt is repeated. */
export function migrationDeliveryId(eventId: string, attempt: unknown = 0): string {
  const hash = createHash('sha256')
    .update(`migration:${eventId}:${String(attempt)}`)
    .digest();
  hash[6] = (hash[6]! & 0x0f) | 0x80;
  hash[8] = (hash[8]! & 0x3f) | 0x80;
  return hash.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

const countedResources: readonly unknown[] = ['connector', 'skill', 'kit'];

/** Returns the event for the statistics of resources and memory that follows from another event, if one does. */
export function projectResourceUsageWebMirror(event: TrackingEvent): TrackingEvent | undefined {
  switch (event.event_type) {
    case TOOL_EVENTS.AGENT_CALL_RESULT: {
      const { resource_type: type, resource_id: id } = event;
      const isCounted =
        event.resource_eligible_for_metric === true && countedResources.includes(type);
      if (!isCounted || typeof id !== 'string' || !id) return undefined;
      const hasFailed =
        type === 'connector' &&
        event.tool_outcome === 'unknown' &&
        event.resource_failure_stage === 'execution';
      return {
        ...event,
        event_type: RESOURCE_USAGE_REPORT_EVENTS.CALL_RESULT,
        ...(hasFailed && {
          tool_outcome: 'failure',
          failure_stage: 'execution',
          result: 'failure',
        }),
      };
    }
    case SETTINGS_EVENTS.HEARTBEAT: {
      if (typeof event.memory_effectively_enabled !== 'boolean') return undefined;
      return { ...event, event_type: RESOURCE_USAGE_REPORT_EVENTS.MEMORY_STATE, schema_v: 1 };
    }
    case AWARENESS_EVENTS.MODE_TOGGLED: {
      const isComplete = [event.enabled, event.previous_enabled].every(
        (value) => typeof value === 'boolean',
      );
      if (!isComplete) return undefined;
      return { ...event, event_type: RESOURCE_USAGE_REPORT_EVENTS.MEMORY_TOGGLE, schema_v: 1 };
    }
    default:
      return undefined;
  }
}

/** The pages' side takes no lists. */
function toWebParams(params: ReturnType<typeof flattenTallyoEventPayload>): Parameters {
  return Object.fromEntries(
    Object.entries(params).map(([key, value]) => [
      key,
      typeof value === 'object' ? JSON.stringify(value) : value,
    ]),
  );
}

const readTimestamp = ({ timestamp }: TrackingEvent): number =>
  isFiniteNumber(timestamp) ? timestamp : Date.now();

const isFiniteNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value);
