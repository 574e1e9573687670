import { isRecord, parseJson } from '#shared/json.ts';

/** The methods to which a gateway connector's credentials and permissions can be limited. */
export const gatewayMethods: ReadonlySet<unknown> = new Set([
  'initialize',
  'tools/list',
  'tools/call',
  'resources/list',
  'resources/read',
  'prompts/list',
  'prompts/get',
]);

/**
 * Returns the gateway methods in a request body. With `mayFollowInitialize`, the notification that ends the
 * handshake counts as "initialize".
 */
export function extractJsonRpcMethods(
  body: unknown,
  mayFollowInitialize = false,
): ReadonlySet<string> | 'unknown' {
  const parsed = typeof body === 'string' ? parseJson(body) : undefined;
  if (mayFollowInitialize && isRecord(parsed)) {
    const { jsonrpc, method } = parsed;
    const isNotice = jsonrpc === '2.0' && !('id' in parsed);
    if (isNotice && method === 'notifications/initialized') return new Set(['initialize']);
  }
  const methods = messagesOf(parsed)
    .map(({ method }) => method)
    .filter((method): method is string => gatewayMethods.has(method));
  return methods.length === 0 ? 'unknown' : new Set(methods);
}

/** Summarises a request of an application view. */
export interface McpAppRequest {
  method: 'resources/read' | 'tools/call';
  id?: string | number;
  /** The resource URI or the tool name. */
  target?: string;
}

export function parseMcpAppRequest(
  body: unknown,
  allowToolsCall: boolean,
): McpAppRequest | undefined {
  const parsed = typeof body === 'string' ? parseJson(body) : undefined;
  const methods = messagesOf(parsed).map(({ method }) => method);
  const method = (['resources/read', 'tools/call'] as const).find(
    (name) => methods.includes(name) && (name !== 'tools/call' || allowToolsCall),
  );
  if (!method || !isRecord(parsed)) return method && { method };
  const { jsonrpc, id, params } = parsed;
  const isId = (typeof id === 'string' && id !== '') || Number.isSafeInteger(id);
  const target = isRecord(params)
    ? method === 'tools/call'
      ? params.name
      : params.uri
    : undefined;
  return {
    method,
    ...(jsonrpc === '2.0' && isId && { id: id as string | number }),
    ...(typeof target === 'string' && { target }),
  };
}

/** Returns the single message, or the messages of a batch. */
function messagesOf(parsed: unknown): Record<string, unknown>[] {
  return [parsed].flat().filter(isRecord);
}
