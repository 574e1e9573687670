import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  assertChatIdentityAccess,
  assertSubChatIdentityAccess,
  checkSubChatIdentityAccess,
  identityTransaction,
} from '#main/lib/data/ownership.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type {
  LocalModelOccupancy,
  LocalModelSessionSnapshot,
  LocalModelSessionState,
} from '#shared/local-inference/session.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  getLocalInferenceProductModelBridge,
  type LocalInferenceProductModelBridge,
} from '../../model-connections/local-inference.ts';
import { getLocalModelSessionStop, getRegisteredLocalInferenceProductService } from '../product.ts';
import type { LocalInferenceProductService } from '../workflow/types.ts';
import {
  listLocalSessionsOfChat,
  readSessionOwner,
  readSessionRecord,
  type SessionRecord,
  writeSessionState,
} from './session-records.ts';

interface Deps {
  getProduct: () => Pick<LocalInferenceProductService, 'getModelId'> | undefined;
  getModelBridge: () => Pick<LocalInferenceProductModelBridge, 'getModelDescriptor'> | undefined;
  /** Returns the function that stops the server, if a product is registered. */
  getStopSession: () => ((subChatId: string) => Promise<void>) | undefined;
  now?: () => number;
  log: CategoryLogger;
}

interface Execution {
  ended: Promise<void>;
  stop?: () => void;
}

const endingDeadlineMs = 30_000;

/** Gives the model on this device to one conversation at a time. */
export class LocalModelSessions {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #executions = new Map<string, Set<Execution>>();
  readonly #endings = new Map<string, Promise<void>>();
  readonly #changes = new Emitter();

  /** Registers a listener for the moments at which a conversation takes the model, begins to free it and has freed it. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** With `localOnly`, nobody looks who holds the model unless the conversation runs on it. */
  readSnapshot(subChatId?: string, { localOnly = false } = {}): LocalModelOccupancy {
    if (subChatId) assertSubChatIdentityAccess(subChatId);
    const snapshot = this.sessionSnapshot(subChatId ? readSessionRecord(subChatId) : undefined);
    const unchecked = { occupiedByOtherIdentity: false, owner: null, occupancyChecked: false };
    if (localOnly && subChatId && !snapshot.local) return { ...snapshot, ...unchecked };
    const found = this.#findOwner();
    const isOwn = found?.identityKey === getChatIdentityScope()?.identityKey;
    const owner = found && { subChatId: found.subChatId, chatId: found.chatId, name: found.name };
    return {
      ...snapshot,
      occupiedByOtherIdentity: owner !== undefined && !isOwn,
      owner: owner && isOwn ? owner : null,
      occupancyChecked: true,
    };
  }

  sessionSnapshot(session: SessionRecord | undefined): LocalModelSessionSnapshot {
    if (!session?.isLocal)
      return { local: false, state: null, modelId: null, endingOverdue: false };
    const { state, modelId = null, updatedAt } = session;
    const endingSince = state?.endingStartedAt ? Date.parse(state.endingStartedAt) : updatedAt;
    const isOverdue = this.#now() - Number(endingSince) >= endingDeadlineMs;
    const endingOverdue = state?.phase === 'ending' && isOverdue;
    return { local: true, state: state ?? null, modelId, endingOverdue };
  }

  /** Adds the newer model on which the conversation can go on, if the device has one. */
  withContinuation(snapshot: LocalModelOccupancy): LocalModelOccupancy {
    const { local, modelId } = snapshot;
    const product = this.#deps.getProduct();
    const model = this.#deps.getModelBridge()?.getModelDescriptor();
    if (!local || !modelId || !product || !model?.enabled) return snapshot;
    if (product.getModelId() !== model.modelId || model.modelId === modelId) return snapshot;
    return {
      ...snapshot,
      continuation: {
        sourceModelId: modelId,
        targetModelId: model.modelId,
        targetDisplayName: model.displayName,
      },
    };
  }

