import type { AnyTRPCProcedure, inferProcedureInput, inferProcedureOutput } from '@trpc/server';
import type { AppRouter } from '#main/rpc/router.ts';
import type { CodedError } from '#shared/errors.ts';
import type { RpcCall } from '#shared/rpc/channel.ts';
import { createRpcClients, type RpcClients } from '#renderer/platform/rpc/client.ts';

/** A fake may leave out the fields that its test does not need. Those that it returns are checked. */
type Sparse<Value> = Value extends Date | Uint8Array
  ? Value
  : Value extends readonly (infer Item)[]
    ? readonly Sparse<Item>[]
    : Value extends object
      ? { [Field in keyof Value]?: Sparse<Value[Field]> }
      : Value;

type Result<Output> = [Output] extends [AsyncIterable<infer Event>]
  ? AsyncIterable<Sparse<Event>> | Iterable<Sparse<Event>>
  : [Output] extends [void]
    ? unknown
    : Sparse<Output> | Promise<Sparse<Output>>;

type Implementation<Procedure extends AnyTRPCProcedure> = (
  input: inferProcedureInput<Procedure>,
  call: RpcCall,
) => Result<inferProcedureOutput<Procedure>>;

/** One `{ path, procedure }` for each procedure of a router and of its nested routers. */
type Flatten<Routes, Prefix extends string = ''> = {
  [Name in keyof Routes & string]: Routes[Name] extends AnyTRPCProcedure
    ? { path: `${Prefix}${Name}`; procedure: Routes[Name] }
    : Flatten<Routes[Name], `${Prefix}${Name}.`>;
}[keyof Routes & string];

/**
 * Fake procedures by path ("chats.list"), typed from the router. Each returns its result or throws the error
 * that the page should see. A subscription is a generator.
 */
export type TestProcedures = {
  [Route in Flatten<AppRouter['_def']['record']> as Route['path']]?: Implementation<
    Route['procedure']
  >;
};

type UntypedProcedures = Partial<Record<string, (input: never, call: RpcCall) => unknown>>;

/** Returns a page's RPC clients, connected to a fake main process with only these procedures. */
export function connectTestProcedures(procedures: TestProcedures): RpcClients {
  let reply = (_message: unknown): void => {};
  async function answer(call: RpcCall): Promise<void> {
    const { id, path, input, type } = call;
    try {
      const procedure = (procedures as UntypedProcedures)[path];
      if (!procedure) throw new Error(`No procedure "${path}"`);
      const result = await procedure(input as never, call);
      if (type !== 'subscription') {
        reply({ id, data: structuredClone(result) });
        return;
      }
      for await (const data of result as AsyncIterable<unknown>) reply({ id, data });
      reply({ id, done: true });
    } catch (error) {
      const { message, code, trpcDetails } = error as Error & Partial<CodedError>;
      const details = { kind: 'test', reason: code ?? message, ...trpcDetails };
      reply({ id, error: { message, code: -32603, data: { details } } });
    }
  }
  return createRpcClients({
    post: (message) => {
      if ('path' in (message as RpcCall)) void answer(message as RpcCall);
    },
    listen: (onMessage) => {
      reply = onMessage;
      return () => {};
    },
  });
}
