import type Database from 'better-sqlite3';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';
import type { ClaimRow } from '../claimed-table.ts';

type CronTable = 'scheduled_tasks' | 'task_run_logs';
type CronRows = Readonly<Record<CronTable, readonly ClaimRow[]>>;

/** Returns the rows of schedules and their runs. Throws `CLAIM_CRON_SOURCE_INVALID` for one that does not fit its table. */
export function validateCronSource(
  source: CronRows,
  columns: Readonly<Record<CronTable, readonly string[]>>,
): CronRows {
  const validate = (table: CronTable, rows: readonly ClaimRow[]): readonly ClaimRow[] => {
    const ids = new Set(rows.map(({ id }) => id));
    const isValid = rows.every(
      (row) =>
        typeof row.id === 'string' &&
        row.id !== '' &&
        Object.keys(row).length === columns[table].length &&
        columns[table].every((column) => Object.hasOwn(row, column)),
    );
    if (isValid && ids.size === rows.length) return rows;
    throw new IdentityClaimError('CLAIM_CRON_SOURCE_INVALID');
  };
  const tasks = source.scheduled_tasks.map((task) => ({
    ...task,
    session_namespace: task.session_namespace ?? DEFAULT_SESSION_NAMESPACE,
  }));
  return {
    scheduled_tasks: validate('scheduled_tasks', tasks),
    task_run_logs: validate('task_run_logs', source.task_run_logs),
  };
}

interface ChatLinks {
  chatId: string | null;
  subChatId: string | null;
}

/** Drops the links of a schedule that lead to chats of others, or nowhere. */
export function filterCronSourceChats(
  database: Database.Database,
  identityKey: string,
  { chatId, subChatId }: ChatLinks,
): ChatLinks {
  const chat = database
    .prepare('SELECT id FROM chats WHERE id = ? AND identity_key = ?')
    .pluck()
    .get(chatId, identityKey) as string | undefined;
  const subChat = database
    .prepare(
      `SELECT sub_chats.id FROM sub_chats JOIN chats ON chats.id = chat_id
       WHERE sub_chats.id = ? AND identity_key = ? AND chat_id = coalesce(?, chat_id)`,
    )
    .pluck()
    .get(subChatId, identityKey, chatId) as string | undefined;
  return { chatId: chat ?? null, subChatId: subChat ?? null };
}
