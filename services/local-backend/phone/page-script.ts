import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { renderMarkdown } from './markdown.ts';
import type { EventBatch, PhoneComputer, PhoneList, PhoneMessage } from './phone-tasks.ts';

/** What the agent does, is doing and has done with a tool. */
export type StepTexts = Record<'request' | 'now' | 'done', string>;

export interface PageTexts {
  tasks: string;
  noTasks: string;
  newTask: string;
  untitled: string;
  states: Record<string, string>;
  interrupted: string;
  computerOff: string;
  background: string;
  you: string;
  file: string;
  form: string;
  fetchingFile: string;
  approval: string;
  question: string;
  /** By the kind of the option. Others have names that say what they cover. */
  options: Record<string, string>;
  answer: string;
  ownAnswer: string;
  onComputer: string;
  useTool: string;
  /** Stands above what a model says about a command. */
  explained: string;
  /** Who may open a page that is to be published. */
  pageAccess: Record<string, string>;
  denied: string;
  colon: string;
  /** By the name of the tool. */
  actionsOfTools: Record<string, string>;
  /** By the action. */
  steps: Record<string, StepTexts>;
  pair: string;
  /** "{digits}" stands for the digits that the computer shows, too. */
  allowOnComputer: string;
  codeExpired: string;
  reconnecting: string;
  unreachable: string;
  queued: string;
  notSent: string;
  paused: string;
  resume: string;
  remove: string;
  /** By the code of the refusal. */
  failures: Record<string, string>;
  /** The computer has not returned in time. */
  away: string;
  failed: string;
  /** By how far it is. */
  feedback: Record<
    'send' | 'save' | 'preparing' | 'uploading' | 'completed' | 'local' | 'failed',
    string
  >;
}

/** What a phone learns about its access. */
export interface AccessAnswer {
  state: 'allowed' | 'waiting' | 'none';
  /** Set while the user decides about the phone, which can have access already. */
  digits?: string;
  title?: string;
  /** Whether the task runs on a computer that delivers feedback. */
  takesFeedback?: boolean;
  /** Whether nobody else would receive the feedback. */
  keepsFeedback?: boolean;
}

