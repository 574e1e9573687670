import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import {
  createToolDenial,
  normalizeToolDenialMessage,
  parseToolDenial,
  plainRefusal,
  type ToolDenial,
} from '#shared/chat-session/tool-denial.ts';

/** Says how an interaction ended. "resolved" means that a person decided; the last four mean that nobody did. */
export type SettlementReason =
  | 'resolved'
  | 'policy-blocked'
  | 'cancelled'
  | 'timed-out'
  | 'undeliverable'
  | 'authorization-changed';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;
type BudgetAnswer = Extract<InteractionResponse, { kind: 'budget' }>;

/** The answer that settles an interaction. */
export interface InteractionResolution
  extends
    Pick<Approval, 'approved' | 'scope' | 'message' | 'updatedInput'>,
    Partial<Pick<BudgetAnswer, 'choice'>> {
  settlementReason?: SettlementReason;
  /** A refusal's denial. It overrides `message`, `reasonCode` and `interrupt`. */
  denial?: ToolDenial;
  reasonCode?: string;
  interrupt?: boolean;
  /** "system" marks a question that was answered automatically. */
  resolutionSource?: 'user' | 'system';
  /** Defaults to "user". Only a user's decision is audited. */
  auditSource?: 'user' | 'timeout' | 'cancelled';
  /** Where the answer was given. Defaults to "desktop". */
  decisionSurface?: string;
}

export type SettledInteraction = InteractionResolution & { settlementReason: SettlementReason };

/** Converts a person's answer to a permission request into its resolution. */
export function approvalResolution(response: Approval): InteractionResolution {
  const { kind: _kind, toolUseId: _key, denialReason, ...fields } = response;
  if (fields.approved) return { ...fields, resolutionSource: 'user' };
  const settlementReason = denialReason ?? 'resolved';
  const denial = createRuntimeInteractionDenial({
    settlementReason,
    message: denialReason ? undefined : fields.message,
    userMessage: plainRefusal,
    unresolvedMessage:
      denialReason === 'timed-out'
        ? 'Permission request timed out.'
        : 'Permission request was cancelled before completion.',
  });
  const auditSource = denialReason === 'timed-out' ? 'timeout' : (denialReason ?? 'user');
  return {
    ...fields,
    resolutionSource: 'user',
    settlementReason,
    denial,
    message: denial.message,
    auditSource,
  };
}

/** Fills in the defaults of a resolution. An invalid one becomes a refusal. */
export function normalizeResolution(resolution: InteractionResolution): SettledInteraction {
  const { approved, denial, settlementReason = 'resolved' } = resolution;
  if (!denial) return { ...resolution, settlementReason };
  const { reasonCode: _, interrupt: _interrupt, ...rest } = resolution;
  const parsed = approved ? undefined : parseToolDenial({ version: 1, ...denial });
  return parsed
    ? { ...rest, settlementReason, ...describe(parsed) }
    : { approved: false, settlementReason: 'undeliverable', ...describe(createInvalidResponse()) };
}

function describe(denial: ToolDenial): Partial<InteractionResolution> {
  const { kind: _, ...fields } = denial;
  return { ...fields, denial };
}

function createInvalidResponse(): ToolDenial {
  const message = 'Interaction response was invalid; the tool was not executed.';
  const reasonCode = 'interaction.response-invalid';
  return createToolDenial('interaction-unresolved', message, { reasonCode });
}

interface Refusal extends Pick<ToolDenial, 'reasonCode' | 'interrupt'> {
  settlementReason: SettlementReason;
  message?: string;
  /** The default messages for a user's refusal and for an unanswered request. */
  userMessage?: string;
  unresolvedMessage?: string;
  userReasonCode?: string;
  unresolvedReasonCode?: string;
}

/** Builds the denial that the agent gets in place of a refused call's result. */
export function createRuntimeInteractionDenial(refusal: Refusal): ToolDenial {
  const defaults = getDenialDefaults(refusal);
  const { message, interrupt, reasonCode = defaults.reasonCode } = refusal;
  const text = normalizeToolDenialMessage(message, defaults.message);
  return createToolDenial(defaults.kind, text, { reasonCode, interrupt });
}

function getDenialDefaults(refusal: Refusal): ToolDenial {
  switch (refusal.settlementReason) {
    case 'resolved':
      return {
        kind: 'user-rejected',
        message: refusal.userMessage ?? 'The user refused.',
        reasonCode: refusal.userReasonCode ?? 'interaction.user-rejected',
      };
    case 'policy-blocked':
      return {
        kind: 'policy-blocked',
        message: 'Permission request was blocked by policy.',
        reasonCode: 'interaction.policy-blocked',
      };
    case 'cancelled':
    case 'timed-out':
    case 'undeliverable':
    case 'authorization-changed':
      return {
        kind: 'interaction-unresolved',
        message: refusal.unresolvedMessage ?? 'Nobody has decided.',
        reasonCode: refusal.unresolvedReasonCode ?? `interaction.${refusal.settlementReason}`,
      };
  }
}
