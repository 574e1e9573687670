import type Database from 'better-sqlite3';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { RecordQuery, RiskLevel } from '#shared/security/security-center.ts';
import { getSecurityCenterDatabase } from './security-database.ts';
import type { SecurityEvent } from './security-events.ts';

interface ApprovalRecord {
  toolUseId: string;
  subChatId: string;
  toolName: string;
  category: string;
  summary: string;
  decision: 'allow' | 'deny';
  approvalMethod: 'user' | 'automatic';
  decisionSurface?: string;
}

interface ProtectionRecord {
  eventKey: string;
  subChatId: string;
  category?: 'local_file' | 'sensitive_data';
  source: 'chat_send' | 'tool_result' | 'shell' | 'safe_delete';
  outcome: 'blocked' | 'protected' | 'trashed';
  eventDetails: string;
}

type WithEvent<Record> = Record & { securityEvent: SecurityEvent };
type Listed<Record> = Required<Record> & { id: number; createdAt: number; riskLevel: RiskLevel };

const log = createCategoryLogger('SecurityCenter');

/** Identities may share the database, so each sees only its own records. */
const visibleProtectionRecord = 'identity_key = $identityKey';

/** Writes the event inside the caller's transaction. An assessment that a review has completed stays. */
export function saveSecurityEvent(
  database: Database.Database,
  { assessment, ...event }: SecurityEvent,
): void {
  if (!event.id || !event.operationFingerprint)
    throw new Error('Security event context is required');
  const stored = database
    .prepare('SELECT operation_fingerprint FROM security_events WHERE id = ?')
    .pluck()
    .get(event.id);
  if (stored !== undefined && stored !== event.operationFingerprint)
    throw new Error('Security event operation mismatch');
  const absent = { turnId: null, modelRiskLevel: null, modelReviewId: null };
  database
    .prepare(
      `INSERT INTO security_events VALUES ($id, $subChatId, $turnId, $operationFingerprint, $riskLevel,
         $riskSource, $assessmentState, $ruleVersion, $reasonCodes, $modelRiskLevel, $modelReviewId)
       ON CONFLICT (id) DO UPDATE SET risk_level = $riskLevel, risk_source = $riskSource,
         assessment_state = $assessmentState, rule_version = $ruleVersion, reason_codes = $reasonCodes,
         model_risk_level = $modelRiskLevel, model_review_id = $modelReviewId
       WHERE risk_source = 'rule' AND model_review_id IS NULL
         AND (assessment_state = 'provisional' OR $modelReviewId IS NOT NULL)`,
    )
    .run({
      ...absent,
      ...event,
      ...assessment,
      reasonCodes: JSON.stringify(assessment.reasonCodes),
    });
}

function assertSecurityRecordIdentity(recordSubChatId: string, eventSubChatId: string): void {
  if (recordSubChatId !== eventSubChatId) throw new Error('Security record conversation mismatch');
  assertSubChatIdentityAccess(recordSubChatId);
}

function writeRecord(
  { securityEvent, ...record }: WithEvent<{ subChatId: string }>,
  statements: { findEventId: string; mismatch: string; insert: string },
): void {
  assertSecurityRecordIdentity(record.subChatId, securityEvent.subChatId);
  const { identityKey } = requireChatIdentityScope();
  const database = getSecurityCenterDatabase();
  database.transaction(() => {
    const eventId = database.prepare(statements.findEventId).pluck().get(record);
    if (eventId !== undefined && eventId !== securityEvent.id) throw new Error(statements.mismatch);
    saveSecurityEvent(database, securityEvent);
    database
      .prepare(statements.insert)
      .run({ ...record, identityKey, createdAt: Date.now(), eventId: securityEvent.id });
  })();
}

/** Stores a decision. The first record of a tool call stays. */
export function createSecurityApprovalRecord(record: WithEvent<ApprovalRecord>): void {
  const complete = { ...record, decisionSurface: record.decisionSurface ?? 'desktop' };
  writeRecord(complete, {
    findEventId:
      'SELECT security_event_id FROM security_approval_records WHERE tool_use_id = $toolUseId',
    mismatch: 'Approval event identity mismatch',
    insert: `INSERT INTO security_approval_records VALUES (NULL, $toolUseId, $identityKey, $subChatId,
        $toolName, $category, $summary, $decision, $approvalMethod, $decisionSurface, $createdAt, $eventId)
      ON CONFLICT (tool_use_id) DO NOTHING`,
  });
}

