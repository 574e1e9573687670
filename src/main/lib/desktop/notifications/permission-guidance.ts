import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { NOTIFICATION_PERMISSION_GUIDANCE_CHANNEL } from '#shared/desktop-api/channels.ts';
import type {
  NotificationPermission,
  NotificationPermissionGuidance,
} from '#shared/desktop-api/window-requests.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { NOTIFICATION_PERMISSION_EVENTS } from '#shared/tracking-events/notification-permission.ts';
import type { MacNotifier } from './mac-notifier.ts';

const POLL_INTERVAL_MS = 30 * 60_000;
const FOCUS_EVAL_MIN_GAP_MS = 60_000;
const GUIDANCE_READY_TIMEOUT_MS = 30_000;
/** The user needs some time to find the switch in the system settings. */
const POST_OPEN_RECHECK_DELAYS_MS = [5000, 15_000, 45_000];
const maxPrompts = 3;

/** Counts how often the user was asked to allow notifications. */
export const guidancePromptCountSetting = defineSetting({
  key: 'notificationPermissionPromptCount',
  schema: z.int().min(0),
  default: 0,
  scope: 'device',
});

const incapable: NotificationPermission = {
  capable: false,
  enabled: false,
  authorizationStatus: 'unknown',
  alertSetting: 'unknown',
};

type Trigger = 'startup' | 'poll' | 'focus' | 'post-open';

type GuidedWindow = Pick<ShellWindow, 'isClosed' | 'page'>;

interface Deps {
  platform: NodeJS.Platform;
  notifier: MacNotifier;
  /** Opens the page of the system settings. Returns whether it did. */
  openSystemSettings: () => Promise<boolean>;
  getWindows: () => readonly GuidedWindow[];
  onWindowFocused: (listener: () => void) => void;
  promptCount: { read: () => number; write: (count: number) => void };
  track: (event: { event_type: string; prompt_count: number }) => void;
  now?: () => number;
  log: CategoryLogger;
}

/** Explains on macOS how to allow notifications when they are off. Other systems have no such question. */
export class NotificationPermissionGuide {
  readonly #deps: Deps;
  #lastSnapshot: NotificationPermission | undefined;
  #isMonitoring = false;
  #isDialogOpen = false;
  #lastFocusEvaluation = -Infinity;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async queryNotificationPermissionStatus(): Promise<NotificationPermission> {
    const { platform, notifier, log } = this.#deps;
    if (platform !== 'darwin' || !notifier.queryAuthorizationStatus) return incapable;
    try {
      const { status, isEnabled, alertSetting } = await notifier.queryAuthorizationStatus();
      this.#lastSnapshot = {
        capable: true,
        enabled: status === 'notDetermined' || (status !== 'denied' && isEnabled !== false),
        authorizationStatus: status,
        alertSetting: alertSetting ?? 'unknown',
      };
      return this.#lastSnapshot;
    } catch {
      log.warn('getAuthorizationStatus threw; treating as incapable');
      return incapable;
    }
  }

  /** Checks the permission now, at intervals and when the user comes back. Only the first call has an effect. */
  startNotificationPermissionMonitor(): void {
    if (this.#isMonitoring) return;
    this.#isMonitoring = true;
    const { platform, log, onWindowFocused, now = Date.now } = this.#deps;
    if (platform !== 'darwin') {
      log.debug('The notification permission monitor is inert on this system');
      return;
    }
    void this.#evaluate('startup');
    setInterval(() => void this.#evaluate('poll'), POLL_INTERVAL_MS).unref();
    onWindowFocused(() => {
      if (now() - this.#lastFocusEvaluation < FOCUS_EVAL_MIN_GAP_MS) return;
      this.#lastFocusEvaluation = now();
      void this.#evaluate('focus');
    });
  }

  async openSettings(): Promise<boolean> {
    this.#close('OPEN_SETTINGS');
    const isOpen = await this.#deps.openSystemSettings();
    if (isOpen) {
      for (const delay of POST_OPEN_RECHECK_DELAYS_MS) {
        setTimeout(() => void this.#evaluate('post-open'), delay).unref();
      }
    }
    return isOpen;
  }

  dismiss(): void {
    this.#close('DISMISSED');
  }

  /** Sends the guidance to every window, to one that still loads once it has. */
  broadcastGuidance(guidance: NotificationPermissionGuidance): void {
    for (const { isClosed, page } of this.#deps.getWindows()) {
      if (isClosed) continue;
      const send = (): void => page.send(NOTIFICATION_PERMISSION_GUIDANCE_CHANNEL, guidance);
      if (!page.isLoading) {
        send();
        continue;
      }
      const stop = page.onLoaded(() => {
        stop();
        clearTimeout(timer);
        send();
      });
      const timer = setTimeout(stop, GUIDANCE_READY_TIMEOUT_MS).unref();
    }
  }

  async #evaluate(trigger: Trigger): Promise<void> {
    const { promptCount, log } = this.#deps;
    const wasEnabled = this.#lastSnapshot?.enabled;
    const permission = await this.queryNotificationPermissionStatus();
    if (!permission.capable || permission.enabled) return;
    // The user has just seen the guidance, or has turned notifications off on purpose.
    if (this.#isDialogOpen || trigger === 'post-open' || wasEnabled === false) return;
    const count = promptCount.read() + 1;
    if (count > maxPrompts) return;
    promptCount.write(count);
    this.#isDialogOpen = true;
    log.info('Notifications are off; showing how to allow them', { trigger, count });
    this.broadcastGuidance({ permission, promptCount: count });
  }

  #close(event: keyof typeof NOTIFICATION_PERMISSION_EVENTS): void {
    this.#isDialogOpen = false;
    const { promptCount, track } = this.#deps;
    track({
      event_type: NOTIFICATION_PERMISSION_EVENTS[event],
      prompt_count: promptCount.read(),
    });
  }
}
