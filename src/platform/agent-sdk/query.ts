import { setImmediate } from 'node:timers/promises';
import { untilAborted } from '#shared/async/abort.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { errorMessage } from '#shared/errors.ts';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { AgentSession, type InitializationResult } from './agent-session.ts';
import type { ContextUsage } from './context-usage.ts';
import { withDebugFile } from './debug-file.ts';
import type { PromptMessage, QueryOptions } from './options.ts';
import type { PluginReload } from './session-tools.ts';
import type { BackgroundTask, BackgroundTasks } from './tools/background-tasks.ts';
import { endOfFailure } from './turn-result.ts';

export interface RewindResult {
  status: 'success' | 'error';
  scope: 'conversation';
  targetUserMessageId: string;
  /** The id of the last remaining message, or null if none remains. */
  retainedLeafId: string | null;
  error?: string;
}

interface Turn {
  abort: AbortController;
  /** Messages for this turn that the model has not seen yet. */
  steering: PromptMessage[];
  done: Promise<void>;
}

/** Opens a session whose turns are the messages of the prompt. */
export function query(request: {
  prompt: AsyncIterable<PromptMessage>;
  options: QueryOptions;
}): Query {
  const { debugFile, log = silentLogger } = request.options;
  const options = debugFile
    ? { ...request.options, log: withDebugFile(log, debugFile) }
    : request.options;
  return new Query(request.prompt, options);
}

/**
 * Represents an open session. It yields the session's messages in order and offers the operations that control
 * it.
 */
export class Query implements AsyncIterable<SdkMessage> {
  readonly #prompt: AsyncIterator<PromptMessage>;
  readonly #sessionId: string;
  readonly #options: QueryOptions;
  readonly #log: CategoryLogger;
  readonly #session: AgentSession;
  readonly #output = new AsyncInputQueue<SdkMessage>();
  readonly #closing = new AbortController();
  readonly #opened: Promise<InitializationResult>;
  /** Holds the running turn, followed by the queued ones. */
  readonly #turns: Turn[] = [];
  /** Holds the background task notifications that the model has not seen yet. */
  readonly #notifications: PromptMessage[] = [];
  #closed: Promise<void> | undefined;

