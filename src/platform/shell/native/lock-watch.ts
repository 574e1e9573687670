import { execFile } from 'node:child_process';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Listen } from '../api.ts';
import type { BusConnection } from './dbus/bus-connection.ts';
import type { ScreenLockQuery } from './system.ts';
import { nativeSystem } from './systems.ts';

interface Deps {
  platform: string;
  /** The bus on which the desktops of Linux announce that the screen is locked. */
  sessionBus: Pick<BusConnection, 'connect'>;
  /** Returns the output of a program. */
  runProgram?: (file: string, args: readonly string[]) => Promise<string>;
  log: CategoryLogger;
}

const pollIntervalMs = 60_000;
const queryTimeoutMs = 10_000;
const screenSaver = /\.ScreenSaver$/;

/** Reports when the user locks the screen. Watching lasts as long as there are listeners. */
export class LockWatch {
  readonly #deps: Deps;
  readonly #locked = new Emitter();
  #timer: NodeJS.Timeout | undefined;
  #isLocked = false;
  #isListening = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onLocked: Listen = (listener) => {
    const remove = this.#locked.on(listener);
    // The other systems announce a lock only to programs that have a window of their own.
    const createQuery = nativeSystem(this.#deps.platform).screenLock;
    if (createQuery) {
      this.#timer ??= setInterval(() => void this.#poll(createQuery()), pollIntervalMs).unref();
    } else if (this.#deps.platform === 'linux') {
      void this.#listenToDesktop();
    }
    return () => {
      remove();
      if (this.#locked.hasListeners) return;
      clearInterval(this.#timer);
      this.#timer = undefined;
    };
  };

  async #poll({ command: [file, ...args], locked }: ScreenLockQuery): Promise<void> {
    const { runProgram = readOutput, log } = this.#deps;
    try {
      this.#update(locked.test(await runProgram(file, args)));
    } catch (error) {
      log.debug('The system does not say whether it is locked', { error: errorMessage(error) });
    }
  }

  async #listenToDesktop(): Promise<void> {
    if (this.#isListening) return;
    this.#isListening = true;
    try {
      const bus = await this.#deps.sessionBus.connect();
      bus?.connection.on('message', ({ interface: source = '', member, body = [] }) => {
        if (member === 'ActiveChanged' && screenSaver.test(source)) this.#update(body[0] === true);
      });
      await bus?.addMatch("type='signal',member='ActiveChanged'");
    } catch (error) {
      this.#deps.log.info('The desktop does not announce locks', { error: errorMessage(error) });
    }
  }

  #update(isLocked: boolean): void {
    const hasChanged = isLocked !== this.#isLocked;
    this.#isLocked = isLocked;
    if (isLocked && hasChanged) this.#locked.emit();
  }
}

function readOutput(file: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = { timeout: queryTimeoutMs, windowsHide: true };
    execFile(file, args, options, (error, stdout) => (error ? reject(error) : resolve(stdout)));
  });
}
