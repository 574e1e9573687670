import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { ignoreGone } from '../browser/pipe.ts';

/** This is longer than any of our pages blocks, even on an overloaded machine. */
const timeoutMs = 30_000;
const pause = 10_000;

interface ProbedPage {
  evaluate: (script: string) => Promise<unknown>;
  /** Returns whether a debugger may have paused the page. */
  isInspected: () => Promise<boolean>;
  crash: () => void;
}

/**
 * Detects a page whose script never returns and kills its process, after which it reloads as after a crash. Such
 * a page cannot even be closed, because the browser waits for its reply while we are attached.
 */
export class HangDetector {
  #isFeeling = false;
  #nextTime = 0;

  /** Probes the page if a probe is due. Call it periodically. */
  async check({ evaluate, isInspected, crash }: ProbedPage): Promise<void> {
    if (this.#isFeeling || Date.now() < this.#nextTime) return;
    this.#isFeeling = true;
    try {
      await withDeadline(timeoutMs, () => evaluate('0').catch(ignoreGone));
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      if (!(await isInspected())) crash();
    } finally {
      this.#isFeeling = false;
      this.#nextTime = Date.now() + pause;
    }
  }
}
