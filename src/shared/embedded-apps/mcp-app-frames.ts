import type { CallToolResult, Tool } from '@modelcontextprotocol/client';

/** The scheme and the path under which the main process serves the documents of views. */
export const MCP_APP_SCHEME = 'mcp-app';
export const MCP_APP_PATH = '/mcp_app';
export const MCP_APP_SERVER_QUERY_PARAM = 'server';
export const MCP_APP_ROUTE_ID_QUERY_PARAM = 'route';

/** The data type with which a document without a bridge reports that it can be shown. */
export const MCP_APP_READY_MESSAGE = '__mcpAppReady';

/** The data type with which the page of a workbench learns that the agent has used a tool. */
export const AGENT_TOOL_FINISHED_MESSAGE = 'agentToolFinished';

/** The data type with which the document server reports that it cannot provide the view. */
export const MCP_APP_FAILED_MESSAGE = '__mcpAppUnavailable';

/** Tells a view which questions and approvals the conversation waits for. */
export const MCP_APP_INTERACTIONS_METHOD = 'nuvikwork/host/v1/interactions-changed';

/** The rest of a longer line that a view logs is left out. */
export const MAX_VIEW_LOG_LENGTH = 8192;

/** What a page needs to show the view of a tool call. */
export interface McpAppFrame {
  routeId: string;
  /** The logical address of the document. */
  address: string;
  serverName: string;
  displayServerName: string;
  /** True for a view of the product's own packages, which may follow what the user is being asked. */
  followsInteractions: boolean;
  tool: Tool;
  toolInput: Record<string, unknown>;
  toolResult: CallToolResult;
}
