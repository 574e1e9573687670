import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { NetworkProxy } from '#platform/sandbox-network/network-proxy.ts';
import { normalizeHost } from '#platform/sandbox-network/local-addresses.ts';
import { createCheckedOpener } from '#platform/sandbox-network/open-connection.ts';
import { explainRefusal } from '#shared/chat-session/tool-denial.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { SessionLog, TaskRunner } from '../sessions/runner.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import { answerSchema, type QuestionAnswer } from './agent-answers.ts';
import {
  internalError,
  questionTool,
  toHostToolCall,
  toHostUpdate,
  toPermissionCall,
  toRpcError,
} from './agent-messages.ts';
import {
  AgentProcess,
  type AgentUpdate,
  type AnswerOption,
  type PromptContent,
  type PromptResult,
  type TaskModel,
  type ToolCall,
} from './agent-process.ts';
import { HostApprovals } from './host-approvals.ts';
import { listenBriefly, removeSocket } from './proxy-socket.ts';
import { createSystemPrompt } from './system-prompt.ts';
import { collectMentions, type TaskConnector } from './task-resources.ts';
import { listResults, publishFiles, receiveFile } from './task-files.ts';
import type { TaskRunnerOptions } from './task-runner.ts';
import { type TaskFolders, toVisiblePath } from './task-sandbox.ts';

const fileTools: unknown[] = ['Write', 'Edit'];

/** An agent that does not stop by itself is ended. */
const cancelTimeoutMs = 5000;
const defaultIdleMs = 5 * 60_000;

interface Question {
  toolCallId: string;
  options: AnswerOption[];
  settle: (answer: QuestionAnswer) => void;
}

interface Turn {
  promptId: string;
  questions: Map<string, Question>;
  cancellation: AbortController;
  /** The files that tools have written, whose calls show them to the user. */
  writtenFiles: Set<string>;
  /** The names of the calls that the user has not been asked about, by their ids. */
  calls: Map<string, string>;
  /** Set if the log could not take an event. */
  failure?: unknown;
}

interface RunningAgent {
  /** The model, the mentions and the setup of the space with which it was started, as JSON. */
  setup: string;
  process: AgentProcess;
  proxy: NetworkProxy;
}

type Prompt = Parameters<TaskRunner['prompt']>[2];

interface Options extends Omit<TaskRunnerOptions, 'folder' | 'agentFolder'> {
  folders: TaskFolders;
  log: SessionLog;
  /** Returns the folder of the agent program. Throws if no agent can run on this computer. */
  check: () => Promise<string>;
}

const interruption = Symbol('interruption');
/** The session writes the same when it finds a turn without an end. */
const interrupted = { error: { code: internalError, message: 'interrupted' } };
const cancelled: QuestionAnswer = { outcome: 'cancelled' };
/** Returns the options of a request for permission. "allow_always" holds for the whole task. */
const optionsFor = (allowed: 'allow_once' | 'allow_always'): AnswerOption[] => [
  { optionId: 'allow', name: 'Allow', kind: allowed },
  { optionId: 'reject', name: 'Reject', kind: 'reject_once' },
];

