import type { AgentResponseStatus } from '../../response-model.ts';
import type { ManagementView } from './requests.ts';

/** A session of an application's own agent with its latest response. */
export interface EntryRow {
  readonly id: string;
  readonly agent_id: string | null;
  readonly agent_version: string | null;
  readonly agent_spec_digest: string | null;
  readonly status: string;
  readonly created_at: string;
  readonly title: string | null;
  readonly chat_id: string | null;
  readonly revision: number;
  readonly pinned_at: string | null;
  readonly archived_at: string | null;
  readonly summary_json: string | null;
  readonly read_activity_version: string | null;
  readonly response_id: string | null;
  readonly response_status: AgentResponseStatus;
  readonly activity_version: string;
  readonly has_question: 0 | 1;
  readonly completed_at: number | null;
  readonly last_activity: number;
  readonly has_content: 0 | 1;
  readonly sort_group: 0 | 1;
  readonly sort_value: number;
}

/** The sessions with their latest response. Pinned ones come first, in their own order, and then the latest used. */
export const entries = `
  WITH entries AS (
    SELECT session.id, session.agent_id, agent_version, agent_spec_digest, session.status,
      session.created_at, title, coalesce(revision, 0) AS revision, pinned_at, archived_at,
      summary_json, latest.chat_id,
      iif(
        $unreadChats IS NULL OR latest.chat_id IN (SELECT value FROM json_each($unreadChats)),
        read_activity_version,
        latest.id || ':' || latest.latest_sequence_number
      ) AS read_activity_version,
      latest.id AS response_id, latest.status AS response_status,
      latest.id || ':' || latest.latest_sequence_number AS activity_version,
      latest.status = 'waiting_interaction' AS has_question,
      (SELECT max(completed_at) FROM agent_responses WHERE app_session_id = session.id) AS completed_at,
      coalesce(latest.updated_at, session.created_ms) AS last_activity,
      latest.id IS NOT NULL
        OR EXISTS (SELECT 1 FROM agent_session_inputs WHERE scope_key = session.id)
        OR session.id IN (SELECT value FROM json_each($drafts)) AS has_content,
      pinned_at IS NULL AS sort_group,
      iif(pinned_at IS NULL, -coalesce(latest.updated_at, session.created_ms), pin_position) AS sort_value
    FROM (
      SELECT id, agent_id, agent_version, agent_spec_digest, status, created_at,
        CAST(round(unixepoch(created_at, 'subsec') * 1000) AS INTEGER) AS created_ms
      FROM agent_sessions WHERE kind = 'agentDock'
    ) AS session
    LEFT JOIN agent_session_management ON session_id = session.id
    LEFT JOIN agent_responses AS latest ON latest.id = (
      SELECT id FROM agent_responses
      WHERE app_session_id = session.id AND app_id = $appId AND scope_kind = 'app_session'
      ORDER BY created_at DESC, id DESC LIMIT 1
    )
  )
  SELECT * FROM entries`;

const terminal = "('completed', 'failed', 'cancelled', 'incomplete')";
export const viewConditions: Record<ManagementView, string> = {
  recent: 'archived_at IS NULL',
  attention: `archived_at IS NULL AND (has_question OR response_status IN ('failed', 'incomplete')
    OR (response_status IN ${terminal} AND read_activity_version IS NOT activity_version))`,
  pinned: 'archived_at IS NULL AND pinned_at IS NOT NULL',
  archived: 'archived_at IS NOT NULL',
  all: 'TRUE',
};
