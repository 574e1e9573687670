export type GatedResourceType = 'skill' | 'expert_kit';

/** The folders that the organisation has installed, and until when they may be used. */
export interface LoadingGateSnapshot {
  folders: Readonly<Record<GatedResourceType, readonly string[]>>;
  /** In milliseconds since the epoch. */
  leaseExpiresAt: number;
}

export interface LoadingGate {
  applySnapshot(snapshot: LoadingGateSnapshot): void;
  /** Hides every managed folder at once. */
  reset(): void;
  isLoadable(type: GatedResourceType, folderName: string): boolean;
  currentSnapshot(): LoadingGateSnapshot | undefined;
  /** Returns a text that changes with the set of hidden folders. It is empty while none is hidden. */
  extensionVisibilityKey(): string;
}

/** Creates the gate that hides an organisation's packages once their lease has ended. */
export function createLoadingGate({ now = Date.now }: { now?: () => number } = {}): LoadingGate {
  let snapshot: LoadingGateSnapshot | undefined;
  const isLeased = (): boolean => snapshot === undefined || snapshot.leaseExpiresAt > now();
  return {
    applySnapshot(next) {
      snapshot = next;
    },
    reset() {
      if (snapshot) snapshot = { ...snapshot, leaseExpiresAt: 0 };
    },
    isLoadable: (type, folderName) => isLeased() || !snapshot?.folders[type].includes(folderName),
    currentSnapshot: () => snapshot,
    extensionVisibilityKey() {
      if (isLeased() || !snapshot) return '';
      const { skill, expert_kit: kits } = snapshot.folders;
      if (skill.length + kits.length === 0) return '';
      return JSON.stringify([skill.toSorted(), kits.toSorted()]);
    },
  };
}

export const loadingGate = createLoadingGate();
