import type { FinishedReview } from '#main/lib/permissions/auto-review/auto-reviewer.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { describeSecurityApprovalDeletion } from '../deletes/delete-events.ts';
import {
  type ApprovalClassification,
  createApprovalSecurityEvent,
  finalizeSecurityEvent,
  type SecurityEvent,
} from './security-events.ts';
import { recordSecurityApproval } from './security-records.ts';
import { isSensitiveSecurityTarget } from './security-targets.ts';
import { trackSandboxAccessDecision } from './security-tracking.ts';

type ApprovalRecord = Parameters<typeof recordSecurityApproval>[0];

interface Deps {
  isAutoReviewActive: (subChatId: string) => boolean;
  /** Removes secrets from a summary before it is stored. */
  redact: (text: string) => string;
}

const maxSummaryLength = 4000;
const maxAwaitedReviews = 100;
const preparedEvents = new Map<string, SecurityEvent>();

/** Runs `ask`, whose card must have the event's id as its tool call id, and records the answer under that event. */
export async function askWithSecurityEvent<Answer>(
  event: SecurityEvent,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  preparedEvents.set(event.id, event);
  try {
    return await ask();
  } finally {
    preparedEvents.delete(event.id);
  }
}

/** Writes an approval record for each decision of the user or of the automatic reviewer. */
export class ApprovalAudit {
  readonly #deps: Deps;
  /** The user's answers to escalated requests. The review's assessment arrives right after each. */
  readonly #awaitingReview = new Map<string, ApprovalRecord>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  recordApprovalDecision(interaction: PendingInteraction, resolution: SettledInteraction): void {
    const { kind, subChatId, toolName, toolInput, interactionId, origin } = interaction;
    const {
      approved,
      settlementReason,
      auditSource = 'user',
      interrupt,
      decisionSurface,
    } = resolution;
    if (kind === 'question' || kind === 'budget') return;
    if (settlementReason !== 'resolved' || auditSource !== 'user' || interrupt) return;
    if (toolName === 'SandboxFileAccess')
      trackSandboxAccessDecision(
        subChatId,
        approved,
        toolInput.operation,
        toolInput.objectType ?? 'unknown',
      );

    const isReviewed = origin === 'harness-native' && this.#deps.isAutoReviewActive(subChatId);
    const request = this.#describe(
      { subChatId, id: interactionId, toolName, input: toolInput },
      isReviewed,
    );
    const record: ApprovalRecord = {
      ...request,
      decision: approved ? 'allow' : 'deny',
      approvalMethod: 'user',
      decisionSurface,
    };
    recordSecurityApproval(record);
    if (!isReviewed) return;
    if (this.#awaitingReview.size >= maxAwaitedReviews) this.#awaitingReview.clear();
    this.#awaitingReview.set(record.toolUseId, record);
  }

  noteReview({ request, answer }: FinishedReview): void {
    const { subChatId, id, payload } = request;
    const result = answer?.result;
    const key = `${subChatId}:${id}`;
    let record = this.#awaitingReview.get(key);
    this.#awaitingReview.delete(key);
    if (!record && answer && result && !answer.userWait) {
      const described = this.#describe(
        { subChatId, id, toolName: payload.toolName, input: payload.arguments },
        true,
      );
      record = {
        ...described,
        decision: answer.allowed ? 'allow' : 'deny',
        approvalMethod: 'automatic',
      };
    }
    if (!record) return;
    const review = { level: result?.assessment?.riskLevel, reviewId: result?.reviewId };
    finalizeSecurityEvent(record.securityEvent, review, 'review_unavailable', id);
    recordSecurityApproval(record);
  }

  #describe(
    call: { subChatId: string; id: string; toolName: string; input: Record<string, unknown> },
    isProvisional: boolean,
  ) {
    const { subChatId, id, toolName, input } = call;
    const classification = classifyApproval(toolName, input);
    return {
      // Engines number their calls per session, so the id alone is not unique.
      toolUseId: `${subChatId}:${id}`,
      subChatId,
      toolName,
      category: classification.category,
      summary: this.#deps.redact(classification.summary).slice(0, maxSummaryLength),
      securityEvent:
        preparedEvents.get(id) ??
        createApprovalSecurityEvent(classification, subChatId, toolName, isProvisional),
    };
  }
}

function classifyApproval(
  toolName: string,
  input: Record<string, unknown>,
): ApprovalClassification {
  const {
    command,
    paths,
    file_path: file = input.path,
    url = input.host,
    operation = input.access,
  } = input;
  if (toolName.endsWith(safeDeleteToolName)) {
    return describeSecurityApprovalDeletion([paths].flat().map(String), {
      inspectHostTargets: true,
    });
  }
  if (typeof command === 'string') return { category: 'command', summary: command };
  if (typeof url === 'string') return { category: 'network', summary: url };
  if (typeof file !== 'string') return { category: 'tool', summary: toolName.split('__').at(-1)! };
  if (toolName === 'Write' || toolName === 'Edit') return { category: 'file_write', summary: file };
  const isRead =
    ['Read', 'Glob', 'Grep'].includes(toolName) || operation === 'read' || operation === 'list';
  if (!isRead) return { category: operation ? 'outside_workspace_write' : 'tool', summary: file };
  return {
    category: isSensitiveSecurityTarget(file) ? 'sensitive_file_read' : 'outside_workspace_read',
    summary: file,
  };
}
