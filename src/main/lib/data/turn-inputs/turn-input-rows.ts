import { eq } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import { getDatabase } from '../db/database.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';
import { agentTurnInputs } from './schema.ts';
import { serializeTerminalMarker, type TurnInputRow } from './turn-input.ts';

/** Returns the input. Throws unless it belongs to the current identity and, if one is given, to the sub-chat. */
export function readTurnInput(inputId: string, subChatId?: string): TurnInputRow | undefined {
  const row = getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(eq(agentTurnInputs.id, inputId))
    .get();
  if (!row) return undefined;
  assertSubChatIdentityAccess(row.subChatId, getChatIdentityScope(), row.chatId);
  if (subChatId && subChatId !== row.subChatId) {
    throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  }
  return row;
}

/** Returns the input only if it is in `state`, so that of two racing transitions only one applies. */
export function readTurnInputIn(state: TurnInputState, inputId: string): TurnInputRow | undefined {
  const row = readTurnInput(inputId);
  return row?.state === state ? row : undefined;
}

export function changeTurnInput(row: TurnInputRow, changes: Partial<TurnInputRow>): TurnInputRow {
  const next = { ...changes, version: row.version + 1, updatedAt: new Date() };
  getDatabase().update(agentTurnInputs).set(next).where(eq(agentTurnInputs.id, row.id)).run();
  return { ...row, ...next };
}

/** Finishes an input. Its row stays as a tombstone, so that a repeated request is recognised. */
export function finishTurnInput(
  row: TurnInputRow,
  state: 'consumed' | 'removed' | 'steer_unhandled',
  changes: Partial<TurnInputRow> = {},
): TurnInputRow {
  return changeTurnInput(row, { ...changes, state, content: serializeTerminalMarker(row) });
}
