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
    /** The application's agent, and its conversations. */
    readonly agent: Agent;
    /** Sends an event of the contract to the open views. */
    emit(event: string, payload: unknown): Promise<unknown>;
    /** Views beside a conversation that the user has open. */
    readonly views: Views;
    /** Small windows over the desktop, which the manifest declares under `capabilities.surfaces`. The user can close them. */
    readonly surfaces: {
      show(id: string): Promise<unknown>;
      hide(id: string): Promise<unknown>;
    };
    readonly activities: Activities;
    /** Values that can change without an update of the application. */
    readonly configuration: Configuration;
    /** Gives the application's own agents more tools. Needs the permission "agent.connectors". */
    readonly connectors: Connectors;
    /** Builds other applications on this computer. */
    readonly builds: Builds;
    /** Needs the permission "packages.manage", which only applications of the product's maker can have. */
    readonly packages: Packages;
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

  /**
   * Lets the agent work for the application. Each session is a conversation that the user can see, stop and continue.
   * A request with a `clientRequestId` counts once, however often it is repeated, so choose one that stays the same.
   */
  interface Agent {
    createSession(request: {
      clientRequestId: string;
      /** "desk" opens a task for the user, in which their usual agent answers instead of the application's own. */
      kind?: 'desk';
      /** JSON that the application keeps with the session. */
      state?: unknown;
      /** Names the conversation. */
      title?: string;
      /** One that `register` has returned. By default, the agent of `provideAgent` answers. */
      agent?: AgentHandle;
    }): Promise<AgentSession>;
    readonly sessions: {
      /** Returns the newest sessions first: those with the application's own agent, or the tasks that it has opened. */
      list(query?: {
        kind?: 'desk';
        limit?: number;
        /** The id of the last session of the page before. */
        startingAfter?: string;
      }): Promise<{ data: readonly AgentSession[]; hasMore: boolean }>;
      get(sessionId: string): Promise<AgentSession | undefined>;
      /** Stores what `change` returns for the newest state. It may run again, like that of `data.update`. */
      update<State>(sessionId: string, change: (state: State) => State): Promise<AgentSession>;
      /** Fails while the agent is answering. */
      delete(sessionId: string): Promise<void>;
      /**
       * Continues a conversation from a completed response in a session of its own. The copy of a task is a task for the user.
       * Without `state`, it begins with that of its source.
       */
      fork(request: {
        responseId: string;
        clientRequestId: string;
        state?: unknown;
      }): Promise<AgentSession>;
      /**
       * Has `provideAgent` describe the agent of the session again. In a task that you have opened, your own agent answers
       * from then on.
       */
      refreshAgent(sessionId: string): Promise<AgentSession>;
      /** Returns the folders in which the agent works, for use in what you write to it. Fails before the first `ask`. */
      getWorkspace(sessionId: string): Promise<{
        readonly workingDirectory: string;
        readonly uploadsDirectory: string | null;
        readonly outputDirectory: string | null;
        readonly additionalDirectories: readonly string[];
      }>;
      /** Gives the agent of the session a text with each message, until null replaces it. */
      remind(sessionId: string, key: string, text: string | null): Promise<void>;
    };
    /** Skills for the application's own agents, which name them in their `capabilities`. */
    readonly skills: {
      /** Also lists those that the package brings. */
      list(): Promise<readonly AgentSkill[]>;
      get(skillId: string): Promise<AgentSkill | undefined>;
      /**
       * Adds a skill, or replaces the one of the same name. `files` has the text of each file by its path, with the document
       * as "SKILL.md". Fails for the name of a skill that the package brings. With `visibility: public` in its frontmatter, the
       * user's own agent gets it too, if the user agrees to the text. It then has no other files.
       */
      save(files: Readonly<Record<string, string>>): Promise<{ skillId: string }>;
      delete(skillId: string): Promise<void>;
    };
    /** The same sessions as a list shows them to the user: with names, pins, unread marks and summaries. */
    readonly conversations: {
      list(query?: {
        /** "desk" lists the tasks that the application has opened. They come without a cursor. */
        kind?: 'desk';
        view?: 'recent' | 'attention' | 'pinned' | 'archived' | 'all';
        limit?: number;
        /** From the page before, to continue after it. */
        cursor?: string;
      }): Promise<{ data: readonly Conversation[]; hasMore: boolean; nextCursor?: string | null }>;
      update(
        updates: readonly {
          sessionId: string;
          /** The `managementRevision` that you have seen. */
          expectedRevision: number;
          title?: string;
          pinned?: boolean;
          archived?: boolean;
        }[],
      ): Promise<readonly unknown[]>;
      markRead(receipt: { sessionId: string; activityVersion: string }): Promise<Conversation>;
      /** Has a model write what the conversation is about. */
      summarize(sessionId: string): Promise<Conversation>;
      search(query: {
        query: string;
        /** "semantic" finds conversations by their meaning. */
        mode?: 'keyword' | 'semantic';
        limit?: number;
      }): Promise<unknown>;
      /** Suggests conversations that the user may want to delete. */
      recommendCleanup(query?: { limit?: number; cursor?: string }): Promise<unknown>;
      /**
       * Adds text to the message box of a conversation that the user has open. Only the user can send it. Fails while they are
       * typing there.
       */
      prefill(sessionId: string, text: string): Promise<void>;
      /**
       * Calls the listener when a conversation has got another name, place or summary, when it is new or gone, and when an
       * answer there has begun or ended.
       */
      onChange(listener: (change: { sessionId: string }) => void): void;
    };
    /** Texts and images that the agent of a session knows, always in their newest version. */
    readonly content: {
      list(query?: {
        /** Only what is attached to this session. */
        sessionId?: string;
        limit?: number;
        /** The id of the last content of the page before. */
        cursor?: string;
      }): Promise<{ data: readonly AgentContent[]; hasMore: boolean }>;
      /** Stores content under an id of your choice, or replaces it. */
      save(content: {
        id: string;
        title: string;
        content: string | readonly ContentPart[];
      }): Promise<{ id: string; version: string }>;
      remove(id: string): Promise<void>;
      attach(sessionId: string, ids: readonly string[]): Promise<unknown>;
      detach(sessionId: string, ids: readonly string[]): Promise<unknown>;
    };
    /**
     * Has the agent work at set times, each time in a new conversation. Needs the permission "scheduledTasks.manage". The
     * user has to agree to the instructions and times of each task, also when they change, and can pause and delete it.
     */
    readonly schedules: {
      create(task: { name: string; schedule: Schedule; input: string }): Promise<ScheduledTask>;
      /** Returns the newest tasks first. */
      list(query?: {
        limit?: number;
        offset?: number;
      }): Promise<{ data: readonly ScheduledTask[]; total: number }>;
      get(taskId: string): Promise<ScheduledTask>;
      update(
        taskId: string,
        change: { name?: string; schedule?: Schedule; input?: string },
      ): Promise<ScheduledTask>;
      /** Pauses or resumes a task. */
      setEnabled(taskId: string, enabled: boolean): Promise<ScheduledTask>;
      /** Fails while the task is running. */
      delete(taskId: string): Promise<ScheduledTask>;
      runNow(taskId: string): Promise<ScheduledRun>;
      /** Returns the newest runs first. */
      runs(
        taskId: string,
        query?: { limit?: number; offset?: number },
      ): Promise<{ data: readonly ScheduledRun[]; total: number }>;
      getRun(taskId: string, runId: string): Promise<ScheduledRun>;
    };
    /** Asks the agent of a session. Returns at once; `events` tells what the agent does. */
    ask(request: {
      sessionId: string;
      clientRequestId: string;
      input: string;
      /** JSON for the application's own use. */
      context?: unknown;
    }): Promise<AgentResponse>;
    /** Sends guidance for the answer that is being written, or something to do after it. */
    send(request: {
      sessionId: string;
      clientRequestId: string;
      mode: 'steer' | 'followup';
      input: string;
    }): Promise<SentInput>;
    /** Changes or withdraws what `send` has sent, as long as it waits. */
    readonly inputs: {
      update(request: {
        sessionId: string;
        inputId: string;
        /** Fails if somebody has changed it since. */
        expectedRevision: number;
        input: string;
      }): Promise<SentInput>;
      remove(request: {
        sessionId: string;
        inputId: string;
        expectedRevision: number;
      }): Promise<unknown>;
    };
    /**
     * Returns what has happened since event number `after`, and then everything else until the response ends. All events
     * are stored, so nothing is missing after a restart. With `previews`, parts of a text come while it is being written.
     */
    events(
      responseId: string,
      options?: { after?: number; previews?: boolean },
    ): AsyncIterable<AgentResponseEvent>;
    readonly responses: {
      get(responseId: string): Promise<AgentResponse>;
      /** Returns the newest responses first, with those to what the user has asked there. */
      list(
        sessionId: string,
        query?: { limit?: number; startingAfter?: string },
      ): Promise<{ data: readonly AgentResponse[]; hasMore: boolean; nextCursor?: string }>;
    };
    cancel(responseId: string): Promise<AgentResponse>;
    /** Answers a question that the agent has asked with "response.interaction.required". */
    answer(request: {
      responseId: string;
      interactionId: string;
      response:
        | { type: 'text'; value: string }
        | { type: 'confirm'; value: boolean }
        | { type: 'single_select'; optionId: string }
        | { type: 'multi_select'; optionIds: readonly string[] };
    }): Promise<AgentResponse>;
    /** Describes another agent for `createSession`. Call it each time that the application starts. */
    register(agent: ProvidedAgent & { id: string; version?: string }): Promise<AgentHandle>;
    /** Calls the listener when the user opens one of the application's conversations, and with null when they leave it. */
    onActiveSession(
      listener: (change: {
        snapshot: {
          session: { readonly kind: 'agentDock' | 'desk'; readonly sessionId: string } | null;
        };
      }) => void,
    ): void;
  }

  /** What `provideAgent` returns. */
  interface ProvidedAgent {
    readonly instructions: string;
    readonly capabilities?: {
      /** Tools of the tool catalog. */
      readonly tools?: readonly { readonly name: string }[];
      /** Folders of "resources/skills". */
      readonly skills?: readonly string[];
      readonly subagents?: readonly {
        readonly id: string;
        readonly description: string;
        readonly instructions: string;
        readonly tools?: readonly string[];
        readonly hostTools?: readonly string[];
      }[];
    };
  }

  interface AgentHandle {
    readonly handleId: string;
    readonly id: string;
    readonly version: string;
    readonly digest: string;
  }

  interface AgentSession {
    readonly id: string;
    readonly state: unknown;
    /** Rises with each change. */
    readonly revision: number;
    readonly createdAt: string;
    readonly updatedAt: string;
  }

  interface Conversation {
    /** The id of the session. */
    readonly id: string;
    readonly title: string | null;
    readonly managementRevision: number;
    readonly pinned: boolean;
    readonly archivedAt: string | null;
    readonly lastActivityAt: string;
  }

  type ContentPart =
    | { readonly type: 'text'; readonly text: string }
    /** The address begins with "data:image/". Of one that begins with "https:", the agent gets only the address. */
    | { readonly type: 'image_url'; readonly image_url: { readonly url: string } };

  interface AgentContent {
    readonly id: string;
    readonly title: string;
    /** Changes with each `save` of something else. */
    readonly version: string;
  }

  type Schedule =
    /** Once, at a time with its zone, such as "2027-01-04T08:00:00+01:00". */
    | { readonly kind: 'at'; readonly at: string }
    /** From one minute to 365 days. */
    | { readonly kind: 'every'; readonly everyMs: number }
    /** Minute, hour, day, month and weekday, in a zone such as "Europe/Berlin". */
    | { readonly kind: 'cron'; readonly expr: string; readonly tz: string };

  interface ScheduledTask {
    readonly id: string;
    readonly name: string;
    readonly schedule: Schedule;
    readonly execution: { readonly input: string };
    /** False while the task is paused, for instance by the user. */
    readonly enabled: boolean;
    /** Epoch milliseconds. */
    readonly nextRunAt: number | null;
    readonly deletedAt: number | null;
  }

  interface ScheduledRun {
    readonly id: string;
    readonly status: 'running' | 'ok' | 'error' | 'missed';
    /** Why the run has failed or was missed. */
    readonly error: string | null;
    readonly scheduledAt: number | null;
    readonly startedAt: number;
    /** For `agent.sessions` and `agent.responses`. Null until the run has them. */
    readonly sessionId: string | null;
    readonly responseId: string | null;
  }

  interface SentInput {
    readonly inputId: string;
    readonly status: string;
    readonly revision: number;
  }

  interface AgentResponse {
    readonly id: string;
    readonly sessionId: string;
    /** The last four never change again. */
    readonly status:
      | 'queued'
      | 'in_progress'
      | 'waiting_interaction'
      | 'cancelling'
      | 'completed'
      | 'failed'
      | 'cancelled'
      /** It was cut, for instance because the program has ended. */
      | 'incomplete';
    /** Messages with their texts, and the tools that the agent has used. */
    readonly output: readonly {
      readonly type: 'message' | 'tool_call' | 'artifact';
      readonly content?: readonly { readonly type: string; readonly text?: string }[];
    }[];
    readonly error?: { readonly code: string; readonly message: string };
  }

  interface AgentResponseEvent {
    /** Such as "response.output_text.done", whose payload has the `text`, or "response.completed". */
    readonly type: string;
    /** Counts from 1 without gaps. Previews have none. */
    readonly sequenceNumber?: number;
    readonly payload: { readonly text?: string; readonly [name: string]: unknown };
  }

  /** Nothing is installed before the user has read what it may do. */
  interface Builds {
    /** Starts a build. `src/main.mjs` becomes "dist/main.mjs", and everything else stays where it is. */
    start(request: {
      appId: string;
      version: string;
      files: readonly { path: string; content: string }[];
      /** A preview is installed beside the application, under its id with the ending ".debug". */
      mode?: 'release' | 'preview';
    }): Promise<Build>;
    retrieve(request: { jobId: string }): Promise<Build | null>;
    /** Asks the user to install what was built. */
    install(request: { jobId: string }): Promise<unknown>;
    /** Tells whether exactly that is installed. */
    installation(request: {
      jobId: string;
    }): Promise<{ state: 'matches' | 'different' | 'notInstalled' }>;
    openInstalled(request: { jobId: string }): Promise<unknown>;
    /** Shows an installed preview until the calling application's own view closes. */
    openPreview(request: { jobId: string }): Promise<{ viewInstanceId: string }>;
    /** Returns the errors of a preview that is open. */
    readPreviewLog(request: {
      jobId: string;
      viewInstanceId: string;
    }): Promise<readonly Pick<LogEntry, 'id' | 'timestamp' | 'source' | 'message'>[]>;
  }

  interface Views {
    /**
     * Opens a view beside the conversation for which the code is called, by a tool or by another view. With `sessionId`, it
     * opens beside that session of the application. Fails if the user does not have the conversation open. A view with the same
     * `key` is only shown again. Without a `key`, it loads again if the input is another one.
     */
    open(request: {
      viewId: string;
      /** What the view gets from `getInput`. */
      input?: unknown;
      key?: string;
      sessionId?: string;
    }): Promise<{ viewInstanceId: string }>;
    /** Nothing changes if the user wants to keep what the view has not saved. */
    close(request: { viewInstanceId: string }): Promise<{ changed: boolean }>;
    /** Tells whether the user sees the view, and works in it. */
    presentation(request: {
      viewInstanceId: string;
    }): Promise<{ visible: boolean; active: boolean }>;
  }

  /** Tasks of the user's own agent that were started from this application, also in its small windows. */
  interface Activities {
    /** Gives the agent a task if the user agrees. A repeated request with the same id counts once. */
    submit(request: { prompt: string; clientRequestId: string }): Promise<{ activityId: string }>;
    stop(request: { activityId: string }): Promise<unknown>;
    /** Shows the task in the main window. */
    open(request: { activityId: string }): Promise<unknown>;
    /** Removes an activity from the list. The user keeps the task. */
    dismiss(request: { activityId: string }): Promise<unknown>;
    /** Yields all activities now and after each change, until you leave the loop. */
    watch(options?: { previews?: boolean }): AsyncIterable<readonly Activity[]>;
  }

  interface Activity {
    readonly activityId: string;
    readonly state: 'running' | 'completed' | 'failed' | 'cancelled';
    readonly startedAt: number;
    /** Absent for tasks that the user has written. */
    readonly prompt?: string;
    /** What the agent has said last, if you have asked for previews. Absent for tasks that the user has written. */
    readonly preview?: string;
  }

  /** The configuration service of the product. The application reads the namespace that has its own id. */
  interface Configuration {
    /** Fails if the service has never answered. */
    read(query: { namespace: string; key: string }): Promise<ConfigurationValue>;
    /** Yields each value now and after each change, until you leave the loop. */
    observe(query: {
      namespace: string;
      keys: readonly string[];
    }): AsyncIterable<ConfigurationValue>;
  }

  interface ConfigurationValue {
    readonly key: string;
    /** "stale" values were known before, but the service does not answer now. */
    readonly status: 'ready' | 'stale' | 'pending' | 'unavailable';
    /** False if nobody has set the value. */
    readonly found?: boolean;
    readonly value?: unknown;
  }

  interface AgentSkill {
    readonly skillId: string;
    readonly content: { title: string; description: string; version: string; instructions: string };
  }

  /** MCP servers, which only the given agents use. The user is asked about each before it is saved. */
  interface Connectors {
    list(): Promise<{
      connectors: readonly { serverName: string; enabled: boolean; agentIds: readonly string[] }[];
    }>;
    /** Returns the tools that agents with a shell can type there, such as "qrcode". The user is asked about each call. */
    listCommandLineTools(): Promise<{
      tools: readonly {
        hostServerName: string;
        displayName: string;
        executionModes: readonly ['cli'];
        strategyId: 'managed-cli' | 'independent-cli';
        commands: readonly string[];
      }[];
    }>;
    save(request: {
      serverName: string;
      /** An address, or a program that speaks MCP over its standard streams. */
      config:
        | { url: string; headers?: Readonly<Record<string, string>> }
        | { command: string; args?: readonly string[]; env?: Readonly<Record<string, string>> };
      agentIds: readonly string[];
      enabled?: boolean;
    }): Promise<unknown>;
    remove(request: { serverName: string }): Promise<unknown>;
  }

  /** The user is asked before each installation and removal. */
  interface Packages {
    listInstalled(): Promise<{
      apps: readonly {
        appId: string;
        name: string;
        version: string;
        enabled: boolean;
        canUpdate: boolean;
        canUninstall: boolean;
      }[];
    }>;
    /** Checks a package of at most 5 MB, and keeps it for a quarter of an hour. */
    stageArchive(request: { fileName: string; contentBase64: string }): Promise<{
      token: string;
      package: { appId: string; version: string };
      archiveSha256: string;
    }>;
    installStaged(request: {
      token: string;
      conflictStrategy: 'replace' | 'abort';
    }): Promise<{ warnings: readonly string[] }>;
    discardStaged(request: { token: string }): Promise<unknown>;
    uninstall(request: { appId: string }): Promise<unknown>;
  }

  interface Build {
    readonly jobId: string;
    readonly appId: string;
    readonly version: string;
    readonly mode: 'release' | 'preview';
    readonly state: 'running' | 'succeeded' | 'failed';
    /** Why the build has failed. */
    readonly failure?: string;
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
    /** Returns what `views.open` has given to this view, or null. */
    getInput<Input>(): Promise<Input | null>;
    /** Listens to an event that the application emits. */
    on<Payload>(event: string, listener: (payload: Payload) => void): void;
    /** Adds text to the message that the user is writing beside the view. Only the user can send it. */
    prefill(text: string): Promise<void>;
    /**
     * Returns a code with which the application's own server learns from the open platform who the user is. It is valid for
     * a short time. Fails if the user does not want to sign in, and unless the application was installed from there.
     */
    getAuthorizationCode(): Promise<string>;
    /**
     * Tells the agent what the user sees in the view, such as the chosen item. It learns this with the user's next message. An
     * empty text withdraws it. Fails where no conversation stands beside the view.
     */
    setContext(text: string): Promise<void>;
    /**
     * Shows a note and the zoom in the bar above the view. Only views that show a file have one. `onZoom` is called with the
     * level that the user chooses, or with "fit".
     */
    setFileHeader(
      header: {
        note?: string;
        zoom?: {
          value: number;
          levels: readonly number[];
          fitLabel?: string;
          fitting?: boolean;
        };
      },
      onZoom?: (level: number | 'fit') => void,
    ): Promise<void>;
    /** Has the user asked before the view closes whenever `hasUnsavedWork` returns true. */
    onBeforeClose(hasUnsavedWork: () => boolean | Promise<boolean>): void;
  }

  interface Call {
    /** Aborts when the caller no longer waits. */
    readonly signal: AbortSignal;
    /** Reports a step. Agents understand `{ progress, total, message }`, and views get any value. */
    progress(value: unknown): void;
    /**
     * What came with a tool call beside its input, like `_meta` in MCP. After a button of a form with `sendDataModel`,
     * `a2uiClientDataModel` has everything that the user has entered there.
     */
    readonly meta: Readonly<Record<string, unknown>>;
    /** The application's own session in which an agent has called the tool. */
    readonly session?: { readonly kind: 'agentDock' | 'desk'; readonly sessionId: string };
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

  interface Home {
    /** At most 6. */
    readonly suggestions: readonly { readonly title: string; readonly text: string }[];
  }

  /** What "dist/main.mjs" may export. */
  interface MainModule {
    /** Describes the application's own agent, if the tool catalog declares it. It must not use `nuvikwork.agent`. */
    readonly provideAgent?: (input: never, call: Call) => ProvidedAgent | Promise<ProvidedAgent>;
    /**
     * Runs when the user follows a link such as `nuvikwork://apps/open?appId=com.example.trips&sessionId=…&viewInput={}`,
     * and gets what the link says: `{ sessionId, viewId, prompt, skills, viewInput }`. Any web page can have such a link, so
     * do not change anything before the user agrees.
     */
    readonly onOpen?: Handler;
    /** Returns a text that the agent reads with each message, if the tool catalog declares it. */
    readonly provideAgentContext?: Handler;
    /**
     * Suggests how to begin a conversation with the application's agent, if the tool catalog declares it. The user chooses a
     * suggestion by its title, and reads its text before sending it.
     */
    readonly provideHome?: (
      environment: {
        readonly locale: string;
        readonly theme: 'light' | 'dark';
        readonly workspace: { readonly directories: readonly string[] };
      },
      call: Call,
    ) => Home | Promise<Home>;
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
