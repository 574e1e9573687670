import { pathToFileURL } from 'node:url';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { rewriteMentionPaths } from '#shared/messages/mention-paths.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import type { ClaimRow } from '../claimed-table.ts';
import { type ChatClaimTable, visitChatClaimFileReferences } from './file-references.ts';
import { rewriteJsonPaths } from './rewrite-json.ts';

interface Moves {
  /** Returns whether a text may name a file that has moved. Most texts need no closer look. */
  mayChange: TextFilter;
  /** Leads the paths in a text to the folders that have moved. */
  moveText: (text: string) => string;
  /** Single files that have moved, with their new paths. */
  files: ReadonlyMap<string, string>;
  /** Files of the old data that are gone. */
  missing: ReadonlySet<string>;
}

export type TextFilter = (text: unknown) => text is string;

/** Returns a filter for JSON texts that may name a file below one of the directories. */
export function createPathFilter(directories: readonly string[]): TextFilter {
  const inJson = directories.map((directory) => JSON.stringify(directory).slice(1, -1));
  // Image tokens and URLs hold their paths in other forms.
  const marks = [...inJson, '@[image:', 'file://'];
  return (text): text is string =>
    typeof text === 'string' && marks.some((mark) => text.includes(mark));
}

const jsonColumns: Readonly<Record<ChatClaimTable, readonly string[]>> = {
  chats: ['additional_directories', 'ext'],
  sub_chats: ['ext', 'message_feedbacks'],
  messages: ['parts', 'metadata'],
  agent_turn_inputs: ['content'],
};
const pathColumns = ['worktree_path', 'output_directory'];

/** Leads the paths in the rows of chats to where their files are now. */
export class ReferenceRewriter {
  readonly #moves: Moves;

  constructor(moves: Moves) {
    this.#moves = moves;
  }

  rewrite(table: ChatClaimTable, source: ClaimRow): ClaimRow {
    const row = this.#markMissing(table, source);
    const changes: Record<string, unknown> = {};
    if (table === 'chats') {
      for (const column of pathColumns) {
        const directory = row[column];
        if (typeof directory === 'string') changes[column] = this.#map(directory);
      }
    }
    for (const column of jsonColumns[table]) {
      const text = row[column];
      if (!this.#moves.mayChange(text)) continue;
      // What is no JSON stays as it is. One damaged message must not keep everything else from coming.
      const { value, changed } = this.#rewriteJson(parseJson(text));
      if (!changed) continue;
      changes[column] = JSON.stringify(value);
      if (column === 'parts') {
        changes.searchable_text = extractSearchableTextFromParts(value as MessagePart[]);
      }
    }
    return { ...row, ...changes };
  }

  #rewriteJson(value: unknown): { value: unknown; changed: boolean } {
    const steps = rewriteJsonPaths(value, (text) => this.#map(text));
    for (;;) {
      const { done, value: result } = steps.next();
      if (done) return result;
    }
  }

  #map(text: string): string {
    const { files, moveText } = this.#moves;
    const file = fromFileUri(text);
    const moved = files.get(file);
    if (moved !== undefined) return file === text ? moved : pathToFileURL(moved).href;
    if (file !== text) {
      const target = moveText(file);
      return target === file ? text : pathToFileURL(target).href;
    }
    if (!text.includes('@[')) return moveText(text);
    return moveText(rewriteMentionPaths(text, (path) => files.get(path) ?? moveText(path)));
  }

  /** Notes which attachments did not come along, so that nobody looks for them. */
  #markMissing(table: ChatClaimTable, row: ClaimRow): ClaimRow {
    const { missing } = this.#moves;
    const content = table === 'messages' ? row.parts : row.content;
    if (missing.size === 0 || !this.#moves.mayChange(content)) return row;
    const found = new Set<string>();
    visitChatClaimFileReferences(table, row, (reference) => {
      if (missing.has(fromFileUri(reference))) found.add(reference);
    });
    if (found.size === 0) return row;
    if (table === 'agent_turn_inputs') {
      const marked = { ...parseObject(content), stoppedFirstTurnMissingFiles: true };
      return { ...row, content: JSON.stringify(marked) };
    }
    const parts = JSON.parse(content) as unknown[];
    for (const part of parts.filter(isRecord)) {
      const { data } = part;
      if (isRecord(data) && found.has(String(data.filePath)))
        data.migrationStatus = 'source_missing';
    }
    const metadata = { ...parseObject(row.metadata), migrationMissingFiles: [...found] };
    return { ...row, parts: JSON.stringify(parts), metadata: JSON.stringify(metadata) };
  }
}

function parseObject(text: unknown): Record<string, unknown> {
  const value: unknown = typeof text === 'string' ? JSON.parse(text) : undefined;
  return isRecord(value) ? value : {};
}
