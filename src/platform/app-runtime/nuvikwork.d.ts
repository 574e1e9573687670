/**
 * What the code of an application sees. For help in an editor, copy this file into the project and begin each module with
 * `/// <reference path="…/nuvikwork.d.ts" />`. `docs/applications.md` explains how to write an application.
 */
declare namespace NuvikWork {
  /** The global `nuvikwork` in "dist/main.mjs" and "dist/service.mjs". */
  interface Worker {
    /** Records in JSON, 50 MB in all. Each user has their own, and only this application can read them. */
    readonly data: {
      /** Returns undefined if there is no such record. */
      read<Value>(key: string): Promise<Value | undefined>;
      /**
       * Stores what `change` returns for the newest value, and returns it. `change` runs again if somebody else has
       * written in the meantime, so it must not do anything else. Returning null deletes the record.
       */
      update<Value>(key: string, change: (value: Value | undefined) => Value): Promise<Value>;
      /** Calls the listener after each change, whoever made it. */
      onChange<Value>(key: string, listener: (value: Value) => void): void;
    };
    /** What the user has set for this application, by the keys that the manifest declares. */
    readonly settings: {
      read(): Promise<Readonly<Record<string, unknown>>>;
      /** Calls the listener with all values after each change. */
      onChange(listener: (values: Readonly<Record<string, unknown>>) => void): void;
    };
    /** Sends an event of the contract to the open views. */
    emit(event: string, payload: unknown): Promise<unknown>;
    /** Returns the text of a file of the package, such as "resources/prices.json". */
    readAsset(path: string): Promise<string>;
    readonly log: {
      info(message: string, fields?: Readonly<Record<string, unknown>>): void;
      warn(message: string, fields?: Readonly<Record<string, unknown>>): void;
      error(message: string, fields?: Readonly<Record<string, unknown>>): void;
      /** Returns what this application has logged and printed. */
      read(query?: {
        level?: 'debug' | 'info' | 'warn' | 'error';
        /** Epoch milliseconds. */
        from?: number;
        to?: number;
        query?: string;
        limit?: number;
        /** From an earlier answer, to continue after it. */
        cursor?: string;
      }): Promise<{ entries: readonly LogEntry[]; gap: boolean; cursor: string }>;
    };
  }

  interface LogEntry {
    readonly id: string;
    readonly source: 'main' | 'service' | 'ui' | 'process';
    readonly level: 'debug' | 'info' | 'warn' | 'error';
    readonly timestamp: number;
    readonly message: string;
    readonly fields: Readonly<Record<string, unknown>>;
  }

  /** The global `nuvikwork` in the pages of views. */
  interface View {
    /** Settles once the page has its language and its colours. Wait for it before you show anything. */
    readonly ready: Promise<void>;
    /** Calls a command of "dist/main.mjs". Fails if the command throws. */
    call<Result>(
      command: string,
      input?: object,
      onProgress?: (value: unknown) => void,
    ): Promise<Result>;
    /** Listens to an event that the application emits. */
    on<Payload>(event: string, listener: (payload: Payload) => void): void;
    /** Adds text to the message that the user is writing beside the view. Only the user can send it. */
    prefill(text: string): Promise<void>;
    /** Has the user asked before the view closes whenever `hasUnsavedWork` returns true. */
    onBeforeClose(hasUnsavedWork: () => boolean | Promise<boolean>): void;
  }

  interface Call {
    /** Aborts when the caller no longer waits. */
    readonly signal: AbortSignal;
    /** Reports a step. Agents understand `{ progress, total, message }`, and views get any value. */
    progress(value: unknown): void;
  }

  /** The result must be JSON. An error reaches the caller with its message. */
  type Handler = (input: never, call: Call) => unknown;

  /** What happens in a turn of the application's own agent. */
  interface AgentEvent {
    readonly event:
      | 'SessionStart'
      | 'PreToolUse'
      | 'PostToolUse'
      | 'PostToolUseFailure'
      | 'Stop'
      | 'SessionEnd'
      | 'TurnSucceeded';
    readonly sessionId: string;
    readonly toolName?: string;
    readonly toolInput?: unknown;
    readonly toolOutput?: unknown;
    readonly error?: string;
  }

  /** The answer to an event. A hook that has nothing to say returns nothing. */
  interface AgentEventAnswer {
    /** Stops the tool call, or keeps the agent from ending, and says why. */
    readonly block?: string;
    /** Replaces the input of the tool call. The user's approval is for the new one. */
    readonly input?: Readonly<Record<string, unknown>>;
    /** Tells the agent something. */
    readonly context?: string;
  }

  /** Needs the permission "agent.hooks", and an entry under `agentHooks` in the tool catalog for each event. */
  type AgentHooks = {
    readonly [Event in AgentEvent['event']]?: (
      event: AgentEvent,
      call: Call,
    ) => AgentEventAnswer | void | Promise<AgentEventAnswer | void>;
  };

  /** What "dist/service.mjs" may export. */
  interface ServiceModule {
    /** The tools that name the service as their owner in the tool catalog. */
    readonly tools?: Readonly<Record<string, Handler>>;
    /** An MCP server of any library, in place of the tools. */
    readonly mcpServer?: { connect(transport: never): Promise<void>; close?(): Promise<void> };
    readonly agentHooks?: AgentHooks;
  }

  /** What "dist/main.mjs" may export. */
  interface MainModule {
    /** What views call. The contract in the tool catalog names each command. */
    readonly commands?: Readonly<Record<string, Handler>>;
    /** The tools that name the main module as their owner. */
    readonly tools?: Readonly<Record<string, Handler>>;
    readonly agentHooks?: AgentHooks;
    /** Runs once after the installation if the tool catalog declares it. */
    readonly onInstall?: Handler;
    /**
     * Takes part in the closing of views if the tool catalog has `"viewCloseLifecycle": "prepare-commit-v1"`. Each step
     * gets `{ viewId, operationId, reason, deadlineAt }`. The reason is "external-open" if another program is to open the
     * view's file, else "user-close".
     */
    readonly viewClose?: {
      /** Saves what is not saved yet. Returning `{ blocked: true }` keeps the view open. */
      readonly prepare: Handler;
      /** The view closes now. */
      readonly commit: Handler;
      /** The view stays open after all. */
      readonly cancel: Handler;
    };
  }
}

/** Workers and views have different halves. */
declare const nuvikwork: NuvikWork.Worker & NuvikWork.View;
