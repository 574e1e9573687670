export type VmStatus = 'stopped' | 'starting' | 'healthy' | 'unhealthy';

/** Selects the text that explains a failed start. Keys that begin with "download_" get no dialog. */
export type VmErrorKey =
  | 'arch_mismatch'
  | 'download_failed'
  | 'hyperv_missing'
  | 'insufficient_disk_space'
  | 'insufficient_memory'
  | 'vm_start_failed';

export interface VmStatusEvent {
  status: VmStatus;
  message?: string;
  errorKey?: VmErrorKey;
}
