import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { SECURITY_EVENTS } from '#shared/tracking-events/security.ts';
import { AWARENESS_EVENTS, TOOL_EVENTS } from '#shared/tracking-events/tools.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';

type Fields = Readonly<Record<string, unknown>>;

export type StandardAuditKind = 'user_log' | 'agent_log';

/** Lists the fields of one event type that hold business facts, with the values that each may have. */
export interface FactFields {
  choices?: Readonly<Record<string, readonly unknown[]>>;
  booleans?: readonly string[];
  /** Maps each field to its inclusive minimum and maximum. */
  counts?: Readonly<Record<string, readonly [minimum: number, maximum: number]>>;
}

const day = 24 * 60 * 60_000;
const tokens = [0, 1e9] as const;
const outcomes = ['success', 'failure', 'cancelled', 'unknown'];

/** What agents do. */
const agentEventFields: Readonly<Record<string, FactFields>> = {
  [CHAT_EVENTS.TASK_TERMINAL]: {
    choices: { status: ['completed', 'cancelled', 'failed', 'interrupted'] },
    counts: { duration_ms: [0, 7 * day], input_tokens: tokens, output_tokens: tokens },
  },
  [TOOL_EVENTS.AGENT_CALL_RESULT]: {
    choices: { resource_type: ['connector', 'skill', 'kit'], tool_outcome: outcomes },
    counts: { duration_ms: [0, day] },
  },
  [SECURITY_EVENTS.SANDBOX_ACCESS_DECISION]: {
    choices: {
      operation: ['read', 'list', 'write', 'create', 'delete', 'rename'],
      object_type: ['file', 'directory', 'unknown'],
    },
    booleans: ['approved'],
  },
  [SECURITY_EVENTS.AUTO_REVIEW_REQUEST_FINISHED]: {
    choices: {
      outcome: ['allow', 'user_denied', 'cancelled', 'timeout', 'context_changed', 'unavailable'],
    },
  },
  [CRON_EVENTS.EXECUTION_START]: {},
  [CRON_EVENTS.EXECUTION_SUCCESS]: {},
  [CRON_EVENTS.EXECUTION_ERROR]: {},
};

/** What users do. */
const userEventFields: Readonly<Record<string, FactFields>> = {
  [AUTH_EVENTS.LOGIN_COMPLETE]: {},
  [AUTH_EVENTS.LOGIN_FAILED]: {},
  [AUTH_EVENTS.IDENTITY_SWITCH]: { choices: { target: ['c', 'biz'] } },
  [AUTH_EVENTS.FORCE_LOGOUT]: {},
  [SECURITY_EVENTS.SENSITIVE_DATA_DECISION]: {
    choices: { decision: ['deny', 'plain', 'encrypt'], source: ['message_send'] },
  },
  [SECURITY_EVENTS.REMOTE_CONTROL_POLICY_OBSERVED]: {
    choices: { policy_state: ['released', 'disabled', 'invalid', 'unsupported-version'] },
  },
  [CRON_EVENTS.SCHEDULES_TASK_TOGGLE_CLK]: { choices: { state: ['enabled', 'disabled'] } },
  [CRON_EVENTS.SCHEDULES_TASK_RUN_NOW_CLK]: {},
  [WORKSPACE_EVENTS.RESTORED_FROM_TRASH]: {},
  [WORKSPACE_EVENTS.PERMANENT_DELETED]: {},
  [WORKSPACE_EVENTS.TRASH_EMPTIED]: { counts: { count: [0, 1e6] } },
  [AWARENESS_EVENTS.MODE_TOGGLED]: { booleans: ['enabled', 'previous_enabled'] },
};

export const EVENT_FIELDS: Readonly<Record<string, FactFields>> = {
  ...agentEventFields,
  ...userEventFields,
};

/** Maps the fields of an event type that have another name in the audit log. */
const fieldAliases: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  [CRON_EVENTS.SCHEDULES_TASK_TOGGLE_CLK]: { to_state: 'state' },
};

/** Returns the log that an event type belongs to, or undefined if it is not audited. */
export function auditKindOf(eventType: string): StandardAuditKind | undefined {
  if (Object.hasOwn(userEventFields, eventType)) return 'user_log';
  return Object.hasOwn(agentEventFields, eventType) ? 'agent_log' : undefined;
}

/** Gives fields that have several names their common one. */
export function normalizeAliases(eventType: string, fields: Fields): Fields {
  const aliases = Object.hasOwn(fieldAliases, eventType) ? fieldAliases[eventType]! : {};
  const renamed = Object.entries(aliases).flatMap(([alias, name]) =>
    fields[alias] === undefined || fields[name] !== undefined ? [] : [[name, fields[alias]]],
  );
  return { ...fields, ...(Object.fromEntries(renamed) as Fields) };
}

/** Returns the facts that the audit log may hold. Free text never passes, nor does an unlisted event. */
export function projectBusinessFacts(
  eventType: string,
  data: Fields,
  eventFields = EVENT_FIELDS,
): Record<string, unknown> {
  if (!Object.hasOwn(eventFields, eventType)) return {};
  const { choices = {}, booleans = [], counts = {} } = eventFields[eventType]!;
  const allowed = [
    ...Object.keys(choices).filter((name) => choices[name]!.includes(data[name])),
    ...booleans.filter((name) => typeof data[name] === 'boolean'),
    ...Object.keys(counts).filter((name) => isWithin(data[name], counts[name]!)),
  ];
  return Object.fromEntries(allowed.map((name) => [name, data[name]]));
}

function isWithin(value: unknown, [minimum, maximum]: readonly [number, number]): boolean {
  return Number.isSafeInteger(value) && Number(value) >= minimum && Number(value) <= maximum;
}
