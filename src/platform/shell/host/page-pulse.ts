import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { ignoreGone } from '../browser/pipe.ts';

/** Longer than any page of ours works without a pause, also on a machine with too much to do. */
const patience = 30_000;
const pause = 10_000;

interface Patient {
  evaluate: (script: string) => Promise<unknown>;
  /** Whether a developer may have stopped its scripts. */
  isInspected: () => Promise<boolean>;
  crash: () => void;
}

/**
 * A page whose script never ends takes no clicks and cannot even be closed, because the browser waits for its
 * answer as long as we are connected to it. Its process is ended, and the page comes back like after a crash.
 */
export class PagePulse {
  #isFeeling = false;
  #nextTime = 0;

  /** To be called again and again; most calls ask nothing. */
  async feel({ evaluate, isInspected, crash }: Patient): Promise<void> {
    if (this.#isFeeling || Date.now() < this.#nextTime) return;
    this.#isFeeling = true;
    try {
      await withDeadline(patience, () => evaluate('0').catch(ignoreGone));
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      if (!(await isInspected())) crash();
    } finally {
      this.#isFeeling = false;
      this.#nextTime = Date.now() + pause;
    }
  }
}
