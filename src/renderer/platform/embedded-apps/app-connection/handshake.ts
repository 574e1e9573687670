import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/client';
import {
  LATEST_PROTOCOL_VERSION,
  SUPPORTED_PROTOCOL_VERSIONS,
} from '@modelcontextprotocol/ext-apps/app-bridge';
import { appError, transportError } from '#shared/embedded-apps/errors.ts';
import type {
  JsonRpcMessage,
  JsonRpcNotification,
  JsonRpcRequest,
} from '#shared/embedded-apps/json-rpc.ts';
import type { AppJsonRpcConnection } from '../connection/app-json-rpc-connection.ts';
import {
  checkNotificationParams,
  checkRequestParams,
  checkRequestResult,
} from '../connection/method-schemas.ts';
import { HOST_CONTEXT_CHANGED, type HostContext } from '../host-context/host-context.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import type { ConnectionRole, ConnectionState } from './connection-state.ts';
import { Gate } from './gate.ts';

const INITIALIZE = 'ui/initialize';
const INITIALIZED = 'ui/notifications/initialized';
const TOOLS_CHANGED = 'notifications/tools/list_changed';
const maxWaitingPatches = 64;
const acceptedVersions: readonly unknown[] = [
  LATEST_PROTOCOL_VERSION,
  ...SUPPORTED_PROTOCOL_VERSIONS,
];

interface Owner {
  readonly role: ConnectionRole;
  state(): ConnectionState;
  /** Returns whether the connection is in use. Fails it first if its time to initialise is up. */
  isActive(): boolean;
  connection(): AppJsonRpcConnection;
  transportStarted(): void;
  /** Host: takes over the application's records and returns the context to answer with. */
  acceptApp(params: InitializeParams): HostContext;
  /** Application: chooses the agent event protocol that the host's records allow. */
  negotiate(result: InitializeResult): void;
  /** Application: takes over what the host has answered. */
  acceptHost(): void;
  /** Host: both halves of the handshake are complete. */
  hostReady(): void;
  receiveHostContext(patch: unknown): void;
  receiveToolsChanged(params: unknown): void;
  /** Returns whether the request is refused, and why. */
  admit(request: JsonRpcRequest, isEarly: boolean): void;
  report(error: Error): void;
}

export interface InitializeParams {
  appInfo: { name: string; version: string };
  appCapabilities: object;
}

export interface InitializeResult {
  hostCapabilities: object;
}

/** Watches the initialisation messages in both directions and holds back what comes too early. */
export class Handshake {
  readonly #owner: Owner;
  /** Opens when the transport has started. */
  readonly started = new Gate();
  /** Application: opens when the connection is ready. Exists from the "initialized" notification on. */
  confirmed: Gate | undefined;
  #hasBegun = false;
  #initializeId: RequestId | undefined;
  #reply: 'none' | 'sending' | 'accepted' = 'none';
  #isConfirmedEarly = false;
  #context: HostContext | undefined;
  #waitingPatches = 0;

  constructor(owner: Owner) {
    this.#owner = owner;
  }

  /** Resolves when requests of the other end may be answered. */
  whenStarted(): Promise<void> {
    return (this.confirmed ?? this.started).opened;
  }

  get rejectsRequests(): boolean {
    return this.#owner.state() !== 'ready' && !this.confirmed;
  }

  close(reason: Error): void {
    this.started.reject(reason);
    this.confirmed?.reject(reason);
  }