  /** Returns the id of the conversation's model. Throws if the conversation cannot run on it now. */
  getLocalModelSessionRuntimeModel(subChatId: string): string {
    assertSubChatIdentityAccess(subChatId);
    const session = readSessionRecord(subChatId);
    if (!session?.isLocal) throw new CodedError('LOCAL_MODEL_SESSION_NOT_LOCAL');
    assertClaimable(session, this.#findOwner());
    if (!session.modelId) throw new CodedError('LOCAL_MODEL_SESSION_ROUTE_MISSING');
    return session.modelId;
  }

  /**
   * Gives the model to the conversation until its session is ended. Returns false, and does nothing, for a conversation
   * on another model. Throws if another conversation holds the model.
   */
  claimLocalModelSession(subChatId: string): boolean {
    assertSubChatIdentityAccess(subChatId);
    if (!readSessionRecord(subChatId)?.isLocal) return false;
    return identityTransaction(() => {
      const session = readSessionRecord(subChatId);
      if (!session?.isLocal) return false;
      assertClaimable(session, this.#findOwner());
      if (!session.state) {
        const startedAt = new Date(this.#now()).toISOString();
        this.#write(subChatId, { phase: 'active', startedAt });
      }
      return true;
    });
  }

  /** Returns whether the session is now ending. One that has ended, or has never begun, is left as it is. */
  markLocalModelSessionEnding(subChatId: string): boolean {
    return identityTransaction(() => {
      if (!checkSubChatIdentityAccess(subChatId)) return false;
      const { isLocal, state } = readSessionRecord(subChatId) ?? {};
      // A conversation that never had the model must not appear to hold it while another one does.
      if (!isLocal || !state || state.phase === 'ended') return false;
      const now = new Date(this.#now()).toISOString();
      const { startedAt = now, endingStartedAt = now } = state;
      this.#write(subChatId, { phase: 'ending', startedAt, endingStartedAt });
      return true;
    });
  }

  /** Stops the conversation's turns and the server, and frees the model. Resolves once that is done. */
  async endLocalModelSession(subChatId: string): Promise<void> {
    assertSubChatIdentityAccess(subChatId);
    const running = this.#endings.get(subChatId);
    if (running) return running;
    if (!this.markLocalModelSessionEnding(subChatId)) return;
    const ending = this.#end(subChatId).finally(() => this.#endings.delete(subChatId));
    this.#endings.set(subChatId, ending);
    await ending;
  }

  /** Returns whether a conversation of the chat has the model, or has not freed it yet. */
  isHeldByChat(chatId: string): boolean {
    return listLocalSessionsOfChat(chatId).some(({ state }) => state && state.phase !== 'ended');
  }

  /** Ends the sessions of a chat that was archived or deleted. Returns the conversations that still hold the model. */
  async settleLocalModelChatSessions(chatId: string): Promise<string[]> {
    assertChatIdentityAccess(chatId);
    const sessions = listLocalSessionsOfChat(chatId);
    const outcomes = await Promise.allSettled(
      sessions.map(({ id }) => this.endLocalModelSession(id)),
    );
    return sessions.flatMap(({ id: subChatId }, index) => {
      const outcome = outcomes[index];
      if (outcome?.status !== 'rejected') return [];
      this.#deps.log.warn('Local model session remains occupied after chat removal', {
        chatId,
        subChatId,
        error: errorMessage(outcome.reason),
      });
      return [subChatId];
    });
  }

  /** Makes the end of the session wait until the returned function is called. `stop` is called when the session ends. */
  trackLocalModelSessionExecution(subChatId: string, stop?: () => void): Dispose {
    let resolve = (): void => {};
    const ended = new Promise<void>((settle) => (resolve = settle));
    const execution: Execution = { ended, stop };
    const executions = this.#executions.get(subChatId) ?? new Set();
    this.#executions.set(subChatId, executions.add(execution));
    return () => {
      executions.delete(execution);
      if (executions.size === 0) this.#executions.delete(subChatId);
      resolve();
    };
  }

  /** Returns the conversation that holds the model. If a crash kept a session from ending, it ends now. */
  #findOwner(): ReturnType<typeof readSessionOwner> {
    const owner = readSessionOwner();
    if (!owner?.isLeftOver || this.#executions.has(owner.subChatId)) return owner;
    this.#markEnded(owner.subChatId);
    return readSessionOwner();
  }

  async #end(subChatId: string): Promise<void> {
    const stopSession = this.#deps.getStopSession();
    if (!stopSession) throw new Error('Local model session runtime is not registered');
    const executions = Array.from(this.#executions.get(subChatId) ?? []);
    for (const { stop } of executions) stop?.();
    await stopSession(subChatId);
    await Promise.all(executions.map(({ ended }) => ended));
    this.#markEnded(subChatId);
  }

  /** The user may have signed out since the end began. The next one must find the model free. */
  #markEnded(subChatId: string): void {
    writeTransaction(() => {
      const state = readSessionRecord(subChatId)?.state;
      if (state) this.#write(subChatId, { ...state, phase: 'ended' });
    });
  }

  #write(subChatId: string, state: LocalModelSessionState): void {
    writeSessionState(subChatId, state);
    // Listeners must see what was committed.
    queueMicrotask(() => this.#changes.emit());
  }
}

let sessions: LocalModelSessions | undefined;

export function getLocalModelSessions(): LocalModelSessions {
  sessions ??= new LocalModelSessions({
    getProduct: getRegisteredLocalInferenceProductService,
    getModelBridge: getLocalInferenceProductModelBridge,
    getStopSession: getLocalModelSessionStop,
    log: createCategoryLogger('LocalModel'),
  });
  return sessions;
}

/** Throws unless the conversation holds the model or may take it. */
function assertClaimable(
  { id, chat, state, continuation, isContinuation }: SessionRecord,
  owner: ReturnType<typeof readSessionOwner>,
): void {
  if (isContinuation && !continuation?.accepted) {
    throw new CodedError('LOCAL_MODEL_CONTINUATION_NOT_ACCEPTED');
  }
  const isOver = state !== undefined && state.phase !== 'active';
  if (isOver || chat.archivedAt || chat.deletedAt) {
    throw new CodedError('LOCAL_MODEL_SESSION_ENDED');
  }
  if (owner && owner.subChatId !== id) throw new CodedError('LOCAL_MODEL_SESSION_OCCUPIED');
}
