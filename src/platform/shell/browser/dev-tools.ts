import type { BrowserPipe } from './pipe.ts';

interface TargetChange {
  targetId?: string;
  targetInfo?: { targetId: string; url: string };
}

/** Returns whether a URL is that of the developer tools for a page of ours. A guest's tools debug through a socket. */
export function isDevToolsUrl(url: string): boolean {
  return url.startsWith('devtools:') && !url.includes('?ws=');
}

/** Knows whether the developer tools are open for any page of the browser. */
export class DevToolsWatch {
  readonly #open = new Set<string>();

  constructor(pipe: Pick<BrowserPipe, 'onEvent'>) {
    pipe.onEvent(({ method, params }) => {
      if (method !== 'Target.targetCreated' && method !== 'Target.targetDestroyed') return;
      const { targetId, targetInfo } = params as TargetChange;
      if (targetId) this.#open.delete(targetId);
      else if (targetInfo && isDevToolsUrl(targetInfo.url)) this.#open.add(targetInfo.targetId);
    });
  }

  get isOpen(): boolean {
    return this.#open.size > 0;
  }
}
