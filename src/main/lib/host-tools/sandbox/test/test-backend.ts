import { type SandboxBackend, unprivilegedHostStatus } from '../../shell/sandbox-backend.ts';

/** Returns an available backend that hands its commands to `runBash`. */
export function createTestBackend(runBash: SandboxBackend['runBash']): SandboxBackend {
  return {
    id: 'test',
    displayName: 'Test',
    isSupported: () => true,
    isAvailable: () => true,
    getUnavailableReason: () => '',
    getHostPreparationStatus: async () => unprivilegedHostStatus(null),
    prepareHost: async () => {},
    scheduleRuntimePreparation() {},
    runBash,
  };
}
