export const proxyVariables = ['HTTPS_PROXY', 'HTTP_PROXY', 'ALL_PROXY'];

/** Returns the proxy URL that an environment names, with its credentials. */
export function readProxyVariables(environment: NodeJS.ProcessEnv): string | undefined {
  for (const name of proxyVariables) {
    const value = environment[name.toLowerCase()] || environment[name];
    // These variables often hold "host:port" without a scheme.
    if (value) return value.includes('://') ? value : `http://${value}`;
  }
  return undefined;
}
