import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const uuid = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** The id under which services know this installation, kept in a file of its own. */
export class MachineId {
  readonly #file: string;
  readonly #log: CategoryLogger;
  #id: string | undefined;

  constructor({ file, log }: { file: string; log: CategoryLogger }) {
    this.#file = file;
    this.#log = log;
  }

  /** Never fails: where the file cannot be used, the id is good for this launch only. */
  get(): string {
    this.#id ??= this.#readOrCreate();
    return this.#id;
  }

  /** The id only if the next launch will have it too. */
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
      // A file that is there but cannot be read stays: with a new id this would be another machine for good.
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
