import type { Dispose } from '#shared/async/disposable.ts';

interface InvocationMetadata {
  version: 1;
  /** The id of the calling runtime. */
  originRef: string;
  toolCallId: string;
}

interface OpenTurn {
  runtimeScopeId: string;
  turnId: string;
  calls: Set<AbortController>;
}

/** Ties tool calls to the turn that they belong to, so that none outlives it. */
export class ToolInvocationRegistry {
  readonly #turns = new Map<string, OpenTurn>();

  openTurn(runtimeId: string, runtimeScopeId: string, turnId: string): void {
    this.#turns.set(runtimeId, { runtimeScopeId, turnId, calls: new Set() });
  }

  /** Starts a call whose signal aborts when its turn closes. Throws if the runtime has no running turn. */
  acquire(
    { originRef, toolCallId }: InvocationMetadata,
    runtimeScopeId: string,
    signal: AbortSignal,
  ): { invocation: { turnId: string; toolCallId: string }; signal: AbortSignal; release: Dispose } {
    const turn = this.#turns.get(originRef);
    if (turn?.runtimeScopeId !== runtimeScopeId) throw new Error('The turn has ended.');
    const call = new AbortController();
    turn.calls.add(call);
    return {
      invocation: { turnId: turn.turnId, toolCallId },
      signal: AbortSignal.any([signal, call.signal]),
      release: () => void turn.calls.delete(call),
    };
  }

  closeTurn(runtimeId: string, turnId: string): void {
    const turn = this.#turns.get(runtimeId);
    if (turn?.turnId !== turnId) return;
    this.#turns.delete(runtimeId);
    for (const call of turn.calls) call.abort();
  }

  clear(): void {
    for (const [runtimeId, { turnId }] of this.#turns) this.closeTurn(runtimeId, turnId);
  }
}
