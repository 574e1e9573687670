import { MAIN_TALLYO_CODE_BY_EVENT } from '#shared/tracking-events/analytics-codes.ts';
import { BUSINESS_OPERATION_EVENTS } from '#shared/tracking-events/resources.ts';
import {
  CHAT_EVENTS,
  COMPOSER_SEND_EVENTS,
  MAIN_CLOUD_SKILL_SEND,
} from '#shared/tracking-events/chat.ts';
import { CLIENT_HEALTH_EVENTS } from '#shared/tracking-events/client-health.ts';
import { SELECTIVE_MIGRATION_STATE_EVENT } from '#shared/tracking-events/selective-migration.ts';
import type { TrackingEvent } from '../tracking-transport.ts';

/**
 * Says which side of analytics records an event: that of the pages ("ui" and "registered-web"), that of the main process
 * ("node-only"), or both ("registered-dual" and "node-mirror").
 */
export type TallyoRoute = 'ui' | 'registered-web' | 'node-only' | 'registered-dual' | 'node-mirror';

export interface TallyoCode {
  code: string;
  id: string;
}

/** The id under which analytics files every event of a main process. */
const SERVER_EVENT_ID = '19999';

/** Modules whose names contain an underscore. The first that matches wins. */
const compoundModules = [
  'media_generation',
  'browser_computer',
  'browser_extension',
  'im_channel',
  'remote_control',
  'artifact_space',
  'client_health',
  'cloud_task',
];

const composerSendEvents: ReadonlySet<string> = new Set(Object.values(COMPOSER_SEND_EVENTS));
const nodeOnlyEvents: ReadonlySet<string> = new Set([
  SELECTIVE_MIGRATION_STATE_EVENT,
  CLIENT_HEALTH_EVENTS.STABILITY,
  ...Object.values(CLIENT_HEALTH_EVENTS.MEMORY),
]);
const nodeMirroredEvents: ReadonlySet<string> = new Set([
  CHAT_EVENTS.TASK_START,
  CHAT_EVENTS.TASK_COMPLETE,
  CHAT_EVENTS.TASK_FAILED,
  ...Object.values(BUSINESS_OPERATION_EVENTS),
]);
const maxFlatTextLength = 1024;

export function resolveTallyoRoute(event: TrackingEvent): TallyoRoute {
  const { event_type: type, tracking_kind: kind } = event;
  if (kind === 'ui') {
    const isCloudSend = event[MAIN_CLOUD_SKILL_SEND] === true && composerSendEvents.has(type);
    return isCloudSend ? 'registered-web' : 'ui';
  }
  if (nodeOnlyEvents.has(type)) return 'node-only';
  if (nodeMirroredEvents.has(type)) return 'registered-dual';
  return Object.hasOwn(MAIN_TALLYO_CODE_BY_EVENT, type) ? 'registered-web' : 'node-mirror';
}

/** Builds the code of an event type that analytics does not know. */
export function deriveTallyoEventCode(eventType: string): TallyoCode {
  const compound = compoundModules.find((prefix) => eventType.startsWith(`${prefix}_`));
  const separator = compound?.length ?? eventType.indexOf('_');
  const [module, name] =
    separator > 0
      ? [eventType.slice(0, separator), eventType.slice(separator + 1) || 'event']
      : ['main', eventType];
  return { code: `/nuvikwork.${module}.${name}`, id: SERVER_EVENT_ID };
}

export function resolveTallyoEventCode(eventType: string): TallyoCode {
  const registered = Object.hasOwn(MAIN_TALLYO_CODE_BY_EVENT, eventType)
    ? MAIN_TALLYO_CODE_BY_EVENT[eventType]
    : undefined;
  return registered ? { code: registered, id: SERVER_EVENT_ID } : deriveTallyoEventCode(eventType);
}

type FlatValue = string | number | boolean | readonly (string | number | boolean)[];

/** Turns an event's fields into parameters of one level. */
export function flattenTallyoEventPayload(
  payload: Readonly<Record<string, unknown>>,
): Record<string, FlatValue> {
  const parameters: Record<string, FlatValue> = {};
  for (const [key, value] of Object.entries(payload)) {
    if (value === null || value === undefined) continue;
    const flat = flatten(value);
    // The prefix is reserved for the parameters of analytics itself.
    if (flat !== undefined) parameters[key.startsWith('tallyo_') ? `x_${key}` : key] = flat;
  }
  return parameters;
}

function flatten(value: unknown): FlatValue | undefined {
  if (typeof value === 'string') return value.slice(0, maxFlatTextLength);
  if (isScalar(value)) return value;
  if (Array.isArray(value) && isScalar(value[0])) {
    const type = typeof value[0];
    if (value.every((item) => typeof item === type)) return value as FlatValue;
  }
  try {
    return JSON.stringify(value)?.slice(0, maxFlatTextLength);
  } catch {
    return undefined;
  }
}

function isScalar(value: unknown): value is string | number | boolean {
  return ['string', 'number', 'boolean'].includes(typeof value);
}
