import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { NativeDeskSessionRepository, TaskSessionRecord } from './task-sessions.ts';

/** The application that asks. */
export interface AppCaller extends AppScope {
  /** Throws once the application may no longer ask for anything. */
  readonly assertCurrent: () => void;
}

/** Returns a session of the caller. An application finds only the sessions in its own database. */
export function requireTaskSession(
  sessions: Pick<NativeDeskSessionRepository, 'retrieve'>,
  caller: AppCaller,
  sessionId: string,
): TaskSessionRecord {
  caller.assertCurrent();
  const record = sessions.retrieve(caller, sessionId);
  if (record) return record;
  throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Desk Session not found');
}
