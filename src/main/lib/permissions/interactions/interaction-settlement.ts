import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import {
  createToolDenial,
  normalizeToolDenialMessage,
  parseToolDenial,
  type ToolDenial,
} from '#shared/chat-session/tool-denial.ts';

/** "resolved": a person has decided. With the last four, nobody has, and nobody can any more. */
export type SettlementReason =
  | 'resolved'
  | 'policy-blocked'
  | 'cancelled'
  | 'timed-out'
  | 'undeliverable'
  | 'authorization-changed';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;
type BudgetAnswer = Extract<InteractionResponse, { kind: 'budget' }>;

/** What ends the wait for a person. */
export interface InteractionResolution
  extends
    Pick<Approval, 'approved' | 'scope' | 'message' | 'updatedInput'>,
    Partial<Pick<BudgetAnswer, 'choice'>> {
  settlementReason?: SettlementReason;
  /** Of a refusal. It says everything that the fields of the same names would. */
  denial?: ToolDenial;
  reasonCode?: string;
  interrupt?: boolean;
  /** "system": the agent goes on with what it recommends. */
  resolutionSource?: 'user' | 'system';
}

export type SettledInteraction = InteractionResolution & { settlementReason: SettlementReason };

/** A resolution that contradicts itself refuses the call. */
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

interface RefusalFacts extends Pick<ToolDenial, 'reasonCode' | 'interrupt'> {
  settlementReason: SettlementReason;
  message?: string;
  /** What the agent is told without a message, when a person has decided and when nobody has. */
  userMessage?: string;
  unresolvedMessage?: string;
}

/** What the agent gets in place of the result of a call that was not made. */
export function createRuntimeInteractionDenial(facts: RefusalFacts): ToolDenial {
  const { settlementReason, message, interrupt } = facts;
  const { userMessage = 'The user refused.', unresolvedMessage = 'Nobody has decided.' } = facts;
  const [kind, name, fallback] =
    settlementReason === 'resolved'
      ? (['user-rejected', 'user-rejected', userMessage] as const)
      : settlementReason === 'policy-blocked'
        ? (['policy-blocked', 'policy-blocked', policyMessage] as const)
        : (['interaction-unresolved', settlementReason, unresolvedMessage] as const);
  const { reasonCode = `interaction.${name}` } = facts;
  return createToolDenial(kind, normalizeToolDenialMessage(message, fallback), {
    reasonCode,
    interrupt,
  });
}

const policyMessage = 'Permission request was blocked by policy.';
