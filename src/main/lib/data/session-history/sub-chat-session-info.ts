import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { modelFields } from '../chats/core/chat-fields.ts';
import { defineSubChatField, SubChatFields } from '../chats/core/define-chat-field.ts';
import { prepared } from '../db/database.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';

const historyRevision = defineSubChatField({
  name: 'historyRevision',
  schema: z.number(),
  sync: false,
});

/** Identifies the engine session behind a conversation. */
interface SubChatSessionInfo {
  chatId: string;
  /** Null before the first turn. */
  sessionId: string | null;
  /** Grows when the history is truncated, so that an engine can tell that its session is out of date. */
  historyRevision: number | null;
  harness: string | null;
  historyReadStrategy: HistoryReadStrategy;
  cwd: string | null;
}

/** Says whether history is read from the engine's transcript or from the stored messages. */
type HistoryReadStrategy = 'sdk-transcript' | 'stored-messages';

export function getSubChatSessionInfo(subChatId: string): SubChatSessionInfo | null {
  if (!checkSubChatIdentityAccess(subChatId)) return null;
  const row = prepared<Pick<SubChatSessionInfo, 'chatId' | 'sessionId' | 'cwd'> & { ext: string }>(
    `SELECT chat_id AS chatId, session_id AS sessionId, sub_chats.ext,
       coalesce(worktree_path, projects.path) AS cwd
     FROM sub_chats JOIN chats ON chats.id = chat_id LEFT JOIN projects ON projects.id = project_id
     WHERE sub_chats.id = $subChatId`,
  ).get({ subChatId })!;
  const { ext, ...ids } = row;
  const fields = new SubChatFields(ext);
  const { modelExecutionRouteV2, modelExecutionRoute } = fields.getAll(modelFields);
  const route = modelExecutionRouteV2 ?? modelExecutionRoute;
  const harness = isRecord(route) && typeof route.harness === 'string' ? route.harness : null;
  return {
    ...ids,
    historyRevision: fields.get(historyRevision) ?? null,
    harness,
    historyReadStrategy: resolveHarnessHistoryReadStrategy(harness),
  };
}

function resolveHarnessHistoryReadStrategy(harness: string | null): HistoryReadStrategy {
  return harness === null || harness === 'dovri-cli' ? 'sdk-transcript' : 'stored-messages';
}
