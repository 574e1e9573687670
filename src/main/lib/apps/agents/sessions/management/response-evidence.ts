import type Database from 'better-sqlite3';
import type { AgentInputItem, AgentOutputItem } from '../../response-model.ts';
import {
  parseResponseJson,
  responseColumns,
  type StoredResponseRow,
} from '../../responses/response-rows.ts';
import type { SummaryEvidence } from './summaries.ts';

/** Returns what was asked and answered in a response. */
export function readResponseEvidence(
  database: Database.Database,
  responseId: string,
): readonly SummaryEvidence[] {
  const row = database
    .prepare<[string], StoredResponseRow>(
      `SELECT ${responseColumns} FROM agent_responses WHERE id = ?`,
    )
    .get(responseId)!;
  const { input, output } = parseResponseJson(row).response;
  const describe = (
    role: SummaryEvidence['role'],
    items: readonly (AgentInputItem | AgentOutputItem)[],
  ): readonly SummaryEvidence[] =>
    items.map((item, index) => ({
      id: `${responseId}:${role}:${index}`,
      role,
      text: readItemText(item),
    }));
  return [...describe('user', input), ...describe('assistant', output)];
}

function readItemText(item: AgentInputItem | AgentOutputItem): string {
  switch (item.type) {
    case 'message':
      return item.content
        .flatMap((part) => ('text' in part && typeof part.text === 'string' ? part.text : []))
        .join('\n');
    case 'tool_call':
      return `${item.name}: ${item.summary ?? item.status}`;
    case 'artifact': {
      const { title = item.artifact.name, providerId, id } = item.artifact;
      const reference = typeof providerId === 'string' ? `${providerId}:${id}` : '';
      return [title, reference].filter(Boolean).join(' · ');
    }
    case 'resource':
      return '';
  }
}
