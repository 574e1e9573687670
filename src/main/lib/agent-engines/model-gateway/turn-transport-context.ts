/** The headers that attribute model requests to the running turn of an engine runtime. */
export interface TurnTransportContext {
  runtimeScopeId: string;
  turnId: string;
  headers: Readonly<Record<string, string>>;
}

export type TurnTransportSnapshot = Readonly<TurnTransportContext & { state: 'active' | 'closed' }>;

/** Holds the running turn of each runtime scope. */
export class TurnTransportContextRegistry {
  readonly #active = new Map<string, TurnTransportSnapshot>();

  activate(context: TurnTransportContext): TurnTransportSnapshot {
    const headers = Object.freeze({ ...context.headers });
    const snapshot = Object.freeze({ ...context, headers, state: 'active' as const });
    this.#active.set(context.runtimeScopeId, snapshot);
    return snapshot;
  }

  getSnapshot(runtimeScopeId: string): TurnTransportSnapshot | undefined {
    return this.#active.get(runtimeScopeId);
  }

  /** Returns false, and changes nothing, if the turn is not the scope's running one. */
  close({ runtimeScopeId, turnId }: Omit<TurnTransportContext, 'headers'>): boolean {
    return (
      this.#active.get(runtimeScopeId)?.turnId === turnId && this.#active.delete(runtimeScopeId)
    );
  }

  clear(): void {
    this.#active.clear();
  }
}

export const turnTransportContextRegistry = new TurnTransportContextRegistry();
