import { toPlanEntries } from '#main/lib/chat-sessions/turn-events/event-readers.ts';
import { extractArtifacts } from '#shared/artifacts/extract-artifacts.ts';
import { listNamedFiles } from '#shared/artifacts/publications.ts';
import { baseToolName, isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import { RPC_INTERNAL_ERROR } from '#shared/embedded-apps/errors.ts';
import { readFormUri } from '#shared/embedded-apps/forms.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isSystemNotification } from '#shared/messages/hidden-context.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { isSteeredMessage, type Message } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  listSessionEventsBySeqRange,
  type SessionEventStream,
} from '../../session-sdk/event-streams.ts';
import { enforceFrameBudget } from './frame-budget.ts';
import {
  buildFrameMeta,
  endFrame,
  formFrame,
  isInternalTool,
  isMetaSafe,
  mediaTypeOf,
  planUpdateFrame,
  projectArtifactPaths,
  type SessionFrame,
  textFrames,
  toolCallFrame,
  toolResultFrame,
  updateFrame,
  withMeta,
} from './frame-records.ts';
import { truncateForOutbound } from './outbound-text.ts';
import { cleanMessageBody, type ProjectionContext } from './projection-context.ts';
import { promptFrame, userBlocks } from './turn-frames.ts';
import { attachedFiles } from './user-message-text.ts';

/** A part as it is stored. Parts of earlier versions may lack or add fields. */
type StoredPart = { type: string } & Record<string, unknown>;

/** A file that belongs to a message of the history or, without the message's id, to the conversation. */
type ArtifactPath = string | { path: string; messageId: string };

export interface HistoryProjection {
  frames: SessionFrame[];
  /** For each message, the number of frames up to and including its own. */
  messageFrameEnds: number[];
  /** For each message, the id of its turn in the log. */
  messageTurnIds: string[];
}

/** Makes the frames that the turns of stored messages would have had. The messages must be whole turns. */
export function projectHistoryMessagesWithBoundaries(
  messages: readonly Message[],
  context: ProjectionContext,
  artifactPaths: readonly ArtifactPath[] = [],
): HistoryProjection {
  const { workspaceRoot } = context.redact;
  const answers = new Set(messages.flatMap(({ id, role }) => (role === 'assistant' ? id : [])));
  const ownerOf = (entry: ArtifactPath): string | undefined =>
    typeof entry !== 'string' && answers.has(entry.messageId) ? entry.messageId : undefined;
  const pathOf = (entry: ArtifactPath): string => (typeof entry === 'string' ? entry : entry.path);

  const frames: SessionFrame[] = [];
  const messageFrameEnds: number[] = [];
  const messageTurnIds: string[] = [];
  const linked = new Set<string>();
  const addLinks = (links: readonly SessionFrame[]): void => {
    for (const link of links) {
      const uri = linkUri(link) ?? '';
      if (!linked.has(uri)) frames.push(link);
      linked.add(uri);
    }
  };
  let turn: { id: string; hasPrompt: boolean } | undefined;
  for (const [index, message] of messages.entries()) {
    if (!turn || startsTurn(message)) turn = { id: `hist-${message.id}`, hasPrompt: false };
    messageTurnIds.push(turn.id);
    if (message.role === 'user' && !isSystemNotification(message)) {
      frames.push(...userFrames(message, turn, context));
      turn.hasPrompt = true;
    }
    if (message.role === 'assistant') {
      linked.clear();
      const own = answerFrames(message, context);
      for (const uri of own.map(linkUri)) if (uri !== undefined) linked.add(uri);
      frames.push(...own);
      const attached = artifactPaths.filter((entry) => ownerOf(entry) === message.id).map(pathOf);
      const made = collectMessageArtifactPaths(message, workspaceRoot);
      addLinks(projectArtifactPaths([...made, ...attached], context));
    }
    const next = messages[index + 1];
    if (turn.hasPrompt && (!next || startsTurn(next)))
      frames.push(turnEnd(turn.id, message, context));
    messageFrameEnds.push(frames.length);
  }
  for (const uri of frames.map(linkUri)) if (uri !== undefined) linked.add(uri);
  const leftOver = artifactPaths.filter((entry) => ownerOf(entry) === undefined).map(pathOf);
  addLinks(projectArtifactPaths(leftOver, context));

  const meta = buildFrameMeta(context);
  return {
    frames: frames.map((frame) => {
      const hasMeta = 'params' in frame && frame.params?._meta !== undefined;
      return enforceFrameBudget(hasMeta ? frame : withMeta(frame, meta));
    }),
    messageFrameEnds,
    messageTurnIds,
  };
}

