import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { isAwarenessRuntimeAllowed } from '../awareness-settings.ts';
import { CloudMemoryIdentityPendingError } from '../cloud-memory-access.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { AwarenessManager } from './awareness-manager.ts';
import { type AwarenessStorageFailure, classifyAwarenessStorageError } from './storage-failure.ts';

/** "create": the engine's session has no history. Otherwise it may have been given its memory before. */
export type AwarenessStartup = 'create' | 'resume' | 'reuse';

interface HostAwarenessState {
  sessionId: string;
  identityScope: LocalIdentityScope;
  enabled: boolean;
  startup: AwarenessStartup | null;
  storageFailure: AwarenessStorageFailure | null;
  manager: AwarenessManager | null;
  /** True while the session lacks the complete reminder. */
  pendingBootstrapRebuild: boolean;
  /** The message that carried the last reminder. */
  carrier?: { messageId: string; isSubmitted: boolean };
}

export interface TurnReminder {
  text: string;
  /** Must be called once the engine has the message. Otherwise the next message carries everything again. */
  confirm: () => Promise<void>;
}

const log = createCategoryLogger('AwarenessRuntime');
const states = new Map<string, HostAwarenessState>();

/** Prepares the memory of a conversation's session for the next turn, or drops it if `enabled` is false. */
export function prepareHostAwarenessRuntime(request: {
  subChatId: string;
  sessionId: string;
  enabled: boolean;
  startup: AwarenessStartup | null;
}): void {
  const { subChatId, sessionId, enabled, startup } = request;
  const identityScope = requireChatIdentityScope();
  assertSubChatIdentityAccess(subChatId, identityScope);
  if (!enabled || !isAwarenessRuntimeAllowed()) {
    resetHostAwarenessRuntime(subChatId);
    return;
  }
  const state = states.get(subChatId);
  // After signing in again, the same person continues the session under a new scope.
  if (state?.sessionId === sessionId && isSameIdentityScope(state.identityScope, identityScope)) {
    state.enabled = state.storageFailure === null;
    // An engine may begin again under the same session id, and has then lost what it was told.
    if (startup === 'create') state.pendingBootstrapRebuild = true;
    return;
  }
  resetHostAwarenessRuntime(subChatId);
  states.set(subChatId, {
    sessionId,
    identityScope,
    enabled: true,
    startup,
    storageFailure: null,
    manager: null,
    pendingBootstrapRebuild: false,
  });
}

export function resetHostAwarenessRuntime(subChatId: string): void {
  states.get(subChatId)?.manager?.reset();
  states.delete(subChatId);
}

/**
 * Returns what the next message has to tell the agent: everything in a new session, and otherwise what has changed.
 * Returns undefined if there is nothing to tell. An unusable memory folder switches the session's memory off.
 */
export async function buildHostAwarenessReminder(
  subChatId: string,
  message: { id: string; isRepeated: boolean },
): Promise<TurnReminder | undefined> {
  const state = states.get(subChatId);
  if (!state?.enabled) return undefined;
  assertLocalIdentityScope(state.identityScope);
  if (hasLostReminder(state, message)) state.pendingBootstrapRebuild = true;
  try {
    const manager = (state.manager ??= new AwarenessManager(DEFAULT_AGENT_NAME, state.sessionId));
    const text = (await collectReminders(state, manager)).join('\n\n');
    assertLocalIdentityScope(state.identityScope);
    if (text === '') return undefined;
    const carrier = { messageId: message.id, isSubmitted: false };
    state.carrier = carrier;
    const confirm = (): Promise<void> => {
      carrier.isSubmitted = true;
      return manager.hashTracker.saveState();
    };
    return { text, confirm };
  } catch (error) {
    if (error instanceof CloudMemoryIdentityPendingError) {
      error.assertIdentity();
      return undefined;
    }
    if (degradeForStorageFailure(subChatId, state, error)) return undefined;
    throw error;
  }
}

/** Records that an engine without a compaction hook has dropped earlier messages. */
export function noteHostCompaction(subChatId: string): void {
  const state = states.get(subChatId);
  if (state) state.pendingBootstrapRebuild = true;
}

/** Returns the complete reminder for a session that has just been compacted, or null if it gets no memory. */
export async function rebuildHostAwarenessReminder(subChatId: string): Promise<string | null> {
  if (!isAwarenessRuntimeAllowed()) return null;
  assertSubChatIdentityAccess(subChatId);
  const state = states.get(subChatId);
  if (!state?.manager) {
    log.warn('Compact hook: no AwarenessManager found', { subChatId: subChatId.slice(-8) });
    return null;
  }
  assertLocalIdentityScope(state.identityScope);
  state.pendingBootstrapRebuild = true;
  try {
    const reminder = await state.manager.rebuildBootstrapReminder();
    assertLocalIdentityScope(state.identityScope);
    state.pendingBootstrapRebuild = false;
    state.storageFailure = null;
    void state.manager.hashTracker.saveState();
    return reminder;
  } catch (error) {
    if (error instanceof CloudMemoryIdentityPendingError) {
      error.assertIdentity();
      assertLocalIdentityScope(state.identityScope);
      return null;
    }
    if (degradeForStorageFailure(subChatId, state, error)) return null;
    throw error;
  }
}

/** Switches the session's memory off if its folder cannot be used. Returns false for every other error. */
function degradeForStorageFailure(
  subChatId: string,
  state: HostAwarenessState,
  error: unknown,
): boolean {
  const failure = classifyAwarenessStorageError(error);
  if (!failure) return false;
  state.manager?.reset();
  Object.assign(state, { enabled: false, startup: null, storageFailure: failure, manager: null });
  log.warn('Awareness storage unavailable; continuing without memory injection', {
    subChatId: subChatId.slice(-8),
    code: failure.code,
    syscall: failure.syscall,
    errorName: error instanceof Error ? error.name : 'UnknownError',
  });
  return true;
}

async function collectReminders(
  state: HostAwarenessState,
  manager: AwarenessManager,
): Promise<string[]> {
  const { startup } = state;
  if (!state.pendingBootstrapRebuild && manager.initialized) return manager.getChangeReminders();
  const changes =
    state.pendingBootstrapRebuild || startup === 'create'
      ? null
      : await manager.initializeFromPersistedState();
  const reminders = changes ?? [await manager.rebuildBootstrapReminder()];
  state.startup = null;
  state.pendingBootstrapRebuild = false;
  return reminders.filter((text) => text !== '');
}

/** Returns whether the message with the last reminder never reached the engine, or is now sent once more. */
function hasLostReminder(
  { carrier, manager }: HostAwarenessState,
  { id, isRepeated }: { id: string; isRepeated: boolean },
): boolean {
  if (carrier) return !carrier.isSubmitted || (isRepeated && carrier.messageId === id);
  // After a restart it is unknown which message carried it.
  return isRepeated && manager === null;
}
