import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

const isMacOrWindows = (): boolean => ['darwin', 'win32'].includes(process.platform);

export const startupTasks: StartupTask[] = [
  {
    name: 'connectorGateways',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['accounts'],
    start: async () => (await import('./gateway-providers/start.ts')).startGatewayProviders(),
  },
  {
    name: 'mcp',
    phase: 'core',
    wokenBy: 'row: a connector',
    after: ['accounts', 'connectorGateways', 'connectorPrograms'],
    registers: ['mcpPool', 'mcpAdaptor'],
    start: async () => (await import('./start.ts')).startMcp(),
  },
  {
    name: 'mcpSignIns',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp', 'accountConnectors', 'browserRelay', 'systemConnectors'],
    start: async () => (await import('./lifecycle/start.ts')).followSignIns(),
  },
  {
    name: 'plugins',
    phase: 'core',
    wokenBy: 'row: an installed plugin',
    after: ['mcp'],
    start: async () => (await import('./plugin-connectors/start.ts')).startPlugins(),
  },
  {
    name: 'mcpMarketCatalog',
    phase: 'post-window',
    wokenBy: 'time: the next refresh of the catalogue',
    after: ['mcp'],
    messages: {
      started: 'MCP market catalog refresh started',
      failed: 'MCP market catalog refresh initialization failed',
      failureLevel: 'warn',
    },
    start: async () => (await import('./markets/start.ts')).initMcpMarketCatalog(),
  },
  {
    name: 'enterpriseConnectors',
    phase: 'post-window',
    wokenBy: 'event: a sign-in to an organisation',
    after: ['mcp', 'mcpMarketCatalog', 'enterpriseExtensions'],
    start: async () =>
      (await import('./enterprise-connectors/start.ts')).startEnterpriseConnectors(),
  },
  {
    name: 'computerUseConnector',
    phase: 'post-window',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    skipReason: () =>
      isMacOrWindows() ? undefined : 'Computer Use Connector skipped: not supported',
    messages: {
      started: 'Computer Use Connector initialized',
      failed: 'Computer Use Connector initialization failed',
    },
    start: async () => (await import('./computer-use/start.ts')).initComputerUseConnector(),
  },
];
