import type { Dispose } from '#shared/async/disposable.ts';
import {
  type TurnTransportContext,
  turnTransportContextRegistry,
} from '../model-gateway/turn-transport-context.ts';

/** Makes a turn the running one of its conversation for tools that call models, until released or aborted. */
export function registerMainSessionTransportTurn(
  { signal, ...context }: TurnTransportContext & { signal: AbortSignal },
  registry = turnTransportContextRegistry,
): Dispose {
  signal.throwIfAborted();
  const snapshot = registry.activate(context);
  const release = (): void => {
    signal.removeEventListener('abort', release);
    if (registry.getSnapshot(context.runtimeScopeId) === snapshot) registry.close(context);
  };
  signal.addEventListener('abort', release, { once: true });
  return release;
}
