import {
  callTRPCProcedure,
  getTRPCErrorFromUnknown,
  getTRPCErrorShape,
  isTrackedEnvelope,
  type AnyTRPCRouter,
  type inferRouterContext,
} from '@trpc/server';
import type { Dispose } from '#shared/async/disposable.ts';
import type { Channel, RpcCall, RpcReply, RpcRequest } from '#shared/rpc/channel.ts';
import { rethrowAsRpcError } from './errors.ts';

/** Serves the calls that arrive on the channel until it closes or the returned function is called. */
export function serveRpc<Router extends AnyTRPCRouter>(
  router: Router,
  contextOf: (call: RpcCall) => Promise<inferRouterContext<Router>>,
  channel: Channel,
): Dispose {
  const running = new Map<number, AbortController>();
  const reply = (message: RpcReply): void => channel.post(message);

  async function answer(call: RpcCall, signal: AbortSignal): Promise<void> {
    const { id, type, path, input } = call;
    const result: unknown = await callTRPCProcedure({
      router,
      path,
      type,
      ctx: await contextOf(call),
      getRawInput: async () => input,
      signal,
      batchIndex: 0,
    });
    if (type !== 'subscription') {
      reply({ id, data: result });
      return;
    }
    for await (const item of result as AsyncIterable<unknown>) {
      if (signal.aborted) return;
      reply({ id, data: isTrackedEnvelope(item) ? { id: item[0], data: item[1] } : item });
    }
    reply({ id, done: true });
  }

  async function receive(request: RpcRequest): Promise<void> {
    if (request.type === 'stop') {
      running.get(request.id)?.abort();
      return;
    }
    const { id, type, path, input } = request;
    const controller = new AbortController();
    running.set(id, controller);
    try {
      await answer(request, controller.signal).catch((error) => rethrowAsRpcError(error, path));
    } catch (cause) {
      if (controller.signal.aborted) return;
      const error = getTRPCErrorFromUnknown(cause);
      const config = router._def._config;
      reply({ id, error: getTRPCErrorShape({ config, error, type, path, input, ctx: undefined }) });
    } finally {
      running.delete(id);
      // A subscription that has failed may still listen to the events that it was going to read.
      if (type === 'subscription') controller.abort();
    }
  }

  const stopAll = (): void => {
    for (const controller of running.values()) controller.abort();
  };
  const unlisten = channel.listen((message) => void receive(message as RpcRequest), stopAll);
  return () => {
    unlisten();
    stopAll();
  };
}
