import type { MessagePart } from '#shared/messages/parts.ts';
import type { HistoryMessage } from '../chat-procedures.ts';

/**
 * A piece of a conversation that is drawn by itself. A long answer consists of many, so that only those in
 * sight are drawn, and only the last of them again while it is being written.
 */
export type Row = MessageRow | PartsRow | WorkingRow;

interface MessageRow {
  key: string;
  kind: 'day' | 'question' | 'omitted' | 'answer-end';
  message: HistoryMessage;
}

/** Some parts of an answer that are shown together. */
export interface PartsRow {
  key: string;
  kind: 'text' | 'steps' | 'todos' | 'compaction' | 'failure' | 'products';
  parts: readonly MessagePart[];
  /** More may come. */
  isGrowing: boolean;
}

/** Stands below an answer that is being written. */
interface WorkingRow {
  key: string;
  kind: 'working';
}
