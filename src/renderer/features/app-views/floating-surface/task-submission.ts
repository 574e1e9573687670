export interface FloatingTask {
  prompt: string;
  attachments: readonly unknown[];
  materialIds: readonly string[];
}

interface Deps {
  /** Calls an operation of the surface in the main process. */
  invoke: (operation: 'submitTask' | 'closeTaskInput', payload: object) => Promise<unknown>;
}

/** Sends tasks from a floating surface. A task that is sent again after a failure keeps its request id. */
export class FloatingTaskSubmission {
  readonly #deps: Deps;
  #attempt: { key: string; id: string } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the task was accepted and its input closed. */
  async submit({ prompt, attachments, materialIds }: FloatingTask): Promise<boolean> {
    const key = JSON.stringify([prompt, attachments, materialIds]);
    if (this.#attempt?.key !== key) this.#attempt = { key, id: crypto.randomUUID() };
    try {
      const task = {
        prompt,
        clientRequestId: this.#attempt.id,
        ...(attachments.length > 0 && { attachments }),
        ...(materialIds.length > 0 && { materialIds }),
      };
      const isSent =
        isOk(await this.#deps.invoke('submitTask', task)) &&
        isOk(await this.#deps.invoke('closeTaskInput', {}));
      // The user may want the same done again later.
      if (isSent) this.#attempt = undefined;
      return isSent;
    } catch {
      return false;
    }
  }
}

function isOk(answer: unknown): boolean {
  return typeof answer === 'object' && answer !== null && 'ok' in answer && answer.ok === true;
}
