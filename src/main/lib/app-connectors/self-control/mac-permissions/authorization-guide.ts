import { randomUUID } from 'node:crypto';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MacPermissions, MacPermissionType } from '../../apple/mac-permissions.ts';

/** A window that floats beside the system settings and explains what to do there. */
export interface GuidePanel {
  readonly isVisible: boolean;
  close(): void;
}

interface Deps {
  permissions: Pick<MacPermissions, 'isMac' | 'checkPermission'>;
  /** Opens an address with its program. Resolves once the program has started. */
  openAddress: (address: string) => Promise<void>;
  showPanel: (type: MacPermissionType) => Promise<GuidePanel>;
  trackGranted: (type: MacPermissionType) => void;
  checkIntervalMs?: number;
  log: CategoryLogger;
}

export const PERMISSION_CHECK_INTERVAL_MS = 1000;

const privacyPanes: Readonly<Record<Exclude<MacPermissionType, 'notification'>, string>> = {
  fullDiskAccess: 'Privacy_AllFiles',
  screenCapture: 'Privacy_ScreenCapture',
  accessibility: 'Privacy_Accessibility',
  automation: 'Privacy_Automation',
  location: 'Privacy_LocationServices',
  microphone: 'Privacy_Microphone',
};

/** Leads the user to a permission in the system settings, one at a time. */
export class AuthorizationGuide {
  readonly #deps: Deps;
  #active: { id: string; panel: GuidePanel } | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns false on other systems. `assertWanted` throws once the request is cancelled. Throws if the settings cannot be
   * opened.
   */
  async openMacPermissionAuthorizationGuide(
    type: MacPermissionType,
    assertWanted: () => void = () => {},
  ): Promise<boolean> {
    const { permissions, openAddress } = this.#deps;
    if (!permissions.isMac) return false;
    assertWanted();
    // macOS lists an application only after it has tried to use the permission.
    await permissions.checkPermission(type);
    let failure: unknown = new Error('Unable to open macOS permission settings');
    for (const address of listSettingsAddresses(type)) {
      assertWanted();
      try {
        await openAddress(address);
        assertWanted();
        await this.#prepare(type);
        return true;
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }

  /** Closes the panel as soon as the permission is granted. */
  startPermissionCheck(guideId: string, type: MacPermissionType): void {
    clearInterval(this.#timer);
    const intervalMs = this.#deps.checkIntervalMs ?? PERMISSION_CHECK_INTERVAL_MS;
    const timer = setInterval(() => {
      const guide = this.#active;
      if (guide?.id === guideId && guide.panel.isVisible) void this.#check(guide.panel, type);
      else clearInterval(timer);
    }, intervalMs);
    timer.unref();
    this.#timer = timer;
  }

  async #check(panel: GuidePanel, type: MacPermissionType): Promise<void> {
    const { permissions, trackGranted, log } = this.#deps;
    // The user may close the panel while macOS is being asked.
    if (!(await permissions.checkPermission(type)) || !panel.isVisible) return;
    panel.close();
    trackGranted(type);
    log.info('macOS permission was granted while the native guide was visible', { type });
  }

  async #prepare(type: MacPermissionType): Promise<void> {
    this.#active?.panel.close();
    const id = randomUUID();
    this.#active = { id, panel: await this.#deps.showPanel(type) };
    this.startPermissionCheck(id, type);
  }
}

/** macOS 13 has renamed its settings pages. The older names still work on some versions only. */
function listSettingsAddresses(type: MacPermissionType): string[] {
  const scheme = 'x-apple.systempreferences:';
  if (type === 'notification') {
    return [
      `${scheme}com.apple.Notifications-Settings.extension`,
      `${scheme}com.apple.preference.notifications`,
    ];
  }
  return [
    `${scheme}com.apple.settings.PrivacySecurity.extension?${privacyPanes[type]}`,
    `${scheme}com.apple.preference.security?${privacyPanes[type]}`,
  ];
}
