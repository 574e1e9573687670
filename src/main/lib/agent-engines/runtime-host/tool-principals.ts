import { randomBytes } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { builtinServerName } from '#shared/mcp/tool-names.ts';
import type { McpServerSettings } from './mcp-servers.ts';

export const TOOL_PRINCIPAL_HEADER = 'x-nk-tool-principal';

/** Issues the credentials by which the tool server recognises the calling runtime. */
export class RuntimeToolPrincipals<Principal> {
  /** Keyed by digest, so that the time of a look-up reveals nothing about a credential. */
  readonly #principals = new Map<string, Principal>();
  #context: { ready: boolean; enabled: boolean } | undefined;

  get isReady(): boolean {
    return this.#context?.ready === true && this.#context.enabled;
  }

  /** Notes that the tool server is starting. Call the result once it listens. */
  beginStart(): () => void {
    const context = { ready: false, enabled: true };
    this.#context = context;
    return () => void (context.ready = true);
  }

  bind(principal: Principal): { credential: string; release: Dispose } {
    const credential = randomBytes(32).toString('base64url');
    const key = sha256Hex(credential);
    this.#principals.set(key, principal);
    return { credential, release: () => void this.#principals.delete(key) };
  }

  find(credential: string): Principal | undefined {
    return this.#principals.get(sha256Hex(credential));
  }

  revokeAll(): void {
    this.#principals.clear();
    this.#context = undefined;
  }
}

interface ToolConfiguration {
  mcpServers: Readonly<Record<string, McpServerSettings>>;
  /** True if the configuration must not be logged or stored. */
  containsMemoryOnlyCredential?: boolean;
}

/** Adds a new credential to the host's server entry. Call `release` when the runtime ends. */
export function bindRuntimeToolPrincipal<Principal>(
  config: ToolConfiguration,
  principal: Principal,
  principals: RuntimeToolPrincipals<Principal>,
): { config: ToolConfiguration; release?: Dispose } {
  const entry = config.mcpServers[builtinServerName];
  if (!principals.isReady || entry?.type !== 'http') return { config };
  const { credential, release } = principals.bind(principal);
  const headers = { ...entry.headers, [TOOL_PRINCIPAL_HEADER]: credential };
  const mcpServers = { ...config.mcpServers, [builtinServerName]: { ...entry, headers } };
  return { config: { ...config, mcpServers, containsMemoryOnlyCredential: true }, release };
}
