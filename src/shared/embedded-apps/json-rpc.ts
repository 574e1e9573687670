import { isRecord } from '#shared/json.ts';
import { copyJson, hasOnlyKeys, measureJson } from './json-data.ts';

export type RequestId = string | number;
export type JsonObject = Record<string, unknown>;

export interface JsonRpcRequest {
  jsonrpc: '2.0';
  id: RequestId;
  method: string;
  params?: JsonObject;
}

export interface JsonRpcNotification {
  jsonrpc: '2.0';
  method: string;
  params?: JsonObject;
}

export interface JsonRpcErrorObject {
  code: number;
  message: string;
  data?: unknown;
}

export interface JsonRpcResult {
  jsonrpc: '2.0';
  id: RequestId;
  result: unknown;
}

export interface JsonRpcFailure {
  jsonrpc: '2.0';
  id: RequestId;
  error: JsonRpcErrorObject;
}

export type JsonRpcMessage = JsonRpcRequest | JsonRpcNotification | JsonRpcResult | JsonRpcFailure;

/** The transports check messages up to this size. The connection measures every message against its own limit. */
const maxInspectedBytes = 2 ** 24;

/** Returns whether a value has the members of a JSON-RPC 2.0 message. Does not check its id or its data. */
export function isJsonRpcEnvelope(value: unknown): value is JsonRpcMessage {
  if (!isRecord(value) || value.jsonrpc !== '2.0') return false;
  if (value.method !== undefined) {
    return (
      typeof value.method === 'string' &&
      (value.params === undefined || isRecord(value.params)) &&
      hasOnlyKeys(value, ['jsonrpc', 'id', 'method', 'params'])
    );
  }
  if (value.id === undefined) return false;
  if (value.error === undefined) {
    return 'result' in value && hasOnlyKeys(value, ['jsonrpc', 'id', 'result', 'error']);
  }
  return isErrorObject(value.error) && hasOnlyKeys(value, ['jsonrpc', 'id', 'error']);
}

function isErrorObject(value: unknown): boolean {
  return isRecord(value) && Number.isSafeInteger(value.code) && typeof value.message === 'string';
}

/** Returns whether a value is a JSON-RPC 2.0 message made of plain JSON data. */
export function isJsonRpcMessage(value: unknown): value is JsonRpcMessage {
  try {
    return isJsonRpcEnvelope(value) && measureJson(value, maxInspectedBytes) !== undefined;
  } catch {
    return false;
  }
}

export function isRequestId(value: unknown): value is RequestId {
  return typeof value === 'string' || Number.isSafeInteger(value);
}

/** Copies a message, keeping only the members that JSON-RPC defines. Throws if it is not a JSON-RPC message. */
export function canonicalJsonRpcMessage(value: unknown): JsonRpcMessage {
  const { jsonrpc, id, method, params, result, error } = value as Record<string, unknown>;
  const message = copyJson({ jsonrpc, id, method, params, result, error });
  if (!isJsonRpcMessage(message)) throw new TypeError('Expected a JSON-RPC message');
  return message;
}
