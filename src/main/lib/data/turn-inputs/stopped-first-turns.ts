import { and, desc, eq } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { getDatabase } from '../db/database.ts';
import { isAcceptedSessionDraftFirstTurn } from '../drafts/created-chat.ts';
import { submissionConflict } from '../drafts/session-draft-error.ts';
import { getMessageById } from '../messages/message-lookups.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { bumpQueueVersion, clearPauseIfQueueEmpty } from './queue-record.ts';
import { agentTurnInputs } from './schema.ts';
import {
  changeTurnInput,
  finishTurnInput,
  readTurnInput,
  readTurnInputIn,
} from './turn-input-rows.ts';
import {
  type PersistedTurnInput,
  readContent,
  toQueueItem,
  type TurnInputParams,
  type TurnInputRow,
} from './turn-input.ts';

// When the user stops a task's first message before it is shown, the message is kept so that it can be edited
// and sent again.

interface Conversation {
  chatId: string;
  subChatId: string;
}

/** Identifies a stopped first turn at the version that the user saw. */
interface StoppedFirstTurn extends Conversation {
  inputId: string;
  expectedVersion: number;
}

/** The fields that the composer can restore. Any other field would be lost. */
const restorable: ReadonlySet<string> = new Set<keyof TurnInputParams>([
  'chatId',
  'subChatId',
  'userMessageId',
  'pageVisitId',
  'prompt',
  'userMessageParts',
  'cwd',
  'mode',
  'turnInputSource',
  'agentToolEntrySource',
]);

/** Keeps the first message of a task if it was stopped before it was shown. Returns false for any other input. */
export function retainUnprojectedCancelledFirstTurn(
  input: Conversation & { userMessageId: string },
): boolean {
  const { subChatId, userMessageId } = input;
  return (
    isAcceptedSessionDraftFirstTurn(input, userMessageId) &&
    !getMessageById(subChatId, userMessageId) &&
    retainCancelledFirstTurn(input)
  );
}

/** Keeps a starting first message with its full content. Returns false for any other input. */
export function retainCancelledFirstTurn(input: Conversation & { userMessageId: string }): boolean {
  const { chatId, subChatId, userMessageId } = input;
  return identityTransaction(() => {
    const row = readTurnInputIn('starting', userMessageId);
    if (!row || !isFirstTurnOf(row, { chatId, subChatId })) return false;
    const content: PersistedTurnInput = { ...readContent(row), stoppedFirstTurnTrusted: true };
    if (hasUnrestorableFirstTurnContext(content)) content.stoppedFirstTurnUnsupportedContext = true;
    const changes = { content: JSON.stringify(content), errorCode: null, errorMessage: null };
    changeTurnInput(row, { ...changes, state: 'cancelled' });
    bumpQueueVersion(subChatId);
    clearPauseIfQueueEmpty(subChatId);
    return true;
  });
}

export function hasUnrestorableFirstTurnContext(content: PersistedTurnInput): boolean {
  if (content.stoppedFirstTurnUnsupportedContext || content.stoppedFirstTurnMissingFiles)
    return true;
  const { callerContext, ...params } = content.params;
  // Every desktop message names its source and page visit, and a resent one gets them again.
  const { source, pageVisitId: _visit, ...callerFields } = callerContext ?? { source: 'desktop' };
  if (source !== 'desktop') return true;
  return Object.entries({ ...params, callerFields }).some(
    ([field, value]) => !restorable.has(field) && !isNothing(value),
  );
}

export function getStoppedFirstTurn(conversation: Conversation): TurnInputQueueItem | null {
  const row = readStopped(conversation);
  return row && isTrusted(row, conversation) ? toQueueItem(row) : null;
}

/** Returns whether the message holds anything that the composer cannot restore. */
export function isStoppedFirstTurnRestorationBlocked(subChatId: string, inputId: string): boolean {
  const row = readTurnInput(inputId, subChatId);
  if (row?.state !== 'cancelled' || !isTrusted(row, row)) return true;
  const content = readContent(row);
  const { userMessageParts = [] } = content.params;
  return (
    hasUnrestorableFirstTurnContext(content) ||
    userMessageParts.some(({ type }) => type.startsWith('data-annotation'))
  );
}

/** Returns what has happened to the message since the user saw it. */
export function getStoppedFirstTurnStatus(
  stopped: StoppedFirstTurn,
): 'pending' | 'submitted' | 'discarded' | 'unknown' {
  const { inputId, expectedVersion } = stopped;
  const row = readTurnInput(inputId);
  if (!row || !isTrusted(row, stopped)) return 'unknown';
  if (row.state === 'cancelled' && row.version === expectedVersion) return 'pending';
  if (row.version !== expectedVersion + 1) return 'unknown';
  if (row.state === 'consumed') return 'submitted';
  return row.state === 'removed' ? 'discarded' : 'unknown';
}

/** Discards the kept message once the user has restored or dismissed it. The call is idempotent. */
export function acknowledgeStoppedFirstTurn(stopped: StoppedFirstTurn): boolean {
  return identityTransaction(() => {
    const status = getStoppedFirstTurnStatus(stopped);
    if (status !== 'pending') return status === 'discarded';
    finishTurnInput(readTurnInput(stopped.inputId)!, 'removed');
    bumpQueueVersion(stopped.subChatId);
    return true;
  });
}

/** Records that the kept message was sent again. Throws if another window has already sent or dismissed it. */
export function consumeStoppedFirstTurn(stopped: StoppedFirstTurn): void {
  if (getStoppedFirstTurnStatus(stopped) !== 'pending') {
    throw submissionConflict('The stopped first turn is no longer available');
  }
  finishTurnInput(readTurnInput(stopped.inputId)!, 'consumed');
}

function readStopped({ chatId, subChatId }: Conversation): TurnInputRow | undefined {
  assertSubChatIdentityAccess(subChatId, getChatIdentityScope(), chatId);
  return getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(and(eq(agentTurnInputs.subChatId, subChatId), eq(agentTurnInputs.state, 'cancelled')))
    .orderBy(desc(agentTurnInputs.createdAt))
    .get();
}

function isTrusted(row: TurnInputRow, conversation: Conversation): boolean {
  return isFirstTurnOf(row, conversation) && readContent(row).stoppedFirstTurnTrusted === true;
}

function isFirstTurnOf(row: TurnInputRow, { chatId, subChatId }: Conversation): boolean {
  return (
    row.source === 'desktop' &&
    row.chatId === chatId &&
    row.subChatId === subChatId &&
    row.id === row.messageId &&
    readContent(row).requestDigest !== undefined
  );
}

function isNothing(value: unknown): boolean {
  if (value === undefined || value === null || value === '') return true;
  return typeof value === 'object' && Object.keys(value).length === 0;
}
