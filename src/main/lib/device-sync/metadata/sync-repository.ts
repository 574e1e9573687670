import { randomUUID } from 'node:crypto';
import { prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import {
  type DirectoryRow,
  idOfReport,
  type ReportItem,
  toMicroseconds,
} from '#shared/device-sync/metadata-api.ts';
import { CodedError } from '#shared/errors.ts';
import { isCaptureEnabled, MetadataCapture } from './metadata-capture.ts';
import { deletedSnapshot } from './metadata-snapshots.ts';
import {
  hasSameContent,
  type MetadataSnapshot,
  type ReportOutcome,
  toReconciliationItem,
  toReportItem,
} from './metadata-reports.ts';
import type { MetadataEntityType } from './schema.ts';

interface Operation {
  operationId: string;
  mappingId: number;
  revision: number;
  item: ReportItem;
}

/** Reports that are sent in one request. */
export interface ReportBatch {
  batchId: number;
  operations: Operation[];
}

interface QueuedOperation extends Omit<Operation, 'item'> {
  entityType: MetadataEntityType;
  uploadId: string;
  reportMs: number;
  snapshot: string;
  requestPayload: string | null;
  attempts: number;
}

interface RecordedEntry {
  mappingId: number;
  uploadId: string;
  snapshot: string;
  localRevision: number;
  confirmedRevision: number;
}

const retryBackoff = { firstMs: 2000, maxMs: 5 * 60_000 };
const maxListedIds = 1000;
/** The failure that a new sign-in ends. */
const authorizationRequired = 'METADATA_AUTHORIZATION_REQUIRED';

/**
 * Keeps what the directory is to know of this computer's tasks and projects, and the reports about them. Only this computer
 * writes its entries, so its own state always wins: a newer version in the directory only raises the next one.
 */
export class DesktopMetadataSyncRepository extends MetadataCapture {
  /** Registers the scope. Reports that were on their way when the application ended are sent again, unchanged. */
  register(): void {
    const { scope, scopeKey } = this;
    writeTransaction(() => {
      prepared(
        `INSERT INTO desktop_metadata_v2_sync_bootstrap (scope_key, user_id, org_id, identity_key, device_id,
           source_instance_id, namespace, isolated, status)
         VALUES ($scopeKey, $userId, $orgId, $identityKey, $deviceId, $sourceInstanceId, $namespace, $isolated,
           'projects')
         ON CONFLICT (scope_key) DO UPDATE SET isolated = $isolated`,
      ).run({
        scopeKey,
        userId: scope.userId,
        orgId: scope.orgId,
        identityKey: scope.identityKey,
        deviceId: scope.deviceId,
        sourceInstanceId: this.resolveSourceInstanceId(),
        namespace: scope.namespace,
        isolated: Number(scope.isolated),
      });
      prepared(
        `UPDATE desktop_metadata_v2_sync_operation SET status = 'retry_wait', next_attempt_at = 0
         WHERE scope_key = $scopeKey AND status = 'sending'`,
      ).run({ scopeKey });
      this.resumeBatches([authorizationRequired]);
      prepared(
        `DELETE FROM desktop_metadata_v2_sync_batch WHERE scope_key = $scopeKey AND status <> 'paused'`,
      ).run({ scopeKey });
    });
  }

  /** Returns the id of this installation, which stays the same for all scopes of the computer. */
  resolveSourceInstanceId(): string {
    const { deviceId } = this.scope;
    if (deviceId === '' || deviceId !== deviceId.trim())
      throw new CodedError('METADATA_DEVICE_INVALID');
    const known = prepared<{ id: string }>(
      `SELECT DISTINCT source_instance_id AS id FROM desktop_metadata_v2_sync_bootstrap
       WHERE device_id = $deviceId LIMIT 2`,
    ).all({ deviceId });
    if (known.length > 1) throw new CodedError('METADATA_SOURCE_AMBIGUOUS');
    return known[0]?.id ?? randomUUID();
  }

  /** Begins to look for changes that were made while none were recorded, and tries refused reports again. */
  override recheckScope(): void {
    super.recheckScope();
    this.retryFailedLocalTasks();
  }

  /** Takes the next reports that are due. The caller settles them before it claims others. */
  claim(limit: number): ReportBatch | undefined {
    if (!isCaptureEnabled()) return undefined;
    const { scopeKey } = this;
    return writeTransaction(() => {
      const due = prepared<QueuedOperation>(
        `SELECT operation_id AS operationId, mapping_id AS mappingId, revision, snapshot, report_ms AS reportMs,
           request_payload AS requestPayload, entity_type AS entityType, upload_entity_id AS uploadId
         FROM desktop_metadata_v2_sync_operation AS operation
         JOIN desktop_metadata_v2_entity_mapping USING (mapping_id)
         WHERE operation.scope_key = $scopeKey AND status IN ('pending', 'retry_wait', 'unknown')
           AND next_attempt_at <= $now
         ORDER BY operation.rowid LIMIT $limit`,
      ).all({ scopeKey, now: this.now(), limit });
      if (due.length === 0) return undefined;
      const batchId = Number(
        prepared(
          `INSERT INTO desktop_metadata_v2_sync_batch (scope_key, status) VALUES ($scopeKey, 'sending')`,
        ).run({ scopeKey }).lastInsertRowid,
      );
      const operations = due.map((queued) => {
        const { operationId, mappingId, revision, requestPayload } = queued;
        const snapshot = JSON.parse(queued.snapshot) as MetadataSnapshot;
        const item = requestPayload
          ? (JSON.parse(requestPayload) as ReportItem)
          : toReportItem(this.scope, { ...queued, snapshot });
        prepared(
          `UPDATE desktop_metadata_v2_sync_operation SET status = 'sending', batch_id = $batchId,
             attempts = attempts + 1, request_payload = $payload WHERE operation_id = $operationId`,
        ).run({ operationId, batchId, payload: JSON.stringify(item) });
        return { operationId, mappingId, revision, item };
      });
      return { batchId, operations };
    });
  }

  /** Stores what has become of the reports, in the order of the batch. */
  settle({ batchId, operations }: ReportBatch, outcomes: readonly ReportOutcome[]): void {
    writeTransaction(() => {
      const isPaused =
        outcomes.length > 0 &&
        outcomes.every(
          (outcome) => outcome.kind === 'blocked' && outcome.code === authorizationRequired,
        );
      prepared(
        isPaused
          ? `UPDATE desktop_metadata_v2_sync_batch SET status = 'paused' WHERE batch_id = $batchId`
          : 'DELETE FROM desktop_metadata_v2_sync_batch WHERE batch_id = $batchId',
      ).run({ batchId });
      const raised: number[] = [];
      const ignoredAgain: number[] = [];
      for (const [index, operation] of operations.entries()) {
        const outcome = outcomes[index] ?? { kind: 'unknown' };
        if (outcome.kind === 'confirmed') this.#confirm(operation);
        else if (outcome.kind !== 'ignored') this.#postpone(operation, outcome);
        else {
          if (this.#wasIgnored(operation)) ignoredAgain.push(operation.mappingId);
          if (this.#raise(operation, outcome.heldMs)) raised.push(operation.mappingId);
        }
      }
      this.enqueue(raised);
      this.#delayIgnored(ignoredAgain);
      this.#completeInitialization();
    });
  }

  /** Returns when there is something to do next, or undefined if everything is settled. */
  nextDueAt(): number | undefined {
    const next = prepared<{ at: number | null }>(
      `SELECT min(at) AS at FROM (
         SELECT min(next_attempt_at) AS at FROM desktop_metadata_v2_sync_operation
         WHERE scope_key = $scopeKey AND status IN ('pending', 'retry_wait', 'unknown')
         UNION ALL
         SELECT min(next_attempt_at) FROM desktop_metadata_v2_sync_issue
         WHERE scope_key = $scopeKey AND status = 'pending')`,
    ).get({ scopeKey: this.scopeKey });
    return next?.at ?? undefined;
  }

  /** Makes everything due that waits for its next attempt or was paused. */
  retryNow(): void {
    this.resumeBatches();
    prepared(
      `UPDATE desktop_metadata_v2_sync_operation SET next_attempt_at = 0
       WHERE scope_key = $scopeKey AND status IN ('retry_wait', 'unknown')`,
    ).run({ scopeKey: this.scopeKey });
  }

  /** Returns whether the directory is to be compared with the entries of this computer. */
  isAuditDue(): boolean {
    const query = `SELECT 1 FROM desktop_metadata_v2_sync_bootstrap
      WHERE scope_key = $scopeKey AND audit_cursor IS NOT NULL`;
    return prepared(query).get({ scopeKey: this.scopeKey }) !== undefined;
  }

  finishAudit(): void {
    prepared(
      'UPDATE desktop_metadata_v2_sync_bootstrap SET audit_cursor = NULL WHERE scope_key = $scopeKey',
    ).run({ scopeKey: this.scopeKey });
  }

  /**
   * Compares what the directory holds of this computer with its own state, and reports again what differs. Returns how many
   * entries do. Call it only after a complete check of the scope and while no report is on its way.
   */
  reconcile(type: MetadataEntityType, rows: readonly DirectoryRow[]): number {
    return writeTransaction(() => {
      const held = new Map(rows.map((row) => [row.id, toReconciliationItem(this.scope, row)]));
      const known = this.#findRecorded(type, [...held.keys()]);
      const differing = known.filter((entry) => {
        if (entry.localRevision > entry.confirmedRevision) return false;
        const item = held.get(entry.uploadId)!;
        const snapshot = JSON.parse(entry.snapshot) as MetadataSnapshot;
        const own = toReportItem(this.scope, { ...entry, entityType: type, reportMs: 0, snapshot });
        if (!hasSameContent(own, item)) return true;
        this.#noteInDirectory(entry.mappingId);
        return false;
      });
      for (const { mappingId, snapshot, uploadId } of differing)
        this.writeRevision(mappingId, snapshot, versionOf(held.get(uploadId)!));
      this.enqueue(differing.map(({ mappingId }) => mappingId));
      for (const { uploadId } of known) held.delete(uploadId);
      this.#deleteForgotten(type, [...held.values()]);
      return differing.length + held.size;
    });
  }

  /** Reports the entries again that are missing among all that the directory holds. Returns how many are. */
  reconcileMissing(type: MetadataEntityType, heldIds: readonly string[]): number {
    return writeTransaction(() => {
      const missing = prepared<{ mappingId: number; snapshot: string }>(
        `SELECT mapping_id AS mappingId, snapshot FROM desktop_metadata_v2_entity_mapping
         JOIN desktop_metadata_v2_sync_object USING (mapping_id)
         WHERE scope_key = $scopeKey AND entity_type = $type AND snapshot ->> 'action' = 'upsert'
           AND local_revision = confirmed_revision
           AND upload_entity_id NOT IN (SELECT value FROM json_each($heldIds))`,
      ).all({ scopeKey: this.scopeKey, type, heldIds: JSON.stringify(heldIds) });
      for (const { mappingId, snapshot } of missing) this.writeRevision(mappingId, snapshot);
      this.enqueue(missing.map(({ mappingId }) => mappingId));
      return missing.length;
    });
  }

  /** Notes that the directory lists an entry of this computer. Returns false if it shows another state than ours. */
  acceptDirectoryEntity(row: DirectoryRow): boolean {
    if (!isCaptureEnabled() || row.device_id !== this.scope.deviceId) return false;
    const [entry] = this.#findRecorded(row.type, [row.id]);
    if (!entry || entry.localRevision > entry.confirmedRevision) return false;
    this.#noteInDirectory(entry.mappingId);
    return true;
  }

  /** Returns whether the directory may not have all that was reported. */
  hasUnsettledReports(): boolean {
    return (
      prepared(
        `SELECT 1 FROM desktop_metadata_v2_sync_operation AS operation
         LEFT JOIN desktop_metadata_v2_sync_batch AS batch USING (batch_id)
         WHERE operation.scope_key = $scopeKey AND (operation.status IN ('sending', 'unknown')
           OR batch.status IS NOT NULL
           OR (operation.status = 'retry_wait' AND request_payload IS NOT NULL)) LIMIT 1`,
      ).get({ scopeKey: this.scopeKey }) !== undefined
    );
  }

  /** Returns the ids of the entries whose reports were refused. */
  blockedReportIds(): string[] {
    return prepared<{ id: string }>(
      `SELECT DISTINCT upload_entity_id AS id FROM desktop_metadata_v2_sync_operation AS operation
       JOIN desktop_metadata_v2_entity_mapping USING (mapping_id)
       WHERE operation.scope_key = $scopeKey AND status = 'blocked'`,
    )
      .all({ scopeKey: this.scopeKey })
      .map(({ id }) => id);
  }

  /** Returns the tasks whose latest state was refused, most recently changed first. */
  failedLocalTasks(): { id: string; errorCode: string }[] {
    const { identityKey, namespace } = this.scope;
    return prepared<{ id: string; errorCode: string }>(
      `SELECT chats.id, coalesce(error_code, 'METADATA_SYNC_UNAVAILABLE') AS errorCode
       FROM desktop_metadata_v2_sync_operation AS operation
       JOIN desktop_metadata_v2_entity_mapping AS mapping USING (mapping_id)
       JOIN desktop_metadata_v2_sync_object USING (mapping_id)
       JOIN chats ON chats.id = local_entity_id
       WHERE operation.scope_key = $scopeKey AND entity_type = 'session' AND operation.status = 'blocked'
         AND revision = local_revision AND deleted_at IS NULL AND archived_at IS NULL
         AND session_namespace = $namespace AND identity_key = $identityKey
       ORDER BY chats.updated_at DESC, chats.id`,
    ).all({ scopeKey: this.scopeKey, namespace, identityKey });
  }

  /** Sends the refused reports of tasks again that the directory has surely not taken. */
  retryFailedLocalTasks(): void {
    if (!isCaptureEnabled()) return;
    prepared(
      `UPDATE desktop_metadata_v2_sync_operation AS operation SET status = 'pending', attempts = 0,
         next_attempt_at = 0, error_code = NULL, batch_id = NULL
       WHERE scope_key = $scopeKey AND status = 'blocked' AND replacement_safe = 1
         AND EXISTS (SELECT 1 FROM desktop_metadata_v2_entity_mapping
           JOIN desktop_metadata_v2_sync_object USING (mapping_id)
           WHERE mapping_id = operation.mapping_id AND entity_type = 'session'
             AND local_revision = operation.revision)`,
    ).run({ scopeKey: this.scopeKey });
  }

  /** Resumes the requests that were paused. With codes, only those of which every report has failed with one of them. */
  resumeBatches(codes?: readonly string[]): void {
    const { scopeKey } = this;
    writeTransaction(() => {
      const batches = prepared<{ batchId: number }>(
        `SELECT batch_id AS batchId FROM desktop_metadata_v2_sync_batch AS batch
         WHERE scope_key = $scopeKey AND status = 'paused' AND ($codes IS NULL OR (
           EXISTS (SELECT 1 FROM desktop_metadata_v2_sync_operation WHERE batch_id = batch.batch_id)
           AND NOT EXISTS (SELECT 1 FROM desktop_metadata_v2_sync_operation WHERE batch_id = batch.batch_id
             AND (error_code IS NULL OR error_code NOT IN (SELECT value FROM json_each($codes))))))`,
      ).all({ scopeKey, codes: codes ? JSON.stringify(codes) : null });
      for (const { batchId } of batches) {
        prepared(
          `UPDATE desktop_metadata_v2_sync_operation SET status = 'retry_wait', attempts = 0,
             next_attempt_at = 0, error_code = NULL WHERE batch_id = $batchId`,
        ).run({ batchId });
        prepared(
          `UPDATE desktop_metadata_v2_sync_batch SET status = 'retry' WHERE batch_id = $batchId`,
        ).run({ batchId });
      }
    });
  }

  /** Returns the entries that the directory does not show yet, latest first. */
  pendingDirectoryLocalIds(all = true): string[] {
    return this.#listOverlay(
      `(directory_revision = 0 OR server_ahead_ms IS NOT NULL) AND ($all = 1 OR server_ahead_ms IS NOT NULL
         OR initialization_target_revision IS NULL OR confirmed_revision < initialization_target_revision)`,
      { all: Number(all) },
    );
  }

  /** Returns the entries that have changed since the first upload and that the directory shows differently. */
  incrementalDirectoryLocalIds(): string[] {
    return this.#listOverlay(
      `(initialization_target_revision IS NULL OR content_revision > initialization_target_revision)
       AND (directory_revision < content_revision OR server_ahead_ms IS NOT NULL)`,
      {},
    );
  }

  /** Returns the id under which a task may be pinned in the shared order, or undefined if the directory has none. */
  sharedSessionPinId(chatId: string): string | undefined {
    const [entry] = this.#findRecorded('session', [chatId]);
    if (!entry) return undefined;
    const { action, archived } = JSON.parse(entry.snapshot) as MetadataSnapshot;
    if (action === 'delete' || archived) throw new CodedError('METADATA_ITEM_UNAVAILABLE');
    return entry.confirmedRevision > 0 ? entry.uploadId : undefined;
  }

  /** Returns how many of at most 100 ids are tasks of this computer. */
  countMappedDirectorySessions(publicIds: readonly string[]): number {
    if (publicIds.length > 100) throw new CodedError('METADATA_DIRECTORY_QUERY_INVALID');
    return this.#findRecorded('session', [...new Set(publicIds)]).length;
  }

  /** Returns how far the first upload is. The generation rises when the scope is checked again. */
  initializationProgress(): { phase: string; generation: number } {
    const progress = prepared<{ phase: string; generation: number }>(
      `SELECT status AS phase, ownership_revision AS generation FROM desktop_metadata_v2_sync_bootstrap
       WHERE scope_key = $scopeKey`,
    ).get({ scopeKey: this.scopeKey });
    if (!progress) throw new CodedError('METADATA_SCOPE_NOT_REGISTERED');
    return progress;
  }

  #confirm({ mappingId, revision }: Operation): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_object SET server_ahead_ms = NULL,
         confirmed_revision = max(confirmed_revision, $revision) WHERE mapping_id = $mappingId`,
    ).run({ mappingId, revision });
    this.#drop(mappingId, revision);
  }

  /** Learns the version that the directory holds. Returns whether the entry needs another report. */
  #raise({ mappingId, revision }: Operation, heldMs: number): boolean {
    this.#drop(mappingId, revision);
    const latest = prepared<{ snapshot: string }>(
      `UPDATE desktop_metadata_v2_sync_object SET server_ahead_ms = $heldMs
       WHERE mapping_id = $mappingId AND local_revision = $revision RETURNING snapshot`,
    ).get({ mappingId, revision, heldMs });
    if (latest) this.writeRevision(mappingId, latest.snapshot, heldMs);
    return latest !== undefined;
  }

  /** Lets the reports wait whose entries the directory has ignored before. It would take none of them at the moment. */
  #delayIgnored(mappingIds: readonly number[]): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_operation SET status = 'retry_wait', next_attempt_at = $at
       WHERE status = 'pending' AND mapping_id IN (SELECT value FROM json_each($mappingIds))`,
    ).run({ mappingIds: JSON.stringify(mappingIds), at: this.now() + retryBackoff.maxMs });
  }

  #wasIgnored({ mappingId }: Operation): boolean {
    return (
      prepared(
        `SELECT 1 FROM desktop_metadata_v2_sync_object
         WHERE mapping_id = $mappingId AND server_ahead_ms IS NOT NULL`,
      ).get({ mappingId }) !== undefined
    );
  }

  #postpone(
    { operationId, mappingId, revision }: Operation,
    outcome: Exclude<ReportOutcome, { kind: 'confirmed' | 'ignored' }>,
  ): void {
    const { localRevision } = prepared<{ localRevision: number }>(
      `SELECT local_revision AS localRevision FROM desktop_metadata_v2_sync_object
       WHERE mapping_id = $mappingId`,
    ).get({ mappingId }) ?? { localRevision: revision + 1 };
    // A later report says everything that this one says.
    if (localRevision > revision) return this.#drop(mappingId, revision);
    const { attempts = 1 } =
      prepared<{ attempts: number }>(
        'SELECT attempts FROM desktop_metadata_v2_sync_operation WHERE operation_id = $operationId',
      ).get({ operationId }) ?? {};
    prepared(
      `UPDATE desktop_metadata_v2_sync_operation SET status = $status, error_code = $errorCode,
         next_attempt_at = $nextAttemptAt, replacement_safe = $replacementSafe
       WHERE operation_id = $operationId`,
    ).run({
      operationId,
      status: outcome.kind === 'retry' ? 'retry_wait' : outcome.kind,
      errorCode: 'code' in outcome ? outcome.code : null,
      nextAttemptAt: this.now() + backoffDelay(attempts - 1, retryBackoff),
      replacementSafe: Number('replacement' in outcome && outcome.replacement !== undefined),
    });
  }

  /** Forgets the reports of the entry up to a revision. */
  #drop(mappingId: number, revision: number): void {
    prepared(
      `DELETE FROM desktop_metadata_v2_sync_operation
       WHERE mapping_id = $mappingId AND revision <= $revision`,
    ).run({ mappingId, revision });
  }

  #completeInitialization(): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_bootstrap
       SET status = 'completed', completed_at = coalesce(completed_at, $now)
       WHERE scope_key = $scopeKey AND status = 'uploading' AND NOT EXISTS (
         SELECT 1 FROM desktop_metadata_v2_sync_operation WHERE scope_key = $scopeKey AND status <> 'blocked')`,
    ).run({ scopeKey: this.scopeKey, now: this.now() });
  }

  #noteInDirectory(mappingId: number): void {
    prepared(
      `UPDATE desktop_metadata_v2_sync_object
       SET directory_revision = content_revision, server_ahead_ms = NULL
       WHERE mapping_id = $mappingId AND directory_revision <> content_revision`,
    ).run({ mappingId });
  }

  /** Deletes entries from the directory that the database does not know, as after it was restored from a backup. */
  #deleteForgotten(type: MetadataEntityType, items: readonly ReportItem[]): void {
    const mappingIds = items.map((item) => {
      const id = idOfReport(item);
      const mappingId = this.putMapping(type, id, id);
      this.writeRevision(mappingId, JSON.stringify(deletedSnapshot), versionOf(item));
      return mappingId;
    });
    this.enqueue(mappingIds);
  }

  #findRecorded(type: MetadataEntityType, uploadIds: readonly string[]): RecordedEntry[] {
    return prepared<RecordedEntry>(
      `SELECT mapping_id AS mappingId, upload_entity_id AS uploadId, snapshot,
         local_revision AS localRevision, confirmed_revision AS confirmedRevision
       FROM json_each($uploadIds) CROSS JOIN desktop_metadata_v2_entity_mapping
         ON scope_key = $scopeKey AND entity_type = $type AND upload_entity_id = value
       JOIN desktop_metadata_v2_sync_object USING (mapping_id)`,
    ).all({ scopeKey: this.scopeKey, type, uploadIds: JSON.stringify(uploadIds) });
  }

  #listOverlay(condition: string, parameters: Record<string, number>): string[] {
    return prepared<{ id: string }>(
      `SELECT local_entity_id AS id FROM desktop_metadata_v2_entity_mapping
       JOIN desktop_metadata_v2_sync_object USING (mapping_id)
       WHERE scope_key = $scopeKey AND snapshot ->> 'action' = 'upsert'
         AND coalesce(snapshot ->> 'archived', 0) = 0 AND ${condition}
       ORDER BY last_report_ms DESC LIMIT ${maxListedIds + 1}`,
    )
      .all({ scopeKey: this.scopeKey, ...parameters })
      .map(({ id }) => id);
  }
}

function versionOf({ updated_at }: ReportItem): number {
  return Math.ceil((toMicroseconds(updated_at) ?? 0) / 1000);
}
