import { setImmediate } from 'node:timers/promises';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ConversationMessage } from '../model/request.ts';
import { projectQueuedCommand } from './queued-command.ts';

interface EntryMetadata {
  uuid: string;
  parentUuid: string | null;
  timestamp: string;
  sessionId: string;
}

export interface MessageEntry extends EntryMetadata {
  type: 'user' | 'assistant';
  message: ConversationMessage & { stop_reason?: string | null };
  isSynthetic?: boolean;
  origin?: { kind: string };
}

/** Marks a compaction. From here on the model sees only the summary, which follows as a message. */
export interface CompactionEntry extends EntryMetadata {
  type: 'system';
  subtype: 'compaction';
}

export type TranscriptEntry = MessageEntry | CompactionEntry;

/** Records a rewind: the conversation now ends at this entry, or is empty. */
export interface ActiveLeafRecord {
  type: 'active-leaf';
  sessionId: string;
  leafUuid: string | null;
  explicit: true;
  rewound: true;
}

/** Holds more text of an answer that is still streaming. The complete answer follows under the same id. */
export interface PartialAnswerRecord extends EntryMetadata {
  type: 'partial-answer';
  text: string;
}

export type TranscriptRecord = TranscriptEntry | ActiveLeafRecord | PartialAnswerRecord;

/**
 * Parsing yields to the event loop after this many milliseconds, because images make some transcripts very
 * large.
 */
const maxBlockingMs = 10;

/** Parses a transcript into its current conversation. Damaged lines are skipped. */
export async function readTranscript(text: string): Promise<TranscriptEntry[]> {
  const entries: TranscriptEntry[] = [];
  let pausedAt = performance.now();
  for (const line of text.split('\n')) {
    if (performance.now() - pausedAt > maxBlockingMs) {
      await setImmediate();
      pausedAt = performance.now();
    }
    const record = parseJson(line);
    if (isRecord(record)) {
      apply(entries, projectQueuedCommand(record) as unknown as TranscriptRecord);
    }
  }
  return entries;
}

function apply(entries: TranscriptEntry[], record: TranscriptRecord): void {
  const last = entries.at(-1);
  switch (record.type) {
    case 'active-leaf': {
      const leaf = entries.findIndex((entry) => entry.uuid === record.leafUuid);
      if (leaf !== -1 || record.leafUuid === null) entries.splice(leaf + 1);
      return;
    }
    case 'partial-answer': {
      const { text, ...metadata } = record;
      const content = [{ type: 'text' as const, text: partialText(last, record.uuid) + text }];
      if (last?.uuid === record.uuid) entries.pop();
      entries.push({ ...metadata, type: 'assistant', message: { role: 'assistant', content } });
      return;
    }
    case 'user':
    case 'assistant':
      if (last?.uuid === record.uuid) entries.pop();
      entries.push(record);
      return;
    case 'system':
      if (record.subtype === 'compaction') entries.push(record);
  }
}

function partialText(entry: TranscriptEntry | undefined, uuid: string): string {
  if (entry?.uuid !== uuid || entry.type === 'system') return '';
  const [block] = entry.message.content;
  return typeof block === 'object' && block.type === 'text' ? block.text : '';
}
