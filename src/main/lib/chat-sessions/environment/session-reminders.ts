import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnPrepareContext } from './turn-prepare.ts';

/** The host of the applications that a conversation can be attached to. */
export interface DeskSessionHost {
  readSystemReminders?(context: TurnPrepareContext): Promise<string | undefined>;
}

/** Returns what an attached application wants the agent to know. A failed read never fails the turn. */
export async function readNativeSessionSystemReminders(
  context: TurnPrepareContext,
  { host, log }: { host: DeskSessionHost | undefined; log: CategoryLogger },
): Promise<{ reminderText?: string }> {
  const { subChatId, hasUserInput, signal } = context;
  if (!hasUserInput) return {};
  signal.throwIfAborted();
  try {
    const reminderText = await host?.readSystemReminders?.(context);
    return reminderText ? { reminderText } : {};
  } catch (error) {
    signal.throwIfAborted();
    log.warn('Skipped the reminders of a desk session', { subChatId, code: classifySkip(error) });
    return {};
  }
}

function classifySkip(error: unknown): string {
  if (error instanceof LocalIdentityError) return 'IDENTITY_UNAVAILABLE';
  const isReadFailure =
    error instanceof AgentCapabilityError &&
    hasErrorCode(error, 'SESSION_NOT_FOUND', 'RUNTIME_UNAVAILABLE', 'STORAGE_CORRUPTED');
  return isReadFailure ? error.code : 'REMINDER_READ_FAILED';
}
