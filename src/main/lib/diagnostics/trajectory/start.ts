import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { AgentTrajectoryLedger } from './trajectory-ledger.ts';

const ledger = new LazyService(
  () =>
    new AgentTrajectoryLedger({ encryption: identitySafeStorage, stream: agentTurnEventStream }),
);

export const getAgentTrajectoryLedger = ledger.get;

export function startTrajectoryLedger(): AsyncDispose {
  getAgentTrajectoryLedger().start();
  return () => getAgentTrajectoryLedger().stop();
}
