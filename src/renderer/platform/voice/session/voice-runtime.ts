import { Emitter } from '#shared/async/emitter.ts';
import { getDesktopApi } from '../../desktop/desktop-api.ts';
import type { AsrDevSessionManager } from './session-manager.ts';

export type VoiceRuntimeState = 'disabled' | 'loading' | 'ready' | 'failed';

/** Says whether the page can recognise speech with tasks of its own, and holds what starts them. */
export class VoiceRuntime {
  readonly #changed = new Emitter();
  #state: VoiceRuntimeState = 'disabled';
  #manager: AsrDevSessionManager | undefined;

  readonly subscribe = this.#changed.on;
  readonly getSnapshot = (): VoiceRuntimeState => this.#state;

  get(): AsrDevSessionManager | undefined {
    return this.#manager;
  }

  /** Keeps a manager that is already there. */
  beginInstall(): void {
    this.#enter('loading', this.#manager);
  }

  install(manager: AsrDevSessionManager): void {
    this.#enter('ready', manager);
  }

  disable(): void {
    this.#enter('disabled');
  }

  failInstall(): void {
    this.#enter('failed');
  }

  #enter(state: VoiceRuntimeState, manager?: AsrDevSessionManager): void {
    this.#state = state;
    this.#manager = manager;
    this.#changed.emit();
  }
}

export const asrSdkVoiceRuntime = new VoiceRuntime();

let installation: Promise<void> | undefined;

/** Installs the runtime once, where it can work. Without it, dictation goes through the main process. Never rejects. */
export function ensureVoiceRuntime(): Promise<void> {
  installation ??= install().catch(() => asrSdkVoiceRuntime.failInstall());
  return installation;
}

async function install(): Promise<void> {
  // Most pages need none of the code that records for tasks.
  if (!(await getDesktopApi().asrSdkDev?.enabled())) return;
  const { installVoiceRuntime } = await import('./install-voice-runtime.ts');
  await installVoiceRuntime();
}
