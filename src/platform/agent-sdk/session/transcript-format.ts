import { setImmediate } from 'node:timers/promises';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ConversationMessage } from '../model/request.ts';
import { projectQueuedCommand } from './queued-command.ts';

interface EntryFacts {
  uuid: string;
  parentUuid: string | null;
  timestamp: string;
  sessionId: string;
}

export interface MessageEntry extends EntryFacts {
  type: 'user' | 'assistant';
  message: ConversationMessage & { stop_reason?: string | null };
  isSynthetic?: boolean;
  origin?: { kind: string };
}

/** From here on the model knows only the summary, which follows as a message. */
export interface CompactionEntry extends EntryFacts {
  type: 'system';
  subtype: 'compaction';
}

export type TranscriptEntry = MessageEntry | CompactionEntry;

/** The conversation now ends at this entry, or is empty. */
export interface ActiveLeafRecord {
  type: 'active-leaf';
  sessionId: string;
  leafUuid: string | null;
  explicit: true;
  rewound: true;
}

/** More text of an answer that is still being written; the whole answer follows under the same id. */
export interface PartialAnswerRecord extends EntryFacts {
  type: 'partial-answer';
  text: string;
}

export type TranscriptRecord = TranscriptEntry | ActiveLeafRecord | PartialAnswerRecord;

/** Milliseconds. Images make some transcripts so long that everybody else would wait. */
const longestWork = 10;

/** The conversation that the lines of a transcript tell. Damaged lines are passed over. */
export async function readTranscript(text: string): Promise<TranscriptEntry[]> {
  const entries: TranscriptEntry[] = [];
  let pausedAt = performance.now();
  for (const line of text.split('\n')) {
    if (performance.now() - pausedAt > longestWork) {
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
      const { text, ...facts } = record;
      const content = [{ type: 'text' as const, text: partialText(last, record.uuid) + text }];
      if (last?.uuid === record.uuid) entries.pop();
      entries.push({ ...facts, type: 'assistant', message: { role: 'assistant', content } });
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
