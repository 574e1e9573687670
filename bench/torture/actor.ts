import type { Device } from '../../e2e/device.ts';
import type { Random } from './random.ts';
import type { Script } from './script.ts';
import type { StoredData } from './stored-data.ts';

export interface ActorDeps {
  device: Device;
  random: Random;
  script: Script;
}

/** Uses one capability of the application while accidents happen, and knows what it must not lose. */
export interface Actor {
  /** Runs before the first start, for servers whose addresses the application needs. */
  prepare?: () => Promise<void>;
  /** Sets the capability up, once the user has signed in. */
  begin: () => Promise<void>;
  /** Works until the signal fires. It may reject at an accident, and is called again afterwards. */
  use: (signal: AbortSignal) => Promise<void>;
  /** Returns whether all that was begun has come to its end. */
  isDone: () => Promise<boolean>;
  /** Throws if the application, which ended at that time, has lost or doubled anything. */
  check: (stored: StoredData, endedAt: number) => void;
  /** Throws unless all that was begun has come to the right end. */
  checkResult?: (stored: StoredData) => void;
  /** Says how much was done. */
  describe: () => string;
  /** Hears that nothing could be stored from that time until now. */
  noteFullDisk?: (since: number) => void;
  /** Cuts the connections to the outside. */
  disconnect?: () => void;
  dispose?: () => Promise<void>;
}
