import path from 'node:path';
import type { AppHostOptions } from './app-host-process.ts';

/** Returns where the programs of the App Host lie and how it runs them. */
export function resolveAppRuntimeBootstrapPaths(
  resourcesDirectory: string,
  environment: NodeJS.ProcessEnv,
  {
    nodeExecPath,
    executableDirectories,
  }: { nodeExecPath: string; executableDirectories: string[] },
): Pick<AppHostOptions, 'hostEntryPath' | 'trustedEnvironment'> {
  const directory = path.posix.join(resourcesDirectory, 'uvt-runtime');
  const inherited = (environment.PATH ?? '').split(':').filter(Boolean);
  return {
    hostEntryPath: path.posix.join(directory, 'uvt-host-bootstrap.mjs'),
    trustedEnvironment: {
      nodeExecPath,
      workerEntryPath: path.posix.join(directory, 'uvt-worker-bootstrap.mjs'),
      baseEnvironment: { PATH: [...new Set([...executableDirectories, ...inherited])].join(':') },
    },
  };
}
