import { getUntypedClient, type TRPCProcedureOptions } from '@trpc/client';
import type {
  QueryFilters,
  UseMutationOptions,
  UseSuspenseQueryOptions,
} from '@tanstack/react-query';
import type { RpcClient } from './client.ts';

interface QueryNode<Input, Output> {
  /** Returns options for `useQuery` and `useSuspenseQuery`: `useQuery(rpc.chats.list.queryOptions(input))`. */
  queryOptions(input: Input): UseSuspenseQueryOptions<Output> & { queryKey: readonly unknown[] };
  /** Returns the cache key for one input, as `setQueryData` needs it. */
  queryKey(input: Input): readonly unknown[];
  /** Returns a filter that matches every input, as `invalidateQueries` needs it. */
  queryFilter(): QueryFilters;
}

interface MutationNode<Input, Output> {
  /** Returns options for `useMutation`. A failure is shown to the user unless `meta.showsFailure` is set. */
  mutationOptions(): UseMutationOptions<Output, Error, Input>;
}

type WithOptions<Node> = Node extends {
  query: (input: infer Input, ...rest: never[]) => Promise<infer Output>;
}
  ? Node & QueryNode<Input, Output>
  : Node extends { mutate: (input: infer Input, ...rest: never[]) => Promise<infer Output> }
    ? Node & MutationNode<Input, Output>
    : Node extends { subscribe: unknown }
      ? Node
      : { readonly [Name in keyof Node]: WithOptions<Node[Name]> };

/**
 * The main process's procedures with their tRPC methods (`query`, `mutate`, `subscribe`) and helpers for the
 * query cache.
 */
export type RpcApi = WithOptions<RpcClient>;

/** Wraps a client with query helpers. `owner` separates the cache entries of different identities. */
export function createRpcApi(client: RpcClient, owner: string): RpcApi {
  const untyped = getUntypedClient(client as never);

  function call(path: string, method: string, args: readonly unknown[]): unknown {
    const [input, options] = args as [unknown, TRPCProcedureOptions?];
    switch (method) {
      case 'query':
        return untyped.query(path, input, options);
      case 'mutate':
        return untyped.mutation(path, input, options);
      case 'subscribe':
        return untyped.subscription(path, input, options ?? {});
      case 'queryKey':
        return [owner, path, input];
      case 'queryFilter':
        return { queryKey: [owner, path] };
      case 'queryOptions':
        return {
          queryKey: [owner, path, input],
          queryFn: ({ signal }: { signal: AbortSignal }) => untyped.query(path, input, { signal }),
        };
      case 'mutationOptions':
        return { mutationFn: (variables: unknown) => untyped.mutation(path, variables) };
      default:
        throw new TypeError(`A procedure has no "${method}"`);
    }
  }

  const nodeAt = (path: readonly string[]): unknown =>
    new Proxy(() => {}, {
      // The proxy must not look like a promise when it is awaited.
      get: (_target, name) =>
        typeof name === 'string' && name !== 'then' ? nodeAt([...path, name]) : undefined,
      apply: (_target, _self, args: unknown[]) =>
        call(path.slice(0, -1).join('.'), path.at(-1) ?? '', args),
    });
  return nodeAt([]) as RpcApi;
}
