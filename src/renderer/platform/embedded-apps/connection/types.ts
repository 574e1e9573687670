import type { JSONRPCMessage, StandardSchemaV1 } from '@modelcontextprotocol/client';
import type {
  JsonObject,
  JsonRpcMessage,
  JsonRpcNotification,
  JsonRpcRequest,
} from '#shared/embedded-apps/json-rpc.ts';

export type CheckedValue = { valid: true; value: unknown } | { valid: false };

/** Checks the messages of an extension method, and may normalise them. */
export interface MethodCodec {
  params(value: unknown): Promise<CheckedValue>;
  result(value: unknown): Promise<CheckedValue>;
}

/**
 * The MCP library's `App` or `AppBridge`, which frames the messages. It must write a request or a notification
 * within the call that asks for it.
 */
export interface ProtocolEngine {
  request<Schema extends StandardSchemaV1>(
    request: { method: string; params?: JsonObject },
    resultSchema: Schema,
    options?: { signal?: AbortSignal; timeout?: number },
  ): Promise<StandardSchemaV1.InferOutput<Schema>>;
  notification(notification: { method: string; params?: JsonObject }): Promise<void>;
}

/** What the owner of a connection contributes to it. */
export interface ConnectionHooks {
  /** Returns the owner's own state. The connection refuses all work while it is false. */
  isOpen(): boolean;
  /** Receives failures after which the connection stays open. */
  onError(error: Error): void;
  /** Receives the first fatal failure. The connection closes itself right after. */
  onFatal(error: Error): void;
  /** The transport has closed. */
  onClose?(): void;
  /** Returns whether an incoming request that stops agent events may pass the request limit now. */
  acceptsAgentEventStop?(): boolean;
  /** Returns a smaller byte limit for the messages of a method, if there is one. */
  outgoingMessageLimit?(method: string): number | undefined;
  /** Returns the message to send instead. */
  prepareOutgoing?(message: JSONRPCMessage): JSONRPCMessage;
  /** Returns false to drop an incoming notification. */
  filterNotification?(message: JsonRpcNotification): boolean;
  /** Returns whether a request came too early and must be refused. */
  rejectBeforeReady?(request: JsonRpcRequest): boolean;
  /** Returns false to drop an incoming message. An exception is fatal. */
  beforeReceive?(message: JsonRpcMessage): boolean;
  afterReceive?(message: JsonRpcMessage): void;
  /** Called for every request that will be executed. The returned function runs when its work is over. */
  capture?(request: JsonRpcRequest): (() => void) | undefined;
}

export interface RequestSettings {
  /** Lets the request use the resources that are kept for control traffic. */
  control?: boolean;
  codec?: MethodCodec;
}

export interface NotificationSettings {
  control?: boolean;
  /** Whether the connection closes if the transport does not accept the message in time. Default: true. */
  closeOnTimeout?: boolean;
  /** Whether any failure to prepare or send it is fatal. */
  fatalOnFailure?: boolean;
  /** Whether a refusal by the transport is fatal. */
  fatalOnSendFailure?: boolean;
}

export interface PreparedNotification {
  send(): Promise<void>;
  release(): void;
}
