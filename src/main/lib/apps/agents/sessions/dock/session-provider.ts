import type Database from 'better-sqlite3';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'openExisting'>;
  /** Opens what applications have attached to their sessions. */
  readonly startContent: () => Promise<void>;
  /** Registers the conversations of an application's sessions, so that the tasks know whose they are. */
  readonly restoreNativeResources: (appId: string, database: Database.Database) => void;
  readonly log: Pick<CategoryLogger, 'warn' | 'error'>;
}

/** Prepares the stored sessions of all applications. Returns why those of some applications are unavailable. */
export async function initializePersistentAppSessionProvider({
  databases,
  startContent,
  restoreNativeResources,
  log,
}: Deps): Promise<ReadonlyMap<string, unknown>> {
  const failures = new Map<string, unknown>();
  try {
    await startContent();
  } catch (error) {
    log.error('App Session provider initialization failed', { error: errorMessage(error) });
  }
  const opened = databases.openExisting((appId, error) => failures.set(appId, error));
  for (const [appId, database] of opened) {
    try {
      restoreNativeResources(appId, database);
    } catch (error) {
      log.warn('App Session provider recovery failed', { appId, error: errorMessage(error) });
      failures.set(appId, error);
    }
  }
  return failures;
}
