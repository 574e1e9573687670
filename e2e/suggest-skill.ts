import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import type { Device } from './device.ts';

/** Files a skill suggestion as a review does, which would take a model that judges the conversation. */
export function suggestSkill({ userData }: Device, subChatId: string, skillName: string): void {
  const database = new Database(path.join(userData, 'data/agents.identity-v2.db'));
  const now = Math.floor(Date.now() / 1000);
  const suggestion = {
    id: crypto.randomUUID(),
    skillName,
    subChatId,
    summary: 'Answers with one sentence and a table.',
    rationale: 'You have asked for it three times.',
    now,
    expiresAt: Date.now() + 24 * 60 * 60_000,
  };
  database
    .prepare(
      `INSERT INTO skill_suggestions (id, skill_name, action, summary, rationale, confidence, status,
         source_sub_chat_id, expires_at, created_at, updated_at)
       VALUES ($id, $skillName, 'create', $summary, $rationale, 0.9, 'pending', $subChatId, $expiresAt, $now, $now)`,
    )
    .run(suggestion);
  database.close();
}
