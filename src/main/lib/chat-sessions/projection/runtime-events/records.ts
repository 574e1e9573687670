import type { EngineContentBlock } from '#main/lib/agent-engines/events/engine-content.ts';
import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import {
  engineToolExecutionId,
  readAcpToolCallScope,
} from '#main/lib/agent-engines/events/tool-call-scope.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';

export type ToolCallMetadata = NonNullable<ToolPart['toolMetadata']>;
export type MetadataUpdate = Omit<EngineEvent<'ToolCallUpdated'>, 'type' | 'timestamp'>;

/** Applies an event's fields to a copy of a call's metadata. Null removes a field. */
export function mergeToolCallMetadata(
  base: ToolCallMetadata,
  update: MetadataUpdate,
  forcedStatus?: string,
): ToolCallMetadata {
  const { title, kind, locations, input, rawOutput, metadata, toolCallId } = update;
  const scope = readAcpToolCallScope(metadata);
  return applyChanges(base, {
    title,
    kind,
    locations: locations?.map((location) => ({ ...location })) ?? locations,
    status: forcedStatus ?? update.status,
    rawInput: input,
    rawOutput,
    metadata: metadata && { ...base.metadata, ...metadata },
    executionId: scope && engineToolExecutionId(scope, toolCallId),
  });
}

/** Returns a copy in which a value replaces a field, null removes it, and undefined leaves it. */
export function applyChanges<Value extends object>(
  base: Value,
  changes: { [Key in keyof Value]?: Value[Key] | null },
): Value {
  const given = Object.entries(changes).filter(([, value]) => value !== undefined);
  const merged = Object.entries({ ...base, ...Object.fromEntries(given) });
  return Object.fromEntries(merged.filter(([, value]) => value !== null)) as Value;
}

/** Returns a block of a compaction's summary for the page, or undefined if the page cannot show it. */
export function toUiCompactionContent(
  block: EngineContentBlock,
): Record<string, unknown> | undefined {
  const { annotations: _, ...content } = structuredClone(block);
  switch (content.type) {
    case 'text':
    case 'resource':
    case 'resource-link':
      return content;
    case 'image':
      return content.uri ? applyChanges(content, { data: null }) : undefined;
    case 'audio':
      return undefined;
  }
}
