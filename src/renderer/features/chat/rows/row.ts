import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import type { TextPiece } from './split-text.ts';

/**
 * A piece of a conversation that is drawn by itself. A long answer consists of many, so that only those in
 * sight are drawn, and only the last of them again while it is being written.
 */
export type Row = MessageRow | TextRow | PartsRow | WorkingRow;

interface MessageRow {
  key: string;
  kind: 'day' | 'question' | 'omitted' | 'answer-end';
  message: ShownMessage;
}

/** What the agent writes, or a piece of it. */
export interface TextRow extends TextPiece {
  key: string;
  kind: 'text';
  /** The rest is still being written. */
  isGrowing: boolean;
}

/** Other parts of an answer that are shown together. */
export interface PartsRow {
  key: string;
  kind: 'steps' | 'todos' | 'compaction' | 'failure' | 'products';
  parts: readonly MessagePart[];
}

/** Stands below an answer that is being written. */
interface WorkingRow {
  key: string;
  kind: 'working';
}
