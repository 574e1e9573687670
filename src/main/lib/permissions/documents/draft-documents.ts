import { stat } from 'node:fs/promises';
import type { GuardedTurn } from '../guarded-turn.ts';
import type { DocumentCommand } from './document-command.ts';

interface Drafts {
  /** The document that each allowed call writes. */
  writing: Map<string, string>;
  /** The state in which the agent has left each document. */
  written: Map<string, string>;
}

/**
 * Knows the documents that the agent has created in a turn and nobody else has changed since. The user gets them when the
 * turn ends, so the agent can improve them until then.
 */
export class DraftDocuments {
  readonly #turns = new WeakMap<GuardedTurn, Drafts>();

  /** Returns whether a call writes nothing but a new document or such a draft. */
  async isDraft(
    turn: GuardedTurn,
    toolUseId: string,
    { effect, path }: DocumentCommand,
  ): Promise<boolean> {
    const drafts = this.#turns.get(turn) ?? { writing: new Map(), written: new Map() };
    this.#turns.set(turn, drafts);
    const left = drafts.written.get(path);
    const isDraft = effect === 'create' || (left !== undefined && left === (await readState(path)));
    if (isDraft) drafts.writing.set(toolUseId, path);
    return isDraft;
  }

  /** Notes the state of what a successful call has written. */
  async noteWritten(turn: GuardedTurn, toolUseId: string): Promise<void> {
    const { writing, written } = this.#turns.get(turn) ?? {};
    const file = writing?.get(toolUseId);
    const state = file && (await readState(file));
    if (state) written?.set(file, state);
  }
}

/** Every change gives a file another state. */
async function readState(file: string): Promise<string | undefined> {
  const stats = await stat(file, { bigint: true }).catch(() => undefined);
  return stats && [stats.ino, stats.size, stats.mtimeNs].join();
}
