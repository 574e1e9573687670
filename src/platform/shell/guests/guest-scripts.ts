import type { Dispose } from '#shared/async/disposable.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestTarget } from './target.ts';

interface Script {
  source: string;
  isForFrames: boolean;
  /** The browser's names for the installed script. */
  identifiers: Map<GuestTarget, string>;
}

/** The application's scripts for one guest, which also each later page of it gets. */
export class GuestScripts {
  readonly #scripts = new Set<Script>();
  /** Those that have a process of their own. */
  readonly #frames = new Set<GuestTarget>();
  #target: GuestTarget | undefined;

  async add(source: string, { isForFrames = false } = {}): Promise<Dispose> {
    const script: Script = { source, isForFrames, identifiers: new Map() };
    this.#scripts.add(script);
    const frames = isForFrames ? Array.from(this.#frames) : [];
    await Promise.all([
      this.#target && install(script, this.#target),
      ...frames.map((frame) => install(script, frame).catch(ignoreGone)),
    ]);
    return () => {
      if (!this.#scripts.delete(script)) return;
      for (const [target, identifier] of script.identifiers) {
        const method = 'Page.removeScriptToEvaluateOnNewDocument';
        target.send(method, { identifier }).catch(ignoreGone);
      }
    };
  }

  async install(target: GuestTarget): Promise<void> {
    this.#target = target;
    await Promise.all(Array.from(this.#scripts, (script) => install(script, target)));
  }

  /** Prepares a frame that has got a process of its own, and may already have its document. */
  async installInFrame(frame: GuestTarget): Promise<void> {
    this.#frames.add(frame);
    frame.on('detached', () => this.#frames.delete(frame));
    const scripts = Array.from(this.#scripts).filter(({ isForFrames }) => isForFrames);
    await Promise.all(scripts.map((script) => install(script, frame, { runImmediately: true })));
  }
}

async function install(
  { source, identifiers }: Script,
  target: GuestTarget,
  options: { runImmediately?: boolean } = {},
): Promise<void> {
  const { identifier } = await target.send<{ identifier: string }>(
    'Page.addScriptToEvaluateOnNewDocument',
    { source, ...options },
  );
  identifiers.set(target, identifier);
}
