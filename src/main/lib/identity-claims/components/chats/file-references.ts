import { visitChatClaimArtifactPaths } from '#main/lib/files/artifacts/claim-artifact-paths.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { visitMentions, visitParts, visitTexts } from '#shared/messages/part-references.ts';
import type { ClaimRow } from '../claimed-table.ts';

// Finds the files that the rows of chats refer to. A reference is a path or a `file:` URL.

export type ChatClaimTable = 'chats' | 'sub_chats' | 'messages' | 'agent_turn_inputs';

type Visit = (reference: string) => void;

/** Visits every file that a row refers to. */
export function visitChatClaimFileReferences(
  table: ChatClaimTable,
  row: ClaimRow,
  visit: Visit,
): void {
  if (table === 'chats') {
    const { worktree_path, output_directory, additional_directories } = row;
    visitTexts([worktree_path, output_directory], visit);
    readDirectories(additional_directories).forEach(visit);
  } else if (table === 'messages') visitMessage(row, visit);
  else if (table === 'sub_chats') {
    const list = typeof row.messages === 'string' ? parseJson(row.messages) : undefined;
    for (const message of records(list)) visitMessage(message, visit);
  } else {
    const { userMessageParts, prompt } = readParams(row);
    visitParts(userMessageParts, visit);
    visitMentions(prompt, visit);
  }
}

/** Also visits the directories in which a queued message would run. */
export function visitChatWorkspaceLifecycleReferences(
  table: ChatClaimTable,
  row: ClaimRow,
  visit: Visit,
): void {
  visitChatClaimFileReferences(table, row, visit);
  if (table !== 'agent_turn_inputs') return;
  const { cwd, projectPath, outputDirectory, userSelectedDirectories } = readParams(row);
  visitTexts([cwd, projectPath, outputDirectory, userSelectedDirectories].flat(), visit);
}

/** Returns the parameters of a queued message. */
function readParams({ content }: ClaimRow): Readonly<Record<string, unknown>> {
  const parsed = typeof content === 'string' ? parseJson(content) : undefined;
  return isRecord(parsed) && isRecord(parsed.params) ? parsed.params : {};
}

function visitMessage({ parts, role }: ClaimRow, visit: Visit): void {
  const list: unknown = typeof parts === 'string' ? parseJson(parts) : parts;
  visitParts(list, visit);
  if (role !== 'assistant') return;
  visitChatClaimArtifactPaths(list, (file) => {
    visit(file);
    return file;
  });
}

function readDirectories(stored: unknown): string[] {
  if (typeof stored !== 'string' || stored === '') return [];
  const list = parseJson(stored);
  if (Array.isArray(list) && list.every((entry) => typeof entry === 'string')) return list;
  throw new IdentityClaimError('CLAIM_CHAT_FILE_SOURCE_INVALID');
}

function records(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
