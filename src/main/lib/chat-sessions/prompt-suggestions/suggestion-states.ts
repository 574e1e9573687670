import type { Dispose } from '#shared/async/disposable.ts';
import type {
  SuggestionScope,
  SuggestionSnapshot,
  SuggestionToken,
  SuggestionView,
} from '#shared/chat-session/prompt-suggestions.ts';
import { ownerKeyOf, stateKeyOf, type SuggestionOwner } from './suggestion-owner.ts';
import type { PromptSuggestionRepository } from './suggestion-repository.ts';
import { isValidSuggestionText } from './suggestion-text.ts';

export type SuggestionListener = (view: SuggestionView) => void;

export interface SuggestionState {
  readonly key: string;
  readonly scope: SuggestionScope;
  readonly identity: SuggestionOwner;
  inputRevision: number;
  token: SuggestionToken | null;
  /** A stored suggestion from before this state existed. */
  displayCandidate: SuggestionSnapshot | null;
  completed: boolean;
  /** True from a fence until the next job starts. */
  blocked: boolean;
  restoreRejectionReason?: string;
  lastSourceTurnId?: string;
  lastDisplayDiagnostic?: string;
}

interface Deps {
  repository: Pick<PromptSuggestionRepository, 'readDisplayState'>;
  onListenerError: (error: unknown) => void;
}

/** Holds the state and the listeners of each conversation, separately for each sign-in. */
export class SuggestionStates {
  readonly #deps: Deps;
  readonly #states = new Map<string, SuggestionState>();
  readonly #listeners = new Map<string, Set<SuggestionListener>>();
  readonly #continuityKeys = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  all(): SuggestionState[] {
    return [...this.#states.values()];
  }

  find(scope: SuggestionScope, identity: SuggestionOwner): SuggestionState | undefined {
    return this.#states.get(this.#keyOf(scope, identity));
  }

  /** Returns the state, and restores it from the database at first use. */
  load({ chatId, subChatId }: SuggestionScope, identity: SuggestionOwner): SuggestionState {
    const scope = { chatId, subChatId };
    const key = this.#keyOf(scope, identity);
    const state = this.#states.get(key) ?? this.#restore(key, scope, identity);
    this.#states.set(key, state);
    return state;
  }

  forget({ key, scope, identity }: SuggestionState): void {
    this.#states.delete(key);
    this.#continuityKeys.delete(ownerKeyOf(identity, scope));
  }

  listen({ key }: SuggestionState, listener: SuggestionListener): Dispose {
    this.#listeners.set(key, (this.#listeners.get(key) ?? new Set()).add(listener));
    return () => {
      // The listener may have moved to another key since.
      for (const [current, listeners] of this.#listeners) {
        listeners.delete(listener);
        if (listeners.size === 0) this.#listeners.delete(current);
      }
    };
  }

  isObserved({ key }: SuggestionState): boolean {
    return this.#listeners.has(key);
  }

  moveListeners(from: SuggestionState, to: SuggestionState): void {
    const listeners = this.#listeners.get(from.key) ?? [];
    this.#listeners.delete(from.key);
    for (const listener of listeners) this.listen(to, listener);
  }

  publish({ key }: SuggestionState, view: SuggestionView): void {
    for (const listener of Array.from(this.#listeners.get(key) ?? [])) {
      try {
        listener(view);
      } catch (error) {
        this.#deps.onListenerError(error);
      }
    }
  }

  clear(): void {
    this.#states.clear();
    this.#listeners.clear();
    this.#continuityKeys.clear();
  }

  /** The continuity key is missing while a credential recovers, which must not start a second state. */
  #keyOf(scope: SuggestionScope, identity: SuggestionOwner): string {
    const ownerKey = ownerKeyOf(identity, scope);
    if (identity.continuityKey) this.#continuityKeys.set(ownerKey, identity.continuityKey);
    return stateKeyOf(ownerKey, this.#continuityKeys.get(ownerKey) ?? null);
  }

  #restore(key: string, scope: SuggestionScope, identity: SuggestionOwner): SuggestionState {
    const { suggestion, ...saved } = this.#deps.repository.readDisplayState(scope, identity);
    // The user may have typed before the continuity key was known.
    const earlier = this.#states.get(stateKeyOf(ownerKeyOf(identity, scope), null));
    const blocked = earlier?.blocked ?? false;
    let reason = saved.reason;
    if (blocked) reason = 'input-fenced-during-calibration';
    else if (suggestion && !isValidSuggestionText(suggestion.text))
      reason = 'invalid-persisted-text';
    return {
      key,
      scope,
      identity,
      inputRevision: Math.max(saved.inputRevision, earlier?.inputRevision ?? 0),
      token: null,
      displayCandidate: reason ? null : suggestion,
      completed: false,
      blocked,
      restoreRejectionReason: reason,
      lastSourceTurnId: suggestion?.canonicalSourceTurnId,
    };
  }
}
