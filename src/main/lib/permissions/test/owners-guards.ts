import { createAgentGuards, type GuardedAgent } from '../agent-guards.ts';
import type { GuardedTurn } from '../guarded-turn.ts';

/** Guards an agent as if the owner had asked for every turn, for tests that are not about approvals. */
export function createOwnersGuards(
  session: Pick<GuardedAgent, 'cwd' | 'getRunningTurn'>,
  deps: Parameters<typeof createAgentGuards>[1],
): ReturnType<typeof createAgentGuards> {
  const turns = new WeakMap<GuardedTurn, GuardedTurn>();
  const asOwners = (turn: GuardedTurn): GuardedTurn => {
    const { chatId, subChatId, hostTurnId, identityScope, source, mode, signal } = turn;
    const policy = { ...turn.policy, requester: 'owner', steeredBy: undefined } as const;
    return {
      chatId,
      subChatId,
      hostTurnId,
      identityScope,
      source,
      mode,
      signal,
      policy,
      stop: (reason) => turn.stop(reason),
      onDecision: (decision) => turn.onDecision?.(decision),
    };
  };
  const getRunningTurn = (): GuardedTurn | undefined => {
    const turn = session.getRunningTurn();
    if (!turn) return undefined;
    const known = turns.get(turn) ?? asOwners(turn);
    turns.set(turn, known);
    return known;
  };
  return createAgentGuards(
    { ...session, getRunningTurn, getShellDirectory: async () => session.cwd },
    deps,
  );
}
