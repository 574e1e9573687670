import { captureSharedChatIdentityOwner } from '#main/auth/accounts.ts';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { type AppDatabase, getDatabase } from '#main/lib/data/db/database.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';

interface Migration {
  owner: string;
  namespace: string;
  signal: AbortSignal;
  done: Promise<number>;
}

interface Options {
  captureOwner?: () => string;
  /** Merges what was read into the tasks that no identity owns. */
  migrate?: (database: AppDatabase, namespace: string, signal: AbortSignal) => Promise<number>;
}

const log = createCategoryLogger('SessionUnread');
const latest = new WeakMap<AppDatabase, Migration>();

/**
 * Brings the unread marks of tasks that identities share up to date, and returns how many have changed. Does nothing
 * when each identity has its own tasks.
 */
export async function migrateLegacySharedUnread(
  signal: AbortSignal,
  { captureOwner = captureSharedChatIdentityOwner, migrate = mergeSharedReads }: Options = {},
  database: AppDatabase = getDatabase(),
): Promise<number> {
  if (getChatIdentityScope()) return 0;
  const owner = captureOwner();
  const namespace = getCurrentSessionNamespace();
  const done = migrate(database, namespace, signal);
  latest.set(database, { owner, namespace, signal, done });
  try {
    return await done;
  } catch (error) {
    if (!signal.aborted) {
      const data = { error: errorMessage(error) };
      log.warn('Legacy shared unread reconciliation deferred', data);
    }
    throw error;
  }
}

/** Waits until the marks of shared tasks are up to date. Throws `IDENTITY_SCOPE_STALE` if the account changes. */
export async function waitForLocalSidebarReads(
  database: AppDatabase = getDatabase(),
  options: Options = {},
): Promise<void> {
  if (getChatIdentityScope()) return;
  const { captureOwner = captureSharedChatIdentityOwner } = options;
  let owner: string;
  try {
    owner = captureOwner();
  } catch (error) {
    if (hasErrorCode(error, 'IDENTITY_UNVERIFIED')) return;
    throw error;
  }
  const namespace = getCurrentSessionNamespace();
  const isOurs = (migration: Migration | undefined): migration is Migration =>
    migration?.owner === owner && migration.namespace === namespace;
  const known = latest.get(database);
  if (!isOurs(known) || known.signal.aborted) {
    // Its failure is logged, and the next start tries again.
    void migrateLegacySharedUnread(new AbortController().signal, options, database).catch(() => {});
  }
  for (let waited = latest.get(database); isOurs(waited);) {
    await waited.done.catch(() => {});
    if (captureOwner() !== owner || getCurrentSessionNamespace() !== namespace) {
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    }
    const newest = latest.get(database);
    if (newest === waited) return;
    waited = newest;
  }
}

/** Advances the tasks that were marked as read in the shared data but still count as unread. */
async function mergeSharedReads(
  { $client }: AppDatabase,
  namespace: string,
  signal: AbortSignal,
): Promise<number> {
  signal.throwIfAborted();
  const { changes } = $client
    .prepare(
      `UPDATE desktop_unread_state AS projection SET value = json_set(projection.value,
         '$.taskReadThrough', local.value ->> 'taskReadThrough',
         '$.revision', (projection.value ->> 'revision') + 1)
       FROM desktop_unread_state AS local JOIN chats ON chats.id = local.chat_id
       WHERE projection.key = 'projection' AND local.key = 'local-read'
         AND local.chat_id = projection.chat_id
         AND chats.identity_key IS NULL AND chats.session_namespace = $namespace
         AND local.value ->> 'eventStreamId' = projection.value ->> 'eventStreamId'
         AND local.value ->> 'taskReadThrough' > projection.value ->> 'taskReadThrough'`,
    )
    .run({ namespace });
  return changes;
}
