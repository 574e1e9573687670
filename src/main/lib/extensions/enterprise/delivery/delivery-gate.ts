import type { LocalIdentityScope } from '#shared/identity.ts';
import type { IdentityExtensionKind } from '../../identity-extensions/identity-extension-store.ts';
import type { LoadingGate } from '../../organization/loading-gate.ts';
import type { ManagedRecord, ManagedRegistry } from './managed-registry.ts';

interface Deps {
  registry: Pick<ManagedRegistry, 'list'>;
  gate: LoadingGate;
}

const resourceTypes = { skills: 'skill', plugins: 'expert_kit' } as const;

/** Applies the leases of the registry to the packages of the current identity. */
export class DeliveryGate {
  readonly #deps: Deps;
  #identityKey: string | undefined;
  /** The folders that the organisation has taken back, but that could not be removed yet. */
  #revoked = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the registry again. Call it after every change of the records. */
  refresh(identityKey: string): void {
    const records = this.#deps.registry.list(identityKey);
    const leased = records.filter(({ leaseExpiresAt }) => leaseExpiresAt > 0);
    const foldersOf = (type: ManagedRecord['resourceType']): string[] =>
      leased.flatMap(({ resourceType, folderName }) => (resourceType === type ? [folderName] : []));
    this.#identityKey = identityKey;
    this.#revoked = new Set(records.filter((record) => !leased.includes(record)).map(keyOf));
    this.#deps.gate.applySnapshot({
      folders: { skill: foldersOf('skill'), expert_kit: foldersOf('expert_kit') },
      leaseExpiresAt: Math.max(0, ...leased.map(({ leaseExpiresAt }) => leaseExpiresAt)),
    });
  }

  /** Returns whether agents may load a package of the identity. */
  isActive({ identityKey }: LocalIdentityScope, kind: IdentityExtensionKind, folderName: string) {
    if (identityKey !== this.#identityKey) this.refresh(identityKey);
    const resourceType = resourceTypes[kind];
    if (this.#revoked.has(keyOf({ resourceType, folderName }))) return false;
    return this.#deps.gate.isLoadable(resourceType, folderName);
  }
}

function keyOf({ resourceType, folderName }: Pick<ManagedRecord, 'resourceType' | 'folderName'>) {
  return `${resourceType}:${folderName}`;
}