function startsTurn({ role, metadata }: Message): boolean {
  return role === 'user' && !isSteeredMessage(metadata);
}

function linkUri(frame: SessionFrame): string | undefined {
  const update = 'params' in frame && isRecord(frame.params?.update) ? frame.params.update : {};
  const { content } = update;
  return isRecord(content) && typeof content.uri === 'string' ? content.uri : undefined;
}

function userFrames(
  { id, parts }: Message,
  turn: { id: string; hasPrompt: boolean },
  context: ProjectionContext,
): SessionFrame[] {
  const text = getUserMessageText(parts, 'markdown');
  const blocks = userBlocks(text, attachedFiles(parts), context);
  const meta = buildFrameMeta(context, isMetaSafe(id) ? { userMessageId: id } : {});
  const frames = turn.hasPrompt
    ? blocks.map((content) =>
        updateFrame(context, { sessionUpdate: 'user_message_chunk', content }),
      )
    : [promptFrame(turn.id, blocks, context)];
  return frames.map((frame) => withMeta(frame, meta));
}

/** Returns what the agent has written and done, in its order. */
function answerFrames({ id, parts }: Message, context: ProjectionContext): SessionFrame[] {
  return parts.flatMap((part, index) => [
    ...assistantTextFrames(part, `${id}#${index}`, context),
    ...toolFrames(part, context),
  ]);
}

/** `index` tells the part from all others of the conversation. */
export function assistantTextFrames(
  part: StoredPart,
  index: string,
  context: ProjectionContext,
): SessionFrame[] {
  if (part.type !== 'text' || typeof part.text !== 'string') return [];
  const text = cleanMessageBody(part.text, context);
  const textId = typeof part.id === 'string' && isMetaSafe(part.id) ? part.id : undefined;
  const meta = buildFrameMeta(
    context,
    textId === undefined ? {} : { result_view: { version: 1, text_id: textId } },
  );
  return textFrames(context, { text, textId: `hist-${index}` }).map((frame) =>
    withMeta(frame, meta),
  );
}

const toolStates = new Map<unknown, 'completed' | 'failed'>([
  ['output-available', 'completed'],
  ['result', 'completed'],
  ['output-error', 'failed'],
  ['call', 'failed'],
]);

export function toolFrames(
  part: StoredPart,
  context: ProjectionContext,
  includeImages = true,
): SessionFrame[] {
  const { type, toolCallId: id, toolName, input, display, state } = part;
  if (!type.startsWith('tool-') || typeof id !== 'string' || id === '') return [];
  const name = typeof toolName === 'string' && toolName !== '' ? toolName : type.slice(5);
  if (baseToolName(name) === 'TodoWrite') {
    const entries = toPlanEntries(input);
    return entries.length > 0 ? [planUpdateFrame(entries, context)] : [];
  }
  if (name === '' || isInternalTool(name)) return [];
  const frames: SessionFrame[] = [toolCallFrame(context, { id, name, input, display })];
  const status = toolStates.get(state);
  if (status) {
    const output = status === 'failed' ? part.errorText : (part.output ?? part.result);
    frames.push(toolResultFrame(context, { id, status, output }));
    if (status === 'completed' && readFormUri(output)) frames.push(formFrame(context, id));
  }
  return includeImages ? [...frames, ...imageFrames(part, context)] : frames;
}

