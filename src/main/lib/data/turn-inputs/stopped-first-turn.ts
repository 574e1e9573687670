import { and, desc, eq } from 'drizzle-orm';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { getDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { bumpQueueVersion, clearPauseIfQueueEmpty } from './queue-record.ts';
import { agentTurnInputs } from './schema.ts';
import {
  changeTurnInput,
  finishTurnInput,
  readTurnInput,
  readTurnInputIn,
} from './turn-input-rows.ts';
import { readContent, toQueueItem, type TurnInputParams, type TurnInputRow } from './turn-input.ts';

// The user may stop the first message of a new task before it was shown. Then nothing of the task is to be
// seen, so the message goes back into the editor: it is kept here until it was sent again or given up.

interface FirstTurnTarget {
  chatId: string;
  subChatId: string;
}

/** Keeps a claimed first message. The caller has made sure that it made the task and was never shown. */
export function retainCancelledFirstTurn(inputId: string, target: FirstTurnTarget): boolean {
  return identityTransaction(() => {
    const row = readTurnInputIn('starting', inputId);
    if (!row || !isFirstTurnOf(row, target)) return false;
    const content = readContent(row);
    changeTurnInput(row, {
      state: 'cancelled',
      content: JSON.stringify({
        ...content,
        stoppedFirstTurnTrusted: true,
        ...(hasMoreThanTheEditorShows(content.params) && {
          stoppedFirstTurnUnsupportedContext: true,
        }),
      }),
      errorCode: null,
      errorMessage: null,
    });
    bumpQueueVersion(row.subChatId);
    clearPauseIfQueueEmpty(row.subChatId);
    return true;
  });
}

export function getStoppedFirstTurn(target: FirstTurnTarget): TurnInputQueueItem | null {
  const row = newestStopped(target);
  return row ? toQueueItem(row) : null;
}

/** The message can be shown, but sending it from the editor would lose a part of it. */
export function isStoppedFirstTurnRestorationBlocked(target: FirstTurnTarget): boolean {
  const row = newestStopped(target);
  if (!row) return true;
  const { params, stoppedFirstTurnUnsupportedContext } = readContent(row);
  return stoppedFirstTurnUnsupportedContext === true || params.annotationInput !== undefined;
}

/** What became of a message that the editor got back in that version. */
export function getStoppedFirstTurnStatus(
  target: FirstTurnTarget,
  inputId: string,
  expectedVersion: number,
): 'pending' | 'submitted' | 'discarded' | 'unknown' {
  const row = readTurnInput(inputId, target.subChatId);
  if (!row || !isTrusted(row, target)) return 'unknown';
  if (row.state === 'cancelled') return row.version === expectedVersion ? 'pending' : 'unknown';
  if (row.version !== expectedVersion + 1) return 'unknown';
  if (row.state === 'consumed') return 'submitted';
  return row.state === 'removed' ? 'discarded' : 'unknown';
}

/** The user has given the message up. Answers true also when that is known already. */
export function acknowledgeStoppedFirstTurn(
  target: FirstTurnTarget,
  inputId: string,
  expectedVersion: number,
): boolean {
  return identityTransaction(() => {
    const status = getStoppedFirstTurnStatus(target, inputId, expectedVersion);
    const row = status === 'pending' && readTurnInput(inputId);
    if (!row) return status === 'discarded';
    finishTurnInput(row, 'removed');
    bumpQueueVersion(row.subChatId);
    return true;
  });
}

function newestStopped(target: FirstTurnTarget): TurnInputRow | undefined {
  assertSubChatIdentityAccess(target.subChatId, target.chatId);
  const { subChatId, state, createdAt } = agentTurnInputs;
  const row = getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(and(eq(subChatId, target.subChatId), eq(state, 'cancelled')))
    .orderBy(desc(createdAt))
    .get();
  return row && isTrusted(row, target) ? row : undefined;
}

function isTrusted(row: TurnInputRow, target: FirstTurnTarget): boolean {
  return isFirstTurnOf(row, target) && readContent(row).stoppedFirstTurnTrusted === true;
}

function isFirstTurnOf(row: TurnInputRow, { chatId, subChatId }: FirstTurnTarget): boolean {
  return row.source === 'desktop' && row.chatId === chatId && row.subChatId === subChatId;
}

function hasMoreThanTheEditorShows(params: TurnInputParams): boolean {
  const { callerContext, userMessageMetadata, runtimeReminders, userSelectedDirectories } = params;
  return (
    (callerContext !== undefined && callerContext.source !== 'desktop') ||
    Object.keys(userMessageMetadata ?? {}).length > 0 ||
    (runtimeReminders ?? []).length > 0 ||
    (userSelectedDirectories ?? []).length > 0 ||
    params.outputDirectory !== undefined ||
    params.mcpAppModelContext !== undefined ||
    params.ownerRunId !== undefined
  );
}
