export const maxHitsPerChat = 3;

/**
 * Builds a query that keeps the most recently updated chats, each with its best three matches. All arguments
 * are SQL written by the caller; user input must be bound as parameters.
 *
 * `matchingQuery` yields `chat_id`, `chat_name`, `chat_updated_at`, `project_id`, `sub_chat_id`, `message_id`,
 * `role` and `created_at`. `presentation.snippet` and the join in `presentation.source` see its rows as `r`.
 */
export function groupSearchMessagesByChat(
  matchingQuery: string,
  matchOrder: string,
  chatLimit: number | `$${string}`,
  presentation: { snippet: string; source?: string },
): string {
  return `
    WITH matches AS MATERIALIZED (${matchingQuery}),
    selected_chats AS (
      SELECT chat_id FROM matches GROUP BY chat_id
      ORDER BY max(chat_updated_at) DESC, chat_id DESC LIMIT ${chatLimit}),
    ranked AS (
      SELECT *, row_number() OVER (PARTITION BY chat_id ORDER BY ${matchOrder}) AS match_rank
      FROM matches WHERE chat_id IN selected_chats)
    SELECT r.chat_id, r.chat_name, r.chat_updated_at, r.project_id, r.sub_chat_id, r.message_id, r.role,
      ${presentation.snippet} AS snippet, r.created_at
    FROM ranked AS r ${presentation.source ?? ''}
    WHERE r.match_rank <= ${maxHitsPerChat}
    ORDER BY r.chat_updated_at DESC, r.chat_id DESC, r.match_rank`;
}

export interface GroupedSearchRow {
  chat_id: string;
  chat_name: string | null;
  chat_updated_at: number;
  project_id: string | null;
  sub_chat_id: string;
  message_id: string;
  role: 'user' | 'assistant' | 'system';
  snippet: string;
  created_at: number;
}
