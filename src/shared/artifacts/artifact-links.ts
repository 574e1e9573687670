import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import {
  artifactLinkArtifactIdSchema,
  artifactLinkSnapshotDataSchema,
} from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

type ArtifactLinkPart = Extract<MessagePart, { type: 'artifact-link' }>;

/** Older messages store the card's id next to the tool call id. */
const legacyEventDataSchema = z.looseObject({
  ...artifactLinkSnapshotDataSchema.shape,
  sessionUpdate: z.undefined().optional(),
  _meta: z.object({ tool_call_id: z.string(), artifact_id: z.string() }),
});

/** Validates a stored link card. Returns undefined if it is inconsistent or its URL is unsafe. */
export function normalizeArtifactLinkHistoryPart(part: unknown): ArtifactLinkPart | undefined {
  if (!isRecord(part) || part.type !== 'artifact-link' || part.state !== 'output-available') {
    return undefined;
  }
  const { artifactId, sourceToolCallId, createdAt } = part;
  if (!artifactLinkArtifactIdSchema.safeParse(artifactId).success) return undefined;
  const eventData = readEventData(part.eventData, artifactId);
  if (!eventData || eventData._meta.tool_call_id !== sourceToolCallId) return undefined;
  const isDate = typeof createdAt === 'string' && !Number.isNaN(Date.parse(createdAt));
  return {
    type: 'artifact-link',
    artifactId: artifactId as string,
    sourceToolCallId,
    eventData,
    state: 'output-available',
    ...(isDate && { createdAt }),
  };
}

function readEventData(
  value: unknown,
  artifactId: unknown,
): ArtifactLinkPart['eventData'] | undefined {
  const { data: legacy } = legacyEventDataSchema.safeParse(value);
  if (!legacy) return artifactLinkSnapshotDataSchema.safeParse(value).data;
  const { artifact_id: ownId, tool_call_id: callId } = legacy._meta;
  if (ownId !== artifactId) return undefined;
  return { ...legacy, sessionUpdate: 'duxo_file_msg', _meta: { tool_call_id: callId } };
}

/** Returns a stored message's parts with link cards normalised and invalid ones dropped. */
export function normalizeHistoryParts(parts: readonly MessagePart[]): readonly MessagePart[] {
  if (!parts.some(({ type }) => type === 'artifact-link')) return parts;
  return parts
    .map((part) => (part.type === 'artifact-link' ? normalizeArtifactLinkHistoryPart(part) : part))
    .filter((part) => part !== undefined);
}

/** Indexes the tool calls, sub-agents and cards of a message. */
export interface ArtifactPartIndex {
  /** Maps the id of each tool call or sub-agent run to its first part. */
  tools: Map<string, MessagePart>;
  /** Holds the ids in `tools` that belong to sub-agents. */
  subagents: Set<string>;
  /** Holds the ids of link cards. */
  links: Set<string>;
  /** Holds the ids of tool calls that published files. */
  published: Set<string>;
}

const subagentPartTypes: ReadonlySet<string> = new Set(['child-run', 'tool-Agent', 'tool-Task']);

export function indexArtifactParts(parts: readonly MessagePart[]): ArtifactPartIndex {
  const index: ArtifactPartIndex = {
    tools: new Map(),
    subagents: new Set(),
    links: new Set(),
    published: new Set(),
  };
  for (const part of parts) {
    const id = readRunId(part);
    if (id && !index.tools.has(id)) index.tools.set(id, part);
    if (id && subagentPartTypes.has(part.type)) index.subagents.add(id);
    if (part.type === 'artifact-link') index.links.add(part.artifactId);
    const isPublished = part.type === 'artifact' && part.disposition === 'published';
    if (isPublished && part.sourceToolCallId) index.published.add(part.sourceToolCallId);
  }
  return index;
}

function readRunId(part: MessagePart): string | undefined {
  if (part.type === 'child-run') return part.childRun.id;
  return 'toolCallId' in part && typeof part.toolCallId === 'string' ? part.toolCallId : undefined;
}
