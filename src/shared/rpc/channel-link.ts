import { TRPCClientError, type TRPCLink } from '@trpc/client';
import type { AnyTRPCRouter } from '@trpc/server';
import { observable } from '@trpc/server/observable';
import type { Channel, RpcReply } from '#shared/rpc/channel.ts';

const closedError = { message: 'RPC_CHANNEL_CLOSED', code: -32603 };

/** Creates a tRPC link that sends every call over one channel. */
export function channelLink<Router extends AnyTRPCRouter>(channel: Channel): TRPCLink<Router> {
  let lastId = 0;
  let isClosed = false;
  const waiting = new Map<number, (reply: RpcReply) => void>();
  channel.listen(
    (message) => {
      const reply = message as RpcReply;
      waiting.get(reply.id)?.(reply);
    },
    () => {
      isClosed = true;
      for (const [id, settle] of waiting) settle({ id, error: closedError });
    },
  );
  return () =>
    ({ op }) =>
      observable((observer) => {
        if (isClosed) {
          observer.error(TRPCClientError.from({ error: closedError } as never));
          return;
        }
        const id = ++lastId;
        waiting.set(id, (reply) => {
          if ('error' in reply) {
            waiting.delete(id);
            observer.error(TRPCClientError.from({ error: reply.error } as never));
          } else if ('done' in reply) {
            waiting.delete(id);
            observer.complete();
          } else {
            observer.next({ result: { type: 'data', data: reply.data } });
            if (op.type === 'subscription') return;
            waiting.delete(id);
            observer.complete();
          }
        });
        const { expectedScope } = op.context;
        channel.post({ id, type: op.type, path: op.path, input: op.input, expectedScope });
        return () => {
          if (waiting.delete(id)) channel.post({ id, type: 'stop' });
        };
      });
}
