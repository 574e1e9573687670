import { isRecord } from '#shared/json.ts';

type Fields = Readonly<Record<string, unknown>>;

/** Lists the fields of one event type that hold business facts, with the values that each may have. */
interface FactFields {
  choices?: Readonly<Record<string, readonly unknown[]>>;
  booleans?: readonly string[];
  /** Maps each field to its inclusive minimum and maximum. */
  counts?: Readonly<Record<string, readonly [minimum: number, maximum: number]>>;
}

interface FactRules {
  eventFields: Readonly<Record<string, FactFields>>;
  /** Gives fields that have several names their common one. */
  normalizeAliases?: (eventType: string, fields: Fields) => Fields;
}

/** Returns what the audit log may record of an event. Free text never passes, nor does an unlisted event. */
export function projectStandardUserFacts(
  event: Fields & { event_type: string },
  { eventFields, normalizeAliases = (_eventType, fields) => fields }: FactRules,
): Record<string, unknown> {
  const { event_type: eventType } = event;
  if (!Object.hasOwn(eventFields, eventType)) return {};
  const data = isRecord(event.data) ? event.data : {};
  const extensions = isRecord(data.extensions) ? data.extensions : {};
  const fields = normalizeAliases(eventType, { ...data, ...extensions, ...event });
  const { choices = {}, booleans = [], counts = {} } = eventFields[eventType]!;
  const allowed = [
    ...Object.keys(choices).filter((name) => choices[name]!.includes(fields[name])),
    ...booleans.filter((name) => typeof fields[name] === 'boolean'),
    ...Object.keys(counts).filter((name) => isWithin(fields[name], counts[name]!)),
  ];
  return Object.fromEntries(allowed.map((name) => [name, fields[name]]));
}

function isWithin(value: unknown, [minimum, maximum]: readonly [number, number]): boolean {
  return Number.isSafeInteger(value) && Number(value) >= minimum && Number(value) <= maximum;
}
