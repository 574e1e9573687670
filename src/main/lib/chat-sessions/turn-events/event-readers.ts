import * as z from 'zod';
import type {
  A2uiOutboundSummary,
  AgentTurnEvent,
  PlanEntry,
  UserFileReference,
} from '#shared/chat-session/agent-turn-events.ts';
import { isRecord } from '#shared/json.ts';
import type { TextContentBlock } from '#shared/messages/inline-parts.ts';

const fileReferenceFields = [
  'filePath',
  'resourcePath',
  'sourceUri',
  'filename',
  'mediaType',
  'mention',
  'localFileReference',
] as const;

/** Returns the files that a user message attaches or mentions, without their content. */
export function collectUserFileReferences(parts: readonly unknown[]): UserFileReference[] {
  const references = parts.filter(isRecord).flatMap((part): unknown[] => {
    if (part.type === 'data-file' || part.type === 'data-image') return [part.data];
    return part.type === 'text' && Array.isArray(part.fileReferences) ? part.fileReferences : [];
  });
  return references.filter(isRecord).map((reference) => {
    const fields = fileReferenceFields.filter((field) => typeof reference[field] === 'string');
    return Object.fromEntries(fields.map((field) => [field, reference[field]]));
  });
}

const planEntrySchema = z.object({
  content: z.string().trim().min(1),
  priority: z.enum(['high', 'medium', 'low']).catch('medium'),
  status: z.enum(['pending', 'in_progress', 'completed']).catch('pending'),
});

/** Converts the input of a to-do tool call to plan entries, skipping entries without content. */
export function toPlanEntries(input: unknown): PlanEntry[] {
  const todos: unknown[] = isRecord(input) && Array.isArray(input.todos) ? input.todos : [];
  return todos.flatMap((todo) => planEntrySchema.safeParse(todo).data ?? []);
}

const a2uiPresentationSchema = z.object({
  toolCallId: z.string().min(1),
  schemaVersion: z.number(),
  protocolVersion: z.string().min(1),
  resourceDigest: z.string().min(1),
  presentationMessages: z.array(z.unknown()),
});

/** Summarises an A2UI presentation without passing on its messages. */
export function toA2uiOutboundSummary(presentation: unknown): A2uiOutboundSummary | undefined {
  const { data } = a2uiPresentationSchema.safeParse(presentation);
  if (!data) return undefined;
  const { presentationMessages, ...summary } = data;
  return { ...summary, presentationMessageCount: presentationMessages.length };
}

/** Returns a deep copy, so that a consumer cannot change the turn's own records. */
export function cloneTextContentBlock(block: TextContentBlock): TextContentBlock {
  return structuredClone(block);
}

/** Returns the identifying fields of an event for logs, or undefined for events that are not logged. */
export function projectAgentTurnMetadata(
  event: AgentTurnEvent,
): Record<string, string> | undefined {
  const { type, turnId } = event;
  switch (event.type) {
    case 'turn.started':
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.cancelled':
      return { type, turnId };
    case 'user.message':
      return { type, turnId, messageId: event.messageId };
    case 'assistant.segment-finalized':
      return { type, turnId, segmentId: event.segmentId };
    case 'tool.started':
    case 'tool.updated':
      return { type, turnId, callId: event.call.id };
    case 'tool.completed':
    case 'tool.failed':
    case 'tool.cancelled':
      return { type, turnId, callId: event.callId };
    case 'form.available':
      return { type, turnId, callId: event.form.toolCallId };
    case 'assistant.delta':
    case 'plan.updated':
      return undefined;
  }
}
