import { McpServer } from '@modelcontextprotocol/server';

/** The service of an application that brings an MCP server of its own. */
export const mcpServer = new McpServer({ name: 'greetings', version: '1.0.0' });

mcpServer.registerTool('greet', { description: 'Greets the user' }, () => ({
  content: [{ type: 'text', text: 'Good morning' }],
}));
