import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const uuid = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Reads or creates the id by which services identify this installation. */
export class MachineId {
  readonly #file: string;
  readonly #log: CategoryLogger;
  #id: string | undefined;

  constructor({ file, log }: { file: string; log: CategoryLogger }) {
    this.#file = file;
    this.#log = log;
  }

  /** Returns the id. If the file is unusable, the id is valid for this launch only. */
  get(): string {
    this.#id ??= this.#readOrCreate();
    return this.#id;
  }

  /** Returns the id if it is stored and will survive a restart, else null. */
  getPersisted(): string | null {
    const id = this.get();
    try {
      if (this.#read() === null) this.#write(id);
      return this.#read() === id ? id : null;
    } catch {
      return null;
    }
  }

  #readOrCreate(): string {
    const id = randomUUID();
    try {
      const stored = this.#read();
      if (stored && uuid.test(stored)) return stored;
      if (stored) this.#log.info('Legacy machine ID detected, migrating to UUID format');
      this.#write(id);
    } catch (error) {
      // Keep an unreadable file, because replacing it would turn this into a different device for good.
      this.#log.warn('Machine ID not available, using a temporary one', error);
    }
    return id;
  }

  #read(): string | null {
    try {
      return readBoundedFileSync(this.#file).toString('utf8').trim();
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null;
      throw error;
    }
  }

  #write(id: string): void {
    writeClaimFileSync(this.#file, id, { assertCurrent() {} });
  }
}

let machineId: MachineId | undefined;

function getMachine(): MachineId {
  machineId ??= new MachineId({
    file: path.join(getDeviceUserDataDir(), 'machine-id'),
    log: createCategoryLogger('MachineId'),
  });
  return machineId;
}

export function getMachineId(): string {
  return getMachine().get();
}

export function getPersistedMachineId(): string | null {
  return getMachine().getPersisted();
}
