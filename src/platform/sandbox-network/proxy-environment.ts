const proxyVariable =
  /^(?:(?:https?|all|ftp|no)_proxy|npm_config_(?:https_|no)?proxy|node_use_env_proxy)$/i;

function isVzxNetworkProxyVariable(name: string): boolean {
  return proxyVariable.test(name);
}

const username = 'sandbox';

/** How a command reaches the proxy on its loopback port. */
export interface ProxyAccess {
  port: number;
  /** The proxy answers nobody else. It is absent where only the command can reach the port. */
  password?: string;
}

/** Returns what the proxy's clients send it, in place of the credentials of the address. */
export function proxyAuthorization(password: string): string {
  return `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
}

function vzxNetworkProxyEnvironment({ port, password }: ProxyAccess): Record<string, string> {
  const credentials = password === undefined ? '' : `${username}:${password}@`;
  const url = `http://${credentials}127.0.0.1:${port}`;
  // A command reaches the servers that it has started itself without the proxy.
  const direct = 'localhost,127.0.0.1,::1';
  return {
    http_proxy: url,
    https_proxy: url,
    no_proxy: direct,
    HTTP_PROXY: url,
    HTTPS_PROXY: url,
    NO_PROXY: direct,
    NODE_USE_ENV_PROXY: '1',
  };
}

/** Replaces all proxy variables with those that point to the sandbox's proxy. */
export function withManagedProxyEnvironment(
  environment: Record<string, string>,
  proxy: ProxyAccess,
): Record<string, string> {
  const kept = Object.entries(environment).filter(([name]) => !isVzxNetworkProxyVariable(name));
  return { ...Object.fromEntries(kept), ...vzxNetworkProxyEnvironment(proxy) };
}
