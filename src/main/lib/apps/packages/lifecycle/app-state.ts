import { randomUUID } from 'node:crypto';
import { rename } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { type InstallationRecord, installationRecordSchema } from '../store/installation-record.ts';
import type { InitializationRequest } from './app-host-port.ts';

const maxBaselines = 8;

const receiptSchema = z.object({
  installationId: z.string(),
  request: z.object({ requestId: z.string(), version: z.string() }),
  /** True once the application's own installation code has run. */
  completed: z.boolean(),
  /** The versions that were replaced while the application was not running. */
  startupUpdateBaselines: z.array(installationRecordSchema),
});
const receiptsSchema = z.record(z.string(), receiptSchema);

export type InstallReceipt = Readonly<z.infer<typeof receiptSchema>>;

/** Renames a file that cannot be read, so that it is kept and no longer in the way. Returns whether it did. */
async function setAsideIfDamaged(file: string, read: () => Promise<unknown>): Promise<boolean> {
  try {
    await read();
    return false;
  } catch {
    await rename(file, `${file}.damaged-${Date.now()}`);
    return true;
  }
}

/** Remembers for each installation whether the application has been initialised. */
export class InstallReceiptStore {
  readonly #path: string;
  readonly #file: JsonStateFile<z.infer<typeof receiptsSchema>>;

  constructor(stateDirectory: string) {
    this.#path = path.join(stateDirectory, 'install-receipts.json');
    this.#file = new JsonStateFile({
      file: this.#path,
      schema: receiptsSchema,
      initial: () => ({}),
    });
  }

  /** Returns true if the receipts were damaged. Then all installed applications count as initialised. */
  initialize(): Promise<boolean> {
    return setAsideIfDamaged(this.#path, () => this.#file.read());
  }

  async get({ appId, installationId }: InstallationRecord): Promise<InstallReceipt | undefined> {
    const receipt = (await this.#file.read())[appId];
    return receipt?.installationId === installationId ? receipt : undefined;
  }

  /** Creates the receipt of a new installation. An existing one stays as it is. */
  async prepare({
    appId,
    installationId,
    version,
  }: Pick<InstallationRecord, 'appId' | 'installationId' | 'version'>): Promise<void> {
    const request: InitializationRequest = { requestId: randomUUID(), version };
    await this.#file.update((receipts) =>
      receipts[appId]?.installationId === installationId
        ? receipts
        : {
            ...receipts,
            [appId]: { installationId, request, completed: false, startupUpdateBaselines: [] },
          },
    );
  }

  complete(record: InstallationRecord): Promise<void> {
    return this.#change(record, (receipt) => ({ ...receipt, completed: true }));
  }

  addStartupUpdate(baseline: InstallationRecord, record: InstallationRecord): Promise<void> {
    return this.#change(record, (receipt) => {
      const earlier = receipt.startupUpdateBaselines.filter(
        ({ operationId }) => operationId !== baseline.operationId,
      );
      return { ...receipt, startupUpdateBaselines: [...earlier, baseline].slice(-maxBaselines) };
    });
  }

  async remove(appId: string): Promise<void> {
    await this.#file.update(({ [appId]: _removed, ...others }) => others);
  }

  async #change(
    { appId, installationId }: InstallationRecord,
    change: (receipt: InstallReceipt) => InstallReceipt,
  ): Promise<void> {
    await this.#file.update((receipts) => {
      const receipt = receipts[appId];
      return receipt?.installationId === installationId
        ? { ...receipts, [appId]: change(receipt) }
        : receipts;
    });
  }
}

const enabledStatesSchema = z.object({
  enabled: z.record(z.string(), z.boolean()),
  /** Applications whose state outlives their removal until the next start. */
  retained: z.array(z.string()),
});
type EnabledStates = z.infer<typeof enabledStatesSchema>;

/** Remembers which applications the user has switched off. */
export class EnabledRegistry {
  readonly #path: string;
  readonly #file: JsonStateFile<EnabledStates>;
  #states: Readonly<Record<string, boolean>> = {};

  constructor(stateDirectory: string) {
    this.#path = path.join(stateDirectory, 'enabled-applications.json');
    this.#file = new JsonStateFile({
      file: this.#path,
      schema: enabledStatesSchema,
      initial: () => ({ enabled: {}, retained: [] }),
    });
  }

  /**
   * Loads the states, forgets those of removed applications, and enables the new ones. Returns true if the states were
   * damaged. Then all applications are disabled, because nobody knows which of them the user has switched off.
   */
  async initialize(listed: readonly string[], kept: readonly string[]): Promise<boolean> {
    const isDamaged = await setAsideIfDamaged(this.#path, () => this.#file.read());
    const { enabled, retained } = await this.#file.read();
    const known = Object.entries(enabled).filter(([appId]) =>
      [...listed, ...kept, ...retained].includes(appId),
    );
    const added = listed.map((appId) => [appId, !isDamaged] as const);
    const states = Object.fromEntries([...added, ...known]);
    // Without applications, nothing is written.
    if (retained.length > 0 || !hasSameStates(states, enabled)) {
      await this.#file.update(() => ({ enabled: states, retained: [] }));
    }
    this.#states = states;
    return isDamaged;
  }

  isEnabled(appId: string): boolean {
    return this.getEnabled(appId) === true;
  }

  getEnabled(appId: string): boolean | undefined {
    return Object.hasOwn(this.#states, appId) ? this.#states[appId] : undefined;
  }

  async setEnabled(appId: string, isEnabled: boolean): Promise<void> {
    await this.#update((state) => ({
      ...state,
      enabled: { ...state.enabled, [appId]: isEnabled },
    }));
  }

  async retain(appId: string): Promise<void> {
    await this.#update((state) => ({
      ...state,
      retained: [...new Set([...state.retained, appId])],
    }));
  }

  async remove(appId: string): Promise<void> {
    await this.#update(({ enabled: { [appId]: _removed, ...enabled }, retained }) => ({
      enabled,
      retained: retained.filter((id) => id !== appId),
    }));
  }

  async #update(change: (states: EnabledStates) => EnabledStates): Promise<void> {
    const { enabled } = await this.#file.update(change);
    this.#states = enabled;
  }
}

function hasSameStates(a: Record<string, boolean>, b: Record<string, boolean>): boolean {
  const keys = Object.keys(a);
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key]);
}
