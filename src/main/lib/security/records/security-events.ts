import { randomUUID } from 'node:crypto';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import type { RiskLevel } from '#shared/security/security-center.ts';
import { isSensitiveSecurityTarget, isSystemSecurityTarget } from './security-targets.ts';

interface OperationFacts {
  operation: 'read' | 'write' | 'delete' | 'system' | 'unknown';
  targets: readonly string[];
  scopeKnown: boolean;
  sensitive?: boolean;
  systemMutation?: boolean;
  recoverable?: boolean;
  exceedsThreshold?: boolean;
}

interface Assessment {
  riskLevel: RiskLevel;
  riskSource: 'rule' | 'model';
  assessmentState: 'provisional' | 'final';
  ruleVersion: '1';
  reasonCodes: string[];
  modelRiskLevel?: RiskLevel | 'critical';
  modelReviewId?: string;
}

export interface SecurityEvent {
  id: string;
  subChatId: string;
  turnId?: string;
  operationFingerprint: string;
  assessment: Assessment;
}

interface EventContext {
  subChatId: string;
  turnId?: string;
  /** Set if the automatic reviewer is going to complete the assessment. */
  isProvisional?: boolean;
}

export interface ApprovalClassification {
  category: string;
  summary: string;
  /** Present if the request has more than one target. */
  operations?: { category: string; summary: string }[];
}

export function assessSecurityRisk(facts: OperationFacts): Assessment {
  const { operation } = facts;
  const risks = {
    insufficient_context: !facts.scopeKnown || operation === 'unknown',
    sensitive_operation: facts.sensitive,
    system_mutation: operation === 'system' || facts.systemMutation,
    irreversible_delete: operation === 'delete' && !facts.recoverable,
    bulk_delete_threshold: facts.exceedsThreshold,
  };
  const reasonCodes = Object.entries(risks).flatMap(([code, applies]) => (applies ? [code] : []));
  const rule = { riskSource: 'rule', assessmentState: 'final', ruleVersion: '1' } as const;
  if (reasonCodes.length > 0) return { ...rule, riskLevel: 'high', reasonCodes };
  if (operation === 'read') return { ...rule, riskLevel: 'low', reasonCodes: ['bounded_read'] };
  const reason = operation === 'delete' ? 'recoverable_delete' : 'bounded_mutation';
  return { ...rule, riskLevel: 'medium', reasonCodes: [reason] };
}

export function createSecurityEvent(
  facts: OperationFacts,
  { isProvisional, ...context }: EventContext,
): SecurityEvent {
  const assessment = assessSecurityRisk(facts);
  if (isProvisional) assessment.assessmentState = 'provisional';
  const operationFingerprint = canonicalJsonDigest([facts.operation, facts.targets]);
  return { ...context, id: randomUUID(), operationFingerprint, assessment };
}

export function createApprovalSecurityEvent(
  request: ApprovalClassification,
  subChatId: string,
  toolName: string,
  isProvisional = false,
): SecurityEvent {
  const operations = request.operations?.length ? request.operations : [request];
  const operation = readOperation(request, operations, toolName);
  const facts = {
    operation,
    targets: [request.summary],
    scopeKnown: request.summary !== '' && operation !== 'unknown',
    systemMutation:
      operation !== 'read' && operations.some(({ summary }) => isSystemSecurityTarget(summary)),
    sensitive: operations.some(
      ({ category, summary }) =>
        category === 'sensitive_file_read' || isSensitiveSecurityTarget(summary),
    ),
    recoverable: toolName.endsWith(safeDeleteToolName),
  };
  return createSecurityEvent(facts, { subChatId, isProvisional });
}

function readOperation(
  request: ApprovalClassification,
  operations: ApprovalClassification[],
  toolName: string,
): OperationFacts['operation'] {
  const areAll = (...categories: string[]) =>
    operations.every(({ category }) => categories.includes(category));
  if (areAll('file_deletion', 'directory_deletion', 'file_delete')) return 'delete';
  if (
    ['Write', 'Edit', 'NotebookEdit'].includes(toolName) ||
    areAll('outside_workspace_write', 'outside_workspace_directory_write')
  )
    return 'write';
  const isRead =
    ['Read', 'RequestDirectory'].includes(toolName) ||
    areAll('outside_workspace_read', 'outside_workspace_directory_read') ||
    (request.category === 'command' && /^(?:pwd|Get-Location)\s*$/i.test(request.summary));
  return isRead ? 'read' : 'unknown';
}

/** Completes a provisional assessment in place, with the reviewer's level if there is one. */
export function finalizeSecurityEvent(
  { assessment }: SecurityEvent,
  review: { level?: Assessment['modelRiskLevel']; reviewId?: string } | undefined,
  reasonCode: string,
  fallbackReviewId?: string,
): void {
  if (assessment.assessmentState !== 'provisional') return;
  assessment.assessmentState = 'final';
  assessment.modelReviewId = review?.reviewId ?? fallbackReviewId;
  const level = review?.level;
  if (!level) {
    assessment.reasonCodes = [...new Set([...assessment.reasonCodes, reasonCode])];
    return;
  }
  assessment.riskSource = 'model';
  assessment.riskLevel = level === 'critical' ? 'high' : level;
  assessment.modelRiskLevel = level;
  assessment.reasonCodes = ['model_assessment'];
}
