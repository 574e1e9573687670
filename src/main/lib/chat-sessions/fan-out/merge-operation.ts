import type { MessagePatchOperation } from '#shared/messages/message-patch.ts';

/**
 * Adds an operation to the pending list, merging it with earlier ones to keep the list short. Parts, current
 * text and metadata are independent, so their relative order does not matter.
 */
export function mergeOperation(
  pending: readonly MessagePatchOperation[],
  operation: MessagePatchOperation,
): MessagePatchOperation[] {
  switch (operation.type) {
    case 'replace-parts':
      // Pending text and metadata operations are kept, because the new parts do not include them.
      return [...pending.filter((other) => !isPartOperation(other)), operation];
    case 'set-current-text':
      return [...pending.filter((other) => other.type !== 'set-current-text'), operation];
    case 'merge-metadata': {
      const index = pending.findIndex((other) => other.type === 'merge-metadata');
      const first = pending[index];
      if (first?.type !== 'merge-metadata') return [...pending, operation];
      const messageMetadata = { ...first.messageMetadata, ...operation.messageMetadata };
      return pending.with(index, { type: 'merge-metadata', messageMetadata });
    }
    case 'upsert-part': {
      const index = pending.findIndex(
        (other) =>
          other.type === 'upsert-part' &&
          Boolean(operation.toolCallId) &&
          other.toolCallId === operation.toolCallId,
      );
      return index < 0 ? [...pending, operation] : pending.with(index, operation);
    }
    case 'append-parts':
      return [...pending, operation];
  }
}

function isPartOperation({ type }: MessagePatchOperation): boolean {
  return type === 'replace-parts' || type === 'append-parts' || type === 'upsert-part';
}
