import type { SubmitMessageInput } from '#shared/chat-session/submit-message.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { getEditableUserMessageParts } from '#shared/messages/agent-content.ts';
import type { AnnotationInput } from '#shared/messages/annotations/input.ts';
import { inlinePartsToText } from '#shared/messages/inline-parts.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import type { agentTurnInputs } from './schema.ts';

/** Everything that a turn needs, as it waits in the queue. */
export interface TurnInputParams extends Omit<SubmitMessageInput, 'userMessageId'> {
  userMessageId: string;
  /** What the host tells the agent with this message only. */
  runtimeReminders?: string[];
  userMessageMetadata?: MessageMetadata;
  /** The annotations of the message, as the user approved them. */
  annotationInput?: AnnotationInput;
  /** Who sends it, and from where. */
  callerContext?: { source: string; [field: string]: unknown };
  /** The run of an application that the input belongs to. */
  ownerRunId?: string;
}

/** What the column `content` holds. */
export interface PersistedTurnInput {
  params: TurnInputParams;
  /** Tells whether a request that comes again is the same. */
  requestDigest?: string;
  /** The user stopped the first message of a new task before it was shown, and gets it back. */
  stoppedFirstTurnTrusted?: true;
  /** It came with more than the editor can show, so it cannot be sent again from there. */
  stoppedFirstTurnUnsupportedContext?: true;
}

export type TurnInputRow = typeof agentTurnInputs.$inferSelect;

/** What a person sees waiting, and what a pause holds. */
export const VISIBLE_QUEUE_STATES: readonly TurnInputState[] = [
  'queued',
  'starting',
  'start_failed',
  'steering',
  'steer_failed',
];

/** What a person can change, move, remove or send. */
export const EDITABLE_QUEUE_STATES: readonly TurnInputState[] = [
  'queued',
  'start_failed',
  'steer_failed',
];

export function readContent(row: Pick<TurnInputRow, 'content'>): PersistedTurnInput {
  return JSON.parse(row.content) as PersistedTurnInput;
}

/** What stays of an input that is done: enough to know it again, and nothing of what it said. */
export function serializeTerminalMarker(row: TurnInputRow): string {
  const { requestDigest, stoppedFirstTurnTrusted } = readContent(row);
  const { chatId, subChatId, messageId } = row;
  const marker: PersistedTurnInput = {
    params: { chatId, subChatId, prompt: '', cwd: '', mode: 'agent', userMessageId: messageId },
    requestDigest,
    stoppedFirstTurnTrusted,
  };
  return JSON.stringify(marker);
}

export function toQueueItem(row: TurnInputRow, editing = false): TurnInputQueueItem {
  const { params } = readContent(row);
  const editable = getEditableUserMessageParts(params.userMessageParts ?? []);
  return {
    id: row.id,
    messageId: row.messageId,
    prompt: editable.length > 0 ? inlinePartsToText(editable) : params.prompt,
    userMessageParts: params.userMessageParts,
    promptPreview: row.promptPreview,
    attachmentCount: row.attachmentCount,
    queuedAt: row.createdAt.toISOString(),
    state: row.state,
    version: row.version,
    source: row.source,
    deliveryPolicy: row.deliveryPolicy,
    ...(isShellNotice(row, params) && { hiddenFromUserQueue: true }),
    targetTurnId: row.targetTurnId ?? undefined,
    callerContext: params.callerContext,
    errorCode: row.errorCode ?? undefined,
    errorMessage: row.errorMessage ?? undefined,
    blockedByPause: row.blockedByPause,
    editing,
  };
}

/** The columns that say in short what an input is. */
export function describeParams({
  prompt,
  userMessageParts = [],
}: Pick<TurnInputParams, 'prompt' | 'userMessageParts'>): {
  promptPreview: string;
  attachmentCount: number;
} {
  const attachments = userMessageParts.filter(
    ({ type }) => type === 'data-image' || type === 'data-file',
  );
  return { promptPreview: prompt.slice(0, 200), attachmentCount: attachments.length };
}

/** The parts of a message after its text was edited. Attachments and everything else stay as they are. */
export function replaceEditablePrompt(
  parts: readonly UserMessagePart[],
  text: string,
): UserMessagePart[] {
  const isEditable = (part: UserMessagePart) => getEditableUserMessageParts([part]).length > 0;
  const edited: UserMessagePart = { type: 'text', text };
  if (parts.some(({ type }) => type === 'link')) {
    const first = parts.findIndex(isEditable);
    return parts.flatMap((part, index) =>
      index === first ? [edited] : isEditable(part) ? [] : [part],
    );
  }
  const last = parts.findLastIndex((part) => part.type === 'text' && isEditable(part));
  if (last === -1) return [...parts, edited];
  return parts.with(last, { ...parts[last], ...edited });
}

/** The system tells the agent that a command in the background has ended; the user did not write that. */
function isShellNotice(row: TurnInputRow, { userMessageMetadata }: TurnInputParams): boolean {
  return (
    (row.source === 'system' || row.source === 'im') &&
    userMessageMetadata?.isSystemNotification === true &&
    userMessageMetadata.systemNotificationKind === 'background-shell-completion'
  );
}
