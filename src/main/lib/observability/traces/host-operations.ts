/** The steps of a turn that this process does itself, as traces name them. */
export type HostOperationName =
  | 'agent.turn.start'
  | 'agent.turn.end'
  | 'agent.input'
  | 'agent.queue'
  | 'agent.compaction'
  | 'agent.context.budget';

export type HostOperationResult =
  | 'succeeded'
  | 'failed'
  | 'timed_out'
  | 'cancelled'
  | 'denied'
  | 'unknown';

export interface HostOperationRecord {
  name: HostOperationName;
  sessionId: string;
  turnId: string;
  startedAtMs?: number;
  endedAtMs?: number;
  result: HostOperationResult;
  /** Keys begin with "nk." or "gen_ai."; never the text of a conversation. */
  attributes?: Readonly<Record<string, string | number | boolean | readonly string[]>>;
}

/** Where turns report those steps. */
export interface AgentTraceService {
  recordHostOperations(operations: readonly HostOperationRecord[]): void;
}

/** Traces go nowhere yet. */
export const agentTraceService: AgentTraceService = { recordHostOperations() {} };
