import type * as z from 'zod';
import { textOf } from '#main/lib/agent-engines/events/wire-values.ts';
import type { PromptBlock } from '#shared/cloud-sessions/protocol.ts';
import { type cloudAnswersSchema, cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';
import { cutText } from '#shared/cut-text.ts';
import { blockStart as agentContentStart } from '#shared/messages/agent-content.ts';
import { readAnnotationPromptContext } from '#shared/messages/annotations/compile.ts';
import {
  type CloudRecord,
  type InteractionRecord,
  type ToolCallRecord,
  type TurnError,
} from './decode-records.ts';
import { type CloudQuestion, type ConfirmationClose, cloudStableId } from './interactions.ts';
import {
  projectRemoteTodoEntries,
  remoteAwarenessFile,
  remoteToolUsage,
  remoteWidget,
  scriptPublication,
} from './tool-calls.ts';

export type CloudTurnState = 'running' | 'completed' | 'failed';

export interface CloudTurn {
  state: CloudTurnState;
  /** Why the turn has failed, as the service says it. */
  error?: TurnError;
  /** True if the user has stopped the turn. */
  isCancelled?: boolean;
}

export interface CloudViewMessage {
  messageId: string;
  role: 'user' | 'assistant';
  turnId: string;
  /** Milliseconds since the epoch. */
  createdAt?: number;
  parts: TurnViewPart[];
}

/** A request that waits for the user. */
export interface OpenInteraction extends InteractionRecord {
  interactionKey: string;
  turnId: string;
}

export interface CloudProjection {
  messages: CloudViewMessage[];
  /** The turns by id, in the order of the log. */
  turns: ReadonlyMap<string, CloudTurn>;
  activeInteractions: OpenInteraction[];
}

type CloudAnswers = z.infer<typeof cloudAnswersSchema>;
type PartOf<Type extends TurnViewPart['type']> = Extract<TurnViewPart, { type: Type }>;
type ToolPart = PartOf<'tool-invocation'>;
/** A record with the turn that it is shown in. */
type ShownRecord = CloudRecord & { turnId: string };
type Close = Pick<ConfirmationClose, 'state'>;

/** Longer results are in the task's files. */
const maxOutputLength = 64 * 1024;
const toolStates = new Map<string, ToolPart['state']>([
  ['pending', 'pending'],
  ['in_progress', 'running'],
  ['completed', 'success'],
  ['failed', 'error'],
]);
const questionTools: unknown[] = ['AskUserQuestion', 'question'];

/** Makes the messages of a conversation from the records of its session. */
export function projectCloudRecords(records: readonly CloudRecord[]): CloudProjection {
  const projector = new CloudProjector();
  for (const record of records) projector.add(record);
  return projector.project();
}

interface KnownCall {
  record: ToolCallRecord;
  part?: ToolPart;
}

/** Makes the messages of a session from records that arrive one after another. It changes them in place. */
export class CloudProjector {
  readonly #messages: CloudViewMessage[] = [];
  readonly #turns = new Map<string, CloudTurn>();
  readonly #answers = new Map<string, CloudViewMessage>();
  readonly #calls = new Map<string, KnownCall>();
  /** The calls that have changed since their parts were last completed. */
  readonly #updatedCalls = new Set<KnownCall>();
  #changedParts = new Set<TurnViewPart>();
  readonly #open = new Map<string, OpenInteraction>();
  readonly #requests = new Map<string, { part: TurnViewPart; callKey: string }>();
  #lastTurnId = '';
  /** The message of the engine to which the last text belongs. */
  #lastMessageId: string | undefined;

  add(given: CloudRecord): void {
    const { eventId, turnId = this.#lastTurnId } = given;
    // What is logged between turns belongs to the last one.
    const record = { ...given, turnId };
    this.#lastTurnId = turnId;
    switch (record.kind) {
      case 'prompt':
        this.#turns.set(turnId, { state: 'running' });
        this.#addMessage(record, 'user', readPrompt(record.prompt, eventId));
        return;
      case 'addition': {
        const question = this.#messages.findLast((message) => message.role === 'user');
        question?.parts.push(...readPrompt(record.prompt, eventId));
        return;
      }
      case 'text':
      case 'reasoning':
        this.#addText(record, record);
        return;
      case 'file':
        for (const part of readPrompt([record.file], eventId)) this.#addPart(record, part);
        return;
      case 'tool':
        this.#addCall(record, record.call);
        return;
      case 'plan':
        this.#setPlan(record, record.entries);
        return;
      case 'request':
        this.#addRequest(record, record.interaction);
        return;
      case 'close':
        this.#close(record.close.confirmationId, record.close);
        return;
      case 'response':
        if (this.#turns.has(record.requestId)) this.#endTurn(record);
        else this.#close(record.requestId, { state: 'resolved' });
        return;
      case 'unsupported':
        this.#addPart(record, notice('UNSUPPORTED_CONTENT', eventId));
    }
  }

  /** Returns the messages as the records so far have made them. */
  project(): CloudProjection {
    for (const { record, part } of this.#updatedCalls) {
      if (!part) continue;
      completeCall(part, record);
      this.#changedParts.add(part);
    }
    this.#updatedCalls.clear();
    for (const { part, callKey } of this.#requests.values()) {
      if (part.type !== 'question' || part.state !== 'answered' || part.answers) continue;
      const answers = readAnswers(part.questions, this.#calls.get(callKey)?.record.output);
      if (!answers) continue;
      part.answers = answers;
      this.#changedParts.add(part);
    }
    return {
      messages: this.#messages,
      turns: this.#turns,
      activeInteractions: [...this.#open.values()],
    };
  }

  /** Returns the parts of answers that are new or have changed since the last call. */
  takeChangedParts(): ReadonlySet<TurnViewPart> {
    const changed = this.#changedParts;
    this.#changedParts = new Set();
    return changed;
  }

  #addMessage(
    { turnId, createdAt }: ShownRecord,
    role: CloudViewMessage['role'],
    parts: TurnViewPart[],
  ): CloudViewMessage {
    const message = {
      messageId: cloudStableId(role, turnId),
      role,
      turnId,
      ...(createdAt !== undefined && { createdAt }),
      parts,
    };
    this.#messages.push(message);
    return message;
  }

  /** Each turn has one answer. */
  #answerOf(record: ShownRecord): CloudViewMessage {
    const known = this.#answers.get(record.turnId);
    if (known) return known;
    const answer = this.#addMessage(record, 'assistant', []);
    this.#answers.set(record.turnId, answer);
    return answer;
  }

  #addPart(record: ShownRecord, part: TurnViewPart): void {
    this.#answerOf(record).parts.push(part);
    this.#changedParts.add(part);
  }

  #addText(
    record: ShownRecord,
    content: Extract<CloudRecord, { kind: 'text' | 'reasoning' }>,
  ): void {
    const { kind: type, text, messageId } = content;
    const last = this.#answerOf(record).parts.at(-1);
    if (last?.type === type && messageId === this.#lastMessageId) {
      last.text += text;
      this.#changedParts.add(last);
    } else this.#addPart(record, { type, partId: cloudStableId(type, record.eventId), text });
    this.#lastMessageId = messageId;
  }

  #addCall(record: ShownRecord, update: ToolCallRecord): void {
    const key = cloudStableId('tool', record.turnId, update.toolCallId);
    let call = this.#calls.get(key);
    if (call) Object.assign(call.record, update);
    else {
      call = { record: { ...update } };
      this.#calls.set(key, call);
    }
    this.#updatedCalls.add(call);
    const { toolName, toolIdentity = toolName, input, toolCallId } = call.record;
    // The request to the user shows the questions.
    if (questionTools.includes(toolIdentity)) return;
    const entries = toolIdentity === 'TodoWrite' ? projectRemoteTodoEntries(input) : undefined;
    if (entries) this.#setPlan(record, entries);
    if (entries || call.part) return;
    call.part = {
      type: 'tool-invocation',
      partId: key,
      toolCallId,
      toolName: cloudIdSchema.safeParse(toolName).data ?? 'unknown',
      state: 'unknown',
    };
    this.#addPart(record, call.part);
  }

  /** A turn has one plan, which stays where it was first shown. */
  #setPlan(record: ShownRecord, entries: PartOf<'plan'>['entries']): void {
    const known = this.#answerOf(record).parts.find((part) => part.type === 'plan');
    if (known) {
      known.entries = entries;
      this.#changedParts.add(known);
    } else
      this.#addPart(record, {
        type: 'plan',
        partId: cloudStableId('plan', record.turnId),
        entries,
      });
  }

  #addRequest(record: ShownRecord, interaction: InteractionRecord): void {
    const { requestId, question, confirmation } = interaction;
    const interactionKey =
      question?.key ?? confirmation?.key ?? cloudStableId('request', requestId);
    const part = describeRequest(interaction, interactionKey);
    const callKey = cloudStableId('tool', record.turnId, question?.toolCallId ?? '');
    this.#requests.set(requestId, { part, callKey });
    this.#addPart(record, part);
    this.#open.set(requestId, { ...interaction, interactionKey, turnId: record.turnId });
  }

  #close(requestId: string, { state }: Close): void {
    if (!this.#open.delete(requestId)) return;
    const part = this.#requests.get(requestId)?.part;
    if (part) this.#changedParts.add(part);
    if (part?.type === 'question') part.state = 'answered';
    if (part?.type === 'confirmation') part.state = state;
    if (part?.type === 'permission') part.state = 'handled';
  }

  #endTurn({ requestId, result, error }: Extract<CloudRecord, { kind: 'response' }>): void {
    const turn: CloudTurn = { state: error ? 'failed' : 'completed' };
    if (error) turn.error = error;
    if (result.stopReason === 'cancelled') turn.isCancelled = true;
    this.#turns.set(requestId, turn);
    for (const { requestId: open, turnId } of this.#open.values())
      if (turnId === requestId) this.#close(open, { state: 'cancelled' });
    // An interrupted turn leaves calls without a result.
    for (const call of this.#calls.values()) {
      const { record } = call;
      if (record.status === 'completed' || record.status === 'failed') continue;
      record.status = 'interrupted';
      this.#updatedCalls.add(call);
    }
  }
}

