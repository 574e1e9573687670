import { open } from 'node:fs/promises';
import path from 'node:path';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export const macPermissionTypes = [
  'fullDiskAccess',
  'screenCapture',
  'accessibility',
  'automation',
  'notification',
  'location',
  'microphone',
] as const;

export type MacPermissionType = (typeof macPermissionTypes)[number];

interface Deps {
  platform: string;
  home: string;
  runProgram: RunProgram;
  /** Returns whether the user lets the application show notifications. */
  checkNotification: () => Promise<boolean>;
  log: CategoryLogger;
}

type ScriptedType = Exclude<MacPermissionType, 'fullDiskAccess' | 'notification'>;

const probeTimeoutMs = 3000;
/** The user may take a while to answer the system's dialog. */
const requestTimeoutMs = 120_000;

const screenCaptureFunction = (name: string): string =>
  `ObjC.import('CoreGraphics'); ObjC.bindFunction('${name}', ['bool', []]); $.${name}()`;
const audioStatus = `$.AVCaptureDevice.authorizationStatusForMediaType('soun')`;

/** Scripts that print "true" if the permission is granted. macOS counts them as part of the application. */
const checkScripts: Readonly<Record<Exclude<ScriptedType, 'automation'>, string>> = {
  screenCapture: screenCaptureFunction('CGPreflightScreenCaptureAccess'),
  accessibility: `ObjC.import('ApplicationServices'); $.AXIsProcessTrusted()`,
  location: `ObjC.import('CoreLocation'); $.CLLocationManager.authorizationStatus >= 3`,
  microphone: `ObjC.import('AVFoundation'); ${audioStatus} === 3`,
};

const automationScript = 'Application("System Events").name()';

/** Scripts that make macOS ask the user. */
const requestScripts: Readonly<Record<ScriptedType, string>> = {
  screenCapture: screenCaptureFunction('CGRequestScreenCaptureAccess'),
  accessibility: `ObjC.import('ApplicationServices'); $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: true }))`,
  automation: automationScript,
  location: `ObjC.import('CoreLocation'); const manager = $.CLLocationManager.alloc.init; manager.requestWhenInUseAuthorization; delay(1)`,
  microphone: `ObjC.import('AVFoundation'); $.AVCaptureDevice.requestAccessForMediaTypeCompletionHandler('soun', () => {}); while (${audioStatus} === 0) delay(0.5)`,
};

/** Asks macOS what the application may do, and lets it ask the user for more. */
export class MacPermissions {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isMac(): boolean {
    return this.#deps.platform === 'darwin';
  }

  /** Never rejects: a permission that cannot be checked counts as not granted. */
  async checkPermission(type: string): Promise<boolean> {
    try {
      switch (type) {
        case 'fullDiskAccess':
          return await this.#checkAndRegisterFullDiskAccess();
        case 'notification':
          return await this.#deps.checkNotification();
        case 'automation':
          return await this.checkAutomation();
        case 'screenCapture':
        case 'accessibility':
        case 'location':
        case 'microphone':
          return (await this.#run(checkScripts[type], probeTimeoutMs)).stdout.trim() === 'true';
        default:
          return false;
      }
    } catch (error) {
      this.#deps.log.warn('Failed to check a permission', { type, error: errorMessage(error) });
      return false;
    }
  }

  /** Returns whether the application may control others. Any failure counts as a no. */
  async checkAutomation(): Promise<boolean> {
    const { exitCode, timedOut } = await this.#run(automationScript, probeTimeoutMs);
    return exitCode === 0 && !timedOut;
  }

  /** Makes macOS ask the user for the permission. Returns false if there is no such question. */
  async requestAccess(type: MacPermissionType): Promise<boolean> {
    if (type === 'fullDiskAccess' || type === 'notification') return false;
    if (type === 'screenCapture') return (await this.requestScreenCapturePermission()).requested;
    await this.#run(requestScripts[type], requestTimeoutMs);
    return true;
  }

  /** The answer shows in the next check. With `force`, macOS is asked even if the permission is granted. */
  async requestScreenCapturePermission(
    force = false,
  ): Promise<{ granted: boolean; requested: boolean }> {
    if (!this.isMac) return { granted: true, requested: false };
    if (!force && (await this.checkPermission('screenCapture'))) {
      return { granted: true, requested: false };
    }
    const { exitCode, stderr } = await this.#run(requestScripts.screenCapture, requestTimeoutMs);
    if (exitCode === 0) return { granted: false, requested: true };
    this.#deps.log.warn('Failed to request Screen Recording permission', { error: stderr.trim() });
    return { granted: false, requested: false };
  }

  /** Reading a protected file also puts the application into the list in the system settings. */
  async #checkAndRegisterFullDiskAccess(): Promise<boolean> {
    const support = 'Library/Application Support/com.apple.TCC/TCC.db';
    try {
      const file = await open(path.join(this.#deps.home, support));
      await file.close();
      return true;
    } catch (error) {
      if (['EPERM', 'EACCES'].includes(errorCode(error) ?? '')) return false;
      throw error;
    }
  }

  #run(script: string, timeout: number) {
    const args = ['-l', 'JavaScript', '-e', script];
    return this.#deps.runProgram('/usr/bin/osascript', args, { timeout });
  }
}
