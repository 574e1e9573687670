import type { GlobalShortcuts } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { isUsableEverywhere } from '#shared/keyboard/keybinding.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  doubleTapShortcut,
  noShortcut,
  type ShortcutState,
  type ShortcutStatus,
} from '#shared/quick-pick.ts';
import { convertToShellAccelerator } from './accelerator.ts';
import {
  DEFAULT_DOUBLE_TAP_MODIFIER,
  DEFAULT_DOUBLE_TAP_THRESHOLD,
  DoubleModifierDetector,
  resolveDoubleTapModifier,
} from './double-modifier-detector.ts';
import type { GlobalKeyboardListener } from './global-keyboard-listener.ts';
import type { ShortcutRecording } from './shortcut-recording.ts';

const DOUBLE_TAP_CONSUMER = 'quickpick:double-modifier';

interface Deps {
  register: GlobalShortcuts['register'];
  keyboard: Pick<GlobalKeyboardListener, 'attach' | 'detachGlobalKeyboardConsumer'>;
  recording: Pick<ShortcutRecording, 'isRecording' | 'onChanged'>;
  hasAccessibilityPermission: () => Promise<boolean>;
  settings: {
    /** Returns a keybinding, "double-tap" or "none". */
    readShortcut: () => string;
    /** Returns the shortcut that "none" has switched off. */
    readSavedShortcut: () => string;
    writeShortcut: (shortcut: string) => void;
    readDoubleTap: () => { modifier: string; thresholdMs: number };
  };
  toggleQuickPick: () => void;
  log: CategoryLogger;
}

/** Keeps the shortcut that opens the quick pick from any program. */
export class QuickPickShortcut {
  readonly #deps: Deps;
  readonly #changes = new KeyedMutex();
  #state: ShortcutState = 'off';
  #unregister: Dispose | undefined;
  #detector: DoubleModifierDetector | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers the stored shortcut until disposed. */
  async start(): Promise<Dispose> {
    const stopFollowing = this.#deps.recording.onChanged((isRecording) =>
      this.#followRecording(isRecording),
    );
    await this.restore();
    return () => {
      stopFollowing();
      this.unregisterQuickPickShortcut();
      this.unregisterDoubleTapShortcut();
    };
  }

  getStatus(): ShortcutStatus {
    return { shortcut: this.#deps.settings.readSavedShortcut(), state: this.#state };
  }

  /** Registers the stored shortcut again, for example after another program has released it. */
  restore(): Promise<ShortcutStatus> {
    return this.#changes.run('', async () => {
      const shortcut = this.#deps.settings.readShortcut();
      if (!this.#isRegistered(shortcut)) this.#state = await this.#register(shortcut);
      return this.getStatus();
    });
  }

  /** Replaces the shortcut. If the new one cannot be used, the former one keeps working and the state says why. */
  change(shortcut: string): Promise<ShortcutStatus> {
    return this.#changes.run('', async () => {
      const { settings, log } = this.#deps;
      const former = settings.readShortcut();
      if (shortcut === former && this.#isRegistered(former)) return this.getStatus();
      const state = await this.#register(shortcut);
      if (state !== 'active' && state !== 'off') {
        log.info('The quick pick keeps its shortcut', { state });
        if (!this.#isRegistered(former)) this.#state = await this.#register(former);
        return { shortcut: settings.readSavedShortcut(), state };
      }
      settings.writeShortcut(shortcut);
      this.#state = state;
      return this.getStatus();
    });
  }

  async registerDoubleTapShortcut(
    modifier = DEFAULT_DOUBLE_TAP_MODIFIER,
    thresholdMs = DEFAULT_DOUBLE_TAP_THRESHOLD,
  ): Promise<boolean> {
    const { keyboard, recording, hasAccessibilityPermission, toggleQuickPick, log } = this.#deps;
    if (!(await hasAccessibilityPermission())) {
      log.info('Accessibility permission not granted, skipping double-tap registration');
      return false;
    }
    this.unregisterQuickPickShortcut();
    this.unregisterDoubleTapShortcut();
    const onDoubleTap = (): void => {
      if (!recording.isRecording) toggleQuickPick();
    };
    const codes = resolveDoubleTapModifier(modifier);
    const consumer = DOUBLE_TAP_CONSUMER;
    const detector = new DoubleModifierDetector(
      { codes, thresholdMs, consumer, onDoubleTap },
      { keyboard },
    );
    if (!(await detector.start())) {
      log.warn('Failed to start double-tap shortcut listener', { modifier, thresholdMs });
      return false;
    }
    this.#detector = detector;
    if (recording.isRecording) detector.stop();
    log.info(`Double-tap shortcut registered: ${modifier}, threshold: ${thresholdMs}ms`);
    return true;
  }

  unregisterQuickPickShortcut(): void {
    this.#unregister?.();
    this.#unregister = undefined;
  }

  unregisterDoubleTapShortcut(): void {
    this.#detector?.stop();
    this.#detector = undefined;
  }

  /** Follows the permission of macOS to watch keys, which the user can revoke at any time. */
  async onAccessibilityChanged(isGranted: boolean): Promise<void> {
    if (this.#deps.settings.readShortcut() !== doubleTapShortcut) return;
    if (isGranted) {
      await this.restore();
      return;
    }
    this.unregisterDoubleTapShortcut();
    this.#state = 'permission';
  }

  #isRegistered(shortcut: string): boolean {
    if (shortcut === noShortcut) return !this.#unregister && !this.#detector;
    return shortcut === doubleTapShortcut
      ? this.#detector !== undefined
      : this.#unregister !== undefined;
  }

  /** Registers the shortcut before it releases the former one, which another program could take meanwhile. */
  async #register(shortcut: string): Promise<ShortcutState> {
    const { register, recording, settings, hasAccessibilityPermission, toggleQuickPick } =
      this.#deps;
    if (shortcut === doubleTapShortcut) {
      const { modifier, thresholdMs } = settings.readDoubleTap();
      if (await this.registerDoubleTapShortcut(modifier, thresholdMs)) return 'active';
      return (await hasAccessibilityPermission()) ? 'unsupported' : 'permission';
    }
    if (shortcut === noShortcut) {
      this.unregisterQuickPickShortcut();
      this.unregisterDoubleTapShortcut();
      return 'off';
    }
    if (!isUsableEverywhere(shortcut)) return 'invalid';
    const result = await register(convertToShellAccelerator(shortcut), () => {
      if (!recording.isRecording) toggleQuickPick();
    });
    if (typeof result === 'string') return result;
    this.unregisterQuickPickShortcut();
    this.unregisterDoubleTapShortcut();
    this.#unregister = result;
    return 'active';
  }

  /** A registered shortcut never reaches the page that records it, so it is released for that time. */
  #followRecording(isRecording: boolean): void {
    if (!isRecording) {
      if (this.#detector) this.unregisterDoubleTapShortcut();
      void this.restore();
      return;
    }
    this.unregisterQuickPickShortcut();
    this.#detector?.stop();
  }
}
