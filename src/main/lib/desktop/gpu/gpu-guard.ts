import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { GpuStartupPlan } from './gpu-plan.ts';

/** Loaded on Windows only; no other start is to wait for it. */
async function loadStartup() {
  const { prepareWindowsGpuStartup } = await import('./gpu-startup.ts');
  return prepareWindowsGpuStartup();
}

/**
 * Whether the windows of this launch are drawn with the graphics adapter. On Linux they never are; on
 * Windows, adapters and drivers that keep a window from drawing are known or found out.
 */
export async function initGpuGuard(
  platform = process.platform,
  prepare: () => Promise<{ plan: Pick<GpuStartupPlan, 'mode'> }> = loadStartup,
): Promise<boolean> {
  if (platform !== 'win32') return platform === 'darwin';
  try {
    return (await prepare()).plan.mode === 'gpu';
  } catch (error) {
    createCategoryLogger('Gpu').warn('GPU startup policy unavailable; using software mode', error);
    return false;
  }
}

export interface GpuAccelerationSettings {
  enabled: boolean;
  /** Whether the user has a choice on this platform. */
  supported: boolean;
}

/** What the settings page shows. */
export async function getGpuAccelerationSettings(): Promise<GpuAccelerationSettings> {
  const { platform } = process;
  if (platform !== 'win32') return { enabled: platform === 'darwin', supported: false };
  const { store } = await loadStartup();
  return { enabled: store.readLocalConfigSync().enabled, supported: true };
}

/** Holds from the next launch on. */
export async function setGpuAccelerationEnabled(
  enabled: boolean,
): Promise<GpuAccelerationSettings> {
  if (process.platform === 'win32') (await loadStartup()).store.setEnabledSync(enabled);
  return getGpuAccelerationSettings();
}
