import { spawn } from 'node:child_process';

interface System {
  platform: string;
  kill: (pid: number, signal: NodeJS.Signals) => unknown;
  /** Starts a program without a console window and without waiting for it. */
  launch: (file: string, args: string[]) => void;
}

const thisSystem: System = {
  platform: process.platform,
  kill: (pid, signal) => process.kill(pid, signal),
  launch(file, args) {
    // Without a listener, a missing program would raise an uncaught exception.
    spawn(file, args, { windowsHide: true, stdio: 'ignore' }).on('error', () => {});
  },
};

/** Returns the arguments with which Windows' taskkill ends a process and its descendants. */
export function taskkillArguments(pid: number): string[] {
  return ['/pid', String(pid), '/F', '/T'];
}

/** Kills a process and its descendants. Does nothing if they have already exited. */
export function killProcessTree(
  pid: number | undefined,
  signal: NodeJS.Signals = 'SIGKILL',
  system = thisSystem,
): void {
  if (pid === undefined) return;
  if (system.platform === 'win32') {
    system.launch('taskkill', taskkillArguments(pid));
    return;
  }
  try {
    system.kill(-pid, signal);
  } catch {
    // The process group no longer exists.
  }
}
