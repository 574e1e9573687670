const proxyVariable =
  /^(?:(?:https?|all|ftp|no)_proxy|npm_config_(?:https_|no)?proxy|node_use_env_proxy)$/i;

function isVzxNetworkProxyVariable(name: string): boolean {
  return proxyVariable.test(name);
}

function vzxNetworkProxyEnvironment({ port }: { port: number }): Record<string, string> {
  const url = `http://127.0.0.1:${port}`;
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
  proxy: { port: number },
): Record<string, string> {
  const kept = Object.entries(environment).filter(([name]) => !isVzxNetworkProxyVariable(name));
  return { ...Object.fromEntries(kept), ...vzxNetworkProxyEnvironment(proxy) };
}
