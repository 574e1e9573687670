import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { GuardedTurn } from '../guarded-turn.ts';
import type { ToolAction } from '../tool-action.ts';
import type { DocumentCommand } from './document-command.ts';

type WrittenDocument = Pick<DocumentCommand, 'effect' | 'path'>;

interface Drafts {
  /** The documents that each allowed call writes. */
  writing: Map<string, string[]>;
  /** The state in which the agent has left each document. */
  written: Map<string, string>;
}

/**
 * Knows the documents that the agent has created in a turn and nobody else has changed since. The user gets them when the
 * turn ends, so the agent can improve them until then.
 */
export class DraftDocuments {
  readonly #turns = new WeakMap<GuardedTurn, Drafts>();

  /** Returns whether a call only works on documents, and writes none but new ones and such drafts. */
  async areDrafts(
    turn: GuardedTurn,
    toolUseId: string,
    documents: readonly WrittenDocument[],
  ): Promise<boolean> {
    const drafts = this.#turns.get(turn) ?? { writing: new Map(), written: new Map() };
    this.#turns.set(turn, drafts);
    const written = documents.filter(({ effect }) => effect !== 'none');
    for (const { effect, path } of written) {
      const left = drafts.written.get(path);
      if (effect !== 'create' && (left === undefined || left !== (await readState(path))))
        return false;
    }
    drafts.writing.set(
      toolUseId,
      written.map(({ path }) => path),
    );
    return documents.length > 0;
  }

  /** Notes the state of what a successful call has written. */
  async noteWritten(turn: GuardedTurn, toolUseId: string): Promise<void> {
    const { writing, written } = this.#turns.get(turn) ?? {};
    for (const file of writing?.get(toolUseId) ?? []) {
      const state = await readState(file);
      if (state) written?.set(file, state);
    }
  }
}

const textFile = /\.(?:csv|md|tsv|txt)$/i;
/** Agents follow the first of these by themselves, and build tools the others. */
const instructions =
  /^(?:agents|claude|conventions|copilot-instructions|gemini|memory|qwen|skill|soul|cmakelists|constraints|requirements)(?:[._-]|$)/i;

/** Returns the text document in the task's folder that a file tool writes, as a list. It leaves out what programs act on. */
export function readTexts(action: ToolAction, taskFolder: string): WrittenDocument[] {
  if (action.kind !== 'file-change' || action.isHidden || action.folder !== taskFolder) return [];
  const { path: file } = action;
  const name = path.basename(file);
  if (!textFile.test(name) || instructions.test(name)) return [];
  return [{ effect: existsSync(file) ? 'change' : 'create', path: file }];
}

/** Every change gives a file another state. */
async function readState(file: string): Promise<string | undefined> {
  const stats = await stat(file, { bigint: true }).catch(() => undefined);
  return stats && [stats.ino, stats.size, stats.mtimeNs].join();
}
