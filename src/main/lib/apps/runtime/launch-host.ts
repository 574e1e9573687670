import type { Duplex } from 'node:stream';
import { type ProcessExit, SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';

/** A running App Host, as the launcher returns it. */
export interface HostChild {
  readonly pid: number | undefined;
  readonly channel: Duplex;
  readonly exited: Promise<ProcessExit>;
  readonly errorText: string;
  terminate: () => void;
  forceTerminate: () => void;
}

/** What the App Host needs to start workers. */
export interface TrustedEnvironment {
  readonly nodeExecPath: string;
  readonly workerEntryPath: string;
  readonly baseEnvironment: Readonly<Record<string, string>>;
  readonly bubblewrap?: string;
}

/** Starts the App Host as a process of its own. */
export function launchHost({
  hostEntryPath,
  trustedEnvironment,
}: {
  readonly hostEntryPath: string;
  readonly trustedEnvironment: TrustedEnvironment;
}): HostChild {
  const { nodeExecPath, baseEnvironment } = trustedEnvironment;
  const host = new SupervisedProcess(nodeExecPath, [hostEntryPath], {
    // Without it, applications have another day than the user where only this program knows the zone.
    env: { ...baseEnvironment, TZ: new Intl.DateTimeFormat().resolvedOptions().timeZone },
    stdio: ['pipe', 'ignore', 'pipe', 'pipe'],
  });
  host.collectErrorText();
  return {
    pid: host.child.pid,
    channel: host.child.stdio[3] as Duplex,
    exited: host.exited,
    get errorText() {
      return host.errorText;
    },
    terminate: () => void host.child.kill('SIGTERM'),
    forceTerminate: () => host.kill(),
  };
}
