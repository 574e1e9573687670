import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { GuardedTurn } from './guarded-turn.ts';

interface Grant {
  subChatId: string;
  /** Restricts the grant to one turn, because somebody else than the user has asked for it; see `grantedTurnOf`. */
  turnId?: string;
  /** The key that identifies the covered calls; see `coverageOf`. */
  coverage: string;
}

interface Session {
  identityScope: LocalIdentityScope;
  /** The grants without their conversation, as JSON. */
  grants: Set<string>;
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

/**
 * Remembers what the user has approved for the rest of a task. Grants end at sign-out and when the application
 * quits.
 */
export class SessionAutoAllow {
  readonly #log: CategoryLogger;
  readonly #sessions = new Map<string, Session>();
  readonly #enabled = new Emitter<Grant>();
  readonly onEnabled = this.#enabled.on;

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  enable(grant: Grant): void {
    const { subChatId } = grant;
    const grants = this.#find(subChatId)?.grants ?? new Set();
    const identityScope = requireChatIdentityScope();
    this.#sessions.set(subChatId, { identityScope, grants: grants.add(keyOf(grant)) });
    this.#enabled.emit(grant);
  }

  isSessionAutoAllowEnabled(grant: Grant): boolean {
    return this.#find(grant.subChatId)?.grants.has(keyOf(grant)) ?? false;
  }

  /** Clears the grants of one conversation, or of all. */
  clearSessionAutoAllow(subChatId?: string): void {
    if (subChatId !== undefined) {
      if (!this.#sessions.delete(subChatId)) return;
      this.#log.info('Session auto-allow cleared', { subChat: subChatId.slice(-8) });
    } else if (this.#sessions.size > 0) {
      this.#log.info('All session auto-allow cleared', { clearedCount: this.#sessions.size });
      this.#sessions.clear();
    }
  }

  #find(subChatId: string): Session | undefined {
    const session = this.#sessions.get(subChatId);
    const scope = requireChatIdentityScope();
    return session && isSameIdentityScope(session.identityScope, scope) ? session : undefined;
  }
}

function keyOf({ turnId, coverage }: Grant): string {
  return JSON.stringify([turnId ?? null, coverage]);
}

export const sessionAutoAllow = new SessionAutoAllow(createCategoryLogger('Permissions'));
