/** The conversation and application that a request's URL names. */
export interface McpAdaptorRequestScope {
  sourceChatId?: string;
  subChatId?: string;
  /** The application whose session sends the request. */
  appUpstreamName?: string;
  executionScopeId?: string;
}

const executionScopePattern = /^[A-Za-z0-9][\w.:-]{0,127}$/;
const appUpstreamPattern = /^nkapp\.[A-Za-z0-9][\w.-]{0,127}$/;
const chatPath = /^\/chat\/([^/]+)\/?$/;

/** Parses "/chat/ID?subChatId=ID"; any other path is unscoped. Throws a `TypeError` for an invalid route. */
export function parseMcpAdaptorRequestScope({
  pathname,
  searchParams,
}: URL): McpAdaptorRequestScope {
  const read = (name: string): string | undefined => searchParams.get(name) ?? undefined;
  const subChatId = read('subChatId');
  const appUpstreamName = read('appUpstream');
  const executionScopeId = read('executionScope');
  if (executionScopeId !== undefined && !executionScopePattern.test(executionScopeId)) {
    throw new TypeError('MCP execution scope is invalid');
  }
  if (appUpstreamName !== undefined && !appUpstreamPattern.test(appUpstreamName)) {
    throw new TypeError('App Agent MCP upstream is invalid');
  }
  if (pathname.startsWith('/upstream/')) throw new TypeError('MCP route is invalid');
  const [, chatId] = chatPath.exec(pathname) ?? [];
  const isSession =
    chatId !== undefined && subChatId !== undefined && appUpstreamName !== undefined;
  if (executionScopeId !== undefined && !isSession) {
    throw new TypeError('MCP execution scope requires its App Agent Session route');
  }
  if (chatId === undefined) return {};
  const sourceChatId = decodeURIComponent(chatId);
  return { sourceChatId, subChatId, appUpstreamName, executionScopeId };
}

/** Builds the URL at which a conversation's engine reaches the gateway. */
export function formatSessionUrl(
  gatewayUrl: string,
  scope: McpAdaptorRequestScope & { sourceChatId: string; subChatId: string },
): string {
  const { sourceChatId, subChatId, appUpstreamName, executionScopeId } = scope;
  const url = new URL(`/chat/${encodeURIComponent(sourceChatId)}`, gatewayUrl);
  url.searchParams.set('subChatId', subChatId);
  if (appUpstreamName) url.searchParams.set('appUpstream', appUpstreamName);
  if (executionScopeId) url.searchParams.set('executionScope', executionScopeId);
  return url.href;
}
