/** For whom a request to the gateway is, as its address says. */
export interface McpAdaptorRequestScope {
  sourceChatId?: string;
  subChatId?: string;
  /** The application whose session asks. */
  appUpstreamName?: string;
  executionScopeId?: string;
}

const executionScopePattern = /^[A-Za-z0-9][\w.:-]{0,127}$/;
const appUpstreamPattern = /^nkapp\.[A-Za-z0-9][\w.-]{0,127}$/;
const chatPath = /^\/chat\/([^/]+)\/?$/;

/** "/chat/ID?subChatId=ID" speaks for a conversation, "/" for nobody. Fails when the two are mixed up. */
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

/** The address at which the agent of a conversation finds its tools. */
export function chatAddress(gatewayUrl: string, chatId: string, subChatId: string): string {
  const address = new URL(`/chat/${encodeURIComponent(chatId)}`, gatewayUrl);
  address.searchParams.set('subChatId', subChatId);
  return address.href;
}
