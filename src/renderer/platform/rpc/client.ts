import { createTRPCClient, TRPCClientError, type TRPCClient, type TRPCLink } from '@trpc/client';
import { observable } from '@trpc/server/observable';
import type { AppRouter } from '#main/rpc/router.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import { channelLink } from '#shared/rpc/channel-link.ts';

export type RpcClient = TRPCClient<AppRouter>;

export interface RpcClients {
  /** Carries no identity: for what works before anybody has signed in. */
  raw: RpcClient;
  /** Its calls count only for this identity; after a switch they fail with "IDENTITY_SCOPE_STALE". */
  bindIdentityClient(scope: LocalIdentityScope, isCurrent: () => boolean): RpcClient;
}

/** The clients of one page. They share its channel, so a page makes them once. */
export function createRpcClients(channel: Channel): RpcClients {
  const link = channelLink<AppRouter>(channel);
  return {
    raw: createTRPCClient<AppRouter>({ links: [link] }),
    bindIdentityClient: (scope, isCurrent) =>
      createTRPCClient<AppRouter>({ links: [identityLink(scope, isCurrent), link] }),
  };
}

/**
 * The main process refuses calls of an identity that has gone. An answer that was already on its way is
 * dropped here.
 */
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
