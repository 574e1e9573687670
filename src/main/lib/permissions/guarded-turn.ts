import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';

/** The part of a running turn that authorisation needs. */
export interface GuardedTurn {
  readonly chatId: string;
  readonly subChatId: string;
  readonly identityScope: LocalIdentityScope;
  readonly mode: 'agent' | 'plan';
  readonly policy: TurnPolicy;
  readonly signal: AbortSignal;
  stop(reason: { taskStatus: 'cancelled' }): void;
  /** Records the user's decision in the turn's answer. */
  onDecision?: (decision: SessionEventOf<'permission-result' | 'ask-user-question-result'>) => void;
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
