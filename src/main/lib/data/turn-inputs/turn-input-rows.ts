import { eq } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import { getDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { agentTurnInputs } from './schema.ts';
import { serializeTerminalMarker, type TurnInputRow } from './turn-input.ts';

/** The input, which must belong to the running operation's identity, and to the sub-chat when one is named. */
export function readTurnInput(inputId: string, subChatId?: string): TurnInputRow | undefined {
  const row = getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(eq(agentTurnInputs.id, inputId))
    .get();
  if (!row) return undefined;
  assertSubChatIdentityAccess(row.subChatId, row.chatId);
  if (subChatId && subChatId !== row.subChatId) {
    throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  }
  return row;
}

/** The input if it is in that state; what two callers want at once then happens once. */
export function readTurnInputIn(state: TurnInputState, inputId: string): TurnInputRow | undefined {
  const row = readTurnInput(inputId);
  return row?.state === state ? row : undefined;
}

export function changeTurnInput(row: TurnInputRow, changes: Partial<TurnInputRow>): TurnInputRow {
  const next = { ...changes, version: row.version + 1, updatedAt: new Date() };
  getDatabase().update(agentTurnInputs).set(next).where(eq(agentTurnInputs.id, row.id)).run();
  return { ...row, ...next };
}

/** Ends the input. Its row stays, so that the same request is known when it comes again. */
export function finishTurnInput(
  row: TurnInputRow,
  state: 'consumed' | 'removed' | 'steer_unhandled',
  changes: Partial<TurnInputRow> = {},
): TurnInputRow {
  return changeTurnInput(row, { ...changes, state, content: serializeTerminalMarker(row) });
}