/** Matches the paths of images in the text of a result. */
const imagePath =
  /(?<![^\s"'`<>()[\]:])(?:[A-Za-z]:)?[^\s"'`<>()[\]:]+\.(?:png|jpe?g|gif|webp|svg)\b/gi;

export function imageFrames(part: StoredPart, context: ProjectionContext): SessionFrame[] {
  return listImages(part).flatMap(({ path, mediaType }) =>
    projectArtifactPaths([path], context, mediaType),
  );
}

function listImages(part: StoredPart): { path: string; mediaType?: string | undefined }[] {
  const { type, imagePaths, input } = part;
  if (Array.isArray(imagePaths) && imagePaths.length > 0) {
    return imagePaths.filter(isRecord).flatMap(({ path, mediaType }) => {
      if (typeof path !== 'string' || path === '') return [];
      return { path, mediaType: typeof mediaType === 'string' ? mediaType : undefined };
    });
  }
  const isPresentation = isPresentArtifactTool(type);
  if (!isPresentation && type !== 'tool-ImageGen') return [];
  const result = [part.result, part.output].find((text) => typeof text === 'string' && text !== '');
  const named = isPresentation && isRecord(input) ? listNamedFiles(input.files) : [];
  const found = typeof result === 'string' ? (result.match(imagePath) ?? []) : [];
  return [...new Set([...named, ...found])]
    .map((path) => ({ path, mediaType: mediaTypeOf(path) }))
    .filter(({ mediaType }) => mediaType?.startsWith('image/'));
}

/** Says which parts of a message stand for the same file, so that each file is shown once. */
export function historyArtifactSourcePolicy(parts: readonly StoredPart[]): {
  /** Calls that ran inside of another one. */
  nestedToolIds: Set<unknown>;
  /** Calls whose files have parts of their own. */
  publishedToolIds: Set<unknown>;
  /** Calls that have only found files. */
  discoveryToolIds: Set<unknown>;
} {
  const idsOf = (matches: (part: StoredPart) => boolean, field: string): Set<unknown> =>
    new Set(parts.filter(matches).map((part) => part[field]));
  return {
    nestedToolIds: idsOf(
      ({ parentToolUseId: parent, toolCallId }) => Boolean(parent) && parent !== toolCallId,
      'toolCallId',
    ),
    publishedToolIds: idsOf(
      ({ type, disposition, state }) =>
        type === 'artifact' && disposition === 'published' && state === 'output-available',
      'sourceToolCallId',
    ),
    discoveryToolIds: idsOf(
      ({ type, disposition }) => type === 'artifact' && disposition === 'discovered',
      'sourceToolCallId',
    ),
  };
}

/** Returns the files that a message shows to the user. */
export function collectMessageArtifactPaths(
  { role, parts }: Pick<Message, 'role' | 'parts'>,
  workspaceRoot: string,
): string[] {
  const policy = historyArtifactSourcePolicy(parts);
  const { nestedToolIds, publishedToolIds } = policy;
  const shown = (parts as readonly StoredPart[]).filter((part) => {
    const { type, state, disposition, sourceToolCallId, toolCallId } = part;
    if (type === 'artifact') {
      const isDone = state === 'output-available' && disposition !== 'discovered';
      return isDone && !nestedToolIds.has(sourceToolCallId);
    }
    const isDone = state === 'output-available' || state === 'result';
    const isCounted = nestedToolIds.has(toolCallId) || publishedToolIds.has(toolCallId);
    return isPresentArtifactTool(type) && isDone && !isCounted;
  }) as readonly MessagePart[];
  return extractArtifacts([{ role, parts: shown }], {
    allowedDirectories: [],
    repoRoot: workspaceRoot,
    presentedRelativePathRoot: workspaceRoot,
    channelMediaAsFinalArtifact: false,
    isPresentTool: isPresentArtifactTool,
  }).artifacts.map(({ filePath }) => filePath);
}

/** Returns the response that ends a stored turn, as its last message tells. */
function turnEnd(id: string, last: Message, context: ProjectionContext): SessionFrame {
  const { status, taskStatus } = last.metadata;
  const failure = last.parts.findLast(
    ({ type }) => type === 'api-error' || type === 'error' || type === 'auth-error',
  ) as StoredPart | undefined;
  const isInterrupted = taskStatus === 'interrupted';
  if (status === 'failed' || taskStatus === 'failed' || isInterrupted) {
    const reported = failure?.errorMessage ?? failure?.errorText;
    const text = typeof reported === 'string' && reported !== '' ? reported : taskStatus;
    const message = truncateForOutbound(cleanMessageBody(text ?? 'failed', context));
    return { jsonrpc: '2.0', id, error: { code: RPC_INTERNAL_ERROR, message } };
  }
  const isCancelled = status === 'cancelled' || taskStatus === 'cancelled' || last.role === 'user';
  return endFrame(id, isCancelled ? 'cancelled' : 'end_turn');
}

/** Returns whether a log holds more than notes about the session. */
export function hasConversationEvents({
  sessionId,
  eventStreamId,
  highWatermarkSeq,
}: Pick<SessionEventStream, 'sessionId' | 'eventStreamId' | 'highWatermarkSeq'>): boolean {
  for (let afterSeq = 0; afterSeq < highWatermarkSeq;) {
    const range = { sessionId, eventStreamId, afterSeq, throughSeq: highWatermarkSeq, limit: 1 };
    const [event] = listSessionEventsBySeqRange(range);
    const message = event && parseJson(Buffer.from(event.payload).toString());
    const { params } = isRecord(message) ? message : {};
    const update = isRecord(params) && isRecord(params.update) ? params.update : {};
    if (!event || update.sessionUpdate !== 'session_info_update') return true;
    afterSeq = event.seq;
  }
  return false;
}
