export interface VmPrerequisites {
  hypervStatus: { enabled: boolean; reason?: string };
  serviceInstalled: boolean;
}

export interface VmLaunch {
  /** The options that tell the VM program where its files and sockets are. */
  args: string[];
  onOutput: (line: string) => void;
}

export const systemToolTimeoutMs = 10_000;

/** Starts and stops the VM program in the way of one operating system. */
export interface VmDriver {
  /** Returns what is missing and could not be set up, if anything. */
  setUp?(): Promise<VmPrerequisites | undefined>;
  /** Throws `VmStartError` if this computer cannot run the machine now. */
  checkHost?(): Promise<void>;
  launch(launch: VmLaunch): Promise<void>;
  /** Returns what the program has reported about its failed start. */
  readStartupError?(): Promise<string | undefined>;
  isVirtualHostRunning(): Promise<boolean>;
  stop(): Promise<void>;
}
