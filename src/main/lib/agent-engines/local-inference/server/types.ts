import type { ArtifactManifest } from '../artifacts/types.ts';

export type { DeviceSnapshot } from '../artifacts/types.ts';

export interface PreflightRequirements {
  installDirectory: string;
  minimumFreeDiskBytes: number;
  /** Its files that are there already need no free space. */
  manifest?: ArtifactManifest;
  minimumTotalMemoryBytes: number;
  minimumAvailableMemoryBytes?: number;
  networkProbeUrl: string;
  networkProbeTimeoutMs: number;
  requireGpu?: boolean;
  requireDriverVersion?: boolean;
}

export interface PreflightCheck {
  id: 'disk' | 'memory' | 'network' | 'driver';
  required: boolean;
  status: 'passed' | 'failed' | 'skipped';
  expected?: string | number;
  actual?: string | number;
  /** Says what is missing, if the check failed. */
  code?: string;
}

export interface PreflightReport {
  checkedAt: number;
  /** Whether every required check passed. */
  passed: boolean;
  checks: readonly PreflightCheck[];
}

export interface RuntimeEndpoint {
  /** The origin of the server on a loopback address, without "/v1". */
  url: string;
  apiKey: string;
  /** Differs for every launch. */
  generation: string;
}

export interface RuntimeStatus {
  phase: 'stopped' | 'starting' | 'running' | 'stopping' | 'failed';
  pid?: number;
  endpoint?: RuntimeEndpoint;
  error?: string;
  errorCode?: string;
  /** Whether output of the server that ended is still being read. A final status follows. */
  diagnosticsPending?: boolean;
}
