import type { EngineMcpServer } from '../events/engine-session.ts';

export interface McpServerSettings {
  type: string;
  url?: string;
  /** True if the server accepts calls only as part of a running turn. */
  hostInvocationContext?: boolean;
  timeout?: number;
  headers?: Readonly<Record<string, string>>;
}

type NormalizedServer = Readonly<EngineMcpServer & { hostInvocationContext?: true }>;

/** Returns the HTTP servers in the form that engines take. Throws for a URL that cannot be parsed. */
export function normalizeMcpServers(
  servers: Readonly<Record<string, McpServerSettings>> = {},
): Readonly<Record<string, NormalizedServer>> {
  const entries = Object.entries(servers).flatMap(([name, server]) => {
    const { type, hostInvocationContext, timeout = 0, headers } = server;
    const address = server.url?.trim();
    if (!name.trim() || !address || type !== 'http') return [];
    const url = new URL(address);
    url.searchParams.set('toolInvocation', 'required');
    const entry: NormalizedServer = {
      type,
      url: hostInvocationContext ? url.href : address,
      ...(hostInvocationContext && { hostInvocationContext }),
      ...(Number.isFinite(timeout) && timeout > 0 && { timeout: Math.floor(timeout) }),
      ...(headers && { headers: { ...headers } }),
    };
    return [[name.trim(), Object.freeze(entry)] as const];
  });
  return Object.freeze(Object.fromEntries(entries));
}
