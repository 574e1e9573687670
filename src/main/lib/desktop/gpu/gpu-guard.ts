import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { WindowsGpuConfigService } from './gpu-config-service.ts';
import type { GpuStartupPlan } from './gpu-plan.ts';

/** Loads the Windows code on demand, so that it does not slow down the start on other platforms. */
async function loadStartup() {
  const { prepareWindowsGpuStartup } = await import('./gpu-startup.ts');
  return prepareWindowsGpuStartup();
}

/**
 * Returns whether this launch may use GPU acceleration. Linux never does, Windows follows the start-up plan, and
 * macOS and HarmonyOS keep the shell's default.
 */
export async function initGpuGuard(
  platform: string = process.platform,
  prepare: () => Promise<{ plan: Pick<GpuStartupPlan, 'mode'> }> = loadStartup,
): Promise<boolean> {
  if (platform !== 'win32') return keepsShellDefault(platform);
  try {
    return (await prepare()).plan.mode === 'gpu';
  } catch (error) {
    console.warn('GPU startup policy unavailable; using software mode', error);
    return false;
  }
}

type PrepareStore = () => Promise<{ store: WindowsGpuConfigService }>;

export interface GpuAccelerationSettings {
  enabled: boolean;
  /** Whether the setting can be changed on this platform. */
  supported: boolean;
}

/** Returns the state of the switch on the settings page. */
export async function getGpuAccelerationSettings(
  platform: string = process.platform,
  prepare: PrepareStore = loadStartup,
): Promise<GpuAccelerationSettings> {
  if (platform !== 'win32') return { enabled: keepsShellDefault(platform), supported: false };
  const { store } = await prepare();
  return { enabled: store.readLocalConfigSync().enabled, supported: true };
}

/** Stores the setting, which takes effect at the next launch. */
export async function setGpuAccelerationEnabled(
  enabled: boolean,
  platform: string = process.platform,
  prepare: PrepareStore = loadStartup,
): Promise<GpuAccelerationSettings> {
  if (platform === 'win32') (await prepare()).store.setEnabledSync(enabled);
  return getGpuAccelerationSettings(platform, prepare);
}

function keepsShellDefault(platform: string): boolean {
  return platform === 'darwin' || isHarmony(platform);
}
