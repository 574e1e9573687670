import {
  type EventsPage,
  SESSION_METHOD,
  type SessionEvent,
} from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { EventLog } from './event-log.ts';

/** The answer may have two megabytes, and a single event one. */
const maxPageLength = 768 * 1024;
const chunkKinds: unknown[] = ['agent_message_chunk', 'agent_thought_chunk'];
/** The fields that differ between the chunks of a message. */
const ownKeys = ['text', 'chunk_index'];

interface Chunk {
  event: SessionEvent;
  update: Record<string, unknown>;
  content: { text: string };
}

/**
 * Returns the events after a position. Joins the chunks in which a message was streamed, without which long sessions
 * would open slowly.
 */
export function readHistory(log: EventLog, afterSeqId: number, limit: number): EventsPage {
  const events: SessionEvent[] = [];
  /** The chunks of the last event. */
  let chunks: Chunk[] = [];
  const finishMessage = (): void => {
    if (chunks.length > 1) events.splice(-1, 1, joined(chunks));
    chunks = [];
  };
  let position = afterSeqId;
  let length = 0;
  while (position < log.lastSeqId) {
    for (const line of log.read(position)) {
      const event = JSON.parse(line) as SessionEvent;
      const chunk = readChunk(event);
      const continues = chunk && chunks[0] && isSameMessage(chunks[0], chunk);
      // A joined chunk adds its text and its position.
      const added = continues ? chunk.content.text.length + 8 : line.length;
      const isFull = length + added > maxPageLength || (!continues && events.length === limit);
      if (isFull && length > 0) {
        finishMessage();
        return { events, next_cursor: String(position) };
      }
      length += added;
      position += 1;
      if (!continues) {
        finishMessage();
        events.push(event);
      }
      if (chunk) chunks.push(chunk);
    }
  }
  finishMessage();
  return { events, next_cursor: null };
}

function readChunk(event: SessionEvent): Chunk | undefined {
  const update = event.method === SESSION_METHOD.update ? event.params?.update : undefined;
  if (!isRecord(update) || !chunkKinds.includes(update.sessionUpdate)) return undefined;
  const { content } = update;
  if (!isRecord(content) || content.type !== 'text' || typeof content.text !== 'string')
    return undefined;
  return { event, update, content: content as Chunk['content'] };
}

function isSameMessage(a: Chunk, b: Chunk): boolean {
  return a.event._meta.turn_id === b.event._meta.turn_id && isAlike(a.update, b.update);
}

/** Compares what chunks of one message have in common. */
function isAlike(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => ownKeys.includes(key) || isAlike(a[key], b[key]))
  );
}

function joined(chunks: readonly Chunk[]): SessionEvent {
  const { event, update, content } = chunks[0]!;
  const { chunk_index: _index, ...details } = isRecord(update._meta) ? update._meta : {};
  const text = chunks.map((chunk) => chunk.content.text).join('');
  return {
    ...event,
    params: {
      ...event.params,
      update: {
        ...update,
        content: { ...content, text },
        _meta: { ...details, assembled: true },
      },
    },
    _meta: { ...event._meta, seq_ids: chunks.map((chunk) => chunk.event._meta.seq_id) },
  };
}
