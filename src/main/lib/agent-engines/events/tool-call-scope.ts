import * as z from 'zod';
import { filledText, hostMetadataOf } from './wire-values.ts';

const toolCallScopeSchema = z.object({ sessionId: filledText, messageId: filledText });

/** Tells apart tool calls to which a model gave the same id in different messages or sub-agents. */
export type AcpToolCallScope = z.infer<typeof toolCallScopeSchema>;

export function readAcpToolCallScope(metadata: unknown): AcpToolCallScope | undefined {
  const { toolCallScope } = hostMetadataOf(metadata);
  return toolCallScope ? toolCallScopeSchema.safeParse(toolCallScope).data : undefined;
}

/** Returns an id that is unique across scopes. Without a scope it is the id of the tool call. */
export function engineToolExecutionId(
  scope: AcpToolCallScope | undefined,
  toolCallId: string,
): string {
  return scope ? JSON.stringify([scope.sessionId, scope.messageId, toolCallId]) : toolCallId;
}
