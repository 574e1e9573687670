import { lookup } from 'mime-types';
import type {
  JsonRpcMessage,
  JsonRpcNotification,
  RequestId,
} from '#shared/embedded-apps/json-rpc.ts';
import { isRecord } from '#shared/json.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { PlanEntry } from '#shared/chat-session/agent-turn-events.ts';
import { cleanMessageBody, type ProjectionContext } from './projection-context.ts';
import { splitForOutbound, truncateForOutbound } from './outbound-text.ts';
import { projectToolPreview } from './tool-preview.ts';

/** A message about a session for the user's other devices, in the vocabulary of the agent client protocol. */
export type SessionFrame = JsonRpcMessage;

/** Our own extension of a frame, in `_meta`. */
export interface FrameMeta {
  userMessageId?: string;
  result_view?: {
    version: 1;
    complete?: true;
    message_id?: string;
    text_id?: string;
    duration_ms?: number;
  };
  planEntryKey?: string;
}

const metaSafeId = /^[A-Za-z0-9][\w.:-]{0,255}$/;

export function isMetaSafe(id: string | undefined): id is string {
  return id !== undefined && metaSafeId.test(id);
}

/** Returns the `_meta` of a frame, or undefined if the frame belongs to no conversation. */
export function buildFrameMeta(
  { subChatId }: Pick<ProjectionContext, 'subChatId'>,
  more: FrameMeta = {},
): { dovri: Record<string, unknown> } | undefined {
  return isMetaSafe(subChatId) ? { dovri: { direction: 'update', subChatId, ...more } } : undefined;
}

/** Returns the frame with the metadata, in place of any that it has. */
export function withMeta(frame: SessionFrame, meta: object | undefined): SessionFrame {
  if (!meta || !('params' in frame)) return frame;
  return { ...frame, params: { ...frame.params, _meta: meta } };
}

export function updateFrame(
  { sessionId }: Pick<ProjectionContext, 'sessionId'>,
  update: Record<string, unknown> & { sessionUpdate: string },
): JsonRpcNotification {
  return { jsonrpc: '2.0', method: SESSION_METHOD.update, params: { sessionId, update } };
}

export interface TextPiece {
  text: string;
  /** Names the whole text. */
  textId: string;
  /** The number of pieces that were sent before. */
  index?: number;
}

/** Returns a text of an answer in pieces. The log joins those with the same id when the text is complete. */
export function textFrames(
  context: ProjectionContext,
  { text, textId, index = 0 }: TextPiece,
): JsonRpcNotification[] {
  return splitForOutbound(text)
    .filter(Boolean)
    .map((piece, position) =>
      updateFrame(context, {
        sessionUpdate: 'agent_message_chunk',
        messageId: textId,
        content: { type: 'text', text: piece },
        _meta: { target_event_id: textId, atom_id: textId, chunk_index: index + position },
      }),
    );
}

/** Says something about the session that is not part of the conversation. */
export function buildSignalFrame({
  kind,
  sessionId,
  toolUseId,
  droppedFrames,
}: {
  kind: string;
  sessionId: string;
  toolUseId?: string;
  droppedFrames?: number;
}): JsonRpcNotification {
  const dovri = {
    direction: 'update',
    signal: kind,
    ...(toolUseId !== undefined && { toolUseId }),
    ...(droppedFrames !== undefined && { droppedFrames }),
  };
  return updateFrame({ sessionId }, { sessionUpdate: 'session_info_update', _meta: { dovri } });
}

/** Says that a tool has answered with a form, which the user fills in at the computer. */
export function formFrame(
  { sessionId }: Pick<ProjectionContext, 'sessionId'>,
  toolUseId: string,
): JsonRpcNotification {
  return buildSignalFrame({ kind: 'form_available', sessionId, toolUseId });
}

interface ShownCall {
  id: string;
  name: string;
  input?: unknown;
  /** How to show the call, as its tool has asked. */
  display?: unknown;
  /** Whether an earlier frame has announced the call. */
  isKnown?: boolean;
}

