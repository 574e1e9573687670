import type { MessagePart } from '#shared/messages/parts.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import type { TextPiece } from './split-text.ts';

/**
 * One item of the virtual list. A long answer has many rows, so that only the visible ones render, and only the
 * last one renders again while it streams.
 */
export type Row = MessageRow | TextRow | PartsRow | WorkingRow;

interface MessageRow {
  key: string;
  kind: 'day' | 'question' | 'sender' | 'command-notice' | 'omitted' | 'answer-end';
  message: ShownMessage;
}

/** The agent's text, or one piece of a long text. */
export interface TextRow extends TextPiece {
  key: string;
  kind: 'text';
  messageId: string;
  /** True while more text is streaming into this row. */
  isGrowing: boolean;
}

/** A group of parts other than text. */
export interface PartsRow {
  key: string;
  kind: 'steps' | 'refusal' | 'todos' | 'compaction' | 'failure' | 'products' | 'widget';
  parts: readonly MessagePart[];
  /** The answer that has made the products. */
  message?: ShownMessage;
}

/** The progress indicator below a streaming answer. */
interface WorkingRow {
  key: string;
  kind: 'working';
  /** True until the answer has its first row. */
  isFirst: boolean;
}
