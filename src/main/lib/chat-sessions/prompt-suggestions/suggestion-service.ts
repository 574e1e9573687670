import { randomUUID } from 'node:crypto';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type {
  ObservedSuggestionView,
  SuggestionScope,
  SuggestionSnapshot,
  SuggestionToken,
  SuggestionView,
} from '#shared/chat-session/prompt-suggestions.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { SuggestionDiagnostics } from './suggestion-diagnostics.ts';
import { isSameOwner, isSameToken, type SuggestionOwner } from './suggestion-owner.ts';
import { PromptSuggestionRepository } from './suggestion-repository.ts';
import {
  type SuggestionListener,
  type SuggestionState,
  SuggestionStates,
} from './suggestion-states.ts';

interface Deps {
  mainEpoch?: string;
  repository?: PromptSuggestionRepository;
  getIdentityScope: () => LocalIdentityScope | undefined;
  /** Returns the signed-in identity. Notifications do not run under the scope that they announce. */
  getNotificationIdentityScope: () => LocalIdentityScope | undefined;
  getSharedIdentity?: () => string;
  getContinuityKey: () => string | null;
  onIdentityChanged: (listener: () => void) => Dispose;
  isEnabled: () => boolean;
  onDisabled: (listener: () => void) => Dispose;
  /** Returns whether a stored suggestion still follows the end of its conversation. */
  canRestore: (candidate: SuggestionSnapshot) => boolean;
  log: CategoryLogger;
}

type SuggestionSource = Omit<SuggestionToken, 'mainEpoch' | 'inputRevision' | 'jobId'>;