/** Stores a protection, or updates the outcome of the one with the same key. */
export function saveSecurityProtectionRecord(record: WithEvent<ProtectionRecord>): void {
  const complete = { ...record, category: record.category ?? 'local_file' };
  writeRecord(complete, {
    findEventId:
      'SELECT security_event_id FROM security_protection_records WHERE event_key = $eventKey',
    mismatch: 'Protection event identity mismatch',
    insert: `INSERT INTO security_protection_records VALUES (NULL, $eventKey, $identityKey, $subChatId,
        $category, $source, $outcome, $eventDetails, $createdAt, $eventId)
      ON CONFLICT (event_key) DO UPDATE SET outcome = $outcome,
        event_details = iif($category = 'sensitive_data', $eventDetails, event_details)`,
  });
}

/** Stores a decision and never throws, because a lost record must not block it. */
export function recordSecurityApproval(record: WithEvent<ApprovalRecord>): void {
  try {
    createSecurityApprovalRecord(record);
  } catch (error) {
    log.warn('Failed to record an approval', { error: errorMessage(error) });
  }
}

/** Stores a protection under its event's id and conversation. It never throws. */
export function recordSecurityProtection(
  securityEvent: SecurityEvent,
  record: Omit<ProtectionRecord, 'eventKey' | 'subChatId'>,
): void {
  const { id: eventKey, subChatId } = securityEvent;
  try {
    saveSecurityProtectionRecord({ ...record, eventKey, subChatId, securityEvent });
  } catch (error) {
    log.warn('Failed to record a protection', { error: errorMessage(error) });
  }
}

function listRecords<Row>(
  table: string,
  columns: string,
  query: RecordQuery,
): { records: Row[]; total: number } {
  const { identityKey } = requireChatIdentityScope();
  const { category = null, riskLevel = null, since = 0, limit, offset } = query;
  const values = { identityKey, category, riskLevel, since, limit, offset };
  const matching = `FROM ${table} record JOIN security_events event ON event.id = security_event_id
    WHERE ${visibleProtectionRecord} AND created_at >= $since
      AND category = coalesce($category, category) AND risk_level = coalesce($riskLevel, risk_level)`;
  const database = getSecurityCenterDatabase();
  const select = `SELECT record.id, record.sub_chat_id AS subChatId, category, created_at AS createdAt,
      risk_level AS riskLevel, ${columns} ${matching}
    ORDER BY created_at DESC, record.id DESC LIMIT $limit OFFSET $offset`;
  return {
    records: database.prepare(select).all(values) as Row[],
    total: database.prepare(`SELECT count(*) ${matching}`).pluck().get(values) as number,
  };
}

export function listSecurityProtectionRecords(query: RecordQuery) {
  const columns = 'event_key AS eventKey, source, outcome, event_details AS eventDetails';
  return listRecords<Listed<ProtectionRecord>>('security_protection_records', columns, query);
}

export function listSecurityApprovalRecords(query: RecordQuery) {
  const columns = `tool_use_id AS toolUseId, tool_name AS toolName, summary, decision,
    approval_method AS approvalMethod, decision_surface AS decisionSurface`;
  return listRecords<Listed<ApprovalRecord>>('security_approval_records', columns, query);
}

export function countSecurityProtectionRecordsSince(since: number): number {
  return listSecurityProtectionRecords({ since, limit: 0, offset: 0 }).total;
}

/** Counts the decisions of the automatic reviewer. */
export function countSecurityApprovalRecordsSince(since: number): number {
  return getSecurityCenterDatabase()
    .prepare(
      `SELECT count(*) FROM security_approval_records
       WHERE identity_key = ? AND created_at >= ? AND approval_method = 'automatic'`,
    )
    .pluck()
    .get(requireChatIdentityScope().identityKey, since) as number;
}
