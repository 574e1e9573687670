import { type ChildProcess, spawn } from 'node:child_process';
import {
  type ProxyAccess,
  withManagedProxyEnvironment,
} from '#platform/sandbox-network/proxy-environment.ts';
import { getBundledVzxWindowsResourcePath } from '../sandbox-resources.ts';

/** Returns a launcher for shells that keep the user's rights, but can reach the network only through the proxy. */
export function createWindowsNetworkShellLauncher(
  proxy: ProxyAccess,
  runner = getBundledVzxWindowsResourcePath('vzx-runner.exe'),
) {
  return (shell: string, cwd: string, env: Record<string, string>): ChildProcess =>
    spawn(runner, ['network-shell', '--proxy-port', String(proxy.port), '--', shell, '-s'], {
      cwd,
      env: withManagedProxyEnvironment(env, proxy),
      windowsHide: true,
    });
}
