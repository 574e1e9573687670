import path from 'node:path';
import type { ExecutionPolicy } from '../execution-policy.ts';
import { uniquePaths } from '../files.ts';

interface RunnerRequest {
  executionId: string;
  cwd: string;
  env: Record<string, string>;
  timeoutMs?: number;
  commandStatusPath: string;
  timeoutMarkerPath: string;
  finalizationTimeoutMs?: number;
  managedNetwork?: object;
}

export type VzxRunnerConfig = ReturnType<typeof toVzxRunnerConfig>;

/** Describes one execution to the runner. */
export function toVzxRunnerConfig(
  request: RunnerRequest,
  policy: ExecutionPolicy,
  executionReadPaths: readonly string[] = [],
) {
  return {
    version: 1,
    backend: 'restricted-user',
    executionId: request.executionId.replaceAll(/[^\w-]/g, '_'),
    process: {
      cwd: path.resolve(request.cwd),
      env: Object.entries(request.env).map(([name, value]) => `${name}=${value}`),
      timeout: request.timeoutMs ?? 0,
      commandStatusPath: request.commandStatusPath,
      timeoutMarkerPath: request.timeoutMarkerPath,
      finalizationTimeout: request.finalizationTimeoutMs ?? 0,
      ...(request.managedNetwork && { managedCancellation: true }),
    },
    filesystem: {
      strictReadControl: policy.strictReadControl,
      readwritePaths: policy.readwritePaths,
      readonlyPaths: policy.readonlyPaths,
      ancestorMetadataPaths: policy.ancestorMetadataPaths,
      executionReadPaths: uniquePaths(executionReadPaths),
      ownerRestorePaths: policy.ownerRestorePaths,
      deniedPaths: policy.deniedPaths,
    },
    network: {
      defaultPolicy: policy.allowOutboundNetwork ? 'allow' : 'block',
      allowLocalNetwork: policy.allowLocalNetwork,
      allowedHosts: policy.allowedHosts,
      blockedHosts: policy.blockedHosts,
    },
  };
}