function readPrompt(prompt: readonly PromptBlock[], eventId: string): TurnViewPart[] {
  return prompt.flatMap((block, index): TurnViewPart | [] => {
    const partId = cloudStableId('prompt', eventId, String(index));
    const annotation =
      block.type === 'text' ? readAnnotationPromptContext(String(block.text)) : undefined;
    if (annotation) return { type: 'annotation', partId, data: annotation };
    // What the application has added to the user's words is for the agent only.
    if (index > 0 && block.type === 'text' && String(block.text).startsWith(agentContentStart))
      return [];
    if (block.type === 'text') return { type: 'text', partId, text: block.text };
    const { uri, name, mimeType: mediaType } = block as Extract<PromptBlock, { uri: string }>;
    const isShown = [uri, name].every((value) => cloudIdSchema.safeParse(value).success);
    if (!isShown) return notice('UNSUPPORTED_CONTENT', partId);
    return { type: 'resource', partId, resourceId: uri, name, ...(mediaType && { mediaType }) };
  });
}

function notice(code: PartOf<'notice'>['code'], id: string): TurnViewPart {
  return { type: 'notice', partId: cloudStableId('notice', id), code };
}

function describeRequest(
  { question, confirmation, permission }: InteractionRecord,
  partId: string,
): TurnViewPart {
  if (question) {
    const { key: questionKey, questions } = question;
    return { type: 'question', partId, questionKey, questions, state: 'pending' };
  }
  if (confirmation) {
    const {
      key,
      confirmationId: _id,
      allowOptionId: _allow,
      denyOptionId: _deny,
      ...shown
    } = confirmation;
    return { type: 'confirmation', partId, confirmationKey: key, state: 'pending', ...shown };
  }
  if (!permission) return { type: 'notice', partId, code: 'UNSUPPORTED_INTERACTION' };
  const { toolCallId: _callId, ...shown } = permission;
  return { type: 'permission', partId, state: 'pending', ...shown };
}

