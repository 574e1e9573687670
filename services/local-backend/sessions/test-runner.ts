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

  async confirm(): Promise<void> {
    throw new Error('Nobody answers');
  }

  async cancel(sessionId: string): Promise<void> {
    this.#cancel.get(sessionId)?.();
  }

  recover(): void {}

  async dispose(): Promise<void> {}
}

type Prompt = Parameters<TaskRunner['prompt']>[2];

const updateWith = (fields: object) => ({ method: 'session/update', params: { update: fields } });
const resultOf = (toolCallId: string, text: string) => {
  const content = [{ type: 'content', content: { type: 'text', text } }];
  return updateWith({
    sessionUpdate: 'tool_call_update',
    toolCallId,
    status: 'completed',
    content,
  });
};
const questions = [
  {
    question: 'Which colour?',
    header: 'Colour',
    options: [
      { label: 'Red', description: '' },
      { label: 'Blue', description: '' },
    ],
    multiSelect: true,
    allowCustomInput: true,
  },
  { question: 'Why?', header: 'Why', options: [], multiSelect: false, allowCustomInput: true },
];
const options = [
  { optionId: 'yes', name: 'Allow', kind: 'allow_once' },
  { optionId: 'no', name: 'Reject', kind: 'reject_once' },
];

/**
 * Logs what the agent program logs. It repeats the words of the prompt, asks about "ask" and "host", runs a command for
 * "run", and waits after "wait" until it is stopped. At "refuse", the turn fails as if the model had refused its request.
 */
export class ScriptedRunner implements TaskRunner {
  readonly prompts: string[] = [];
  readonly answers: unknown[] = [];
  #settle: ((answer: Record<string, unknown>) => void) | undefined;
  readonly #logs = new Map<string, SessionLog>();

  async prompt({ id }: { id: string }, log: SessionLog, { promptId, text }: Prompt): Promise<void> {
    this.prompts.push(promptId);
    this.#logs.set(id, log);
    for (const word of text.split(' ')) {
      if (word === 'run') this.#run(log);
      else if (word === 'ask') await this.#askQuestions(log, promptId);
      else if (word === 'host') {
        const toolCall = {
          toolCallId: 'h',
          title: 'SandboxNetworkAccess',
          rawInput: { host: 'a.org' },
        };
        await this.#ask(log, `${promptId}:host`, toolCall);
      } else if (word === 'refuse') {
        const data = { nuvikwork: { failure: { kind: 'invalid-request' } } };
        log.append({ id: promptId, error: { code: -32603, message: 'Refused', data } });
        return;
      } else if (word === 'wait') await new Promise<object>((resolve) => (this.#settle = resolve));
      else log.append(update('agent_message_chunk', word));
    }
    log.append({ id: promptId, result: { stopReason: 'end_turn' } });
  }

  #run(log: SessionLog): void {
    const call = { toolCallId: 'c', title: 'Bash', _meta: { toolName: 'Bash' } };
    const rawInput = { command: 'ls' };
    log.append(
      updateWith({ ...call, rawInput, sessionUpdate: 'tool_call', status: 'in_progress' }),
    );
    log.append(resultOf('c', 'a.txt'));
  }

  async #askQuestions(log: SessionLog, promptId: string): Promise<void> {
    const call = { toolCallId: 'q', title: 'AskUserQuestion', rawInput: { questions } };
    log.append(updateWith({ ...call, sessionUpdate: 'tool_call', status: 'in_progress' }));
    const { answerTexts = [] } = await this.#ask(log, `${promptId}:ask`, call);
    const text = questions
      .map(({ question }, index) => `${question}\n${(answerTexts as string[])[index]}`)
      .join('\n\n');
    log.append(resultOf('q', text));
  }

  async #ask(
    log: SessionLog,
    id: string,
    toolCall: { toolCallId: string },
  ): Promise<Record<string, unknown>> {
    const answered = new Promise<Record<string, unknown>>((resolve) => (this.#settle = resolve));
    log.append({ id, method: 'session/request_permission', params: { toolCall, options } });
    const answer = await answered;
    const outcome = answer.optionId === 'yes' ? 'approved' : 'rejected';
    const permission = { toolCallId: toolCall.toolCallId, outcome };
    const dovri = { confirmationId: id, confirmationStatus: 'resolved', permission };
    log.append(updateWith({ sessionUpdate: 'session_info_update', _meta: { dovri } }));
    return answer;
  }

  answer(_sessionId: string, { answer }: { answer: unknown }): boolean {
    this.answers.push(answer);
    this.#settle?.(answer as Record<string, unknown>);
    return true;
  }

  async confirm(sessionId: string, action: Parameters<TaskRunner['confirm']>[1]): Promise<void> {
    const goOn = this.#settle;
    const { optionId } = await this.#ask(this.#logs.get(sessionId)!, crypto.randomUUID(), {
      toolCallId: 'p',
      ...action,
    });
    this.#settle = goOn;
    if (optionId !== 'yes') throw new Error('The user refused');
  }

  async cancel(): Promise<void> {
    this.#settle?.({});
  }

  recover(): void {}

  async dispose(): Promise<void> {}
}