/** Ensures that a suggestion is shown only for the turn, input and sign-in that produced it. No method throws. */
export class PromptSuggestionService {
  readonly mainEpoch: string;
  readonly #deps: Deps;
  readonly #repository: PromptSuggestionRepository;
  readonly #states: SuggestionStates;
  readonly #diagnostics: SuggestionDiagnostics;
  readonly #stopFollowingSwitch: Dispose;
  #stopFollowingIdentity: Dispose | undefined;
  #isDisposed = false;
  #isHandlingIdentityChange = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.mainEpoch = deps.mainEpoch ?? randomUUID();
    this.#repository = deps.repository ?? new PromptSuggestionRepository();
    this.#diagnostics = new SuggestionDiagnostics({ log: deps.log, mainEpoch: this.mainEpoch });
    this.#states = new SuggestionStates({
      repository: this.#repository,
      onListenerError: (error) => this.#diagnostics.failed('publish', error),
    });
    this.#stopFollowingSwitch = deps.onDisabled(() => this.invalidateAll());
  }

  getState(scope: SuggestionScope): SuggestionView {
    let state: SuggestionState | undefined;
    try {
      state = this.#load(scope);
      this.#repository.assertAccess(scope, state.identity);
      return this.#viewOf(state);
    } catch (error) {
      const token = state?.token;
      if (token) this.invalidateSource(token, 'get-state-error');
      this.#diagnostics.failed('get-state', error, token ?? scope);
      return this.#emptyView(scope, state);
    }
  }

  subscribe(scope: SuggestionScope, listener: SuggestionListener): Dispose {
    const unsubscribe = this.#attempt('subscribe', scope, () => {
      const state = this.#load(scope);
      this.#repository.assertAccess(scope, state.identity);
      return this.#states.listen(state, listener);
    });
    return unsubscribe ?? (() => {});
  }

  /** Starts the job for a finished turn. Returns undefined if it may not run. */
  start(source: SuggestionSource): SuggestionToken | undefined {
    return this.#attempt('start', source, () => {
      if (!this.#deps.isEnabled()) return undefined;
      const state = this.#load(source);
      const { inputRevision, identity } = state;
      const token = { ...source, mainEpoch: this.mainEpoch, inputRevision, jobId: randomUUID() };
      if (!this.#repository.start(token, identity)) return undefined;
      Object.assign(state, { token, displayCandidate: null, completed: false, blocked: false });
      state.lastSourceTurnId = token.canonicalSourceTurnId;
      this.#states.publish(state, this.#viewOf(state));
      return token;
    });
  }

  /** Stores the text of a current job. It is shown once the job is marked as completed. */
  save(token: SuggestionToken, text: string): boolean {
    const save = (): boolean => this.#repository.save(token, this.#context(), text);
    return this.isCurrent(token) && this.#attempt('save', token, save) === true;
  }

  isCurrent(token: SuggestionToken): boolean {
    if (this.#isDisposed) return false;
    const isCurrent = this.#attempt('is-current', token, () => {
      if (!this.#deps.isEnabled()) return false;
      const state = this.#findJob(token);
      const identity = this.#context();
      if (!state || state.identity.continuityKey !== identity.continuityKey) return false;
      this.#repository.assertAccess(token, identity);
      return true;
    });
    return isCurrent ?? false;
  }

  markCompleted(token: SuggestionToken): boolean {
    const skip = (reason: string, result = false): boolean => {
      this.#diagnostics.log('service.complete.skipped', token, { reason });
      return result;
    };
    if (!this.isCurrent(token)) return skip('source-not-current');
    try {
      const state = this.#load(token);
      if (state.completed) return skip('already-completed', true);
      if (!this.#repository.markCompleted(token, state.identity))
        return skip('repository-rejected');
      state.completed = true;
      this.#diagnostics.log('service.complete', token, { status: 'completed' });
      this.#states.publish(state, this.#viewOf(state));
      return true;
    } catch (error) {
      this.invalidateSource(token, 'complete-error');
      this.#diagnostics.failed('mark-completed', error, token);
      return false;
    }
  }

  /** Hides the suggestion and voids the running job. */
  invalidateInput(scope: SuggestionScope, reason = 'input-fence'): SuggestionView {
    let state: SuggestionState | undefined;
    this.#attempt('invalidate-input', scope, () => {
      state = this.#load(scope);
      this.#fence(state, reason);
      this.#repository.invalidate(scope, state.identity, this.mainEpoch, state.inputRevision);
    });
    return this.#emptyView(scope, state);
  }

  /** Fences the input unless the page's view is outdated, so that a late report spares a newer suggestion. */
  invalidateInputIfCurrent(observed: ObservedSuggestionView): SuggestionView {
    const state = this.#attempt('invalidate-input', observed, () => this.#load(observed));
    if (!state) return this.#emptyView(observed);
    const reason = findStaleness(observed, state, this.mainEpoch);
    if (!reason)
      return this.invalidateInput(observed, observed.diagnosticReason ?? 'renderer-input');
    this.#diagnostics.log('service.invalidation.skipped', state.scope, {
      reason,
      observedRevision: observed.inputRevision,
      currentRevision: state.inputRevision,
    });
    return this.getState(observed);
  }

  invalidateSource(token: SuggestionToken, reason = 'source-invalidated'): void {
    if (this.#attempt('invalidate-source', token, () => this.#findJob(token))) {
      this.invalidateInput(token, reason);
      return;
    }
    this.#diagnostics.log('service.invalidation.skipped', token, { reason: 'source-not-current' });
  }

  invalidateAll(): void {
    const reason = 'suggestions-disabled';
    for (const state of this.#states.all()) this.#revokeStoredState(state, reason);
    this.#attempt('invalidate-saved-owner', {}, () => {
      const scope = this.#deps.getIdentityScope() ?? this.#deps.getNotificationIdentityScope();
      this.#repository.invalidateSaved(this.#ownerOf(scope));
      this.#diagnostics.log('service.invalidated.saved', {}, { reason, status: 'invalidated' });
    });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#stopFollowingSwitch();
    this.#stopFollowingIdentity?.();
    this.#states.clear();
  }

  #context(): SuggestionOwner {
    if (this.#isDisposed) throw new CodedError('PROMPT_SUGGESTION_SERVICE_DISPOSED');
    this.#stopFollowingIdentity ??= this.#deps.onIdentityChanged(() =>
      this.#invalidateChangedIdentity(),
    );
    return this.#ownerOf(this.#deps.getIdentityScope());
  }

  #ownerOf(scope: LocalIdentityScope | undefined): SuggestionOwner {
    const identityKey = scope?.identityKey ?? `shared:${this.#deps.getSharedIdentity?.() ?? ''}`;
    return { identityKey, scope, continuityKey: this.#deps.getContinuityKey() };
  }

  #load(scope: SuggestionScope): SuggestionState {
    return this.#states.load(scope, this.#context());
  }

  /** A fence clears the state's token, so an equal token also proves that none has happened. */
  #findJob(token: SuggestionToken): SuggestionState | undefined {
    const state = this.#states.find(token, this.#context());
    return state?.token && isSameToken(state.token, token) ? state : undefined;
  }

  #emptyView({ chatId, subChatId }: SuggestionScope, state?: SuggestionState): SuggestionView {
    const inputRevision = state?.inputRevision ?? 0;
    return { mainEpoch: this.mainEpoch, chatId, subChatId, inputRevision, suggestion: null };
  }

  #viewOf(state: SuggestionState): SuggestionView {
    const job = state.token ?? state.displayCandidate;
    const suggestion = this.#readActive(state);
    const event = suggestion ? 'display.ready' : 'display.none';
    this.#diagnostics.displayDiagnostic(state, event, job ?? state.scope, {
      reason: job ? undefined : state.restoreRejectionReason,
      suggestionId: suggestion?.suggestionId,
    });
    return {
      ...this.#emptyView(state.scope, state),
      suggestion,
      ...(job && { canonicalSourceTurnId: job.canonicalSourceTurnId }),
      ...(!suggestion && state.displayCandidate && { displayPaused: true }),
    };
  }

  #readActive(state: SuggestionState): SuggestionSnapshot | null {
    const { token, completed, displayCandidate: candidate, identity } = state;
    if (token) {
      const isShown = completed && this.isCurrent(token);
      return isShown ? this.#repository.readActive(token, identity) : null;
    }
    const { getContinuityKey, canRestore } = this.#deps;
    const isConfirmed = identity.continuityKey && identity.continuityKey === getContinuityKey();
    return candidate && isConfirmed && canRestore(candidate) ? candidate : null;
  }

  #fence(state: SuggestionState, reason: string): void {
    const { token, displayCandidate, completed, inputRevision, scope, lastSourceTurnId } = state;
    const shown = token ??
      displayCandidate ?? { ...scope, canonicalSourceTurnId: lastSourceTurnId };
    state.inputRevision += 1;
    Object.assign(state, { token: null, displayCandidate: null, completed: false, blocked: true });
    this.#diagnostics.log('service.invalidated', shown, {
      reason,
      status: 'invalidated',
      previousRevision: inputRevision,
      nextRevision: state.inputRevision,
      sourceCompleted: completed,
      hasSourceToken: token !== null,
      hasRestoredCandidate: displayCandidate !== null,
    });
    this.#states.publish(state, this.#emptyView(scope, state));
  }

  #revokeStoredState(state: SuggestionState, reason: string): void {
    const job = state.token ?? state.displayCandidate;
    this.#fence(state, reason);
    if (!job) return;
    this.#attempt('revoke-identity', job, () =>
      this.#repository.invalidateJob(job, state.identity, state.inputRevision),
    );
  }

  #invalidateChangedIdentity(): void {
    if (this.#isDisposed || this.#isHandlingIdentityChange) return;
    this.#isHandlingIdentityChange = true;
    const current = this.#attempt('read-identity', {}, () =>
      this.#ownerOf(this.#deps.getNotificationIdentityScope()),
    );
    for (const state of this.#states.all()) {
      if (current && isSameOwner(state.identity, current)) {
        this.#refreshObservedState(state);
        continue;
      }
      this.#revokeStoredState(state, 'identity-changed');
      // An activation never returns, so its states would only pile up.
      const hasEnded =
        current && state.identity.scope?.activationId !== current.scope?.activationId;
      if (hasEnded) this.#states.forget(state);
    }
    this.#isHandlingIdentityChange = false;
  }

  #refreshObservedState(state: SuggestionState): void {
    const { scope } = state.identity;
    if (!scope || !this.#states.isObserved(state)) return;
    this.#attempt('refresh-observed-state', state.scope, () =>
      runWithChatIdentityScope(scope, () => {
        const current = this.#load(state.scope);
        if (current !== state) this.#states.moveListeners(state, current);
        this.#states.publish(current, this.#viewOf(current));
      }),
    );
  }

  #attempt<Result>(
    operation: string,
    context: Partial<SuggestionToken>,
    work: () => Result,
  ): Result | undefined {
    try {
      return work();
    } catch (error) {
      this.#diagnostics.failed(operation, error, context);
      return undefined;
    }
  }
}

function findStaleness(
  observed: ObservedSuggestionView,
  { inputRevision, token, displayCandidate }: SuggestionState,
  mainEpoch: string,
): string | undefined {
  if (observed.mainEpoch !== mainEpoch) return 'observed-epoch-stale';
  if (observed.inputRevision !== inputRevision) return 'observed-revision-stale';
  const source = (token ?? displayCandidate)?.canonicalSourceTurnId;
  return observed.canonicalSourceTurnId === source ? undefined : 'observed-source-stale';
}
