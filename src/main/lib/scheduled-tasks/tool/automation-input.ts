import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { CodedError } from '#shared/errors.ts';

/** Stands for the signed-in user in a rule's values, until the automation service replaces it. */
export const TAMBLO_SELF_VALUE = '__self__';

const SELECTION_TTL_MS = 30 * 60_000;
const MAX_SELECTIONS = 200;
const senderField = 'body.originatorUserId';

export type ExecutionTarget =
  | { kind: 'cloud' }
  | { kind: 'desktop'; deviceId: string; deviceName?: string };

export type Filter =
  | { combinator: string; rules: Filter[] }
  | { field: string; operator: string; value?: unknown; labels?: Record<string, string> };

export interface Trigger {
  id?: string;
  providerId: string;
  eventType: string;
  filter?: Filter;
}

export interface AutomationDevices {
  /** Returns this device and the others that may run automations. */
  list(): Promise<Record<'current', Device> & { others: Device[] }>;
  isMobileRemoteEnabled(): boolean;
}

/** What the automation service knows about the events that can trigger a task. */
export interface AutomationEvents {
  /** Returns the filter that leaves out the user's own messages. */
  getDefaultMessageFilter(eventType: string): Filter | undefined;
  getIdentityFieldKind(
    eventType: string,
    field: string,
  ): 'user' | 'approval_template' | 'group' | undefined;
}

interface Device {
  id: string;
  name: string;
}

interface SelectedItem {
  id: string;
  id_type: string;
  name: string;
  staff_id?: string;
}

interface Selection {
  caller: string;
  kind: string;
  item: SelectedItem;
  expiresAt: number;
  requiresDeliveryChoice: boolean;
}

export async function resolveExecutionTarget(
  requested: ExecutionTarget | undefined,
  current: ExecutionTarget | undefined,
  devices: AutomationDevices,
): Promise<ExecutionTarget> {
  const target = requested ?? current ?? { kind: 'cloud' };
  if (target.kind === 'cloud') return target;
  const { current: own, others } = await devices.list();
  const isOwn = own.id === target.deviceId;
  if (isOwn && !devices.isMobileRemoteEnabled()) throw new CodedError('REMOTE_ACCESS_DISABLED');
  const device = isOwn ? own : others.find(({ id }) => id === target.deviceId);
  if (!device) throw new CodedError('DEVICE_NOT_FOUND');
  return { kind: 'desktop', deviceId: device.id, deviceName: device.name };
}

/** Returns the trigger to store. A new message trigger ignores the user's own messages unless it asks for them. */
export function prepareTrigger(
  { includeSelf, ...trigger }: Trigger & { includeSelf?: boolean },
  existingTriggers: readonly Trigger[],
  events: Pick<AutomationEvents, 'getDefaultMessageFilter'>,
  selfValue = TAMBLO_SELF_VALUE,
): Trigger {
  const { id, providerId, eventType, filter } = trigger;
  const existing = existingTriggers.find((candidate) => id !== undefined && candidate.id === id);
  if (id !== undefined && !existing) throw new CodedError('INVALID_TRIGGER_ID');
  const isSameEvent = existing?.providerId === providerId && existing.eventType === eventType;
  const isKept = includeSelf ?? (isSameEvent || includesValue(filter, selfValue));
  if (isKept || providerId !== 'tamblo') return trigger;
  const defaults = events.getDefaultMessageFilter(eventType);
  if (!defaults || !('combinator' in defaults)) return trigger;
  if (!filter) return { ...trigger, filter: defaults };
  const rules = 'combinator' in filter && filter.combinator === 'and' ? filter.rules : [filter];
  const isPresent = (rule: Filter): boolean =>
    rules.some((other) => isDeepStrictEqual(rule, other));
  if (defaults.rules.every(isPresent)) return trigger;
  return { ...trigger, filter: { combinator: 'and', rules: [...rules, ...defaults.rules] } };
}

/** Throws unless every person, group and template that the filter names has a label that the user can read. */
export function validateFilterLabels(
  filter: Filter,
  eventType: string,
  events: Pick<AutomationEvents, 'getIdentityFieldKind'>,
): void {
  if ('combinator' in filter) {
    for (const rule of filter.rules) validateFilterLabels(rule, eventType, events);
    return;
  }
  const { field, operator, value, labels } = filter;
  const kind = events.getIdentityFieldKind(eventType, field);
  if (!kind || operator === 'exists' || operator === 'not_exists') return;
  const isLabelled = (item: unknown): boolean =>
    (item === TAMBLO_SELF_VALUE && kind === 'user' && field !== senderField) ||
    Boolean(labels?.[String(item)]?.trim());
  const isList =
    (operator === 'in' || operator === 'not_in') && Array.isArray(value) && value.length > 0;
  if (!isList || !value.every(isLabelled))
    throw new CodedError('AUTOMATION_FILTER_LABELS_REQUIRED');
}

/** Remembers the people and groups that a search has found, so that later calls can name them by reference. */
export class Selections {
  readonly #records = new Map<string, Selection>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  retainSelection(
    caller: string,
    kind: string,
    { id, id_type, name, staff_id }: SelectedItem,
    requiresDeliveryChoice = false,
  ): SelectedItem & { selectionRef: string } {
    const now = this.#now();
    // Records are in the order of their expiry, so this drops the expired ones and then the oldest.
    for (const [ref, { expiresAt }] of this.#records) {
      if (expiresAt <= now || this.#records.size >= MAX_SELECTIONS) this.#records.delete(ref);
    }
    const item = { id, id_type, name, ...(staff_id && { staff_id }) };
    const selectionRef = randomUUID();
    const expiresAt = now + SELECTION_TTL_MS;
    this.#records.set(selectionRef, { caller, kind, item, expiresAt, requiresDeliveryChoice });
    return { ...item, selectionRef };
  }

  /** Returns undefined if the reference has expired or belongs to another caller. */
  find(caller: string, selectionRef: string): Selection | undefined {
    const selection = this.#records.get(selectionRef);
    return selection?.caller === caller && selection.expiresAt > this.#now()
      ? selection
      : undefined;
  }
}

function includesValue(filter: Filter | undefined, wanted: string): boolean {
  if (!filter) return false;
  if ('combinator' in filter) return filter.rules.some((rule) => includesValue(rule, wanted));
  return filter.operator === 'in' && Array.isArray(filter.value) && filter.value.includes(wanted);
}
