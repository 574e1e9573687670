import { randomUUID } from 'node:crypto';
import {
  getDatabase,
  isDatabaseOpen,
  prepared,
  writeTransaction,
} from '#main/lib/data/db/database.ts';
import { type MetadataObserver, observeMetadataWrites } from '#main/lib/data/db/metadata-write.ts';
import { readStoredSetting } from '#main/lib/data/settings/settings.ts';
import {
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
} from '#main/lib/data/sidebar/layout-documents.ts';
import { getAllPinnedTaskIds } from '#main/lib/data/sidebar/layout-orders.ts';
import {
  readSidebarPinnedSessionIds,
  sidebarSyncSettingKey,
} from '#main/lib/data/sidebar/sync-settings.ts';
import {
  readChatLifecyclePage,
  readChatPresence,
  readChatPresences,
} from '#main/lib/data/sync/chat-presence.ts';
import type { Presence } from '#main/lib/data/sync/presence.ts';
import {
  readLocalProjectPage,
  readLocalProjectPresence,
  readLocalProjectPresences,
} from '#main/lib/data/sync/project-presence.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { toPublicProjectId } from '../mobile-remote/project-ids.ts';
import { idsOf, readChatIds } from './changed-ids.ts';
import type { MetadataSnapshot } from './metadata-reports.ts';
import { type MetadataScope, metadataScopeKey } from './metadata-scope.ts';
import {
  type Chat,
  type LocalProject,
  mapPresences,
  toChatSnapshot,
  toProjectSnapshot,
} from './metadata-snapshots.ts';
import type { MetadataEntityType } from './schema.ts';

export interface MetadataRepositoryOptions {
  scope: MetadataScope;
  now?: () => number;
  /** Called in the transaction that has recorded a change. */
  onQueued?: () => void;
  /** Called if a change could not be recorded. The change itself is made all the same. */
  onCaptureFailed?: (error: unknown) => void;
}

/** The last recorded state of an entry. */
interface KnownEntry {
  localId: string;
  mappingId: number;
  /** JSON, or null if the entry has an id for other devices but was never recorded. */
  snapshot: string | null;
}

const sliceSize = 128;
/** No version could follow one of the last year that a timestamp can name. */
const maxSeenMs = Date.UTC(9000, 0);
const issueRetryMs = 30_000;

/**
 * Records the changes of the user's tasks and projects, in the transaction of each change. Every change of what other
 * devices see gives an entry a new revision with a higher version.
 */
export abstract class MetadataCapture {
  readonly scope: MetadataScope;
  readonly scopeKey: string;
  protected readonly now: () => number;
  readonly #onQueued: () => void;
  readonly #onCaptureFailed: (error: unknown) => void;

  constructor(options: MetadataRepositoryOptions) {
    const { scope, now = Date.now, onQueued = () => {}, onCaptureFailed = () => {} } = options;
    this.scope = scope;
    this.scopeKey = metadataScopeKey(scope);
    this.now = now;
    this.#onQueued = onQueued;
    this.#onCaptureFailed = onCaptureFailed;
  }

