import { createTRPCClient, TRPCClientError, type TRPCClient, type TRPCLink } from '@trpc/client';
import { observable } from '@trpc/server/observable';
import type { AppRouter } from '#main/rpc/router.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import { channelLink } from '#shared/rpc/channel-link.ts';

export type RpcClient = TRPCClient<AppRouter>;

export interface RpcClients {
  /** A client without an identity, for calls before sign-in. */
  raw: RpcClient;
  /** Returns a client bound to one identity. After a switch its calls fail with "IDENTITY_SCOPE_STALE". */
  bindIdentityClient(scope: LocalIdentityScope, isCurrent: () => boolean): RpcClient;
}

/** Creates a page's RPC clients. They share its channel, so call this once per page. */
export function createRpcClients(channel: Channel): RpcClients {
  const link = channelLink<AppRouter>(channel);
  return {
    raw: createTRPCClient<AppRouter>({ links: [link] }),
    bindIdentityClient: (scope, isCurrent) =>
      createTRPCClient<AppRouter>({ links: [identityLink(scope, isCurrent), link] }),
  };
}

/** Drops responses that were in flight when the identity changed. The main process refuses later calls itself. */
function identityLink(
  expectedScope: LocalIdentityScope,
  isCurrent: () => boolean,
): TRPCLink<AppRouter> {
  return () =>
    ({ op, next }) =>
      observable((observer) => {
        const refuse = (): void =>
          observer.error(TRPCClientError.from(new Error('IDENTITY_SCOPE_STALE')));
        if (!isCurrent()) {
          refuse();
          return undefined;
        }
        const call = next({ ...op, context: { ...op.context, expectedScope } }).subscribe({
          next: (value) => (isCurrent() ? observer.next(value) : refuse()),
          error: (error) => observer.error(error),
          complete: () => observer.complete(),
        });
        return () => call.unsubscribe();
      });
}
