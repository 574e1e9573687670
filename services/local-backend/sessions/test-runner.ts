import type { SessionLog, TaskRunner } from './runner.ts';

export const update = (sessionUpdate: string, value: string) => ({
  method: 'session/update',
  params: { update: { sessionUpdate, content: { type: 'text', text: value } } },
});

/**
 * Repeats each prompt, word by word. Asks first if the prompt ends in a question mark, refuses "fail", and goes on with
 * "forever" until it is cancelled.
 */
export class EchoRunner implements TaskRunner {
  readonly prompts: string[] = [];
  readonly #cancel = new Map<string, () => void>();
  readonly #questions = new Map<string, () => void>();

  async prompt(
    { id }: { id: string },
    log: SessionLog,
    { promptId, text: words }: { promptId: string; text: string },
  ): Promise<void> {
    this.prompts.push(promptId);
    if (words === 'fail') throw new Error('No sandbox');
    this.#cancel.set(id, () => log.append({ id: promptId, result: { stopReason: 'cancelled' } }));
    if (words === 'forever') return;
    const finish = (): void => {
      for (const word of words.split(' ')) log.append(update('agent_message_chunk', word));
      log.append({ id: promptId, result: { stopReason: 'end_turn' } });
    };
    if (!words.endsWith('?')) return finish();
    const questionId = `${id}:${promptId}`;
    this.#questions.set(questionId, () => {
      const dovri = { confirmationId: questionId, confirmationStatus: 'resolved' };
      const closed = { sessionUpdate: 'session_info_update', _meta: { dovri } };
      log.append({ method: 'session/update', params: { update: closed } });
      finish();
    });
    log.append({ id: questionId, method: 'session/request_permission', params: {} });
  }

  answer(_sessionId: string, { questionId }: { questionId: string }): boolean {
    this.#questions.get(questionId)?.();
    return this.#questions.delete(questionId);
  }

  async cancel(sessionId: string): Promise<void> {
    this.#cancel.get(sessionId)?.();
  }

  recover(): void {}

  async dispose(): Promise<void> {}
}