  /** Records changes until disposed. What changes in between is found by `recheckScope`. */
  startCapture(): Dispose {
    const database = getDatabase();
    setCapture(true);
    const stop = observeMetadataWrites(database, this.#observe);
    return () => {
      stop();
      if (isDatabaseOpen()) setCapture(false);
    };
  }

  /** Returns the id under which other devices know the task. */
  ensureSessionIdentity(chatId: string): string {
    return this.#ensureIdentity('session', chatId, 'METADATA_SESSION_NOT_FOUND');
  }

  /** Returns the id under which other devices know the project. */
  ensureProjectIdentity(localProjectId: string): string {
    return this.#ensureIdentity('session_project', localProjectId, 'METADATA_PROJECT_NOT_FOUND');
  }

  /** Begins to look for changes that were made while none were recorded. */
  recheckScope(): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_bootstrap
       SET status = 'projects', project_cursor = '', session_cursor = '', audit_cursor = '',
         ownership_revision = ownership_revision + 1
       WHERE scope_key = $scopeKey`,
    ).run({ scopeKey: this.scopeKey });
  }

  /** Records the next entries that are to be checked. Returns false once all are. */
  capturePage(limit = 100): boolean {
    return writeTransaction(() => {
      const progress = prepared<{ status: string; projectCursor: string; sessionCursor: string }>(
        `SELECT status, project_cursor AS projectCursor, session_cursor AS sessionCursor
         FROM desktop_metadata_v2_sync_bootstrap WHERE scope_key = $scopeKey`,
      ).get({ scopeKey: this.scopeKey });
      if (progress?.status === 'projects') {
        const after = progress.projectCursor;
        const page = readLocalProjectPage(this.scope, { after, limit });
        this.#capturePage('session_project', after, page);
        this.#advance(page.next === null ? 'sessions' : 'projects', 'project_cursor', page.next);
        return true;
      }
      if (progress?.status !== 'sessions') return false;
      const after = progress.sessionCursor;
      const page = readChatLifecyclePage(this.scope, { after, limit });
      this.#capturePage('session', after, page);
      if (page.next === null) this.#finishScan();
      else this.#advance('sessions', 'session_cursor', page.next);
      return page.next !== null;
    });
  }

  /** Records the present state of the entries. One that has left the scope is recorded as deleted. */
  capture(type: MetadataEntityType, ids: readonly string[]): void {
    for (let start = 0; start < ids.length; start += sliceSize) {
      const slice = ids.slice(start, start + sliceSize);
      writeTransaction(() => this.#captureSlice(type, slice));
    }
  }

  /** Tries again to record the entries that could not be reported. */
  retryIssues(): void {
    const due = prepared<{ type: MetadataEntityType; id: string }>(
      `SELECT entity_type AS type, local_entity_id AS id FROM desktop_metadata_v2_sync_issue
       WHERE scope_key = $scopeKey AND status = 'pending' AND next_attempt_at <= $now`,
    ).all({ scopeKey: this.scopeKey, now: this.now() });
    for (const { type, id } of due) this.capture(type, [id]);
  }

  /** Queues a report for each unconfirmed revision of the entries. Earlier ones that were not sent are dropped. */
  protected enqueue(mappingIds: readonly number[]): void {
    if (mappingIds.length === 0 || !isCaptureEnabled()) return;
    const parameters = { mappingIds: JSON.stringify(mappingIds) };
    prepared(
      `DELETE FROM desktop_metadata_v2_sync_operation
       WHERE mapping_id IN (SELECT value FROM json_each($mappingIds)) AND status <> 'sending'`,
    ).run(parameters);
    prepared(
      `INSERT OR IGNORE INTO desktop_metadata_v2_sync_operation
         (operation_id, scope_key, mapping_id, revision, snapshot, report_ms, status)
       SELECT lower(hex(randomblob(16))), scope_key, mapping_id, local_revision, snapshot, last_report_ms,
         'pending'
       FROM json_each($mappingIds) CROSS JOIN desktop_metadata_v2_sync_object ON mapping_id = value
       JOIN desktop_metadata_v2_entity_mapping USING (mapping_id)
       WHERE local_revision > confirmed_revision`,
    ).run(parameters);
    this.#onQueued();
  }

  protected findEntries(type: MetadataEntityType, localIds: readonly string[]): KnownEntry[] {
    return prepared<KnownEntry>(
      `SELECT local_entity_id AS localId, mapping_id AS mappingId, snapshot
       FROM json_each($localIds) CROSS JOIN desktop_metadata_v2_entity_mapping
         ON scope_key = $scopeKey AND entity_type = $type AND local_entity_id = value
       LEFT JOIN desktop_metadata_v2_sync_object USING (mapping_id)`,
    ).all({ scopeKey: this.scopeKey, type, localIds: JSON.stringify(localIds) });
  }

  /** Returns the mapping of an id that other devices know. Creates it, or leads it to another entry. */
  protected putMapping(type: MetadataEntityType, uploadId: string, localId: string): number {
    return prepared<{ mappingId: number }>(
      `INSERT INTO desktop_metadata_v2_entity_mapping
         (scope_key, entity_type, local_entity_id, upload_entity_id)
       VALUES ($scopeKey, $type, $localId, $uploadId)
       ON CONFLICT (scope_key, entity_type, upload_entity_id) DO UPDATE SET local_entity_id = $localId
       RETURNING mapping_id AS mappingId`,
    ).get({ scopeKey: this.scopeKey, type, localId, uploadId })!.mappingId;
  }

  /** Gives the entry a new revision, with a version above all that were seen. */
  protected writeRevision(mappingId: number, snapshot: string, seenMs = 0): void {
    prepared(
      `INSERT INTO desktop_metadata_v2_sync_object
         (mapping_id, local_revision, content_revision, last_report_ms, snapshot)
       VALUES ($mappingId, 1, 1, max($now, $seenMs + 1), $snapshot)
       ON CONFLICT (mapping_id) DO UPDATE SET
         local_revision = local_revision + 1,
         content_revision = iif(snapshot = $snapshot, content_revision, local_revision + 1),
         last_report_ms = max(last_report_ms + 1, $seenMs + 1, $now),
         snapshot = $snapshot`,
    ).run({ mappingId, snapshot, seenMs: seenMs < maxSeenMs ? seenMs : 0, now: this.now() });
  }

  readonly #observe: MetadataObserver = (...change) => {
    try {
      // Nothing is recorded by halves.
      writeTransaction(() => this.#captureChange(...change));
    } catch (error) {
      this.#onCaptureFailed(error);
    }
  };

  #captureChange(...[table, rows, before]: Parameters<MetadataObserver>): void {
    if (table === 'chats') this.capture('session', idsOf(rows, 'id'));
    else if (table === 'subChats')
      this.capture('session', readChatIds(rows).concat(idsOf(before, 'chatId')));
    else if (table === 'localProjects') this.capture('session_project', idsOf(rows, 'id'));
    else if (table === 'appSettings') for (const row of rows) this.#capturePins(row);
  }

  #capturePins({ key, previousValue, value }: Record<string, unknown>): void {
    const listChanged = (readPins: (document: unknown) => Iterable<string>): string[] => {
      const [before, after] = [previousValue, value].map(
        (text) => new Set(readPins(parseJson(String(text)))),
      );
      return [...before!, ...after!].filter((id) => before!.has(id) !== after!.has(id));
    };
    if (key === sidebarSyncSettingKey(this.scope, 'sidebarTaskLayout')) {
      const readPins = (layout: unknown) => getAllPinnedTaskIds(normalizeSidebarTaskLayout(layout));
      this.capture('session', listChanged(readPins));
    } else if (key === sidebarSyncSettingKey(this.scope, 'sidebarProjectOrder')) {
      const readPins = (order: unknown) =>
        normalizeLocalProjectOrderSetting(order).pinnedProjectIds;
      this.capture('session_project', listChanged(readPins));
    }
  }

  #captureSlice(type: MetadataEntityType, ids: readonly string[]): void {
    const known = new Map(this.findEntries(type, ids).map((entry) => [entry.localId, entry]));
    const snapshots = type === 'session' ? this.#readChats(ids) : this.#readProjects(ids);
    const changed: number[] = [];
    for (const [id, current] of snapshots) {
      const entry = known.get(id);
      // An entry that was never reported needs no report of its end.
      if (current.action === 'delete' && !entry?.snapshot) continue;
      const snapshot = JSON.stringify(current);
      if (snapshot === entry?.snapshot) continue;
      const mappingId = entry?.mappingId ?? this.putMapping(type, toPublicId(type, id), id);
      this.writeRevision(mappingId, snapshot);
      changed.push(mappingId);
    }
    this.enqueue(changed);
  }

  #readChats(ids: readonly string[]): Map<string, MetadataSnapshot> {
    const pinned = readSidebarPinnedSessionIds(this.scope, ids);
    return mapPresences(readChatPresences(this.scope, ids), (chat) =>
      toChatSnapshot(chat, pinned.has(chat.id)),
    );
  }

  #readProjects(ids: readonly string[]): Map<string, MetadataSnapshot> {
    const order = readStoredSetting(sidebarSyncSettingKey(this.scope, 'sidebarProjectOrder'));
    const { pinnedProjectIds } = normalizeLocalProjectOrderSetting(order);
    const snapshots = mapPresences(readLocalProjectPresences(this.scope, ids), (project) => {
      try {
        return toProjectSnapshot(project, pinnedProjectIds.includes(project.id));
      } catch (error) {
        if (!hasErrorCode(error, 'METADATA_INVALID_ROOT_PATHS')) throw error;
        return undefined;
      }
    });
    for (const id of ids)
      if (snapshots.has(id)) this.#resolveIssue(id);
      else this.#recordIssue(id);
    return snapshots;
  }

  #recordIssue(id: string): void {
    prepared(
      `INSERT INTO desktop_metadata_v2_sync_issue
       VALUES ($issueId, $scopeKey, 'session_project', $id, 'METADATA_INVALID_ROOT_PATHS', $next, 'pending')
       ON CONFLICT (scope_key, entity_type, local_entity_id)
       DO UPDATE SET next_attempt_at = $next, status = 'pending'`,
    ).run({ issueId: randomUUID(), scopeKey: this.scopeKey, id, next: this.now() + issueRetryMs });
  }

  #resolveIssue(id: string): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_issue SET status = 'resolved'
       WHERE scope_key = $scopeKey AND entity_type = 'session_project' AND local_entity_id = $id`,
    ).run({ scopeKey: this.scopeKey, id });
  }

  #ensureIdentity(
    type: MetadataEntityType,
    id: string,
    notFound: 'METADATA_SESSION_NOT_FOUND' | 'METADATA_PROJECT_NOT_FOUND',
  ): string {
    return writeTransaction(() => {
      const isRegistered = prepared(
        `SELECT 1 FROM desktop_metadata_v2_sync_bootstrap
         WHERE scope_key = $scopeKey AND isolated = $isolated`,
      ).get({ scopeKey: this.scopeKey, isolated: Number(this.scope.isolated) });
      if (!isRegistered) throw new CodedError('METADATA_SCOPE_NOT_REGISTERED');
      const presence: Presence<Chat | LocalProject> =
        type === 'session'
          ? readChatPresence(this.scope, id)
          : readLocalProjectPresence(this.scope, id);
      if (presence.kind !== 'visible' || presence.row.deletedAt) throw new CodedError(notFound);
      if (isCaptureEnabled()) this.capture(type, [id]);
      else if (this.findEntries(type, [id]).length === 0)
        this.putMapping(type, toPublicId(type, id), id);
      return toPublicId(type, id);
    });
  }

  #advance(
    status: 'projects' | 'sessions' | 'uploading',
    cursor: 'project_cursor' | 'session_cursor',
    next: string | null,
  ): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_bootstrap SET status = $status, ${cursor} = $next
       WHERE scope_key = $scopeKey`,
    ).run({ scopeKey: this.scopeKey, status, next: next ?? '' });
  }

  /** Also records the entries between the two cursors that are no longer part of the scope. */
  #capturePage(
    type: MetadataEntityType,
    after: string,
    { rows, next }: { rows: readonly { id: string }[]; next: string | null },
  ): void {
    const recorded = prepared<{ id: string }>(
      `SELECT local_entity_id AS id FROM desktop_metadata_v2_entity_mapping
       JOIN desktop_metadata_v2_sync_object USING (mapping_id)
       WHERE scope_key = $scopeKey AND entity_type = $type AND local_entity_id > $after
         AND ($next IS NULL OR local_entity_id <= $next) AND snapshot ->> 'action' = 'upsert'`,
    ).all({ scopeKey: this.scopeKey, type, after, next });
    this.capture(type, [...new Set([...rows, ...recorded].map(idOf))]);
  }

  #finishScan(): void {
    const { scopeKey } = this;
    // The first scan decides what the first upload consists of.
    prepared(
      `UPDATE desktop_metadata_v2_sync_object SET initialization_target_revision = local_revision
       WHERE mapping_id IN (SELECT mapping_id FROM desktop_metadata_v2_entity_mapping
         WHERE scope_key = $scopeKey)
       AND (SELECT target_watermark FROM desktop_metadata_v2_sync_bootstrap
         WHERE scope_key = $scopeKey) IS NULL`,
    ).run({ scopeKey });
    prepared(
      `UPDATE desktop_metadata_v2_sync_bootstrap SET status = 'uploading', session_cursor = '',
         target_watermark = coalesce(target_watermark, $now),
         reconciled_ownership_revision = ownership_revision
       WHERE scope_key = $scopeKey`,
    ).run({ scopeKey, now: this.now() });
  }
}

export function isCaptureEnabled(): boolean {
  const query = 'SELECT 1 FROM desktop_metadata_v2_sync_capture_state WHERE id = 1 AND enabled = 1';
  return prepared(query).get({}) !== undefined;
}

function setCapture(isEnabled: boolean): void {
  prepared(
    `INSERT INTO desktop_metadata_v2_sync_capture_state VALUES (1, $enabled)
     ON CONFLICT (id) DO UPDATE SET enabled = $enabled`,
  ).run({ enabled: Number(isEnabled) });
}

/** The ids do not depend on the database, so that one restored from a backup does not share its entries twice. */
function toPublicId(type: MetadataEntityType, localId: string): string {
  return type === 'session' ? localId : toPublicProjectId(localId);
}

const idOf = ({ id }: { id: string }): string => id;
