import * as z from 'zod';
import type { SpaceInteraction, SpaceInteractionAnswer } from '#shared/spaces/conversation.ts';
import type { QuestionComponent } from '#shared/spaces/question-card.ts';
import type { QuestionAnswer } from '../task-runner/agent-answers.ts';
import { encodeLines } from './answer-content.ts';

const maxAnswerLength = 8000;
/** Stands for a question that the members have left out. */
const noAnswer = '(no answer)';

const requestSchema = z.object({
  toolCall: z
    .object({ title: z.string(), rawInput: z.record(z.string(), z.unknown()).catch({}) })
    .catch({ title: '', rawInput: {} }),
  options: z
    .array(z.object({ optionId: z.string(), name: z.string(), kind: z.string() }))
    .catch([]),
});
type Request = z.infer<typeof requestSchema>;

const questionsSchema = z
  .array(
    z.object({
      question: z.string(),
      header: z.string().default(''),
      options: z
        .array(z.object({ label: z.string(), description: z.string().default('') }))
        .default([]),
      multiSelect: z.boolean().default(false),
      allowCustomInput: z.boolean().default(true),
    }),
  )
  .min(1);
type Question = z.infer<typeof questionsSchema>[number];

type FieldError = NonNullable<SpaceInteractionAnswer['fieldErrors']>[number];

/** Something that an assistant asks the members: questions, or whether it may do something. */
export class MemberQuestion {
  readonly outputId: string;
  readonly #request: Request;
  readonly #questions: readonly Question[];

  /** Reads the parameters of a logged "session/request_permission". */
  constructor(outputId: string, params: unknown) {
    this.outputId = outputId;
    this.#request = requestSchema.parse(params);
    const { questions } = this.#request.toolCall.rawInput;
    this.#questions = questionsSchema.safeParse(questions).data ?? [];
  }

  /** The question in words, for lists and for copying. */
  get text(): string {
    if (this.#questions.length === 0) return this.#description;
    return this.#questions.map(({ question }) => question).join('\n');
  }

  /** The `structuredContent` of the question's message. */
  get structured(): string {
    const { outputId } = this;
    const components = this.#questions.length > 0 ? this.#fields : this.#approval;
    const surface = { version: 'v0.9', updateComponents: { surfaceId: outputId, components } };
    const interaction = { output_id: outputId };
    const action = { submit_protocol: 'ask_human/v2', interaction };
    return encodeLines([JSON.stringify({ a2ui: JSON.stringify(surface), action })]);
  }

  /** Returns the answer in the session's form, or what is wrong with the reply. */
  read(reply: SpaceInteraction['reply']): { answer: QuestionAnswer } | { errors: FieldError[] } {
    const { options } = this.#request;
    if (reply.kind === 'cancel') return { answer: { outcome: 'cancelled' } };
    if (reply.kind === 'select') {
      const isOffered = options.some(({ optionId }) => optionId === reply.optionId);
      if (this.#questions.length > 0 || !isOffered)
        return { errors: [errorAt('', 'UNKNOWN_OPTION')] };
      const answerTexts = reply.text === undefined ? undefined : [reply.text];
      return { answer: { outcome: 'selected', optionId: reply.optionId, answerTexts } };
    }
    // An empty form must not allow anything.
    if (this.#questions.length === 0) return { errors: [errorAt('', 'UNKNOWN_QUESTION')] };
    const given = new Map(
      reply.answers.map(({ questionId, values }) => [
        questionId,
        values.map((value) => value.trim()).filter(Boolean),
      ]),
    );
    const ids = this.#questions.map((_question, index) => idOf(index));
    const errors = [...given].flatMap(([id, values]) => {
      const question = this.#questions[ids.indexOf(id)];
      if (!question) return errorAt(id, 'UNKNOWN_QUESTION');
      if (values.length > 1 && !question.multiSelect) return errorAt(id, 'TOO_MANY');
      if (values.join(', ').length > maxAnswerLength) return errorAt(id, 'TOO_LONG');
      const isOffered = (value: string): boolean =>
        question.options.some(({ label }) => label === value);
      const isClosed = question.options.length > 0 && !question.allowCustomInput;
      return isClosed && !values.every(isOffered) ? errorAt(id, 'UNKNOWN_OPTION') : [];
    });
    const texts = ids.map((id) => given.get(id)?.join(', ') ?? '');
    if (errors.length === 0 && texts.every((text) => text === ''))
      errors.push(...ids.map((id) => errorAt(id, 'REQUIRED')));
    if (errors.length > 0) return { errors };
    const optionId = options.find(({ kind }) => kind.startsWith('allow'))?.optionId;
    const answerTexts = texts.map((text) => text || noAnswer);
    return { answer: { outcome: 'selected', optionId, answerTexts } };
  }

  get #fields(): QuestionComponent[] {
    return this.#questions.map(
      ({ question: label, header, options, multiSelect, allowCustomInput }, index) => {
        const id = idOf(index);
        const field = { id, header, label, value: { '@path': `/${id}` } };
        if (options.length === 0) return { ...field, component: 'TextField' };
        return {
          ...field,
          component: 'ChoicePicker',
          variant: multiSelect ? 'multipleSelection' : 'mutuallyExclusive',
          allowsOther: allowCustomInput,
          options: options.map((option) => ({ ...option, value: option.label })),
        };
      },
    );
  }

  get #description(): string {
    const { host, ...input } = this.#request.toolCall.rawInput;
    return typeof host === 'string' ? host : JSON.stringify(input);
  }

  get #approval(): QuestionComponent[] {
    const { toolCall, options } = this.#request;
    const button = (id: 'allow' | 'deny', kind: string): QuestionComponent[] =>
      options
        .filter((option) => option.kind.startsWith(kind))
        .slice(0, 1)
        .map(({ optionId }) => {
          const result = { outcome: { outcome: 'selected', optionId } };
          const message = JSON.stringify({ jsonrpc: '2.0', id: this.outputId, result });
          return {
            component: 'Button',
            id,
            action: { event: { name: 'reply', context: { message } } },
          };
        });
    return [
      { component: 'Text', id: 'title', text: toolCall.title },
      { component: 'Text', id: 'description', text: this.#description },
      ...button('allow', 'allow'),
      ...button('deny', 'reject'),
    ];
  }
}

function idOf(index: number): string {
  return `q${index + 1}`;
}

function errorAt(field: string, code: string): FieldError {
  return { field, path: `/${field}`, code, message: code };
}