/** Fills in what is only known when all updates of the call have been read. */
function completeCall(part: ToolPart, record: ToolCallRecord): void {
  const { toolName, toolIdentity, display, input, inputText, output } = record;
  const name = toolIdentity ?? toolName ?? '';
  part.state = toolStates.get(record.status ?? 'pending') ?? 'unknown';
  const text = output === undefined ? undefined : cutText(output, maxOutputLength);
  const isDone = part.state === 'success';
  const hasFailed = part.state === 'error';
  const optional: Partial<ToolPart> = {
    toolIdentity,
    display,
    toolInputText: inputText,
    outputText: hasFailed ? undefined : text,
    errorText: hasFailed ? text : undefined,
    resourceUsage: remoteToolUsage(name, input),
    awarenessFile: isDone ? remoteAwarenessFile(name, input, output) : undefined,
    widget: isDone ? remoteWidget(name, input, output) : undefined,
    pagePublication: isDone ? scriptPublication(name, input, output) : undefined,
  };
  for (const [key, value] of Object.entries(optional))
    if (value === undefined) Reflect.deleteProperty(part, key);
    else Object.assign(part, { [key]: value });
}

/**
 * Reads the user's answers from the result of the question tool, which repeats each question above its answer. The log
 * has them nowhere else.
 */
function readAnswers(
  questions: CloudQuestion['questions'],
  output: string | undefined,
): CloudAnswers | undefined {
  if (output === undefined) return undefined;
  const answers: CloudAnswers = {};
  let rest = output;
  for (const [index, { question }] of questions.entries()) {
    if (!rest.startsWith(`${question}\n`)) return undefined;
    rest = rest.slice(question.length + 1);
    const next = questions[index + 1];
    const end = next ? rest.indexOf(`\n\n${next.question}\n`) : rest.length;
    if (end === -1) return undefined;
    const answer = textOf(rest.slice(0, end));
    if (answer !== undefined && answer !== '(no answer)') answers[question] = answer;
    rest = rest.slice(end + 2);
  }
  return answers;
}
