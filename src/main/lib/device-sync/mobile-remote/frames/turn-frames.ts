import type { AgentTurnEvent, TurnToolCall } from '#shared/chat-session/agent-turn-events.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import type { RequestId } from '#shared/embedded-apps/json-rpc.ts';
import { RPC_INTERNAL_ERROR } from '#shared/embedded-apps/errors.ts';
import { stripHiddenChatContextBlocks } from '#shared/messages/hidden-context.ts';
import { enforceFrameBudget } from './frame-budget.ts';
import {
  buildFrameMeta,
  buildSignalFrame,
  endFrame,
  formFrame,
  type FrameMeta,
  isInternalTool,
  isMetaSafe,
  planUpdateFrame,
  type SessionFrame,
  textFrames,
  toolCallFrame,
  toolResultFrame,
  updateFrame,
  withMeta,
} from './frame-records.ts';
import { SegmentBodyRedactor, truncateForOutbound } from './outbound-text.ts';
import { cleanMessageBody, type ProjectionContext } from './projection-context.ts';
import { projectUserMessageText, referenceBlock } from './user-message-text.ts';

type EventOf<Type extends AgentTurnEvent['type']> = Extract<AgentTurnEvent, { type: Type }>;

/** What has been sent of a turn that is running. */
interface OpenTurn {
  turnId: string;
  hasPrompt: boolean;
  /** The texts that the agent is writing. */
  segments: Map<string, { redactor: SegmentBodyRedactor; sentPieces: number }>;
  /** The tool calls that other devices know, and whether they know the input. */
  calls: Map<string, { hasInput: boolean }>;
}

/**
 * Makes the frames that show a turn on other devices while it runs. In the log, a turn is the response to a request
 * "session/prompt", whoever has started it, as in the logs of tasks in the background.
 */
export class TurnProjector {
  readonly #turns = new Map<string, OpenTurn>();

  /** Returns nothing for a turn whose beginning it has not seen. Such a turn is sent from the history when it has ended. */
  projectTurnEvent(event: AgentTurnEvent, context: ProjectionContext): SessionFrame[] {
    const { subChatId } = context;
    if (event.type === 'turn.started') {
      const { turnId } = event;
      this.#turns.set(subChatId, {
        turnId,
        hasPrompt: false,
        segments: new Map(),
        calls: new Map(),
      });
    }
    const turn = this.#turns.get(subChatId);
    if (turn?.turnId !== event.turnId) return [];
    const frames = translate(event, turn, context);
    if (isTerminal(event)) this.#turns.delete(subChatId);
    const meta = frames.length > 0 && buildFrameMeta(context, describeEvent(event, context));
    return frames.map((frame) => enforceFrameBudget(meta ? withMeta(frame, meta) : frame));
  }
}

/** Returns the id under which other devices know the turn. */
export function outboundTurnId(
  turnId: string,
  { promptRequestId }: Pick<ProjectionContext, 'promptRequestId'>,
): string {
  return String(promptRequestId ?? turnId);
}

/** Returns the response that ends the turn on other devices. Other events have none. */
export function projectTurnTerminalResponse(
  event: AgentTurnEvent,
  context: ProjectionContext,
): SessionFrame | undefined {
  const id: RequestId = context.promptRequestId ?? event.turnId;
  if (event.type === 'turn.completed') return endFrame(id, 'end_turn');
  if (event.type === 'turn.cancelled') return endFrame(id, 'cancelled');
  if (event.type !== 'turn.failed') return undefined;
  const message = truncateForOutbound(cleanMessageBody(event.error.message, context));
  return { jsonrpc: '2.0', id, error: { code: RPC_INTERNAL_ERROR, message } };
}

function isTerminal({ type }: AgentTurnEvent): boolean {
  return type === 'turn.completed' || type === 'turn.failed' || type === 'turn.cancelled';
}

function describeEvent(event: AgentTurnEvent, context: ProjectionContext): FrameMeta {
  if (event.type === 'user.message' || event.type === 'turn.started') {
    const id = event.type === 'user.message' ? event.messageId : context.promptUserMessageId;
    return isMetaSafe(id) ? { userMessageId: id } : {};
  }
  if (event.type === 'assistant.delta' || event.type === 'assistant.segment-finalized') {
    const { segmentId } = event;
    return isMetaSafe(segmentId) ? { result_view: { version: 1, text_id: segmentId } } : {};
  }
  if (event.type !== 'turn.completed' || event.resultViewComplete === false) return {};
  const { forkCheckpoint, finalTextId, durationMs } = event;
  const view = {
    ...(isMetaSafe(forkCheckpoint?.messageId) && { message_id: forkCheckpoint.messageId }),
    ...(isMetaSafe(finalTextId) && { text_id: finalTextId }),
    ...(durationMs !== undefined && { duration_ms: durationMs }),
  };
  return { result_view: { version: 1, complete: true, ...view } };
}

