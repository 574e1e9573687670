import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { ToolDenial } from '#shared/chat-session/tool-denial.ts';
import {
  createRuntimeInteractionDenial,
  type SettlementReason,
} from '../interactions/interaction-settlement.ts';
import type { RequestedAccess } from '../permission-sandbox.ts';
import type { RequirementInput } from './approval-requirement.ts';
import type { ReviewOutcome } from './auto-mode-session.ts';

type RequestOutcome =
  | 'allow'
  | 'user_denied'
  | 'cancelled'
  | 'timeout'
  | 'context_changed'
  | 'unavailable';

/** Says why the user is asked after all: the review model's doubt, or the lack of a review. */
export type Escalation = { kind: 'doubt'; rationale: string } | { kind: 'unreviewed' };

export interface ReviewRequest extends Pick<
  RequirementInput,
  'boundary' | 'dangerous' | 'permissionExpansion'
> {
  subChatId: string;
  /** The id of the tool call. */
  id: string;
  kind: string;
  payload: { toolName: string; arguments: Record<string, unknown> };
  /** The real path, or a command's folder, which the arguments alone do not show. */
  place?: string;
  /** To whom a call goes, if its arguments do not say so. */
  recipient?: string;
  /** What the user would read of the call, if its arguments only name ids. */
  shown?: Partial<ApprovalDescription>;
  /** What the sandbox opens for this command beyond the task's folders. */
  access?: RequestedAccess['places'];
  /** Returns the scripts that a command runs, by path. */
  readScripts?: () => Promise<Record<string, string>>;
  signal: AbortSignal;
  /** True if not even the organisation's time-out policy may let the action run unreviewed. */
  required?: boolean;
  /** Shows the approval card and returns the denial, if any. */
  askUser: (escalation?: Escalation) => Promise<ToolDenial | undefined>;
}

export interface ReviewAnswer {
  allowed: boolean;
  reason?: string;
  requestOutcome?: RequestOutcome;
  result?: ReviewOutcome;
  denial?: ToolDenial;
  /** Present if a person was asked. The times are those of the performance clock. */
  userWait?: { start: number; end: number };
}

export interface ReviewMeasurement {
  path: string;
  environment: 'local' | 'vm' | 'vzx' | 'unknown';
  toolCategory: 'permission' | 'shell' | 'file' | 'mcp' | 'other';
  outcome?: RequestOutcome;
  budgetMs?: number;
  timeoutStage?: ReviewOutcome['timeoutStage'];
  userWait?: ReviewAnswer['userWait'];
}

const shellTools = ['Bash', 'mcp__workspace__bash', 'mcp__workspace__background_bash'];
const fileTools = ['Read', 'Write', 'Edit', 'Glob', 'Grep', 'NotebookEdit'];
const settlementReasons: Partial<Record<RequestOutcome, SettlementReason>> = {
  user_denied: 'resolved',
  cancelled: 'cancelled',
  timeout: 'timed-out',
  context_changed: 'authorization-changed',
  unavailable: 'undeliverable',
};

export function categorizeTool({
  kind,
  payload: { toolName },
}: ReviewRequest): ReviewMeasurement['toolCategory'] {
  if (kind === 'permission') return kind;
  if (shellTools.includes(toolName)) return 'shell';
  if (fileTools.includes(toolName)) return 'file';
  return toolName.startsWith('mcp__') ? 'mcp' : 'other';
}

/** Returns the denial that the agent gets for a refused review. */
export function createAutoReviewDenial(answer: ReviewAnswer): ToolDenial {
  const { denial, reason, result } = answer;
  if (denial?.reasonCode) return denial;
  const built = createRuntimeInteractionDenial({
    settlementReason: readSettlementReason(answer),
    message: reason,
    interrupt: result?.interruptTurn || undefined,
    userMessage: 'User rejected the permission request during automatic review.',
    unresolvedMessage: 'Automatic approval could not be completed.',
  });
  return denial ? { ...denial, reasonCode: built.reasonCode } : built;
}

function readSettlementReason({
  denial,
  requestOutcome = 'allow',
}: ReviewAnswer): SettlementReason {
  if (denial?.kind === 'user-rejected') return 'resolved';
  if (denial?.kind === 'policy-blocked') return 'policy-blocked';
  return settlementReasons[requestOutcome] ?? (denial ? 'undeliverable' : 'policy-blocked');
}
