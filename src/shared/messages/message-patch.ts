import type { MessageMetadata } from './message.ts';
import type { MessagePart } from './parts.ts';

export type MessagePatchOperation =
  | { type: 'replace-parts'; parts: readonly MessagePart[] }
  | { type: 'append-parts'; parts: readonly MessagePart[] }
  | { type: 'upsert-part'; part: MessagePart; index: number; toolCallId?: string }
  | { type: 'set-current-text'; currentTextAcc: string }
  | { type: 'merge-metadata'; messageMetadata: MessageMetadata };

/** The change that one event made to a message. It is never empty. */
export interface MessagePatch {
  operations: MessagePatchOperation[];
}

/** Returns the smallest patch between two lists of parts. Unchanged parts must be the same objects in both. */
export function describeChange(
  before: readonly MessagePart[],
  after: readonly MessagePart[],
): MessagePatchOperation[] {
  if (before === after) return [];
  const index = after.findIndex((part, position) => part !== before[position]);
  if (index < 0 && after.length === before.length) return [];
  if (index === before.length) return [{ type: 'append-parts', parts: after.slice(index) }];

  const part = after[index];
  const isOnlyChange =
    after.length === before.length &&
    after.every((other, position) => position === index || other === before[position]);
  if (!part || !isOnlyChange) return [{ type: 'replace-parts', parts: after }];
  const toolCallId = 'toolCallId' in part && part.toolCallId;
  return [
    { type: 'upsert-part', part, index, ...(typeof toolCallId === 'string' && { toolCallId }) },
  ];
}
