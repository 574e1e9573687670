import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { McpAppDocumentServer } from './document-server.ts';
import { FrameRoutes } from './frame-routes.ts';
import { McpAppViews } from './mcp-app-views.ts';

let apps: ReturnType<typeof createMcpApps> | undefined;

/** Returns the services behind the views that connectors show in conversations. */
export function getMcpApps(): ReturnType<typeof createMcpApps> {
  apps ??= createMcpApps();
  return apps;
}

function createMcpApps() {
  const runtime = getMcpRuntime();
  const { appTools } = runtime.service;
  const routes = new FrameRoutes();
  const views = new McpAppViews({
    routes,
    appTools,
    pool: runtime.pool,
    listRecords: (scope) => runtime.identityConnectorConfigOwner.catalog(scope).connectors,
    findSubChat: getSubChatRecord,
    callAuthorizedTool: (...call) => runtime.callAuthorizedTool(...call),
  });
  return {
    views,
    documents: new McpAppDocumentServer({
      routes,
      readView: ({ scope, routeId, resourceUri }, signal) =>
        views.readResource(scope, routeId, resourceUri, signal),
      log: createCategoryLogger('McpApp'),
    }),
  };
}
