import type Database from 'better-sqlite3';
import {
  isAgentResponseEvent,
  type ReplayableAgentEvent,
} from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { parseJson } from '#shared/json.ts';
import type { AgentResponse } from '../response-model.ts';

/** An event as it is stored. Readers get a copy of their own by parsing it. */
export interface JournalEntry {
  readonly sequenceNumber: number;
  readonly sourceEventId: string | null;
  readonly json: string;
  readonly bytes: number;
}

/** In place of an event before the first one, the journal has the input of the response. */
export const inputSequenceNumber = 0;

export function toJournalEntry(
  event: ReplayableAgentEvent,
  sourceEventId: string | null,
): JournalEntry {
  const json = JSON.stringify(event);
  return {
    sequenceNumber: event.sequenceNumber,
    sourceEventId,
    json,
    bytes: Buffer.byteLength(json),
  };
}

export function insertEvents(
  database: Database.Database,
  responseId: string,
  entries: readonly JournalEntry[],
): void {
  const insert = database.prepare(
    `INSERT INTO agent_response_events (response_id, sequence_number, source_event_id, event_json, bytes)
     VALUES (?, ?, ?, ?, ?)`,
  );
  for (const { sequenceNumber, sourceEventId, json, bytes } of entries) {
    insert.run(responseId, sequenceNumber, sourceEventId, json, bytes);
  }
}

/** Reads the kept events of a response. Throws `STORAGE_CORRUPTED` if one is missing. */
export function readJournal(
  database: Database.Database,
  { id, latestSequenceNumber }: AgentResponse,
): JournalEntry[] {
  const entries = database
    .prepare<[string], JournalEntry>(
      `SELECT sequence_number AS sequenceNumber, source_event_id AS sourceEventId, event_json AS json, bytes
       FROM agent_response_events WHERE response_id = ? AND sequence_number != ${inputSequenceNumber}
       ORDER BY sequence_number`,
    )
    .all(id);
  verifyResponseJournal(id, latestSequenceNumber, entries);
  return entries;
}

/** Returns a stored event. Throws `STORAGE_CORRUPTED` if it is damaged, which spares those who do not read it. */
export function parseJournalEvent(
  id: string,
  { sequenceNumber, json }: JournalEntry,
): ReplayableAgentEvent {
  const event = parseJson(json);
  const isValid =
    isAgentResponseEvent(event, NUVIKWORK_RUNTIME_VERSION) &&
    event.delivery === 'replayable' &&
    event.responseId === id &&
    event.sequenceNumber === sequenceNumber &&
    !Number.isNaN(Date.parse(event.createdAt));
  if (isValid) return event;
  throw corrupted(`Invalid persisted Agent Response event: ${id}:${sequenceNumber}`);
}

/** Throws unless the events run without a gap up to the latest. Old ones at the beginning may have been deleted. */
export function verifyResponseJournal(
  id: string,
  latestSequenceNumber: number,
  entries: readonly Pick<JournalEntry, 'sequenceNumber'>[],
): void {
  const first = entries[0]?.sequenceNumber;
  const fail = (fault: string): never => {
    throw corrupted(`Agent Response persisted Journal ${fault}: ${id}`);
  };
  if (first === undefined) return fail('is empty');
  if (first < 1) fail('starts before sequence 1');
  if (entries.some(({ sequenceNumber }, index) => sequenceNumber !== first + index)) {
    fail('has a gap');
  }
  if (entries.at(-1)!.sequenceNumber !== latestSequenceNumber) fail('is stale');
}

function corrupted(message: string): AgentCapabilityError {
  return new AgentCapabilityError('STORAGE_CORRUPTED', message);
}
