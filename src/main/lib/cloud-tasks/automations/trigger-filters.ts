import { type Filter, TAMBLO_SELF_VALUE } from '#main/lib/scheduled-tasks/tool/automation-input.ts';
import { CodedError } from '#shared/errors.ts';
import {
  AUTOMATION_FILTER_LIMITS,
  isApprovalEvent,
  maxApprovalFilterDepth,
  maxConditions,
} from './event-catalogue.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    automations: 'UNSUPPORTED_FILTER';
  }
}

type Group = Extract<Filter, { combinator: string }>;
type Condition = Extract<Filter, { field: string }>;

/** The form in which the automation service stores a filter. */
export type CloudFilter =
  | { logic: string; conditions?: CloudFilter[] }
  | { field?: string; operator?: string; value?: unknown; labels?: Record<string, string> };

const operatorsByType = new Map([
  ['string', ['=', '!=', 'exists', 'contains', 'not_contains', 'beginsWith']],
  ['boolean', ['=', '!=', 'exists']],
  ['number', ['=', '!=', 'exists', '>', '>=', '<', '<=']],
  ['string_list', ['exists', 'contains']],
  ['datetime', ['>', '<', '>=', '<=']],
]);

/** The service's names for the local operators. */
const operators = new Map([
  ['=', 'eq'],
  ['!=', 'ne'],
  ['contains', 'contains'],
  ['not_contains', 'not_contains'],
  ['beginsWith', 'starts_with'],
  ['>', 'gt'],
  ['>=', 'gte'],
  ['<', 'lt'],
  ['<=', 'lte'],
  ['in', 'in'],
  ['not_in', 'not_in'],
]);
const timeOperators = new Map([
  ['<', 'before'],
  ['>', 'after'],
]);
const localOperators = new Map(
  [...operators, ...timeOperators].map(([local, cloud]) => [cloud, local]),
);

function isGroup(filter: Filter): filter is Group {
  return 'combinator' in filter;
}

/** Returns the operators that a field of the type allows. */
export function bpmsFilterOperators(type: string | undefined): readonly string[] {
  return operatorsByType.get(type ?? '') ?? [];
}

/** Returns whether the filter names only fields of the event, with operators and values that fit their types. */
export function bpmsFilterMatchesCatalog(
  filter: Filter | undefined,
  catalog: Readonly<Record<string, string>>,
): boolean {
  if (!filter) return true;
  if (isGroup(filter))
    return (
      filter.rules.length > 0 &&
      filter.rules.every((rule) => bpmsFilterMatchesCatalog(rule, catalog))
    );
  const { field, operator, value } = filter;
  const type = Object.hasOwn(catalog, field) ? catalog[field] : undefined;
  const allowed = bpmsFilterOperators(type);
  if (operator === 'not_exists') return allowed.includes('exists');
  return allowed.includes(operator) && hasFittingValue(type, operator, value);
}

function hasFittingValue(type: string | undefined, operator: string, value: unknown): boolean {
  if (operator === 'exists' || type === 'boolean') return typeof value === 'boolean';
  if (type === 'number') return Number.isFinite(value);
  if (typeof value !== 'string' || value.trim() === '') return false;
  return type !== 'datetime' || !Number.isNaN(Date.parse(value));
}

/** Returns whether the automation service accepts a filter of this size. */
export function automationFilterWithinLimits(
  filter: Filter | undefined,
  eventType: string,
): boolean {
  if (!filter) return true;
  const { groups, andChildren, orChildren } = AUTOMATION_FILTER_LIMITS;
  const isApproval = isApprovalEvent(eventType);
  let groupCount = 0;
  let conditionCount = 0;
  const pending = [{ filter, depth: 0 }];
  for (const { filter: current, depth } of pending) {
    if (isApproval && depth > maxApprovalFilterDepth) return false;
    if (!isGroup(current)) {
      conditionCount += 1;
      if (conditionCount > maxConditions(eventType)) return false;
      continue;
    }
    groupCount += 1;
    const { combinator, rules } = current;
    const isEmpty = isApproval && rules.length === 0;
    const most = combinator === 'and' ? andChildren : orChildren;
    if (groupCount > groups || isEmpty || rules.length > most) return false;
    pending.push(...rules.map((rule) => ({ filter: rule, depth: depth + 1 })));
  }
  return true;
}

/** Replaces the placeholder for the signed-in user in lists of people. */
export function resolveSelfFilter(filter: Filter, ownId: string, ownLabel: string): Filter {
  if (isGroup(filter)) {
    const rules = filter.rules.map((rule) => resolveSelfFilter(rule, ownId, ownLabel));
    return { ...filter, rules };
  }
  const { value, labels = {} } = filter;
  if (!Array.isArray(value) || !value.includes(TAMBLO_SELF_VALUE)) return filter;
  const ids = value.map((id: unknown) => (id === TAMBLO_SELF_VALUE ? ownId : id));
  const { [TAMBLO_SELF_VALUE]: _placeholder, ...others } = labels;
  return { ...filter, value: [...new Set(ids)], labels: { ...others, [ownId]: ownLabel } };
}

/** Throws `UNSUPPORTED_FILTER` if the service has no such condition. */
export function toCloudFilter(
  filter: Filter,
  fieldTypes: Readonly<Record<string, string>>,
): CloudFilter {
  if (isGroup(filter)) {
    const conditions = filter.rules.map((rule) => toCloudFilter(rule, fieldTypes));
    return { logic: filter.combinator, conditions };
  }
  const { field, operator, value, labels } = filter;
  const own = { field, ...(labels && { labels }) };
  if (operator === 'exists' || operator === 'not_exists')
    return { ...own, operator: 'exists', value: operator === 'exists' };
  const isTime = Object.hasOwn(fieldTypes, field) && fieldTypes[field] === 'datetime';
  const cloudOperator = (isTime && timeOperators.get(operator)) || operators.get(operator);
  if (!cloudOperator || value === null || value === undefined) return refuse();
  return { ...own, operator: cloudOperator, value };
}

/** Throws `UNSUPPORTED_FILTER` if the condition has no local form. */
export function fromCloudFilter(filter: CloudFilter): Filter {
  if ('logic' in filter) {
    const { logic: combinator, conditions = [] } = filter;
    return { combinator, rules: conditions.map(fromCloudFilter) };
  }
  const { field, operator = '', value = null, labels } = filter;
  if (!field) return refuse();
  const existence = value === false ? 'not_exists' : 'exists';
  const local = operator === 'exists' ? existence : localOperators.get(operator);
  return local ? { field, operator: local, value, ...(labels && { labels }) } : refuse();
}

function refuse(): never {
  throw new CodedError('UNSUPPORTED_FILTER');
}

/** Returns the same text for filters that select the same events in another order. */
export function filterKey(filter: Filter | undefined): string {
  if (!filter) return 'null';
  if (!isGroup(filter)) return conditionKey(filter);
  const { combinator } = filter;
  const keys = [...new Set(flatten(filter, combinator).map(filterKey))].toSorted();
  return keys.length === 1 ? keys[0]! : JSON.stringify([combinator, keys]);
}

function conditionKey({ field, operator, value = null }: Condition): string {
  const values = Array.isArray(value)
    ? [...new Set(value as unknown[])].toSorted((a, b) => (String(a) < String(b) ? -1 : 1))
    : value;
  return JSON.stringify([field, operator, values]);
}

function flatten({ rules }: Group, combinator: string): Filter[] {
  return rules.flatMap((rule) =>
    isGroup(rule) && rule.combinator === combinator ? flatten(rule, combinator) : [rule],
  );
}
