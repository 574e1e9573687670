import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ManagedResourcesNotice } from '#shared/skills/enterprise-market.ts';
import {
  buildConvergenceNoticeSummary,
  computeConvergence,
  type ConvergencePlan,
  type ItemResult,
} from './convergence.ts';
import type { DeliveryExecutor, DeliveryIdentity } from './delivery-executor.ts';
import type { DeliveryGate } from './delivery-gate.ts';
import type { ManagedRecord, ManagedRegistry } from './managed-registry.ts';
import type { ManagedResourceType, Manifest, ManifestItem } from './manifest.ts';

interface Deps {
  readManifest: (identity: DeliveryIdentity) => Promise<Manifest>;
  registry: ManagedRegistry;
  executor: Pick<DeliveryExecutor, 'createRecord' | 'install' | 'release'>;
  gate: DeliveryGate;
  resolveFolderName: (item: ManifestItem) => string;
  /** Returns whether the user has a folder of that name, which must not be hidden by a new package. */
  isOccupied: (folderName: string, type: ManagedResourceType) => Promise<boolean>;
  /** Returns whether the files or the connector of a record are still there. */
  isInstalled: (identity: DeliveryIdentity, record: ManagedRecord) => Promise<boolean>;
  trackItemResult: (result: ItemResult) => void;
  /** Tells pages that the organisation's resources have changed. */
  onManagedSetChanged: (notice: ManagedResourcesNotice) => void;
  now: () => number;
  log: CategoryLogger;
}

/** Brings the installed resources in line with what the organisation requires. */
export class EnterpriseDelivery {
  readonly #deps: Deps;
  readonly #runs = new SingleFlight<string, ItemResult[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the manifest cannot be read; then everything stays, until its lease ends. */
  converge(identity: DeliveryIdentity): Promise<ItemResult[]> {
    const { scope } = identity;
    return this.#runs.run(JSON.stringify(scope), () =>
      runWithChatIdentityScope(scope, () => this.#converge(identity)),
    );
  }

  async #converge(identity: DeliveryIdentity): Promise<ItemResult[]> {
    const { readManifest, registry, gate, resolveFolderName, now, log } = this.#deps;
    const { scope } = identity;
    const { identityKey } = scope;
    const manifest = await readManifest(identity);
    assertLocalIdentityScope(scope);
    const records = registry.list(identityKey);
    const present = await this.#selectInstalled(identity, records);
    const occupied = await this.#findOccupied(manifest.items);
    assertLocalIdentityScope(scope);
    const folderExists = (name: string, type: ManagedResourceType) =>
      occupied.has(`${type}:${name}`);
    const plan = computeConvergence(manifest, present, { resolveFolderName, folderExists });
    if (manifest.hasMalformedItems && plan.toRelease.length > 0) {
      const kept = plan.toRelease.length;
      log.warn('Kept managed resources because the manifest has malformed entries', { kept });
      plan.toRelease = [];
    }
    for (const { item, folderName } of plan.conflicts) {
      const { resource_type: resourceType, resource_id: resourceId } = item;
      const message =
        'A managed resource was not installed because the user has a folder of its name';
      log.warn(message, { resourceType, resourceId, folderName });
    }
    const leaseExpiresAt = now() + manifest.leaseMs;
    const released = new Set(plan.toRelease.map(({ record }) => record));
    const kept = present.filter((record) => !released.has(record));
    registry.setLease(identityKey, kept, leaseExpiresAt);
    // From here on nothing loads a released resource, even if its files cannot be removed yet.
    registry.setLease(identityKey, Array.from(released), 0);
    gate.refresh(identityKey);
    const results = await this.#execute(identity, plan, leaseExpiresAt);
    if (results.some(({ success }) => success)) {
      this.#deps.onManagedSetChanged(buildConvergenceNoticeSummary(results, plan));
    }
    return results;
  }

  async #findOccupied(items: readonly ManifestItem[]): Promise<ReadonlySet<string>> {
    const { resolveFolderName, isOccupied } = this.#deps;
    const names = await Promise.all(
      items.map(async (item) => {
        const { resource_type: type } = item;
        const name = resolveFolderName(item);
        return type !== 'connector' && (await isOccupied(name, type)) ? [`${type}:${name}`] : [];
      }),
    );
    return new Set(names.flat());
  }

  /** Forgets resources whose files the user has deleted, so that they are installed again. */
  async #selectInstalled(
    identity: DeliveryIdentity,
    records: readonly ManagedRecord[],
  ): Promise<ManagedRecord[]> {
    const { isInstalled, registry } = this.#deps;
    const { scope } = identity;
    const states = await Promise.all(records.map((record) => isInstalled(identity, record)));
    assertLocalIdentityScope(scope);
    return records.filter((record, index) => {
      if (!states[index]) registry.remove(scope.identityKey, record);
      return states[index];
    });
  }

  async #execute(
    identity: DeliveryIdentity,
    plan: ConvergencePlan,
    leaseExpiresAt: number,
  ): Promise<ItemResult[]> {
    const { executor, registry, isInstalled } = this.#deps;
    const { identityKey } = identity.scope;
    const install = async (item: ManifestItem, existing?: ManagedRecord): Promise<void> => {
      const record = executor.createRecord(identity, item, leaseExpiresAt, existing);
      // The member may have installed it from the market before.
      const wasThere = existing !== undefined || (await isInstalled(identity, record));
      // A crash may leave the files of a new resource. The record without a version makes the next check replace or
      // release them.
      if (!existing) registry.save(identityKey, { ...record, contentHash: '', targetVersion: '' });
      try {
        await executor.install(identity, item, record.folderName);
      } catch (error) {
        const isLeftover = !wasThere && (await isInstalled(identity, record));
        if (!existing && !isLeftover) registry.remove(identityKey, record);
        throw error;
      }
      registry.save(identityKey, record);
    };
    const steps = [
      ...plan.toUpdate.map(({ item, record }) => ({
        action: 'update' as const,
        ...describeItem(item),
        run: () => install(item, record),
      })),
      ...plan.toInstall.map(({ item }) => ({
        action: 'install' as const,
        ...describeItem(item),
        run: () => install(item),
      })),
      ...plan.toRelease.map(({ record }) => ({
        action: 'release' as const,
        resourceType: record.resourceType,
        resourceId: record.resourceId,
        run: async () => {
          await executor.release(identity, record);
          registry.remove(identityKey, record);
        },
      })),
    ];
    const results: ItemResult[] = [];
    for (const { run, ...step } of steps) {
      assertLocalIdentityScope(identity.scope);
      results.push(await this.#runStep(step, run));
      this.#deps.gate.refresh(identityKey);
    }
    return results;
  }

  /** One failing resource does not hold up the others. */
  async #runStep(
    step: Omit<ItemResult, 'success' | 'reason'>,
    run: () => Promise<void>,
  ): Promise<ItemResult> {
    const { trackItemResult, log } = this.#deps;
    let result: ItemResult;
    try {
      await run();
      result = { ...step, success: true };
    } catch (error) {
      const reason = errorMessage(error);
      log.warn('Failed to deliver a managed resource', { ...step, error: reason });
      result = { ...step, success: false, reason };
    }
    trackItemResult(result);
    return result;
  }
}

function describeItem(item: ManifestItem) {
  return {
    resourceType: item.resource_type,
    resourceId: item.resource_id,
    resourceName: item.display_name || undefined,
  };
}
