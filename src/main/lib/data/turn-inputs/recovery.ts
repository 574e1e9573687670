import { and, eq, inArray } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { pauseQueue } from './queue-record.ts';
import { agentTurnInputs } from './schema.ts';
import { logTurnStartFailure } from './start-failures.ts';
import { endUnhandledSteer, findSteeredMessage, returnToQueue } from './steering.ts';
import { changeTurnInput } from './turn-input-rows.ts';
import type { TurnInputRow } from './turn-input.ts';

/**
 * Settles the inputs that a crash left in a transitional state. None restarts automatically. Returns whether
 * anything changed.
 */
export function recoverInterruptedTransitions(subChatId: string): boolean {
  return identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const interrupted = getDatabase()
      .select()
      .from(agentTurnInputs)
      .where(
        and(
          eq(agentTurnInputs.subChatId, subChatId),
          inArray(agentTurnInputs.state, ['starting', 'steering', 'steer_accepted']),
        ),
      )
      .all();
    return interrupted.map(recover).includes(true);
  });
}

function recover(row: TurnInputRow): boolean {
  if (row.state === 'starting') {
    changeTurnInput(row, {
      state: 'start_failed',
      errorCode: 'startup_interrupted',
      errorMessage: 'The app closed before this queued message finished starting.',
    });
    pauseQueue(row.subChatId, { reason: 'start_failed', blockedMessageId: row.id });
    const { subChatId, id: inputId } = row;
    logTurnStartFailure({ subChatId, inputId, stage: 'interrupted_recovery' });
    return true;
  }
  if (row.state === 'steering' && !findSteeredMessage(row)) {
    const message = 'The app closed before this steering message was accepted.';
    returnToQueue(row, 'steer_interrupted', message);
    return true;
  }
  if (row.targetTurnCompletedAt) return false;
  const message = 'The runtime ended before the steering handoff could be confirmed.';
  endUnhandledSteer(row, 'runtime_lost', message);
  return true;
}