/** These calls only look something up, or are shown in another form. */
const internalTool = /(?:^|__)(?:TodoWrite|ToolSearch|nuvikwork_mcp_tool_(?:list|get))$/;

export function isInternalTool(name: string): boolean {
  return internalTool.test(name);
}

export function toolCallFrame(
  context: ProjectionContext,
  { id, name, input, display, isKnown = false }: ShownCall,
): JsonRpcNotification {
  return updateFrame(context, {
    sessionUpdate: isKnown ? 'tool_call_update' : 'tool_call',
    toolCallId: id,
    title: name,
    status: input === undefined ? 'pending' : 'in_progress',
    ...(input !== undefined && { rawInput: projectToolPreview(input, context, name) }),
    ...(display !== undefined && {
      _meta: { dovri: { display: projectToolPreview(display, context, name) } },
    }),
  });
}

export function toolResultFrame(
  context: ProjectionContext,
  { id, status, output }: { id: string; status: 'completed' | 'failed'; output?: unknown },
): JsonRpcNotification {
  return updateFrame(context, {
    sessionUpdate: 'tool_call_update',
    toolCallId: id,
    status,
    ...(output !== undefined && {
      rawOutput: projectToolPreview(readContentText(output) ?? output, context, 'result'),
    }),
  });
}

/** Returns the text of a result that consists of content blocks, or undefined if it has other content too. */
function readContentText(output: unknown): string | undefined {
  const blocks: unknown =
    isRecord(output) && Array.isArray(output.content) ? output.content : output;
  if (!Array.isArray(blocks) || blocks.length === 0) return undefined;
  const texts = blocks.map((block: unknown) =>
    isRecord(block) && block.type === 'text' && typeof block.text === 'string'
      ? block.text
      : undefined,
  );
  return texts.includes(undefined) ? undefined : texts.join('\n');
}

/** Returns the URI by which another device can ask for a file of the session's workspace. */
export function artifactUri({ redact }: ProjectionContext, relativePath: string): string {
  const path = relativePath
    .split('/')
    .map((name) => encodeURIComponent(Buffer.from(name).toString()));
  return `dovri-artifact://${redact.workspaceId}/${path.join('/')}`;
}

/** Returns links to the files, in their order. Files outside the workspace stay on this computer. */
export function projectArtifactPaths(
  paths: readonly string[],
  context: ProjectionContext,
  mimeType?: string,
): JsonRpcNotification[] {
  const links = new Map<string, JsonRpcNotification>();
  for (const path of paths) {
    const name = path.trim() === '' ? undefined : context.toWorkspaceRelative(path);
    if (name === undefined) continue;
    const uri = artifactUri(context, name);
    if (links.has(uri)) continue;
    const content = { type: 'resource_link', uri, name, ...(mimeType && { mimeType }) };
    links.set(uri, updateFrame(context, { sessionUpdate: 'agent_message_chunk', content }));
  }
  return [...links.values()];
}

export function mediaTypeOf(path: string): string | undefined {
  return lookup(path) || undefined;
}

export function planUpdateFrame(
  entries: readonly PlanEntry[],
  context: ProjectionContext,
): JsonRpcNotification {
  const counts = new Map<string, number>();
  const projected = entries.map(({ content, priority, status }) => {
    const key = planKey(content);
    const count = counts.get(key) ?? 0;
    counts.set(key, count + 1);
    const planEntryKey = count === 0 ? key : `${key}-${count}`;
    const text = truncateForOutbound(cleanMessageBody(content, context));
    return { content: text, priority, status, _meta: buildFrameMeta(context, { planEntryKey }) };
  });
  return updateFrame(context, { sessionUpdate: 'plan', entries: projected });
}

function planKey(text: string): string {
  return sha256Hex(text).slice(0, 16);
}

/** Returns the response that ends a turn. */
export function endFrame(id: RequestId, stopReason: 'end_turn' | 'cancelled'): SessionFrame {
  return { jsonrpc: '2.0', id, result: { stopReason } };
}
