import {
  createToolDenial,
  normalizeToolDenialMessage,
  type ToolDenial,
} from '#shared/chat-session/tool-denial.ts';
import type { ApprovalPolicy, TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';

/** The part of a running turn that authorisation needs. */
export interface GuardedTurn {
  readonly chatId: string;
  readonly subChatId: string;
  readonly hostTurnId?: string;
  readonly identityScope: LocalIdentityScope;
  /** Absent for what the user does in the window outside a conversation, such as in the view of a connector. */
  readonly source?: TurnInputSource;
  readonly mode: 'agent' | 'plan';
  readonly policy: TurnPolicy;
  readonly signal: AbortSignal;
  stop(reason: { taskStatus: 'cancelled' | 'failed'; error?: string }): void;
  /** Records the user's decision in the turn's answer. */
  onDecision?: (decision: SessionEventOf<'permission-result' | 'ask-user-question-result'>) => void;
}

/** Leaves a decision to the owner, who can answer in the window and, if allowed, in the chat app that they write from. */
export function askOwner(
  { requester, approvals }: Pick<TurnPolicy, 'requester' | 'approvals'>,
  isAnswerableInChat = true,
): ApprovalPolicy {
  const mayStay = isAnswerableInChat && requester === 'owner';
  return approvals.answeredBy === 'source' && !mayStay
    ? { ...approvals, answeredBy: 'window' }
    : approvals;
}

/**
 * Returns whether the policy lets the turn use a tool that is known by any of `names`. An entry of the policy's
 * lists may end in "*".
 */
export function isToolAllowedByPolicy(
  { allowedTools, disallowedTools }: Pick<TurnPolicy, 'allowedTools' | 'disallowedTools'>,
  names: readonly string[],
): boolean {
  const matches = (pattern: string): boolean =>
    names.some((name) =>
      pattern.endsWith('*') ? name.startsWith(pattern.slice(0, -1)) : name === pattern,
    );
  return (allowedTools?.some(matches) ?? true) && !disallowedTools.some(matches);
}

/** Returns the denial for a tool that the turn's policy disables, whether by its name or by an alias. */
export function resolveHostToolDenial(
  toolName: string,
  policy: Pick<TurnPolicy, 'allowedTools' | 'disallowedTools'>,
  aliases: readonly string[] = [],
): ToolDenial | undefined {
  const name = toolName.trim();
  if (name === '' || isToolAllowedByPolicy(policy, [name, ...aliases])) return undefined;
  const reason =
    'is disabled by the host execution policy for this turn. Do NOT retry this tool call.';
  const message = normalizeToolDenialMessage(`Tool "${name}" ${reason}`, `This tool ${reason}`);
  return createToolDenial('policy-blocked', message, { reasonCode: 'host-policy.tool-disabled' });
}
