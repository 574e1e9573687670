import { mergeBypassValues } from '../bypass-list.ts';
import { getProxyController, type ProxyController } from './proxy-controller.ts';
import { getProxyDiagnostics } from './proxy-diagnostics.ts';
import { proxyVariables } from './proxy-variables.ts';

type Route = ProxyController['route'];

/** Child processes reach the application's own servers on these hosts. */
const loopbackHosts = 'localhost,127.0.0.1,::1';

/**
 * Returns the variables that send a child process through the application's proxy, or none without one. A SOCKS
 * proxy is given as its HTTP bridge, which more programs understand.
 */
export function getProxyEnvironment(
  { proxyUrl, noProxy }: Route = getProxyController().route,
): Record<string, string> {
  if (!proxyUrl) return {};
  const variables: [string, string][] = [
    ...proxyVariables.map((name): [string, string] => [name, proxyUrl]),
    ['NO_PROXY', mergeBypassValues(loopbackHosts, noProxy)],
  ];
  const lowerCase = variables.map(([name, value]) => [name.toLowerCase(), value]);
  // Node.js programs ignore the other variables without this one.
  return { ...Object.fromEntries([...variables, ...lowerCase]), NODE_USE_ENV_PROXY: '1' };
}

/** Returns a copy of the environment in which the application's proxy replaces any inherited one. */
export function withProxyEnvironment(
  environment: NodeJS.ProcessEnv,
  route?: Route,
): NodeJS.ProcessEnv {
  const kept = Object.entries(environment).filter(
    ([name]) => !proxyVariables.includes(name.toUpperCase()),
  );
  const result = { ...Object.fromEntries(kept), ...getProxyEnvironment(route) };
  getProxyDiagnostics().setSdkEnvProxy(result);
  return result;
}
