import type { Dispose } from '#shared/async/disposable.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestTarget } from './target.ts';

interface Script {
  source: string;
  /** The browser's name for the installed script. */
  identifier?: string;
}

/** The application's scripts for one guest, which also each later page of it gets. */
export class GuestScripts {
  readonly #scripts = new Set<Script>();
  #target: GuestTarget | undefined;

  async add(source: string): Promise<Dispose> {
    const script: Script = { source };
    this.#scripts.add(script);
    await this.#install(script);
    return () => {
      const { identifier } = script;
      if (!this.#scripts.delete(script) || identifier === undefined) return;
      const method = 'Page.removeScriptToEvaluateOnNewDocument';
      this.#target?.send(method, { identifier }).catch(ignoreGone);
    };
  }

  async install(target: GuestTarget): Promise<void> {
    this.#target = target;
    await Promise.all(Array.from(this.#scripts, (script) => this.#install(script)));
  }

  async #install(script: Script): Promise<void> {
    const added = await this.#target?.send<{ identifier: string }>(
      'Page.addScriptToEvaluateOnNewDocument',
      { source: script.source },
    );
    script.identifier = added?.identifier;
  }
}
