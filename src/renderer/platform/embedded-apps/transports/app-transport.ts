import type { Transport } from '@modelcontextprotocol/client';

/**
 * Moves single JSON-RPC messages between a page and an application document. `start` may be called once, and
 * `onclose` is called once. The MCP library's protocol classes accept it as their transport.
 */
export type AppTransport = Pick<
  Transport,
  'start' | 'send' | 'close' | 'onmessage' | 'onerror' | 'onclose'
>;
