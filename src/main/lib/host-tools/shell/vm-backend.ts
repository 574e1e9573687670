import type { Dispose } from '#shared/async/disposable.ts';
import { shellEnvironmentChoice } from './execution-environment.ts';
import type { ShellLauncher } from './shell-execution.ts';

interface VmBackendSaveResult {
  success: boolean;
  error?: 'prerequisites_needed' | 'unsupported' | 'managed';
  hypervStatus?: { enabled: boolean; reason?: string };
  serviceInstalled?: boolean;
}

interface VmBackend {
  /** Checks the prerequisites before the machine is switched on. */
  prepare: () => Promise<VmBackendSaveResult>;
  launch: ShellLauncher;
}

let backend: VmBackend | undefined;

/** Until a backend is registered, the virtual machine cannot be switched on and runs no commands. */
export function registerVmBackend(next: VmBackend): Dispose {
  backend = next;
  return () => {
    if (backend === next) backend = undefined;
  };
}

export function getVmLauncher(): ShellLauncher | undefined {
  return backend?.launch;
}

export async function saveVmBackend(enabled: boolean): Promise<VmBackendSaveResult> {
  if (shellEnvironmentChoice.isExecutionEnvironmentManagedByPolicy())
    return { success: false, error: 'managed' };
  shellEnvironmentChoice.beginUserExecutionEnvironmentChange();
  const result = enabled ? await backend?.prepare() : { success: true };
  if (result?.success)
    shellEnvironmentChoice.setShellExecutionEnvironment(enabled ? 'vm' : 'local', 'user');
  return result ?? { success: false, error: 'unsupported' };
}