  constructor(prompt: AsyncIterable<PromptMessage>, options: QueryOptions) {
    this.#prompt = prompt[Symbol.asyncIterator]();
    this.#sessionId = options.sessionId;
    this.#options = options;
    this.#log = options.log ?? silentLogger;
    this.#session = new AgentSession(options, {
      emit: (message) => this.#emit(message),
      onTaskEnd: (task) => this.#notifyOfTask(task),
    });
    const stop = options.abortController?.signal;
    if (stop?.aborted) void this.close();
    stop?.addEventListener('abort', () => void this.close(), { once: true });
    this.#opened = this.#session.open(this.#closing.signal);
    this.#opened.catch((error: unknown) => this.#output.fail(error));
    void this.#listen();
  }

  /** Resolves when the session is ready for turns, and rejects if it cannot start. */
  initializationResult(): Promise<InitializationResult> {
    return this.#opened;
  }

  [Symbol.asyncIterator](): AsyncIterator<SdkMessage> {
    return this.#output;
  }

  /** Aborts the running and queued turns. Resolves when they and everything they started have ended. */
  async interrupt(): Promise<void> {
    // Waiting one tick lets a message that was just pushed start its turn, so that it is aborted too.
    await setImmediate();
    const turns = [...this.#turns];
    for (const turn of turns) turn.abort.abort();
    await Promise.all(turns.map((turn) => turn.done));
  }

  async rewind(userMessageId: string, { scope }: { scope: 'conversation' }): Promise<RewindResult> {
    await this.#opened;
    const answer = { scope, targetUserMessageId: userMessageId, retainedLeafId: null };
    if (this.#turns.length > 0) return { ...answer, status: 'error', error: 'A turn is running' };
    const leaf = await this.#session.rewind(userMessageId);
    if (leaf !== undefined) return { ...answer, status: 'success', retainedLeafId: leaf };
    return { ...answer, status: 'error', error: 'The conversation has no such message' };
  }

  async getContextUsage(): Promise<ContextUsage> {
    await this.#opened;
    return this.#session.contextUsage();
  }

  async addDirectories(paths: string[]): ReturnType<AgentSession['addDirectories']> {
    await this.#opened;
    return this.#session.addDirectories(paths);
  }

  async reloadPlugins(): Promise<PluginReload> {
    await this.#opened;
    return this.#session.reloadPlugins();
  }

  /** Returns the gateway's catalogue for the scene that `DOVRI_SCENE` names, as the gateway sent it. */
  async getModelCatalog(signal?: AbortSignal): Promise<unknown> {
    const { transport, auth, env, sessionId } = this.#options;
    const url = new URL('/models/v2/chat-modes', transport.baseUrl);
    url.searchParams.set('scene', env?.DOVRI_SCENE ?? '');
    const response = await transport.fetch(url, { headers: await auth?.({ sessionId }), signal });
    if (response.ok) return response.json();
    await response.body?.cancel();
    throw new Error(`The model catalog request failed with ${response.status}`);
  }

  /** Continues the background tasks of a session that has been closed with `detachTasks`. */
  takeOverTasks(detached: BackgroundTasks): void {
    this.#session.takeOverTasks(detached);
  }

  /** Lets the background tasks go on after `close`, for another session. */
  detachTasks(): BackgroundTasks {
    return this.#session.detachTasks();
  }

  /** Stops the turn, background tasks and connections, and resolves when they have ended. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #close(): Promise<void> {
    this.#closing.abort();
    void this.#prompt.return?.();
    await this.interrupt();
    await Promise.allSettled([this.#opened]);
    try {
      await this.#session.close();
    } catch (error) {
      this.#log.error('Failed to close the session', { error: errorMessage(error) });
    }
    this.#output.close();
  }

  async #listen(): Promise<void> {
    try {
      for (let next = await this.#prompt.next(); !next.done; next = await this.#prompt.next()) {
        // A closed queue still yields its buffered messages.
        if (this.#closing.signal.aborted) break;
        if (next.value.steering) this.#steer(next.value);
        else this.#begin(next.value);
      }
      await Promise.all(this.#turns.map((turn) => turn.done));
    } catch (error) {
      this.#output.fail(error);
    }
    await this.close();
  }

  #steer(message: PromptMessage): void {
    // While the agent reacts to a background task, the user's own turn waits behind that reaction.
    const turn = this.#turns.at(-1);
    if (turn) turn.steering.push(message);
    else this.#cancelSteering([message]);
  }

  #begin(message: PromptMessage): void {
    const turn: Turn = { abort: new AbortController(), steering: [], done: Promise.resolve() };
    const before = this.#turns.at(-1)?.done;
    this.#turns.push(turn);
    turn.done = this.#runTurn(message, turn, before);
  }

  async #runTurn(message: PromptMessage, turn: Turn, before?: Promise<void>): Promise<void> {
    await before;
    const startedAt = Date.now();
    const { signal } = turn.abort;
    const end = await this.#endOfTurn(message, turn, signal);
    this.#turns.shift();
    this.#cancelSteering(turn.steering);
    const { origin } = message;
    const duration_ms = Date.now() - startedAt;
    this.#emit({ type: 'result', ...(origin && { origin }), duration_ms, ...end });
    const notification =
      signal.aborted || this.#turns.length > 0 ? undefined : this.#notifications.shift();
    if (notification) this.#begin(notification);
  }

  async #endOfTurn(message: PromptMessage, turn: Turn, signal: AbortSignal) {
    try {
      await untilAborted(this.#opened, signal);
      return await this.#session.runTurn({
        message,
        signal,
        takeWaiting: () => [...turn.steering.splice(0), ...this.#notifications.splice(0)],
      });
    } catch (error) {
      return endOfFailure(error, signal);
    }
  }

  /** Reports steering messages that arrived too late for their turn. The host decides what to do with them. */
  #cancelSteering(messages: PromptMessage[]): void {
    for (const { uuid } of messages) {
      if (uuid) this.#emit({ type: 'command_lifecycle', command_uuid: uuid, state: 'cancelled' });
    }
  }

  /**
   * Reports a finished background task. The model learns of it in the running turn, or in a new turn if none is
   * running.
   */
  #notifyOfTask({ id, toolUseId, command, status, outputFile, report }: BackgroundTask): void {
    if (status === 'running') return;
    const summary = `Background task ${id} (${command.slice(0, 200)}) has ${
      status === 'stopped' ? 'been stopped' : status
    }.`;
    this.#emit({
      type: 'system',
      subtype: 'task_notification',
      task_id: id,
      tool_use_id: toolUseId,
      status,
      summary,
      output_file: outputFile,
    });
    // The agent or the user stopped the task, so the model needs no notification.
    if (status === 'stopped' || this.#closing.signal.aborted) return;
    if (report) return;
    // A full disk leaves no file.
    const place = outputFile ? `Its output is in ${outputFile}` : 'Read its output with TaskOutput';
    const notification: PromptMessage = {
      type: 'user',
      parent_tool_use_id: null,
      isSynthetic: true,
      origin: { kind: 'task-notification' },
      message: { role: 'user', content: `${summary} ${place}` },
    };
    if (this.#turns.length > 0) this.#notifications.push(notification);
    else this.#begin(notification);
  }

  #emit(message: SdkMessage): void {
    if (this.#output.isClosed) return;
    this.#output.push({ ...message, session_id: this.#sessionId });
  }
}
