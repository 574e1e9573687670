import { isRecord } from '#shared/json.ts';
import {
  EVENT_FIELDS,
  type FactFields,
  normalizeAliases as normalizeKnownAliases,
  projectBusinessFacts,
} from './audit/business-facts.ts';

type Fields = Readonly<Record<string, unknown>>;

interface FactRules {
  eventFields: Readonly<Record<string, FactFields>>;
  /** Gives fields that have several names their common one. */
  normalizeAliases?: (eventType: string, fields: Fields) => Fields;
}

/** Returns what the audit log may record of an event, wherever the event holds it. */
export function projectStandardUserFacts(
  event: Fields & { event_type: string },
  { eventFields, normalizeAliases = normalizeKnownAliases }: FactRules = {
    eventFields: EVENT_FIELDS,
  },
): Record<string, unknown> {
  const data = isRecord(event.data) ? event.data : {};
  const extensions = isRecord(data.extensions) ? data.extensions : {};
  const fields = normalizeAliases(event.event_type, { ...data, ...extensions, ...event });
  return projectBusinessFacts(event.event_type, fields, eventFields);
}
