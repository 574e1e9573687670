import { canonicalJson, isRecord } from '#shared/json.ts';
import { normalizeAcpToolCallContent, normalizeLocations } from './acp-content.ts';
import type { EngineContentBlock, EngineMetadata } from './engine-content.ts';
import type { ChildRunDescriptor, EngineEvent, EngineToolStatus } from './engine-event.ts';
import { metadataOf, textOf, withoutUndefined } from './wire-values.ts';

type ToolFields = Omit<EngineEvent<'ToolCallUpdated'>, 'type' | 'timestamp' | 'toolCallId'>;

/** Holds what the updates of one tool call have said so far. */
export interface ToolState extends ToolFields {
  toolCallId: string;
  toolName: string;
  inputSource?: 'tool' | 'permission';
  metadata?: EngineMetadata;
  childRun?: ChildRunDescriptor;
  childRunStarted?: boolean;
}

const statuses = new Map<unknown, EngineToolStatus | null>([
  ['pending', 'pending'],
  ['in_progress', 'in-progress'],
  ['completed', 'completed'],
  ['failed', 'failed'],
  ['cancelled', 'cancelled'],
  [null, null],
]);

export function isToolOpen({ status }: ToolState): boolean {
  return status !== 'completed' && status !== 'failed' && status !== 'cancelled';
}

/** Returns false for the placeholder that engines send before a tool's input is complete. */
export function isUsableInput(input: unknown): boolean {
  return isRecord(input) ? Object.keys(input).length > 0 : Boolean(input);
}

/** Returns the fields that an update sets. */
export function readToolFields(update: Record<string, unknown>): ToolFields {
  const { title, kind, locations, content, rawInput } = update;
  return withoutUndefined({
    toolName: textOf(update.name) ?? textOf(metadataOf(update)?.toolName),
    input: isUsableInput(rawInput) ? rawInput : undefined,
    title: title === null ? null : textOf(title),
    kind: kind === null ? null : textOf(kind),
    status: statuses.get(update.status),
    locations: locations === null ? null : locations ? normalizeLocations(locations) : undefined,
    rawOutput: update.rawOutput ?? undefined,
    content: Array.isArray(content) ? normalizeAcpToolCallContent(content) : undefined,
    metadata: metadataOf(update),
  });
}

/** Applies an update to the state and returns the fields that changed. */
export function applyToolFields(state: ToolState, fields: ToolFields): ToolFields {
  // Metadata accumulates, because engines name a call's scope only in some of its updates.
  const next = fields.metadata
    ? { ...fields, metadata: { ...state.metadata, ...fields.metadata } }
    : fields;
  const changed: ToolFields = Object.fromEntries(
    Object.entries(next).filter(
      ([name, value]) => canonicalJson(value) !== canonicalJson(state[name as keyof ToolFields]),
    ),
  );
  Object.assign(state, changed);
  return changed;
}

export function resultBlocksOf({ content = [], rawOutput }: ToolState): EngineContentBlock[] {
  const blocks = content.flatMap((item) => (item.type === 'content' ? [item.content] : []));
  return blocks.length === 0 && typeof rawOutput === 'string'
    ? [{ type: 'text', text: rawOutput }]
    : blocks;
}
