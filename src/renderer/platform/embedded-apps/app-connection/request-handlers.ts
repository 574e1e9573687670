import type { BaseContext } from '@modelcontextprotocol/client';
import * as z from 'zod';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  appError,
  connectionClosed,
  RPC_SERVER_ERROR,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import type { AppJsonRpcConnection } from '../connection/app-json-rpc-connection.ts';
import type { IncomingHandler } from '../connection/incoming-requests.ts';
import type { MethodCodec } from '../connection/types.ts';

export type RequestHandler = IncomingHandler;
/** Called when a request arrives. The returned function runs when the request's work is over. */
export type Admission = (params: unknown) => Dispose | undefined;

interface Hooks {
  /** The MCP library's end, which calls the handlers. */
  engine: {
    setRequestHandler(
      method: string,
      schemas: { params: typeof anyObject; result: typeof anyObject },
      handler: (params: object, context: BaseContext) => Promise<Record<string, unknown>>,
    ): void;
    removeRequestHandler(method: string): void;
  };
  connection: () => AppJsonRpcConnection;
  isReady: () => boolean;
  isIdle: () => boolean;
  isOpen: () => boolean;
  /** Resolves when requests may be answered. */
  whenStarted: () => Promise<void>;
  /** Throws unless this end has declared that it serves the method. */
  assertServed: (method: string) => void;
}

const anyObject = z.looseObject({});
const anything: MethodCodec = {
  params: async (value) => ({ valid: true, value }),
  result: async (value) => ({ valid: true, value }),
};

const methodPattern = /^[a-z][a-z0-9./-]*\/v[1-9][0-9]*\/[a-z][a-zA-Z0-9-]*$/;
const reservedPrefixes = [
  'ui/',
  'tools/',
  'notifications/',
  'nuvikwork/ui/input/',
  'nuvikwork/agent-events/',
];
const maxExtensionMethods = 64;
const methodNotFound = -32601;

export const notInitialized = (): RpcError =>
  new RpcError(RPC_SERVER_ERROR, 'Connection is not initialized');

/** The request handlers and extension methods of one end. */
export class RequestHandlers {
  readonly #hooks: Hooks;
  readonly #handlers = new Map<string, RequestHandler>();
  readonly #admissions = new Map<string, Admission>();
  readonly #codecs = new Map<string, MethodCodec>();
  readonly #builtin = new Set<string>();
  /** Methods whose handler is replaced by a refusal while one message is dispatched. */
  readonly #refused = new Set<string>();

  constructor(hooks: Hooks) {
    this.#hooks = hooks;
  }

  get(method: string): RequestHandler | undefined {
    return this.#handlers.get(method);
  }

  /** Installs the handler of a method, or removes it if none is given. */
  set(method: string, handler: RequestHandler | undefined, admission?: Admission): void {
    if (handler !== undefined && typeof handler !== 'function') {
      throw appError('ConfigurationError', 'Expected a request handler');
    }
    if (handler && !this.#hooks.isOpen()) {
      throw appError('ConnectionStateError', 'Connection is closed');
    }
    if (handler) this.#handlers.set(method, handler);
    else this.#handlers.delete(method);
    if (handler && admission) this.#admissions.set(method, admission);
    else this.#admissions.delete(method);
    this.#install(method);
  }

  admit(method: string, params: unknown): Dispose | undefined {
    return this.#admissions.get(method)?.(params);
  }

  registerExtension(method: string, codec: MethodCodec, isBuiltin: boolean): void {
    if (!this.#hooks.isIdle()) {
      throw appError('ConnectionStateError', 'Extensions must be registered before connecting');
    }
    if (!isBuiltin && this.#codecs.size - this.#builtin.size >= maxExtensionMethods) {
      throw appError('ResourceLimitError', 'Too many extension methods');
    }
    const isFree =
      methodPattern.test(method) &&
      !this.#codecs.has(method) &&
      !this.#handlers.has(method) &&
      !reservedPrefixes.some((prefix) => method.startsWith(prefix));
    if (!isFree) {
      throw appError('ConfigurationError', 'Extension method is already registered or reserved');
    }
    this.#codecs.set(method, codec);
    if (isBuiltin) this.#builtin.add(method);
  }

  removeExtension(method: string): void {
    this.#codecs.delete(method);
    this.#builtin.delete(method);
    this.set(method, undefined);
  }

  codecOf(method: string): MethodCodec | undefined {
    return this.#codecs.get(method);
  }

  /** Refuses the request that is about to be dispatched, until `restore` is called. */
  refuse(method: string, isEarly: boolean): void {
    const { engine, isReady, whenStarted } = this.#hooks;
    this.#refused.add(method);
    engine.removeRequestHandler(method);
    engine.setRequestHandler(method, { params: anyObject, result: anyObject }, (_params, context) =>
      this.#execute(context, method, {}, anything, async () => {
        if (!isReady()) await whenStarted();
        throw isEarly || !isReady()
          ? notInitialized()
          : new RpcError(methodNotFound, 'Method not found');
      }),
    );
  }

  restore(method: string): void {
    if (this.#refused.delete(method)) this.#install(method);
  }

  clear(): void {
    for (const method of this.#handlers.keys()) this.#hooks.engine.removeRequestHandler(method);
    for (const entries of [this.#handlers, this.#admissions, this.#codecs]) entries.clear();
    this.#builtin.clear();
  }

  #install(method: string): void {
    const { engine, isReady, whenStarted, assertServed } = this.#hooks;
    engine.removeRequestHandler(method);
    const handler = this.#handlers.get(method);
    if (!handler) return;
    engine.setRequestHandler(
      method,
      { params: anyObject, result: anyObject },
      (params, context) => {
        const codec = this.#codecs.get(method);
        return this.#execute(context, method, params, codec, async (input, options) => {
          if (!isReady()) await whenStarted();
          if (!isReady()) throw notInitialized();
          if (!codec) assertServed(method);
          return handler(input, options);
        });
      },
    );
  }

  async #execute(
    { mcpReq: { id, signal: engineSignal } }: BaseContext,
    method: string,
    params: unknown,
    codec: MethodCodec | undefined,
    work: IncomingHandler,
  ): Promise<Record<string, unknown>> {
    if (!this.#hooks.isOpen()) throw connectionClosed();
    const connection = this.#hooks.connection();
    const signal = connection.signalForIncoming(id, engineSignal);
    const result = await connection.executeIncoming(id, method, params, { signal }, work, codec);
    return result as Record<string, unknown>;
  }
}
