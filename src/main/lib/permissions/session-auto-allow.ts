import { Emitter } from '#shared/async/emitter.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { ConversationMap } from './conversation-map.ts';
import type { GuardedTurn } from './guarded-turn.ts';

interface Grant {
  subChatId: string;
  /** Restricts the grant to one turn, because somebody else than the user has asked for it; see `grantedTurnOf`. */
  turnId?: string;
  /** The key that identifies the covered calls; see `coverageOf`. */
  coverage: string;
}

/** A notice of a background command continues a turn of the window. */
const windowSources: readonly (TurnInputSource | undefined)[] = ['desktop', 'system', undefined];

/** Returns whether the user has started the turn in the window. Only such turns share their approvals. */
export function isOwnersTurn({ source, policy }: Pick<GuardedTurn, 'source' | 'policy'>): boolean {
  return windowSources.includes(source) && policy.requester === 'owner';
}

/**
 * Returns the turn to which an approval "for this task" is restricted, or undefined if it holds for the user's later
 * turns too. What the user approves in a turn of a guest or of another agent must not serve the next one.
 */
export function grantedTurnOf(turn: GuardedTurn): string | undefined {
  return isOwnersTurn(turn) ? undefined : (turn.hostTurnId ?? '');
}

/** Remembers what the user has approved for the rest of a task, until they sign out or quit the application. */
export class SessionAutoAllow {
  /** The grants of each conversation, as JSON. */
  readonly #grants = new ConversationMap<Set<string>>();
  readonly #enabled = new Emitter<Grant>();
  readonly onEnabled = this.#enabled.on;

  enable(grant: Grant): void {
    const grants = this.#grants.get(grant.subChatId) ?? new Set();
    this.#grants.set(grant.subChatId, grants.add(keyOf(grant)));
    this.#enabled.emit(grant);
  }

  isSessionAutoAllowEnabled(grant: Grant): boolean {
    return this.#grants.get(grant.subChatId)?.has(keyOf(grant)) ?? false;
  }
}

function keyOf({ turnId, coverage }: Grant): string {
  return JSON.stringify([turnId ?? null, coverage]);
}

export const sessionAutoAllow = new SessionAutoAllow();
