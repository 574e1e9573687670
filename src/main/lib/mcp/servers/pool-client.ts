import type { CallToolResult, ReadResourceResult, Tool } from '@modelcontextprotocol/client';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorFailure } from '#shared/mcp/connector.ts';

/** What the owner of a server that the user has not configured decides about it. */
export interface RuntimePolicy {
  isAvailable?: () => boolean;
  /** "scoped": only sessions of its application see its tools. */
  toolExposure?: 'scoped';
  /** The application that configures it. */
  configurationOwner?: string;
}

/** A server whose tools agents may get, whoever keeps the connection. */
export interface PoolClient {
  /** Unique among those of an identity. */
  readonly name: string;
  readonly displayName?: string;
  readonly source: string;
  readonly status: 'pending' | 'connected' | 'failed' | 'needs-auth';
  readonly diagnosticFailure?: ConnectorFailure;
  readonly tools: readonly Tool[];
  /** False: agents always see all its tools. */
  readonly lazyLoadable?: boolean;
  /** The record by which an identity has configured it. */
  readonly identityBinding?: { connectorId: string; configRevision: number };
  /** Set for servers of running applications. */
  readonly runtimeOwner?: 'app-runtime';
  readonly appRuntimeIdentityScope?: LocalIdentityScope;
  readonly runtimePolicy?: RuntimePolicy;
  /** Left out when all its tools are allowed. */
  readonly getAllowedTools?: () => readonly Tool[] | Promise<readonly Tool[]>;
  callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult>;
  readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult>;
}