/** Runs the turns of one task and logs what happens in them. Its agent runs only while it is needed. */
export class BackgroundTask {
  readonly #options: Options;
  readonly #hosts = new HostApprovals((request) => {
    const resume = this.#agent?.process.pauseTimeLimits();
    return this.#ask(request, optionsFor('allow_always')).finally(resume);
  });
  #agent: RunningAgent | undefined;
  #turn: Turn | undefined;
  /** The model of the latest turn. */
  #model: TaskModel | undefined;
  /** The session as it was at the last prompt. The members of a space take turns with the same agent. */
  #session: SessionRecord | undefined;
  #running: Promise<void> = Promise.resolve();
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Settles when the running turn has ended. Undefined if none is running. */
  get turn(): Promise<void> | undefined {
    return this.#turn && this.#running.catch(() => {});
  }

  /** Resolves when the turn has ended and the log says how. */
  run(session: SessionRecord, prompt: Prompt): Promise<void> {
    if (this.#turn?.promptId !== prompt.promptId) this.#running = this.#run(session, prompt);
    return this.#running;
  }

  async #run(session: SessionRecord, prompt: Prompt): Promise<void> {
    const { promptId } = prompt;
    const questions = new Map<string, Question>();
    const turn: Turn = {
      promptId,
      questions,
      cancellation: new AbortController(),
      writtenFiles: new Set(),
      calls: new Map(),
    };
    this.#turn = turn;
    this.#session = session;
    clearTimeout(this.#idleTimer);
    try {
      const work = this.#logResults(session, turn, () => this.#work(session, turn, prompt));
      const outcome = await work.then(
        (result) => ({ result }),
        (error: unknown) => ({
          error: toRpcError(turn.failure ?? error, this.#model?.ownKey !== undefined),
        }),
      );
      this.#closeQuestions(turn);
      const { aborted, reason } = turn.cancellation.signal;
      // The turn may have been complete already.
      const isStopped =
        aborted && !('result' in outcome && outcome.result.stopReason === 'end_turn');
      const stop = reason === interruption ? interrupted : { result: { stopReason: 'cancelled' } };
      this.#options.log.append({ id: promptId, ...(isStopped ? stop : outcome) });
    } finally {
      this.#turn = undefined;
      const { idleMs = defaultIdleMs } = this.#options;
      this.#idleTimer = setTimeout(() => void this.#end(), idleMs).unref();
    }
  }

  /** Does the work, and then names the results that commands have made or changed in it. */
  async #logResults(
    { id, identityId }: SessionRecord,
    turn: Turn,
    work: () => Promise<PromptResult>,
  ): Promise<PromptResult> {
    const { folders, openCatalogue } = this.#options;
    const catalogue = openCatalogue(identityId);
    const earlier = listResults(catalogue, id);
    try {
      return await work();
    } finally {
      for (const [file, { revision }] of listResults(catalogue, id)) {
        const uri = toVisiblePath(folders, path.join(folders.work, file));
        if (earlier.get(file)?.revision === revision || turn.writtenFiles.has(uri)) continue;
        const content = { type: 'resource_link', name: path.posix.basename(file), uri };
        this.#logUpdate({ sessionUpdate: 'agent_message_chunk', content });
      }
    }
  }

  async #work(
    session: SessionRecord,
    turn: Turn,
    { files = [], ...request }: Prompt,
  ): Promise<PromptResult> {
    const { folders, check, openCatalogue } = this.#options;
    const { signal } = turn.cancellation;
    const agentFolder = await check();
    this.#hosts.forgetVerdicts();
    const { process: agent, proxy } = await this.#open(session, agentFolder, request, signal);
    proxy.forgetVerdicts();
    const catalogue = openCatalogue(session.identityId);
    const prompt: PromptContent[] = [{ type: 'text', text: request.text }];
    for (const storePath of files) {
      const file = toVisiblePath(folders, await receiveFile(catalogue, storePath, folders.work));
      prompt.push({ type: 'resource_link', name: path.posix.basename(file), uri: file });
    }
    signal.throwIfAborted();
    let killTimer: NodeJS.Timeout | undefined;
    const stop = (): void => {
      agent.cancel();
      killTimer = setTimeout(() => agent.kill(), cancelTimeoutMs);
    };
    signal.addEventListener('abort', stop);
    try {
      return await agent.prompt(prompt);
    } finally {
      signal.removeEventListener('abort', stop);
      clearTimeout(killTimer);
      // What a failed or stopped turn has finished is useful too.
      await publishFiles(catalogue, session.id, folders);
    }
  }

  /** Returns false if the question is no longer open, or has no such option. */
  answer(questionId: string, given: unknown): boolean {
    const turn = this.#turn;
    const question = turn?.questions.get(questionId);
    const answer = answerSchema.safeParse(given).data;
    if (!turn || !question || !answer) return false;
    const isOffered = question.options.some(({ optionId }) => optionId === answer.optionId);
    if (answer.outcome === 'selected' && !isOffered) return false;
    this.#close(turn, questionId, answer);
    return true;
  }

  async confirm(action: Parameters<TaskRunner['confirm']>[1]): Promise<void> {
    const calls = this.#turn?.calls ?? new Map<string, string>();
    const [callId] = [...calls].find(([, name]) => name.endsWith(`__${action.title}`)) ?? [];
    if (callId) calls.delete(callId);
    const asking = this.#ask(toPermissionCall(action, callId), optionsFor('allow_once'));
    const { outcome, optionId, answerTexts } = await asking;
    if (outcome !== 'selected' || optionId !== 'allow')
      throw new Error(explainRefusal(answerTexts?.join('\n')));
  }

  /** Resolves when the running turn has ended. */
  async cancel(reason?: typeof interruption): Promise<void> {
    if (this.#turn) {
      this.#turn.cancellation.abort(reason);
      this.#closeQuestions(this.#turn);
    }
    // Whoever started the turn learns of its failures.
    await this.#running.catch(() => {});
  }

  /** Ends the agent. A running turn ends as interrupted. */
  async stop(): Promise<void> {
    const turnEnded = this.cancel(interruption);
    await this.#end();
    await turnEnded;
    // The agent may just have been starting.
    await this.#end();
    clearTimeout(this.#idleTimer);
  }

  async #end(): Promise<void> {
    this.#agent?.process.kill();
    await this.#agent?.process.exited;
  }

  async #open(
    session: SessionRecord,
    agentFolder: string,
    { text, isNewConversation = false }: Prompt,
    signal: AbortSignal,
  ): Promise<RunningAgent> {
    const { folders, selectModel, findResources, prepareSpace, answerRequest } = this.#options;
    const { taskConnectors } = this.#options;
    const { openConnection = createCheckedOpener() } = this.#options;
    const model = selectModel(session);
    this.#model = model;
    const mentions = collectMentions(path.join(folders.root, 'mentions.json'), text, findResources);
    const space = prepareSpace(session, folders);
    this.#hosts.noteMembers(space?.memberIds ?? []);
    const found = findResources(mentions);
    const ownConnectors = space?.connectors ?? taskConnectors;
    const resources = { ...found, connectors: [...found.connectors, ...ownConnectors] };
    const setup = JSON.stringify({ model, mentions, space });
    const known = this.#agent;
    if (known?.setup === setup && !known.process.isKilled && !isNewConversation) return known;
    await this.#end();
    for (const host of listHosts(ownConnectors)) this.#hosts.approve(host);
    // An agent can have written the mention. The user decides now, because the start does not wait for them.
    for (const host of listHosts(found.connectors)) await this.#hosts.judge(host);
    signal.throwIfAborted();
    const proxy = new NetworkProxy({
      decide: (host) => this.#hosts.judge(host),
      open: openConnection,
      explainRefusal: (host) => this.#hosts.explainRefusal(host),
      serve: (request, response) =>
        answerRequest(this.#session ?? session, { model, resources }, request, response),
    });
    try {
      const process = await AgentProcess.start({
        folders,
        agentFolder,
        isNewConversation,
        model,
        resources,
        socketPath: await listenBriefly(session.id, proxy),
        signal,
        systemPrompt:
          space?.systemPrompt ?? createSystemPrompt(toVisiblePath(folders, folders.work)),
        onUpdate: (update) => this.#logUpdate(toHostUpdate(update)),
        onPermission: (toolCall, options) => this.#permit(toolCall, options),
      });
      const agent = { setup, process, proxy };
      this.#agent = agent;
      void process.exited.then(() => {
        proxy.close();
        if (this.#agent === agent) this.#agent = undefined;
      });
      return agent;
    } catch (error) {
      proxy.close();
      throw error;
    } finally {
      // The sandbox keeps the socket, and a killed process leaves nothing behind.
      removeSocket(session.id);
    }
  }

  #logUpdate(update: AgentUpdate): void {
    const { title, rawInput, toolCallId } = update;
    if (update.sessionUpdate === 'tool_call')
      this.#turn?.calls.set(String(toolCallId), String(title));
    if (fileTools.includes(title) && isRecord(rawInput)) {
      const workFolder = toVisiblePath(this.#options.folders, this.#options.folders.work);
      const file = path.posix.resolve(workFolder, String(rawInput.file_path));
      this.#turn?.writtenFiles.add(file);
    }
    try {
      this.#options.log.append({ method: SESSION_METHOD.update, params: { update } });
    } catch (error) {
      // Nobody would learn what the agent does from here on.
      if (this.#turn) this.#turn.failure ??= error;
      this.#agent?.process.kill();
    }
  }

  /** The sandbox bounds what the agent can do, so only its questions and new hosts reach the user. */
  async #permit(toolCall: ToolCall, options: AnswerOption[]): Promise<object> {
    const request = toHostToolCall(toolCall);
    if (request.title !== questionTool) {
      // The time limit of a web request begins after this, and would be too short for the user.
      const url =
        request.title === 'WebFetch' && isRecord(request.rawInput) && request.rawInput.url;
      const host =
        typeof url === 'string' && URL.canParse(url) ? normalizeHost(new URL(url).hostname) : '';
      const isDeclined =
        host !== '' && (await this.#hosts.judge(host, toolCall.toolCallId)) === 'declined';
      const chosen = options.find(({ kind }) => kind.startsWith(isDeclined ? 'reject' : 'allow'));
      return {
        outcome: { outcome: 'selected', optionId: chosen?.optionId },
        // The proxy's own explanation does not reach the agent if the page has an https address.
        ...(isDeclined && { message: explainRefusal(this.#hosts.objectionTo(host)) }),
      };
    }
    const { outcome, optionId, answerTexts } = await this.#ask(request, options);
    return {
      outcome: { outcome, optionId },
      ...(answerTexts && { answers: Object.fromEntries(answerTexts.entries()) }),
    };
  }

  /** Waits for the user, perhaps for days. Between the turns, nobody is asked. */
  #ask(toolCall: ToolCall, options: AnswerOption[]): Promise<QuestionAnswer> {
    const turn = this.#turn;
    if (!turn || turn.cancellation.signal.aborted) return Promise.resolve(cancelled);
    // The agent's own ids begin again with each process.
    const id = randomUUID();
    return new Promise((settle) => {
      this.#options.log.append({ id, method: SESSION_METHOD.ask, params: { toolCall, options } });
      turn.questions.set(id, { toolCallId: toolCall.toolCallId, options, settle });
    });
  }

  #closeQuestions(turn: Turn): void {
    for (const [id, { settle }] of turn.questions) {
      try {
        this.#close(turn, id, cancelled);
      } catch (error) {
        // On a full disk, the agent must still end. The end of the turn closes its questions too.
        console.error('Local services: Failed to log the end of a question.', error);
        turn.questions.delete(id);
        settle(cancelled);
      }
    }
  }

  #close(turn: Turn, confirmationId: string, answer: QuestionAnswer): void {
    const { toolCallId, options, settle } = turn.questions.get(confirmationId)!;
    const chosen = options.find(({ optionId }) => optionId === answer.optionId);
    const decision = chosen?.kind.startsWith('allow') ? 'approved' : 'rejected';
    const dovri = {
      confirmationId,
      confirmationStatus: chosen ? 'resolved' : 'cancelled',
      permission: { toolCallId, outcome: chosen ? decision : 'cancelled' },
    };
    const update = { sessionUpdate: 'session_info_update', _meta: { dovri } };
    this.#options.log.append({ method: SESSION_METHOD.update, params: { update } });
    turn.questions.delete(confirmationId);
    settle(answer);
  }
}

function listHosts(connectors: readonly TaskConnector[]): string[] {
  return connectors.flatMap((connector) =>
    'url' in connector ? normalizeHost(new URL(connector.url).hostname) : [],
  );
}
