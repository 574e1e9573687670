/** The part of the collaboration service that waits for the gateway. */
interface ActivatedService<Identity> {
  markAuthPending: () => void;
  activate: (identity: Identity | null) => void;
  onResume: () => void;
  dispose: () => void;
}

/** Resolves to "ready" once the service can work, and to "cancelled" if the caller no longer waits. */
export type WaitForGateway = (isCurrent: () => boolean) => Promise<'ready' | 'cancelled'>;

/**
 * Returns the service with activations and resumptions that wait for the gateway. A later activation or the disposal cancels
 * those that still wait. `onFailed` is called without an error if the identity was not the current one after the wait.
 */
export function withCollaborationGatewayReady<Identity, Service extends ActivatedService<Identity>>(
  service: Service,
  waitReady: WaitForGateway,
  isIdentityCurrent: (identity: Identity) => boolean,
  onFailed: (error?: unknown) => void,
): Service {
  let generation = 0;
  let isDisposed = false;
  const overrides: ActivatedService<Identity> = {
    markAuthPending: () => service.markAuthPending(),
    activate(identity) {
      const own = ++generation;
      if (identity === null || isDisposed) return service.activate(null);
      service.markAuthPending();
      const isCurrent = (): boolean =>
        !isDisposed && own === generation && isIdentityCurrent(identity);
      void waitReady(isCurrent)
        .then((answer) => {
          if (answer === 'ready' && isCurrent()) service.activate(identity);
          else if (!isDisposed && own === generation) onFailed();
        })
        .catch(onFailed);
    },
    onResume() {
      if (isDisposed) return;
      const own = generation;
      const isCurrent = (): boolean => !isDisposed && own === generation;
      void waitReady(isCurrent)
        .then((answer) => {
          if (answer === 'ready' && isCurrent()) service.onResume();
        })
        .catch(onFailed);
    },
    dispose() {
      isDisposed = true;
      generation += 1;
      service.dispose();
    },
  };
  return new Proxy(service, {
    get(target, name) {
      if (Object.hasOwn(overrides, name)) return overrides[name as keyof typeof overrides];
      const member: unknown = Reflect.get(target, name, target);
      // Private members exist on the service itself only.
      return typeof member === 'function' ? member.bind(target) : member;
    },
  });
}
