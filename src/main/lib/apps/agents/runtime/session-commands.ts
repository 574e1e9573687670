import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';

/** The sessions that an application creates: with its own agent, or in a task for the user. */
export type CreatedSessionKind = 'agentDock' | 'desk';

interface CreationContext<Session> {
  readonly appId: string;
  /** Throws once the application may no longer ask for anything. */
  readonly assertCurrent: () => void;
  readonly hasCreation: (kind: CreatedSessionKind, clientRequestId: string) => boolean;
  /** Creates the session, or returns the one that the same request has created. */
  readonly create: () => Promise<Session>;
}

/** Ensures that a client request id creates only one session, whatever its kind. */
export class AgentSessionCommands {
  readonly #creations = new KeyedMutex();

  createSession<Session>(
    {
      kind,
      clientRequestId,
    }: { readonly kind: CreatedSessionKind; readonly clientRequestId: string },
    { appId, assertCurrent, hasCreation, create }: CreationContext<Session>,
  ): Promise<Session> {
    return this.#creations.run(appId, () => {
      assertCurrent();
      const otherKind = kind === 'desk' ? 'agentDock' : 'desk';
      if (!hasCreation(otherKind, clientRequestId)) return create();
      const message = `This create key belongs to a ${otherKind} Session`;
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
    });
  }
}