/** Runs on the phone. It is sent as text, so it may reference nothing outside itself. */
function runPhonePage(texts: PageTexts, render: typeof renderMarkdown): void {
  interface Block {
    type?: string;
    text?: string;
    name?: string;
    uri?: string;
  }
  interface Question {
    question: string;
    options?: { label: string; description?: string }[];
    multiSelect?: boolean;
    allowCustomInput?: boolean;
  }
  interface QueuedMessage {
    inputId?: string;
    state?: string;
    summary?: string;
    externalTurnId?: string | null;
    allowedActions?: string[];
  }
  interface Queue {
    paused?: boolean;
    items?: QueuedMessage[];
  }
  interface Meta {
    dovri?: {
      signal?: string;
      confirmationId?: string;
      /** How the user has answered the request with `confirmationId`. */
      permission?: { toolCallId?: string; outcome?: string };
      /** What the command does that waits for approval. */
      permissionIntent?: { toolCallId?: string; text?: string };
      answerSupported?: boolean;
      /** How to show a call, as its tool has asked. */
      display?: ToolDisplay;
      queue?: Queue;
      remoteFeedback?: FeedbackStatus;
    };
  }
  interface FeedbackParams {
    requestId: string;
    description: string;
    includesLog: boolean;
  }
  interface FeedbackStatus {
    requestId: string;
    state: 'preparing' | 'uploading' | 'completed' | 'failed';
    isLocalOnly?: boolean;
  }
  interface AskedOutput {
    questions?: Question[];
    /** By the position or the text of the question. */
    answers?: Record<string, string | string[]>;
  }
  interface ToolInput {
    questions?: Question[];
    host?: string;
    /** The page that is to be published. */
    name?: string;
    access?: string;
    files?: string[];
    command?: string;
    [name: string]: unknown;
  }
  interface ToolCall {
    toolCallId?: string;
    title?: string;
    status?: string;
    rawInput?: ToolInput;
    rawOutput?: unknown;
    content?: { content?: Block }[];
  }
  interface Update extends Omit<ToolCall, 'content'> {
    sessionUpdate?: string;
    messageId?: string;
    content?: Block | { content?: Block }[];
    _meta?: Meta;
  }
  interface Step {
    element: HTMLElement;
    title: string;
    /** The tool that a connector's call names in its input. */
    tool?: unknown;
    display?: ToolDisplay | undefined;
    subject: string;
    isDone: boolean;
    isDenied?: boolean;
  }
  interface Params {
    prompt?: Block[];
    update?: Update;
    toolCall?: ToolCall;
    options?: { optionId: string; name: string; kind: string }[];
    _meta?: Meta;
  }

  const find = (id: string) => document.getElementById(id)!;
  const prompt = find('prompt') as HTMLTextAreaElement;
  const conversation = find('conversation');
  const state = find('state');
  const computer = find('computer') as HTMLSelectElement;
  const feedback = find('feedback') as HTMLDetailsElement;
  const description = find('description') as HTMLTextAreaElement;
  /** One each second. A computer that has lost its connection may wait 38 seconds before it connects again. */
  const maxRepeats = 60;

  /** The open task. Undefined while the list or the box for a new task is shown. */
  let task: string | undefined;
  let isNew = false;
  let computers: PhoneComputer[] = [];
  /** The address of the view. What the user has begun to write there is stored under it. */
  let view = '';
  let stream: EventSource | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;
  /** The id of the last event that arrived, from which the stream continues. */
  let position = '';
  let log = '';
  /** The prompt that has no response yet. */
  let turn: string | undefined;
  let outcome = '';
  /** The feedback whose result is not known yet. Sending it again must not deliver it twice. */
  let given: { task: string | undefined; params: FeedbackParams } | undefined;
  /** What the agent is writing. The paragraphs before the draft are complete. */
  let answer: { messageId: string; draft: HTMLElement; source: string } | undefined;
  const questions = new Map<string, HTMLElement>();
  const steps = new Map<string, Step>();
  const asked = new Map<string, Step>();
  let queue: Queue = {};
  let shownQueue = '';
  /** The prompts that no longer wait, although the last report of the queue may say so. */
  const begun = new Set<string>();
  /** The number of messages that are being sent again. */
  let repeated = 0;

  function make<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    fields: Partial<HTMLElementTagNameMap[Tag]> = {},
    ...children: (Node | string)[]
  ): HTMLElementTagNameMap[Tag] {
    const element = Object.assign(document.createElement(tag), fields);
    element.append(...children);
    return element;
  }

  function say(text: string): void {
    if (find('notice').textContent !== text) find('notice').textContent = text;
  }

  /** Says how the connection is, unless the notice already says why a message has to wait. */
  function sayConnection(text: string): void {
    if (repeated === 0) say(text);
  }

  function post(path: string, body: object): Promise<Response> {
    const headers = { 'content-type': 'application/json' };
    return fetch(path, { method: 'POST', headers, body: JSON.stringify(body) });
  }

  /** Shows the view that the address names, or connects the phone with the code that it holds. */
  function open(): void {
    const [, id] = /^#task\/(.+)$/.exec(location.hash) ?? [];
    isNew = location.hash === '#new';
    const code = id === undefined && !isNew ? location.hash.slice(1) : '';
    if (code) {
      history.replaceState(null, '', location.pathname);
      post('api/pair', { code }).then(
        ({ ok }) => (ok ? open() : say(texts.codeExpired)),
        () => say(texts.failed),
      );
      return;
    }
    task = id && decodeURIComponent(id);
    const isList = task === undefined && !isNew;
    find('tasks').hidden = !isList;
    for (const part of [find('back'), find('composer')]) part.hidden = isList;
    conversation.hidden = task === undefined;
    feedback.hidden = true;
    find('delivery').textContent = '';
    find('title').textContent = isNew ? texts.newTask : texts.tasks;
    keepDraft();
    view = location.hash;
    prompt.value = sessionStorage.getItem(view) ?? '';
    description.value = sessionStorage.getItem(`feedback${view}`) ?? '';
    say('');
    clear('');
    showComputers();
    void connect();
  }

  /** The phone may unload a page that is not in front, and load it again later. */
  function keepDraft(): void {
    sessionStorage.setItem(view, prompt.value);
    sessionStorage.setItem(`feedback${view}`, description.value);
  }

  /** Returns the message of the view that was sent last and whose arrival is not known yet. */
  function readSent(): { id?: string; text?: string } {
    return JSON.parse(sessionStorage.getItem(`sent${view}`) ?? '{}') as { id?: string };
  }

  /** Sending the same text again, also after the phone has unloaded the page, must have no second effect. */
  function idOf(text: string): string {
    const sent = readSent();
    const id = (sent.text === text && sent.id) || crypto.randomUUID();
    sessionStorage.setItem(`sent${view}`, JSON.stringify({ id, text }));
    return id;
  }

  /** Removes a message that has arrived from the box of the view in which it was written. */
  function clearDraft(origin: string, text: string): void {
    sessionStorage.removeItem(`sent${origin}`);
    if (view !== origin) {
      if (sessionStorage.getItem(origin) === text) sessionStorage.removeItem(origin);
      return;
    }
    if (prompt.value === text) prompt.value = '';
    keepDraft();
  }

  function clear(nextLog: string): void {
    log = nextLog;
    position = '';
    turn = undefined;
    answer = undefined;
    outcome = '';
    questions.clear();
    steps.clear();
    asked.clear();
    begun.clear();
    queue = {};
    conversation.replaceChildren();
    find('tasks').replaceChildren();
    showState();
  }

  async function connect(): Promise<void> {
    clearTimeout(retry);
    stream?.close();
    const opened = task;
    const target = task === undefined ? '' : `?task=${encodeURIComponent(task)}`;
    let access: AccessAnswer;
    try {
      access = (await (await fetch(`api/access${target}`)).json()) as AccessAnswer;
    } catch {
      if (opened === task) tryAgain(texts.reconnecting);
      return;
    }
    if (opened !== task) return;
    if (access.digits) return tryAgain(texts.allowOnComputer.replace('{digits}', access.digits));
    if (access.state === 'none') {
      for (const part of [find('composer'), feedback]) part.hidden = true;
      computers = [];
      clear('');
      showComputers();
      return say(texts.pair);
    }
    if (task === undefined) {
      find('composer').hidden = !isNew;
      return follow('api/tasks', showTasks);
    }
    // A computer that has just connected may not have reported its tasks yet.
    if (access.title === undefined) return tryAgain(texts.unreachable);
    find('title').textContent = access.title || texts.untitled;
    feedback.hidden = !access.takesFeedback;
    find('recipient').hidden = !access.keepsFeedback;
    const action = texts.feedback[access.keepsFeedback ? 'save' : 'send'];
    feedback.querySelector('button')!.textContent = action;
    find('composer').hidden = false;
    follow(`api/events${target}&after=${encodeURIComponent(position)}`, showEvents);
  }

  function tryAgain(reason: string): void {
    sayConnection(reason);
    clearTimeout(retry);
    retry = setTimeout(() => void connect(), 1000);
  }

  function follow<Data>(address: string, receive: (data: Data) => void): void {
    // An earlier call may have waited for the same answer.
    stream?.close();
    const source = new EventSource(address);
    stream = source;
    let hasFailed = false;
    let isRefused = false;
    let settling: ReturnType<typeof setTimeout> | undefined;
    const settle = (): void => {
      if (stream === source) sayConnection('');
    };
    source.addEventListener('open', () => {
      // A computer that has refused to show the task needs a moment to do so again.
      settling = setTimeout(settle, isRefused ? 5000 : 0);
    });
    source.addEventListener('failed', () => (hasFailed = true));
    source.addEventListener('message', ({ data, lastEventId }) => {
      if (isRefused) settle();
      isRefused = false;
      receive(JSON.parse(data as string) as Data);
      position = lastEventId;
    });
    source.addEventListener('error', () => {
      if (stream !== source) return;
      clearTimeout(settling);
      isRefused = hasFailed;
      hasFailed = false;
      sayConnection(isRefused ? texts.unreachable : texts.reconnecting);
      // The browser does not try again after a refusal.
      if (source.readyState === EventSource.CLOSED) tryAgain(texts.reconnecting);
    });
  }

  function showComputers(): void {
    find('new').hidden = task !== undefined || isNew || computers.length === 0;
    computer.hidden = !isNew || computers.length < 2;
    const chosen = computer.value;
    const options = computers.map(({ id: value, name, isOnline }) =>
      make('option', { value }, isOnline ? name : `${name} · ${texts.computerOff}`),
    );
    computer.replaceChildren(...options);
    if (computers.some(({ id }) => id === chosen)) computer.value = chosen;
    if (isNew) showComputer();
  }

  /** Says beforehand why the chosen computer cannot begin a task. */
  function showComputer(): void {
    const { isOnline = true, isOpen = true } =
      computers.find(({ id }) => id === computer.value) ?? {};
    const reason = isOpen ? '' : texts.failures.REMOTE_ACCESS_OFF;
    state.className = '';
    state.textContent = (isOnline ? reason : texts.computerOff) ?? '';
  }

  function showTasks({ tasks: list, computers: known }: PhoneList): void {
    // A list that is open must not close because another task has changed.
    if (JSON.stringify(known) !== JSON.stringify(computers)) {
      computers = known;
      showComputers();
    }
    if (isNew) return;
    say(list.length > 0 ? '' : texts.noTasks);
    const focused = document.activeElement;
    const rowsById = new Map(
      Array.from(find('tasks').children, (row) => [(row as HTMLElement).dataset.task, row]),
    );
    const rows = list.map(({ id, title, status, computer, isOnline }) => {
      const row = rowsById.get(id) ?? make('li', {}, make('a'));
      (row as HTMLElement).dataset.task = id;
      const link = row.firstElementChild as HTMLAnchorElement;
      const waits = isOnline && status === 'action_required';
      link.href = `#task/${encodeURIComponent(id)}`;
      link.replaceChildren(
        title || texts.untitled,
        make(
          'small',
          {},
          make(
            'span',
            { className: waits ? 'waiting' : '' },
            isOnline ? (texts.states[status] ?? status) : texts.computerOff,
          ),
          ` · ${computer ?? texts.background}`,
        ),
      );
      return row;
    });
    find('tasks').replaceChildren(...rows);
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus();
  }

  function showEvents({ eventStreamId, events }: EventBatch): void {
    if (eventStreamId !== log) clear(eventStreamId);
    const isAtEnd = scrollY + innerHeight > document.documentElement.scrollHeight - 80;
    const shown = turn;
    for (const event of events) show(event);
    // The task may have a better name now. The computer learns that the answer was read, which a hidden page can't tell.
    if (shown !== undefined && turn === undefined && !document.hidden) void connect();
    showState();
    if (isAtEnd) scrollTo(0, document.documentElement.scrollHeight);
  }

  function show({ id, method, params = {}, result, error }: SessionEvent): void {
    const { prompt: blocks = [], update = {} } = params as Params;
    if (method === 'session/prompt') {
      [turn, answer, outcome] = [String(id), undefined, ''];
      begun.add(turn);
      const sent = readSent();
      if (sent.id === turn) clearDraft(view, sent.text ?? '');
      const text = blocks.map((block) => block.text ?? block.name ?? '').join('\n');
      conversation.append(mine(text));
    } else if (method === 'session/request_permission') {
      const { toolCall = {} } = params as Params;
      const { toolCallId = '', title = '', rawInput: { host = '', name = host } = {} } = toolCall;
      // A command that reaches a website asks about it, without a step for the question.
      asked.set(toolCallId, { element: note(''), title, subject: name, isDone: true });
      const card = ask(String(id), params as Params);
      questions.set(String(id), card);
      answer = undefined;
      conversation.append(card);
    } else if (method === 'session/update') showUpdate(update);
    else if (method === undefined && String(id) === turn) {
      turn = undefined;
      for (const question of questions.keys()) close(question);
      for (const step of steps.values()) if (!step.isDone) nameStep(step, 'request');
      steps.clear();
      const { stopReason } = (result ?? {}) as { stopReason?: string };
      outcome = (stopReason === 'cancelled' && texts.states.stopped) || '';
      if (error) outcome = describeFailure(error.message);
      state.className = error ? 'failure' : '';
    } else if (method === undefined) close(String(id));
  }

  function describeFailure(message: string): string {
    if (message === 'interrupted') return texts.interrupted;
    // A code says nothing to the user.
    return /^[A-Z\d_]+$/.test(message) ? texts.failed : message;
  }

  function showUpdate(update: Update): void {
    const { sessionUpdate, messageId = '', content, _meta: { dovri } = {} } = update;
    if (sessionUpdate === 'user_message_chunk') {
      const { text = '', name = text } = content as Block;
      answer = undefined;
      conversation.append(mine(name));
    } else if (sessionUpdate === 'agent_message_chunk') {
      const { type, text = '' } = content as Block;
      if (type !== 'text') return conversation.append(showFile(content as Block));
      if (answer?.messageId !== messageId) {
        answer = { messageId, draft: make('div', { className: 'text' }), source: '' };
        conversation.append(answer.draft);
      }
      write(text);
    } else if (sessionUpdate === 'tool_call' || sessionUpdate === 'tool_call_update')
      showStep(update);
    else if (dovri?.signal === 'form_available') {
      answer = undefined;
      conversation.append(make('p', { className: 'ask' }, texts.form));
    } else if (dovri?.permissionIntent?.text) {
      const { toolCallId: call, text } = dovri.permissionIntent;
      for (const card of questions.values())
        if (card.dataset.call === call)
          card
            .querySelector('pre')
            ?.after(make('p', { className: 'notes' }, make('small', {}, texts.explained), text));
    } else if (dovri?.confirmationId) {
      close(dovri.confirmationId);
      const { toolCallId: call = '', outcome: decision } = dovri.permission ?? {};
      const step = steps.get(call) ?? asked.get(call);
      if (step && decision === 'rejected') {
        if (!step.element.isConnected) conversation.append(step.element);
        step.isDenied = true;
        nameStep(step, 'request');
      }
    } else if (dovri?.queue) queue = dovri.queue;
    else if (dovri?.remoteFeedback) showFeedback(dovri.remoteFeedback);
  }

  function write(text: string): void {
    if (!answer) return;
    answer.source += text;
    const { source } = answer;
    const end = source.lastIndexOf('\n\n') + 2;
    const isInCode = (source.slice(0, end).match(/^[ \t]*(?:```|~~~)/gm)?.length ?? 0) % 2 === 1;
    if (end > 1 && !isInCode) {
      answer.draft.replaceChildren(...render(source.slice(0, end)));
      answer.source = source.slice(end);
      const draft = make('div', { className: 'text' });
      answer.draft.after(draft);
      answer.draft = draft;
    }
    answer.draft.replaceChildren(...render(answer.source));
  }

  function showStep({
    toolCallId = '',
    title,
    status,
    rawInput,
    rawOutput,
    content,
    _meta,
  }: Update): void {
    let step = steps.get(toolCallId);
    if (!step) {
      if (title === undefined) return;
      step = { element: note(''), title, subject: '', isDone: false };
      steps.set(toolCallId, step);
      answer = undefined;
      conversation.append(step.element);
    }
    step.title = title ?? step.title;
    step.display = _meta?.dovri?.display ?? step.display;
    if (rawInput) {
      const { description, command, file_path: path, pattern, url, query, toolName } = rawInput;
      step.tool = toolName;
      const file = typeof path === 'string' ? path.split(/[\\/]/).pop() : undefined;
      const subject = description ?? command ?? file ?? pattern ?? url ?? query;
      step.subject = typeof subject === 'string' ? subject : '';
    }
    step.isDone ||= status === 'completed' || status === 'failed';
    nameStep(step, step.isDone ? 'done' : 'now');
    // The answers of the user belong to the conversation.
    if (!step.isDone || step.title !== 'AskUserQuestion') return;
    const blocks = Array.isArray(content) ? content : [];
    const text = blocks.map(({ content: block }) => block?.text ?? '').join('\n');
    const { questions: asked = [], answers = {} } = (rawOutput ?? {}) as AskedOutput;
    const lines = asked.map(({ question }, index) =>
      [question, answers[index] ?? answers[question] ?? ''].flat().join('\n'),
    );
    if (text || lines.length > 0) step.element.textContent = text || lines.join('\n\n');
    step.element.classList.add('answers');
  }

  /** Returns the name of a connector's tool in words. Behind a search, the call itself names the tool. */
  function wordsOf(title: string, called: unknown): string {
    if (!title.startsWith('mcp__')) return title;
    const name = typeof called === 'string' ? called : title;
    const words = (name.split('__').pop() ?? '').replaceAll('_', ' ');
    return words.charAt(0).toUpperCase() + words.slice(1);
  }

  function textsOf(title: string, action = texts.actionsOfTools[title]): StepTexts | undefined {
    return action === undefined ? undefined : texts.steps[action];
  }

  function nameStep(
    { element, title, tool, display = {}, subject, isDenied }: Step,
    tense: keyof StepTexts,
  ): void {
    const words = display.title || wordsOf(title, tool) || texts.useTool;
    const name = textsOf(title, display.action)?.[isDenied ? 'request' : tense] ?? words;
    element.textContent = [isDenied && texts.denied, name, display.subject ?? subject]
      .filter(Boolean)
      .join(texts.colon);
  }

  function mine(text: string): HTMLElement {
    const speaker = make('span', { className: 'unseen' }, `${texts.you}: `);
    return make('div', { className: 'mine' }, speaker, text);
  }

  function note(text: string): HTMLElement {
    return make('p', { className: 'step' }, text);
  }

  function showFile({ name = '', uri = '' }: Block): HTMLElement {
    const label = `${texts.file}${texts.colon}${name}`;
    const path = uri.startsWith('dovri-artifact://')
      ? uri.split('/').slice(3).map(decodeURIComponent).join('/')
      : // A result of a task in the background.
        /^\/workspace\/[^/]+\/work\/(output\/.+)$/.exec(uri)?.[1];
    if (!path) return note(label);
    const button = make('button', { type: 'button' }, label);
    button.addEventListener('click', () => {
      button.disabled = true;
      void download(path).finally(() => (button.disabled = false));
    });
    return make('p', { className: 'step' }, button);
  }

  /** The computer sends the file first, so that the phone can say why there is none. */
  async function download(path: string): Promise<void> {
    say(texts.fetchingFile);
    const response = await post('api/files', { sessionId: task, path }).catch(() => undefined);
    const answer = (await response?.json().catch(() => {})) as { id?: string; code?: string };
    const { id, code = '' } = answer ?? {};
    if (response?.ok) {
      say('');
      make('a', { href: `api/files/${id}`, download: path.split('/').pop()! }).click();
    } else
      say(code === 'DEVICE_OFFLINE' ? texts.computerOff : (texts.failures[code] ?? texts.failed));
  }

  function close(question: string): void {
    questions.get(question)?.remove();
    questions.delete(question);
  }

  function showState(): void {
    const isRunning = turn !== undefined;
    const running = texts.states[questions.size > 0 ? 'action_required' : 'running'];
    const text = (isRunning ? running : outcome) ?? '';
    if (isRunning) state.className = '';
    // Screen readers announce each change.
    if (state.textContent !== text) state.textContent = text;
    find('stop').hidden = !isRunning;
    const waiting = (queue.items ?? []).filter(
      ({ state, externalTurnId }) =>
        state === 'failed' || (state === 'queued' && !begun.has(externalTurnId ?? '')),
    );
    const isPaused = queue.paused === true && waiting.length > 0;
    // The buttons keep the focus while nothing changes.
    const content = JSON.stringify([isPaused, waiting]);
    if (content === shownQueue) return;
    shownQueue = content;
    const rows = waiting.map(({ inputId, state, summary = '', allowedActions = [] }) => {
      const row = note(
        `${state === 'failed' ? texts.notSent : texts.queued}${texts.colon}${summary}`,
      );
      return allowedActions.includes('remove')
        ? queueRow(row, texts.remove, 'session/queue_remove', { inputId })
        : row;
    });
    if (isPaused) rows.push(queueRow(note(texts.paused), texts.resume, 'session/queue_resume', {}));
    find('queue').replaceChildren(...rows);
  }

  function queueRow(
    row: HTMLElement,
    label: string,
    method: PhoneMessage['method'],
    params: object,
  ): HTMLElement {
    const button = make(
      'button',
      { type: 'button', ariaLabel: `${label}${texts.colon}${row.textContent}` },
      label,
    );
    button.addEventListener('click', () => {
      button.disabled = true;
      void send(method, params).finally(() => (button.disabled = false));
    });
    return make('div', { className: 'queued' }, row, button);
  }

  function ask(id: string, { toolCall = {}, options = [], _meta }: Params): HTMLElement {
    const { title = '', rawInput = {}, content = [] } = toolCall;
    const isQuestion = Array.isArray(rawInput.questions);
    const what = textsOf(title)?.request ?? title;
    const heading = isQuestion ? texts.question : texts.approval;
    const card = make('form', { className: 'ask' }, make('h2', {}, heading));
    card.ariaLabel = heading;
    card.dataset.call = toolCall.toolCallId;
    const respond = async (fields: object): Promise<void> => {
      const controls = card.querySelectorAll<HTMLInputElement>('button, input');
      for (const control of controls) control.disabled = true;
      const given = { permissionRequestId: id, ...fields };
      if (await send('session/question_response', given)) return;
      for (const control of controls) control.disabled = false;
    };
    card.addEventListener('submit', (event) => event.preventDefault());
    if (_meta?.dovri?.answerSupported === false) {
      card.append(make('p', {}, what), make('p', {}, texts.onComputer));
      return card;
    }
    if (!isQuestion) {
      // The computer describes its requests. A task in the background asks about websites and pages.
      const { host, name = '', access = '', files = [] } = rawInput;
      const page = [name, texts.pageAccess[access] ?? '', files.join(', ')];
      const described = content.map(({ content: it }) => it?.text ?? '');
      const [subject = '', ...notes] = described.length > 0 ? described : host ? [host] : page;
      const hasOnce = options.some(({ kind }) => kind === 'allow_once');
      const coverage: string[] = [];
      const buttons = options.map(({ optionId, name, kind }) => {
        const isOnly = options.filter((other) => other.kind === kind).length === 1;
        const label = (isOnly && texts.options[kind]) || name;
        const choose = (): void => void respond({ outcome: 'selected', optionId });
        const className = kind === 'allow_once' ? 'main' : '';
        const button = make('button', { type: 'button', className, onclick: choose }, label);
        // The name of a lasting approval says what it covers.
        if (hasOnce && kind === 'allow_always' && label !== name)
          coverage.push(`${label}${texts.colon}${name}`);
        return button;
      });
      card.append(
        make('p', {}, what),
        make('pre', { tabIndex: 0 }, subject),
        ...notes.map((text) => make('p', { className: 'notes' }, text)),
        ...coverage.map((text) => make('p', {}, make('small', {}, text))),
        make('div', { className: 'buttons' }, ...buttons),
      );
      return card;
    }
    const fields = rawInput.questions!.map((question, index) => askOne(question, `${id}-${index}`));
    card.append(...fields, make('button', { className: 'main' }, texts.answer));
    card.addEventListener('submit', () => {
      const answerTexts = fields.map((field) =>
        Array.from(field.querySelectorAll('input'), (input) =>
          input.type === 'text' || input.checked ? input.value.trim() : '',
        )
          .filter(Boolean)
          .join(', '),
      );
      const missing = answerTexts.indexOf('');
      if (missing !== -1) return fields[missing]?.querySelector('input')?.focus();
      const option = options.find(({ kind }) => kind.startsWith('allow')) ?? options[0];
      void respond({ outcome: 'selected', optionId: option?.optionId, answerTexts });
    });
    return card;
  }

  function askOne(
    { question, options = [], multiSelect, allowCustomInput }: Question,
    name: string,
  ): HTMLFieldSetElement {
    const type = multiSelect ? 'checkbox' : 'radio';
    const choices = options.map(({ label, description }) => {
      const input = make('input', { type, name, value: label });
      const text = make(
        'span',
        {},
        label,
        ...(description ? [make('small', {}, description)] : []),
      );
      return make('label', {}, input, text);
    });
    const field = make('fieldset', {}, make('legend', {}, question), ...choices);
    if (options.length > 0 && !allowCustomInput) return field;
    const own = make('input', { type: 'text', maxLength: 4000, placeholder: texts.ownAnswer });
    own.ariaLabel = `${question} ${texts.ownAnswer}`;
    // One answer replaces the other.
    if (!multiSelect) {
      own.addEventListener('input', () => {
        for (const input of field.querySelectorAll('input')) input.checked = false;
      });
      field.addEventListener('change', ({ target }) => {
        if (target !== own) own.value = '';
      });
    }
    field.append(own);
    return field;
  }

  function send(
    method: PhoneMessage['method'],
    params: object,
    id: string = crypto.randomUUID(),
  ): Promise<{ id?: string } | undefined> {
    const message = { jsonrpc: '2.0', id, method, params: { sessionId: task, ...params } };
    return deliver('api/messages', message);
  }

  /**
   * A message may have arrived although its answer was lost. It is repeated with the same id, which the computer knows.
   * Returns undefined if it was not accepted.
   */
  async function deliver(path: string, message: object): Promise<{ id?: string } | undefined> {
    for (let attempt = 0; ; attempt++) {
      const response = await post(path, message).catch(() => undefined);
      const answer = (await response?.json().catch(() => {})) as
        | { id?: string; code?: string }
        | undefined;
      if (attempt > 0) repeated -= 1;
      if (response?.ok && answer) {
        say('');
        return answer;
      }
      // A computer that has just connected may not have reported its tasks yet.
      const isUnknown = response?.status === 404;
      const isRefused = response && !response.ok && response.status < 500 && !isUnknown;
      const isLast = isRefused || attempt === maxRepeats;
      const { code = '' } = answer ?? { code: 'DEVICE_OFFLINE' };
      const reason = isUnknown ? texts.unreachable : texts.failures[code];
      const outcome = code === 'DEVICE_OFFLINE' ? texts.away : texts.failed;
      say(attempt < maxRepeats ? (reason ?? texts.failed) : outcome);
      if (response?.status === 401) void connect();
      if (isLast) return undefined;
      repeated += 1;
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
  }

  async function giveFeedback(): Promise<void> {
    const includesLog = (find('log') as HTMLInputElement).checked;
    const { value: text } = description;
    const last = given?.task === task ? given?.params : undefined;
    const isRepeated = last?.description === text && last.includesLog === includesLog;
    const requestId = isRepeated ? last.requestId : crypto.randomUUID();
    given = { task, params: { requestId, description: text, includesLog } };
    const button = feedback.querySelector('button')!;
    button.disabled = true;
    await send('session/feedback', given.params);
    button.disabled = false;
  }

  function showFeedback({ requestId, state: reached, isLocalOnly }: FeedbackStatus): void {
    if (requestId !== given?.params.requestId) return;
    find('delivery').textContent = texts.feedback[isLocalOnly ? 'local' : reached];
    if (reached === 'preparing') return;
    const isUnchanged = description.value === given.params.description;
    if (reached !== 'failed' && isUnchanged) description.value = '';
    given = undefined;
  }

  feedback.addEventListener('submit', (event) => {
    event.preventDefault();
    if (description.value.trim()) void giveFeedback();
  });
  find('stop').addEventListener('click', () => void send('session/cancel', { turnId: turn }));
  find('composer').addEventListener('submit', (event) => {
    event.preventDefault();
    const { value: text } = prompt;
    const button = find('send') as HTMLButtonElement;
    if (!text.trim() || button.disabled) return;
    button.disabled = true;
    const origin = view;
    const id = idOf(text);
    const blocks = [{ type: 'text', text }];
    // The answer to this attempt replaces it.
    if (isNew) state.textContent = '';
    const sending = isNew
      ? deliver('api/tasks', { id, computer: computer.value, prompt: blocks })
      : send('session/prompt', { prompt: blocks }, id);
    void sending.then((answer) => {
      button.disabled = false;
      if (!answer) return;
      clearDraft(origin, text);
      if (answer.id && view === origin) location.replace(`#task/${encodeURIComponent(answer.id)}`);
    });
  });
  computer.addEventListener('change', showComputer);
  addEventListener('hashchange', () => {
    open();
    (isNew ? prompt : find('title')).focus();
  });
  // A phone that was asleep may not notice that its connection is gone.
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) keepDraft();
    else void connect();
  });

  open();
}

export function createPageScript(): string {
  const texts = `JSON.parse(document.getElementById('texts').textContent)`;
  // Some compilers leave calls to `__name` in the source of a function.
  return `((__name) => (${runPhonePage.toString()})(${texts}, ${renderMarkdown.toString()}))((value) => value)`;
}
