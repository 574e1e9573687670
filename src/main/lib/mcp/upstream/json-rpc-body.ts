import { isRecord, parseJson } from '#shared/json.ts';

/** What credentials and permissions of a connector can be limited to. */
const gatewayMethods: ReadonlySet<unknown> = new Set([
  'initialize',
  'tools/list',
  'tools/call',
  'resources/list',
  'resources/read',
  'prompts/list',
  'prompts/get',
]);

/**
 * Which of those methods a request carries. With `mayFollowInitialize`, the notice that ends a handshake
 * counts as a part of it.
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

/** A request of a view that a server shows to people. */
export interface McpAppRequest {
  method: 'resources/read' | 'tools/call';
  id?: string | number;
  /** The address or the tool that it names. */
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

/** The one message, or those of a batch. */
function messagesOf(parsed: unknown): Record<string, unknown>[] {
  return [parsed].flat().filter(isRecord);
}
