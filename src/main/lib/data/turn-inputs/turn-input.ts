import {
  BACKGROUND_SHELL_COMPLETION_HEADER,
  BACKGROUND_SHELL_COMPLETION_KIND,
} from '#shared/chat-session/shell-notice.ts';
import type { SubmitMessageInput, WorkbenchTracking } from '#shared/chat-session/submit-message.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { getEditableUserMessageParts } from '#shared/messages/agent-content.ts';
import { inlinePartsToText } from '#shared/messages/inline-parts.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { TurnInputSource, TurnInputState } from '#shared/turn-inputs.ts';
import type { agentTurnInputs } from './schema.ts';

interface WorkbenchSubmission {
  submissionId: string;
  context: WorkbenchTracking;
}

/** The parameters of a turn, as they are stored in the queue. */
export interface TurnInputParams extends Omit<SubmitMessageInput, 'userMessageId'> {
  userMessageId: string;
  /** Reminders from the host that accompany only this message. */
  runtimeReminders?: string[];
  userMessageMetadata?: MessageMetadata;
  /** Identifies the submitter and its surface. */
  callerContext?: { source: string; [field: string]: unknown };
  /** The application run that owns the input. */
  ownerRunId?: string;
  turnInputSource?: TurnInputSource;
  /** False keeps a new task untitled. */
  generateTitle?: boolean;
  /** Set if the caller has named the task itself. No title is written then. */
  sessionName?: string;
  /** Set only for the sources whose turns get entry-specific tools. */
  agentToolEntrySource?: 'desktop' | 'im' | 'cron';
  /** Set if the user has sent the message from a workbench whose use is counted. */
  workbenchSubmission?: WorkbenchSubmission;
  builtinWorkbenchSubmission?: WorkbenchSubmission;
  /** Set if the input was claimed from the durable queue. */
  turnInputId?: string;
  /** Set on a control turn, which runs a command and stores no user message. */
  controlAction?: 'compact';
  /** Set on a replay: the message's id in the engine's transcript, or the history for a session that is empty. */
  replay?: { engineUserId?: string; history?: string };
}

/** The record in the `content` column. */
export interface PersistedTurnInput {
  params: TurnInputParams;
  /** Identifies a repeated request. */
  requestDigest?: string;
  /** Set on a task's first message that the user stopped before it was shown. */
  stoppedFirstTurnTrusted?: true;
  /** Set when the message has context that the composer cannot restore. */
  stoppedFirstTurnUnsupportedContext?: true;
  /** Set when the message's files were left behind by a move to another identity. */
  stoppedFirstTurnMissingFiles?: true;
}

export type TurnInputRow = typeof agentTurnInputs.$inferSelect;

/** The states that pages list and that a pause holds. */
export const VISIBLE_QUEUE_STATES: readonly TurnInputState[] = [
  'queued',
  'starting',
  'start_failed',
  'steering',
  'steer_failed',
];

/** The states in which the user can edit, move, remove or send an input. */
export const EDITABLE_QUEUE_STATES: readonly TurnInputState[] = [
  'queued',
  'start_failed',
  'steer_failed',
];

export function readContent(row: Pick<TurnInputRow, 'content'>): PersistedTurnInput {
  return JSON.parse(row.content) as PersistedTurnInput;
}

/** Returns the tombstone of a finished input, which keeps its identity and digest but none of its content. */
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
  const images = params.userMessageParts?.flatMap((part) =>
    part.type === 'data-image' ? [part.data] : [],
  );
  return {
    id: row.id,
    messageId: row.messageId,
    prompt: editable.length > 0 ? inlinePartsToText(editable) : params.prompt,
    userMessageParts: params.userMessageParts,
    ...(images?.length && { images }),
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

/** Returns the columns that summarise an input. */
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

/** Replaces the text of a message with an edited one, keeping attachments and other parts. */
export function replaceEditablePrompt(
  parts: readonly UserMessagePart[],
  text: string,
): UserMessagePart[] {
  const isEditable = (part: UserMessagePart) => getEditableUserMessageParts([part]).length > 0;
  // The new text comes from the user or an organisation's hook, so it must never be read as host markup.
  const edited: UserMessagePart = { type: 'text', text, literal: true };
  // Links and mentions divide one text into several parts.
  const isDivided = parts.some(
    (part) => part.type === 'link' || (part.type === 'text' && part.editorBody === 'continue'),
  );
  if (isDivided) {
    const first = parts.findIndex(isEditable);
    return parts.flatMap((part, index) =>
      index === first ? [edited] : isEditable(part) ? [] : [part],
    );
  }
  const last = parts.findLastIndex((part) => part.type === 'text' && isEditable(part));
  if (last === -1) return [...parts, edited];
  return parts.with(last, { ...parts[last], ...edited });
}

/** Returns whether the input is the host's notice that a background command has ended. */
function isShellNotice({ source }: TurnInputRow, params: TurnInputParams): boolean {
  const { isSystemNotification, systemNotificationKind: kind } = params.userMessageMetadata ?? {};
  if ((source !== 'system' && source !== 'im') || isSystemNotification !== true) return false;
  return kind === undefined
    ? params.prompt.startsWith(`${BACKGROUND_SHELL_COMPLETION_HEADER}\n`)
    : kind === BACKGROUND_SHELL_COMPLETION_KIND;
}
