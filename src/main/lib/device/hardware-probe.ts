import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface CollectionOptions {
  /** Asks the system again even if the last attempt has only just failed. */
  forceFreshHardwareSnapshot?: boolean;
}

/** Reads the hardware identifiers of one operating system. Each method may throw. */
export interface HardwareProbe {
  readSerialNumber(options: CollectionOptions): Promise<string>;
  readModel(options: CollectionOptions): Promise<string>;
  readMacAddress(options: CollectionOptions): Promise<string>;
}

export type InterfaceTable = NodeJS.Dict<{ family: string; internal: boolean; mac?: string }[]>;

export interface ProbeDeps {
  runProgram: RunProgram;
  getNetworkInterfaces: () => InterfaceTable;
  log: CategoryLogger;
}
