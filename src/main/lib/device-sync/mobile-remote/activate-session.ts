import { setSessionArchived } from '#main/lib/data/chats/archive-chats.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SdkSession, SessionActivation } from '../session-sdk/api.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import { assertSessionCapacity, type SessionCapacity } from './session-capacity.ts';

/** Whether the agent of a session is running. "dead" means that it was, and that phones may still refer to it. */
export type BackendPresence = 'alive' | 'dead' | 'absent';

interface SessionReader {
  /** Returns undefined if the session does not exist. */
  readSession: (sessionId: string) => SdkSession | undefined;
  log: CategoryLogger;
}

interface ActivationDeps extends SessionReader {
  probeBackend: (session: { sessionId: string }) => Promise<BackendPresence> | BackendPresence;
  startBackend: (session: { sessionId: string }) => Promise<void> | void;
  readCapabilities: (session: { sessionId: string }) => Record<string, unknown>;
  capacity: SessionCapacity;
  publishEvent: (event: { sessionId: string; kind: 'session_replaced' }) => void;
}

/** Makes a session ready for work from a phone. */
export async function activateSession(
  sessionId: string,
  deps: ActivationDeps,
): Promise<SessionActivation> {
  const { capacity, log } = deps;
  if (!deps.readSession(sessionId)) throw sessionNotFound(sessionId);
  const presence = await deps.probeBackend({ sessionId });
  if (presence !== 'alive') {
    const wasActive = capacity.isActive(sessionId);
    assertSessionCapacity(sessionId, capacity, log);
    try {
      await deps.startBackend({ sessionId });
    } catch (error) {
      if (!wasActive) capacity.release(sessionId);
      throw error;
    }
  }
  const acpSessionReplaced = presence === 'dead';
  const capabilities = deps.readCapabilities({ sessionId });
  if (acpSessionReplaced) deps.publishEvent({ sessionId, kind: 'session_replaced' });
  const session = deps.readSession(sessionId);
  if (session) return { session, capabilities, acpSessionReplaced };
  log.warn('Session vanished while it was being activated', { sessionId });
  throw notReadBack();
}

interface ArchiveDeps extends SessionReader {
  publishEvent: (event: { sessionId: string; kind: 'session_archived' }) => void;
  /** Called once the session is archived. */
  onArchived?: (session: { chatId: string }) => void;
}

/** Archives a session. Throws `SESSION_VERSION_CONFLICT` if it has changed since `expectedVersion`. */
export function archiveSession(
  { sessionId, expectedVersion }: { sessionId: string; expectedVersion?: number | undefined },
  { readSession, publishEvent, onArchived, log }: ArchiveDeps,
): SdkSession {
  setSessionArchived({ sessionId, expectedVersion, archived: true });
  try {
    onArchived?.({ chatId: sessionId });
  } catch (error) {
    const fields = { sessionId, error: errorMessage(error) };
    log.warn('Post-commit session archive signal failed', fields);
  }
  const session = readSession(sessionId);
  if (!session) {
    log.warn('Session vanished right after it was archived', { sessionId });
    throw notReadBack();
  }
  publishEvent({ sessionId, kind: 'session_archived' });
  return session;
}

interface ReclaimDeps {
  resolveSubChatId: (sessionId: string) => string | undefined;
  /** Closes the agent's processes. Returns false if it still works, for example on a command in the background. */
  closeIdleAgent: (subChatId: string) => Promise<boolean>;
}

interface ReclaimResult {
  closed: boolean;
  status: 'closed' | 'in-use' | 'not-found' | 'engine-release-failed';
}

/** Returns the function that ends the idle agent of a session, so that another session can take its place. */
export function createReclaimBackendClose({
  resolveSubChatId,
  closeIdleAgent,
}: ReclaimDeps): (sessionId: string) => Promise<ReclaimResult> {
  return async (sessionId) => {
    const subChatId = resolveSubChatId(sessionId);
    if (subChatId === undefined) return { closed: true, status: 'not-found' };
    try {
      const closed = await closeIdleAgent(subChatId);
      return { closed, status: closed ? 'closed' : 'in-use' };
    } catch {
      return { closed: false, status: 'engine-release-failed' };
    }
  };
}

export function sessionNotFound(sessionId: string, message = 'no such session'): Error {
  return new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', message, { sessionId });
}

function notReadBack(): Error {
  return new DesktopSessionSdkError('INTERNAL', 'INTERNAL', 'session could not be read back');
}
