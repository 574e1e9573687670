import type { Dispose } from '#shared/async/disposable.ts';

const services = new Map<string, () => string>();

/** Lets approvals say that a program acts in an account of the user's. `getService` returns the name of its service. */
export function registerAccountCommand(command: string, getService: () => string): Dispose {
  services.set(command, getService);
  return () => void services.delete(command);
}

/** Returns the services in whose accounts a shell command may act. */
export function findAccountServices(shellCommand: string): string[] {
  const words = shellCommand.split(/[^\w.-]+/);
  return Array.from(services).flatMap(([command, getService]) =>
    words.includes(command) ? [getService()] : [],
  );
}
