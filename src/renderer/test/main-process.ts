import type { RpcCall } from '#shared/rpc/channel.ts';
import { createRpcClients, type RpcClients } from '#renderer/platform/rpc/client.ts';

/** Answers a call, or throws what the page is to see; a generator feeds a subscription. */
export type TestProcedures = Record<string, (input: never, call: RpcCall) => unknown>;

/** The clients of a page whose main process knows only these procedures ("chats.list"). */
export function connectTestProcedures(procedures: TestProcedures): RpcClients {
  let reply = (_message: unknown): void => {};
  async function answer(call: RpcCall): Promise<void> {
    const { id, path, input, type } = call;
    try {
      const procedure = procedures[path];
      if (!procedure) throw new Error(`No procedure "${path}"`);
      const result = await procedure(input as never, call);
      if (type !== 'subscription') {
        reply({ id, data: structuredClone(result) });
        return;
      }
      for await (const data of result as AsyncIterable<unknown>) reply({ id, data });
      reply({ id, done: true });
    } catch (error) {
      const { message, code } = error as { message: string; code?: string };
      const details = { kind: 'test', reason: code ?? message };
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
