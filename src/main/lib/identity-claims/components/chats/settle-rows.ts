import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { runtimeRelocation } from '#main/lib/chat-sessions/environment/relocation.ts';
import { VISIBLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ClaimRow } from '../claimed-table.ts';
import type { RecordTable } from './chat-source.ts';

/** Ends in a row what only the old installation could have continued. */
export function settleClaimedRow(table: RecordTable, row: ClaimRow, isDirect: boolean): ClaimRow {
  if (table === 'sub_chats') {
    const ext = resetQueuePause(row.ext as string | null, isDirect);
    return { ...row, ext, stream_id: null };
  }
  const isQueued =
    table === 'agent_turn_inputs' && VISIBLE_QUEUE_STATES.some((state) => state === row.state);
  if (!isQueued) return row;
  // A message of long ago must not be sent by itself. The user finds it in the queue.
  return {
    ...row,
    state: 'start_failed',
    blocked_by_pause: 0,
    error_code: 'startup_interrupted',
    error_message: 'The message was still waiting when the task was moved to this account.',
  };
}

/**
 * Ends the pause of a conversation's queue, and raises the versions by which pages notice it. `force` raises them also
 * without a pause. Returns what is no object unchanged.
 */
export function resetQueuePause(ext: string | null, force: boolean): string | null {
  const fields = ext ? parseJson(ext) : {};
  if (!isRecord(fields) || (!force && !Object.hasOwn(fields, 'queuePause'))) return ext;
  const { queuePause: _ended, ...others } = fields;
  const next = (name: string): number => Number(fields[name] ?? 0) + 1;
  return JSON.stringify({
    ...others,
    turnInputQueueVersion: next('turnInputQueueVersion'),
    steerPresentationVersion: next('steerPresentationVersion'),
  });
}

/** Returns the chat's `ext` with the folder that its agent may still look for. */
export function withFormerWorkspace(row: ClaimRow, sourceWorktreePath: unknown): string | null {
  const ext = row.ext as string | null;
  if (typeof sourceWorktreePath !== 'string' || sourceWorktreePath === row.worktree_path)
    return ext;
  return JSON.stringify(new ChatFields(ext).set(runtimeRelocation, { sourceWorktreePath }));
}
