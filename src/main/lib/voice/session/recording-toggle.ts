import * as z from 'zod';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { type LocalIdentityScope, localIdentityScopeSchema } from '#shared/identity.ts';
import { bindToIdentity } from '#main/auth/bind-to-identity.ts';

type VoiceWindow = Pick<ShellWindow, 'page' | 'isFocused' | 'onClosed'>;

interface Deps {
  /** Returns the windows in which users can dictate. */
  getVoiceWindows: () => VoiceWindow[];
  captureScope: () => LocalIdentityScope | undefined;
  isScopeCurrent: (scope: LocalIdentityScope) => boolean;
  bindToIdentity: typeof bindToIdentity;
}

const toggleGuardMs = 5000;

/** Leads a trigger outside the windows, such as a key of a microphone, to the window that records or has the focus. */
export class RecordingToggle {
  readonly #deps: Deps;
  readonly #recordingStates = new Map<number, boolean>();
  readonly #bindings = new Map<number, Dispose>();
  /** The window that was asked to record and has not answered yet. */
  #pendingWindowId: number | undefined;
  #pendingTimer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Resolves with false if there is no window to ask. */
  async toggleVoiceRecording(source: string): Promise<boolean> {
    const { captureScope, getVoiceWindows } = this.#deps;
    const identityScope = captureScope();
    const toggle = async (): Promise<boolean> => {
      const windows = getVoiceWindows();
      const recording = windows.find(({ page }) => this.#recordingStates.get(page.id));
      const target = recording ?? windows.find(({ isFocused }) => isFocused);
      if (!target) return false;
      const { page } = target;
      if (!recording) {
        if (page.id === this.#pendingWindowId) return true;
        this.#clearPending();
        this.#pendingWindowId = page.id;
        this.#pendingTimer = setTimeout(() => this.#clearPending(), toggleGuardMs).unref();
        // A page that nobody has touched since it loaded cannot record otherwise. In any-browser mode it has to do without.
        await page.evaluate('0', { withUserGesture: true }).catch(() => {});
      }
      page.send('voiceInput:toggleRecording', { source, ...(identityScope && { identityScope }) });
      return true;
    };
    return identityScope ? runWithChatIdentityScope(identityScope, toggle) : toggle();
  }

  noteRecordingState(pageId: number, isRecording: boolean, scope: LocalIdentityScope): void {
    const { getVoiceWindows, isScopeCurrent } = this.#deps;
    const window = getVoiceWindows().find(({ page }) => page.id === pageId);
    if (!window || !isScopeCurrent(scope)) return;
    this.#bindings.get(pageId)?.();
    this.#bindings.delete(pageId);
    this.#recordingStates.set(pageId, isRecording);
    if (isRecording) this.#bind(window, scope);
    if (this.#pendingWindowId === pageId) this.#clearPending();
  }

  /** A page that has gone cannot say that it no longer records. */
  #bind({ page, onClosed }: VoiceWindow, scope: LocalIdentityScope): void {
    const forget = (): void => {
      this.#recordingStates.delete(page.id);
      this.#bindings.get(page.id)?.();
      this.#bindings.delete(page.id);
      if (this.#pendingWindowId === page.id) this.#clearPending();
    };
    const stopWatching = [page.onUnloaded(forget), onClosed(forget)];
    this.#bindings.set(page.id, () => {
      for (const stop of stopWatching) stop();
    });
    const unbind = this.#deps.bindToIdentity(scope, forget);
    stopWatching.push(unbind);
  }

  #clearPending(): void {
    clearTimeout(this.#pendingTimer);
    this.#pendingWindowId = undefined;
  }
}

const voiceWindowRoles = ['workspace', 'pop', 'lower-half', 'quick-pick'];

function captureScope(): LocalIdentityScope | undefined {
  try {
    return captureLocalIdentityScope();
  } catch {
    return undefined;
  }
}

const recordingToggle = new RecordingToggle({
  getVoiceWindows: () =>
    getShell()
      .windows.all()
      .filter(({ role }) => voiceWindowRoles.includes(role)),
  captureScope,
  isScopeCurrent: isIdentityHostScopeCurrent,
  bindToIdentity,
});

/**
 * Starts or ends the dictation in the window that records or has the focus. `source` names the trigger. Resolves with
 * false if there is no such window.
 */
export function toggleVoiceRecording(source: string): Promise<boolean> {
  return recordingToggle.toggleVoiceRecording(source);
}

/** Follows which windows record. */
export function initVoiceInputIpc(): Dispose {
  return desktopApiIpc.on(
    'voiceInput:recording-state',
    z.tuple([z.boolean(), localIdentityScopeSchema]),
    ({ page }, isRecording, scope) =>
      recordingToggle.noteRecordingState(page.id, isRecording, scope),
  );
}
