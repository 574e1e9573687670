import { delay } from '#shared/async/abort.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type AttachmentFacts,
  type BindingHistory,
  type EngineSessionBinding,
  type EngineSessionCandidate,
  refreshAttachedBinding,
} from './binding-records.ts';
import {
  type BindingState,
  EngineSessionBindingConflictError,
  type EngineSessionBindingRepository,
  isSameBindingVersion,
} from './binding-repository.ts';
import { hasOpenCodeHistoryWithoutGrants, isSameDirectory } from './opencode-history.ts';

const HISTORY_READ_RETRY_DELAYS_MS = [50, 150, 400];

export class NativeHistoryBusyError extends CodedError {
  constructor() {
    super('NATIVE_HISTORY_BUSY');
  }
}

interface Deps {
  repository: Pick<EngineSessionBindingRepository, 'read' | 'save'>;
  /** Returns undefined while nobody is signed in. */
  getOwnerScopeKey: () => string | undefined;
  log: CategoryLogger;
}

export type BindingRequest = AttachmentFacts &
  Pick<
    EngineSessionBinding,
    'subChatId' | 'hostSessionId' | 'storageNamespace' | 'workingDirectory'
  > &
  Pick<EngineSessionCandidate, 'modelId' | 'apiProtocol'>;

export interface PreparedBinding {
  /** The native session that holds the history. Without one, a new session has to be given the history. */
  resumeSessionId?: string;
  /** Records the session that was opened. A new one stays a candidate until it is confirmed. */
  attach(nativeSessionId: string): void;
  /** Marks the attached session as holding the history. Does nothing if it has been invalidated since. */
  confirm(): void;
}

/** Decides whether a conversation's next turn may resume the engine's own session. */
export class EngineSessionBindingService {
  readonly #deps: Deps;
  /** Histories that could not be stored. Each applies until the stored state changes. */
  readonly #overlay = new Map<string, { base: BindingState; history: BindingHistory }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws `NativeHistoryBusyError` if the engine's database is locked. */
  prepare(request: BindingRequest): PreparedBinding {
    const { subChatId, modelId, apiProtocol, ...facts } = request;
    const ownerScopeKey = this.#deps.getOwnerScopeKey();
    const state = this.#read(subChatId);
    if (!state || !ownerScopeKey) throw new EngineSessionBindingConflictError();
    const resumable = this.#findResumable(state, request);
    let attachedId: string | undefined;
    const store = (base: BindingState, history: BindingHistory): void =>
      this.#store(ownerScopeKey, base, history);
    return {
      resumeSessionId: resumable?.nativeSessionId,
      attach: (nativeSessionId) => {
        attachedId = nativeSessionId;
        if (nativeSessionId === resumable?.nativeSessionId) {
          const binding = refreshAttachedBinding(resumable, facts, true);
          if (binding !== resumable) store(state, { binding });
          return;
        }
        const binding: EngineSessionBinding = {
          version: 1,
          engineId: 'opencode',
          generation: state.binding?.generation ?? 1,
          historyState: 'pending',
          nativeSessionId,
          subChatId,
          ownerScopeKey,
          ...facts,
        };
        store(state, { candidate: { binding, modelId, apiProtocol } });
      },
      confirm: () => {
        // Read again, because the user may have switched the model during the turn.
        const current = this.#read(subChatId);
        const pending = current?.candidate?.binding;
        if (!current || !pending || pending.nativeSessionId !== attachedId) return;
        store(current, { binding: { ...pending, historyState: 'ready' } });
      },
    };
  }

  async prepareWithRetry(request: BindingRequest, signal?: AbortSignal): Promise<PreparedBinding> {
    const owner = this.#deps.getOwnerScopeKey();
    signal?.throwIfAborted();
    for (const delayMs of HISTORY_READ_RETRY_DELAYS_MS) {
      try {
        return this.prepare(request);
      } catch (error) {
        if (!(error instanceof NativeHistoryBusyError)) throw error;
      }
      await delay(delayMs, signal);
      if (this.#deps.getOwnerScopeKey() !== owner) throw new EngineSessionBindingConflictError();
    }
    signal?.throwIfAborted();
    return this.prepare(request);
  }

  matchesPersistedTarget(
    subChatId: string,
    target: { harnessId: string; hostSessionId: string; harnessSessionId: string },
  ): boolean {
    const owner = this.#deps.getOwnerScopeKey();
    if (!owner || target.harnessId !== 'opencode') return false;
    const { binding, hostSessionId } = this.#read(subChatId) ?? {};
    return (
      binding?.historyState === 'ready' &&
      binding.ownerScopeKey === owner &&
      hostSessionId === target.hostSessionId &&
      binding.hostSessionId === target.hostSessionId &&
      binding.nativeSessionId === target.harnessSessionId
    );
  }

  /** Prevents the native session from being resumed, because the conversation's history was replaced. */
  invalidate(subChatId: string): void {
    const state = this.#read(subChatId);
    const binding = state?.candidate?.binding ?? state?.binding;
    if (!state || !binding || binding.historyState === 'invalidated') return;
    const generation = binding.generation + 1;
    this.#deps.repository.save(state, {
      binding: { ...binding, generation, historyState: 'invalidated' },
    });
    this.#overlay.delete(this.#keyOf(subChatId));
    const log = conversationLogger(this.#deps.log, subChatId);
    log.info('Native engine session binding invalidated', {
      generation,
      reason: 'history-replaced',
    });
  }

  #findResumable(
    { binding }: BindingState,
    request: BindingRequest,
  ): EngineSessionBinding | undefined {
    const { subChatId, hostSessionId, inputBudgetTokens = 0 } = request;
    if (binding?.subChatId !== subChatId) return undefined;
    const target = {
      harnessId: 'opencode',
      hostSessionId,
      harnessSessionId: binding.nativeSessionId,
    };
    const isCompatible =
      this.matchesPersistedTarget(subChatId, target) &&
      binding.storageNamespace === request.storageNamespace &&
      binding.historyCompatibilityKey === request.historyCompatibilityKey &&
      // A history that was made for a larger window may not fit into this one.
      (binding.inputBudgetTokens ?? 0) <= inputBudgetTokens &&
      isSameDirectory(binding.workingDirectory, request.workingDirectory);
    const hasHistory = isCompatible && hasOpenCodeHistoryWithoutGrants(binding);
    if (hasHistory === 'busy') throw new NativeHistoryBusyError();
    return hasHistory ? binding : undefined;
  }

  #read(subChatId: string): BindingState | undefined {
    const stored = this.#deps.repository.read(subChatId);
    const entry = this.#overlay.get(this.#keyOf(subChatId));
    if (!stored || !entry || !isSameBindingVersion(entry.base, stored)) return stored;
    const { binding, candidate, modelSwitchOrigin } = entry.history;
    return { ...stored, binding, candidate, modelSwitchOrigin };
  }

  #store(owner: string, base: BindingState, history: BindingHistory): void {
    const { repository, getOwnerScopeKey, log } = this.#deps;
    if (getOwnerScopeKey() !== owner) throw new EngineSessionBindingConflictError();
    const key = this.#keyOf(base.subChatId);
    try {
      repository.save(base, history);
      this.#overlay.delete(key);
    } catch (error) {
      if (error instanceof EngineSessionBindingConflictError) throw error;
      this.#overlay.set(key, { base, history });
      conversationLogger(log, base.subChatId).warn(
        'Native session binding persistence unavailable',
      );
    }
  }

  #keyOf(subChatId: string): string {
    return JSON.stringify([this.#deps.getOwnerScopeKey(), subChatId]);
  }
}