  /** The application has confirmed its initialisation. */
  confirm(): void {
    if (this.#reply === 'accepted') this.#owner.hostReady();
    else this.#isConfirmedEarly = true;
  }

  /** Returns the transport for the message layer, which also follows the handshake. */
  wrap(transport: AppTransport): AppTransport {
    const wrapped: AppTransport = {
      start: async () => {
        try {
          await transport.start();
        } catch (cause) {
          throw transportError('Transport start failed', cause);
        }
        if (!this.#owner.isActive()) return;
        this.#owner.transportStarted();
        this.started.open();
      },
      send: (message) => this.#send(transport, message),
      close: () => transport.close(),
    };
    transport.onmessage = (...received) => wrapped.onmessage?.(...received);
    transport.onerror = (error) => wrapped.onerror?.(error);
    transport.onclose = () => wrapped.onclose?.();
    return wrapped;
  }

  async #send(transport: AppTransport, message: JSONRPCMessage): Promise<void> {
    const { role } = this.#owner;
    if ('method' in message) {
      const { method } = message;
      if (method === HOST_CONTEXT_CHANGED && this.#owner.state() !== 'ready') return;
      if (role === 'app' && method === INITIALIZE && 'id' in message)
        this.#initializeId = message.id;
      if (role === 'app' && method === INITIALIZED) {
        this.#owner.acceptHost();
        this.confirmed = new Gate();
      }
    } else if (role === 'host' && this.#isInitializeReply(message)) {
      await this.started.opened;
      this.#reply = 'sending';
      await transport.send(message);
      if (!this.#owner.isActive()) return;
      this.#reply = 'accepted';
      if (this.#isConfirmedEarly) this.#owner.hostReady();
      return;
    }
    await transport.send(message);
  }

  /** The reply carries the context of the moment in which the request arrived. */
  prepareOutgoing(message: JSONRPCMessage): JSONRPCMessage {
    if (this.#owner.role !== 'host' || !this.#isInitializeReply(message)) return message;
    return { ...message, result: { ...message.result, hostContext: this.#context } };
  }

  /** Returns false to drop a message. Throws if it breaks the protocol. */
  receive(message: JsonRpcMessage): boolean {
    if (!this.#owner.isActive()) return false;
    if (!('method' in message)) return this.#receiveResponse(message);
    return 'id' in message && message.id !== undefined
      ? this.#receiveRequest(message as JsonRpcRequest)
      : this.#receiveNotification(message);
  }

  #receiveRequest(request: JsonRpcRequest): boolean {
    if (request.method !== INITIALIZE) {
      this.#owner.admit(request, this.rejectsRequests);
      return true;
    }
    if (this.#owner.role !== 'host' || this.#hasBegun || this.#owner.state() === 'ready') {
      throw protocolError('Duplicate or unexpected initialization');
    }
    const params = checkRequestParams(INITIALIZE, request.params);
    if (!params.valid) throw protocolError('Invalid initialization request');
    this.#hasBegun = true;
    this.#initializeId = request.id;
    this.#context = this.#owner.acceptApp(params.value as InitializeParams);
    return true;
  }

  #receiveResponse(
    message: Exclude<JsonRpcMessage, JsonRpcRequest | JsonRpcNotification>,
  ): boolean {
    const isReply =
      this.#owner.role === 'app' &&
      this.#owner.state() !== 'ready' &&
      message.id === this.#initializeId &&
      'result' in message;
    if (!isReply) return true;
    const result = checkRequestResult(INITIALIZE, message.result);
    const { protocolVersion } = (result.valid ? result.value : {}) as { protocolVersion?: string };
    if (!result.valid || !acceptedVersions.includes(protocolVersion)) {
      throw protocolError('Invalid initialization result');
    }
    this.#owner.negotiate(result.value as InitializeResult);
    return true;
  }

  #receiveNotification({ method, params }: JsonRpcNotification): boolean {
    const { role } = this.#owner;
    if (role === 'host' && method === INITIALIZED) {
      if (!checkNotificationParams(method, params).valid) {
        throw protocolError('Invalid initialized notification');
      }
      if (this.#owner.state() === 'ready') return false;
      if (this.#reply === 'none') {
        throw protocolError('Initialized arrived before initialization response');
      }
    }
    if (role === 'app' && method === HOST_CONTEXT_CHANGED) {
      const patch = checkNotificationParams(method, params);
      if (!patch.valid) {
        this.#owner.report(protocolError('Invalid host context notification'));
        return false;
      }
      this.#receivePatch(params);
    }
    if (role === 'host' && method === TOOLS_CHANGED) this.#owner.receiveToolsChanged(params);
    return true;
  }

  #receivePatch(patch: unknown): void {
    const owner = this.#owner;
    if (owner.state() === 'ready') owner.receiveHostContext(patch);
    else if (this.confirmed) {
      if (this.#waitingPatches >= maxWaitingPatches) {
        const message = 'Too many pending environment notifications';
        throw appError('ResourceLimitError', message);
      }
      const lease = owner.connection().reserveMessage(patch, true);
      this.#waitingPatches += 1;
      const apply = (): void => {
        if (owner.state() === 'ready') owner.receiveHostContext(lease.value);
      };
      void this.confirmed.opened
        .then(apply, () => undefined)
        .finally(() => {
          this.#waitingPatches -= 1;
          lease.release();
        });
    }
  }

  #isInitializeReply(
    message: JSONRPCMessage,
  ): message is Extract<JSONRPCMessage, { result: unknown }> {
    return (
      this.#initializeId !== undefined && 'result' in message && message.id === this.#initializeId
    );
  }
}

const protocolError = (message: string): Error => appError('ProtocolError', message);
