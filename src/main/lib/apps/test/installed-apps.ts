import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { readFileSync } from 'node:fs';
import { defaultPackageLimits } from '../constants.ts';
import { inspectSnapshot, type PackageInspection } from '../packages/inspect.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { PackageLifecycle, PackageStore } from '../packages/management/package-management.ts';
import type { InstallationRecord } from '../packages/store/installation-record.ts';

/** Keeps installed applications in memory, after the checks of a real installation. */
export class TestInstalledApps implements PackageLifecycle, PackageStore {
  readonly #installed = new Map<string, InstallationRecord & { enabled: boolean }>();
  readonly #changed = new Emitter();
  status: 'pending' | 'ready' = 'ready';
  protectedAppIds: readonly string[] = [];
  /** Whether a removed application has left its data. */
  hasLeftData = false;
  /** Runs in the middle of an installation. */
  beforeCommit = async (): Promise<void> => {};

  readonly onManagementChanged = this.#changed.on;

  get managementSnapshot() {
    const items = Array.from(this.#installed.values(), (app): ManagementItem => {
      const { operationId, manifest, ...item } = app;
      const isFree = !this.protectedAppIds.includes(app.appId);
      return {
        ...item,
        operationId,
        revision: `revision of ${operationId}`,
        presentation: manifest.presentation,
        canReplace: isFree,
        canUninstall: isFree,
        launch: { status: 'ready' },
        permissions: manifest.permissions,
        views: [],
      };
    });
    return { status: this.status, generation: 0, items };
  }

  async hasData(): Promise<boolean> {
    return this.hasLeftData;
  }

  async list(): Promise<InstallationRecord[]> {
    return [...this.#installed.values()];
  }

  async inspectLocalArchive(path: string): Promise<PackageInspection> {
    const { size: sizeBytes } = await stat(path);
    const snapshot = { path, sha256: sha256Hex(readFileSync(path)), sizeBytes };
    return (await inspectSnapshot(snapshot, defaultPackageLimits)).inspection;
  }

  install: PackageLifecycle['install'] = async (path, { conflictStrategy, beforeCommit } = {}) => {
    const inspection = await this.inspectLocalArchive(path);
    const { manifest, archiveSha256 = '' } = inspection;
    await this.beforeCommit();
    const previous = this.#installed.get(manifest.id);
    if (previous && conflictStrategy === 'abort') {
      throw new CodedError('APP_PACKAGE_ALREADY_INSTALLED');
    }
    const installationId = previous?.installationId ?? randomUUID();
    await beforeCommit?.({ installationId, inspection, ...(previous && { previous }) });
    const { id: appId, name, version } = manifest;
    const record: InstallationRecord = {
      appId,
      name,
      version,
      manifest,
      packageRoot: path,
      archiveSha256,
      operationId: randomUUID(),
      installationId,
    };
    this.#installed.set(appId, { ...record, enabled: true });
    this.#changed.emit();
    return { record, warnings: [] };
  };

  async uninstall(appId: string): Promise<void> {
    if (!this.#installed.delete(appId)) throw new CodedError('APP_PACKAGE_NOT_INSTALLED');
    this.#changed.emit();
  }

  async enable(appId: string): Promise<void> {
    this.#switch(appId, true);
  }

  async disable(appId: string): Promise<void> {
    this.#switch(appId, false);
  }

  #switch(appId: string, enabled: boolean): void {
    this.#installed.set(appId, { ...this.#installed.get(appId)!, enabled });
    this.#changed.emit();
  }

  getActivationFailure = () => undefined;
  listDamaged = async () => [];
  removeDamaged = async () => {};
}
