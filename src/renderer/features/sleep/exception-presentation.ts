import type { ExceptionPrecheckResult } from '#shared/exception-precheck.ts';

type Show = (result: ExceptionPrecheckResult) => boolean;

/** Shows each event that made tasks fail at most once. */
export class ExceptionPresentationService {
  readonly #presented = new Set<string>();

  /** Returns whether `show` was called and succeeded. */
  present(result: ExceptionPrecheckResult, show: Show): boolean {
    const { checkId, cause, action, eventId } = result;
    const isKnown =
      checkId === 'system-sleep' &&
      cause === 'system_sleep' &&
      action === 'open_prevent_sleep_settings' &&
      /^[0-9a-f]{64}$/.test(eventId);
    if (!isKnown || this.#presented.has(eventId)) return false;
    this.#presented.add(eventId);
    if (this.#try(result, show)) return true;
    this.#presented.delete(eventId);
    return false;
  }

  #try(result: ExceptionPrecheckResult, show: Show): boolean {
    try {
      return show(result);
    } catch {
      return false;
    }
  }
}