function translate(
  event: AgentTurnEvent,
  turn: OpenTurn,
  context: ProjectionContext,
): SessionFrame[] {
  switch (event.type) {
    case 'turn.started':
      return [buildSignalFrame({ kind: 'turn_started', sessionId: context.sessionId })];
    case 'turn.completed':
      return [buildSignalFrame({ kind: 'turn_completed', sessionId: context.sessionId })];
    case 'user.message':
      return userFrames(event, turn, context);
    case 'assistant.delta': {
      const { segmentId, text } = event;
      const segment = turn.segments.get(segmentId) ?? {
        redactor: new SegmentBodyRedactor((source) => cleanMessageBody(source, context)),
        sentPieces: 0,
      };
      turn.segments.set(segmentId, segment);
      return segmentFrames(segment.redactor.push(text), segmentId, turn, context);
    }
    case 'assistant.segment-finalized': {
      const { segmentId } = event;
      const rest = turn.segments.get(segmentId)?.redactor.flush() ?? '';
      const frames = segmentFrames(rest, segmentId, turn, context);
      turn.segments.delete(segmentId);
      return frames;
    }
    case 'tool.started':
    case 'tool.updated':
      return callFrames(event.call, turn, context);
    case 'tool.completed':
    case 'tool.failed':
    case 'tool.cancelled':
      return resultFrames(event, turn, context);
    case 'plan.updated':
      return [planUpdateFrame(event.entries, context)];
    case 'form.available':
      return [formFrame(context, event.form.toolCallId)];
    case 'turn.failed':
    case 'turn.cancelled':
      return [];
  }
}

function userFrames(
  { turnId, message }: EventOf<'user.message'>,
  turn: OpenTurn,
  context: ProjectionContext,
): SessionFrame[] {
  const prompt = userBlocks(message.text, message.fileReferences, context);
  if (!turn.hasPrompt) {
    turn.hasPrompt = true;
    return [promptFrame(context.promptRequestId ?? turnId, prompt, context)];
  }
  // The user has sent more to the running turn.
  return prompt.map((content) =>
    updateFrame(context, { sessionUpdate: 'user_message_chunk', content }),
  );
}

type UserBlocks = ReturnType<typeof projectUserMessageText>;

/** Returns the text of a message and its files, including those that the text does not mention. */
export function userBlocks(
  text: string,
  files: Parameters<typeof projectUserMessageText>[3],
  context: ProjectionContext,
): UserBlocks {
  const blocks = projectUserMessageText(stripHiddenChatContextBlocks(text), context, [], files);
  const known = new Set(blocks.map(({ uri }) => uri));
  for (const file of files ?? []) {
    const block = referenceBlock(file, context);
    if (!block || known.has(block.uri)) continue;
    known.add(block.uri);
    blocks.push(block);
  }
  return blocks.length > 0 ? blocks : [{ type: 'text', text: '' }];
}

export function promptFrame(
  id: RequestId,
  prompt: UserBlocks,
  { sessionId }: ProjectionContext,
): SessionFrame {
  return { jsonrpc: '2.0', id, method: SESSION_METHOD.prompt, params: { sessionId, prompt } };
}

function segmentFrames(
  text: string,
  segmentId: string,
  turn: OpenTurn,
  context: ProjectionContext,
): SessionFrame[] {
  const segment = turn.segments.get(segmentId);
  if (text === '' || !segment) return [];
  const textId = `${turn.turnId}:${segmentId}`;
  const frames = textFrames(context, { text, textId, index: segment.sentPieces });
  segment.sentPieces += frames.length;
  return frames;
}

function callFrames(
  { id, name, input, display }: TurnToolCall,
  turn: OpenTurn,
  context: ProjectionContext,
): SessionFrame[] {
  const hasInput = input !== undefined;
  const known = turn.calls.get(id);
  if (isInternalTool(name) || (known && (known.hasInput || !hasInput))) return [];
  turn.calls.set(id, { hasInput });
  return [toolCallFrame(context, { id, name, input, display, isKnown: known !== undefined })];
}

function resultFrames(
  event: EventOf<'tool.completed' | 'tool.failed' | 'tool.cancelled'>,
  turn: OpenTurn,
  context: ProjectionContext,
): SessionFrame[] {
  const { callId: id } = event;
  if (!turn.calls.delete(id)) return [];
  if (event.type === 'tool.completed')
    return [toolResultFrame(context, { id, status: 'completed', output: event.result })];
  const output = event.type === 'tool.failed' ? event.error : undefined;
  return [toolResultFrame(context, { id, status: 'failed', output })];
}
