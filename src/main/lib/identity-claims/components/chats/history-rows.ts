import * as z from 'zod';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { ClaimRow } from '../claimed-table.ts';

/** The tables with what was recorded about the turns of conversations. */
export const historyTables = ['agent_trajectory_log', 'media_generation_tasks'] as const;

type HistoryTable = (typeof historyTables)[number];

const columnSchema = z.union([z.string(), z.number(), z.null()]);
const rowSchema = z.object({
  table: z.enum(historyTables),
  row: z.record(z.string(), columnSchema),
  subChatId: z.string().min(1).nullable(),
});
const hexBytes = /^(?:[0-9A-F]{2})*$/;

/** Throws `CLAIM_CHAT_HISTORY_INVALID` for a row that does not fit its table. */
export function validateChatHistoryRows(
  rows: readonly { table: HistoryTable; row: ClaimRow; subChatId: string | null }[],
  columns: readonly string[],
): ClaimRow[] {
  const seen = new Set<unknown>();
  return rows.map((entry) => {
    const { table, row, subChatId } = rowSchema.parse(entry);
    const names = Object.keys(row);
    const isComplete =
      names.length === columns.length && columns.every((name) => Object.hasOwn(row, name));
    const isNew = typeof row.id === 'string' && row.id !== '' && !seen.has(row.id);
    const belongs =
      table !== 'agent_trajectory_log' ||
      (subChatId !== null && row.sub_chat_id === subChatId && hexBytes.test(String(row.payload)));
    if (!isComplete || !isNew || !belongs) {
      throw new IdentityClaimError('CLAIM_CHAT_HISTORY_INVALID');
    }
    seen.add(row.id);
    return row;
  });
}
