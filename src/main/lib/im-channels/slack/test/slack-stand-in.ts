import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import type { Emulator } from 'emulate';
import { isRecord, parseJson } from '#shared/json.ts';
import { readButtons, type ShownMessage, ShownMessages } from './shown-messages.ts';
import { slackApp as app, startSlackEmulator } from './slack-emulator.ts';
import { SlackEvents } from './slack-events.ts';

interface MessageOptions {
  /** The channel's name. Without one, it is a direct message to the bot. */
  channel?: string;
  thread?: string;
  /** Whether the text begins with the bot's name. */
  mention?: boolean;
  files?: { name: string; content: string }[];
}

interface Answer {
  status: number;
  headers?: Record<string, string>;
  body: object;
}

const channelIds: Record<string, string> = { general: 'C000000001', random: 'C000000002' };

/**
 * Stands in for Slack on this machine. A published emulator serves the Web API; Socket Mode, refusals and rate limits
 * are here. People act through `say`, `command`, `press` and `openHome`.
 */
export class SlackStandIn {
  readonly origin: string;
  readonly botToken = app.botToken;
  appToken = 'xapp-1-A0AGENT-stand-in';
  readonly teamId = app.teamId;
  readonly botUserId = app.botUserId;
  readonly botId = app.botId;
  /** The calls that the application made, such as "chat.postMessage". */
  readonly calls: { method: string; body: Record<string, unknown> }[] = [];
  readonly events: SlackEvents;
  readonly #emulator: Emulator;
  readonly #close: () => Promise<void>;
  readonly #messages = new ShownMessages();
  readonly #refusals = new Map<string, string>();
  readonly #rateLimits = new Map<string, number[]>();
  #lostAnswer: string | undefined;
  /** The scopes that the bot token has, as Slack reports them with each answer. */
  scopes: string | undefined;

  private constructor(
    origin: string,
    emulator: Emulator,
    events: SlackEvents,
    close: () => Promise<void>,
  ) {
    this.origin = origin;
    this.#emulator = emulator;
    this.events = events;
    this.#close = close;
  }

  static async start(): Promise<SlackStandIn> {
    let standIn: SlackStandIn | undefined;
    const server = createServer((incoming, outgoing) => {
      standIn!.#serve(incoming, outgoing).catch(() => outgoing.destroy());
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const origin = `http://127.0.0.1:${port}`;
    const emulator = await startSlackEmulator();
    const events = new SlackEvents(server, app);
    standIn = new SlackStandIn(origin, emulator, events, async () => {
      events.close();
      server.close().closeAllConnections();
      await emulator.close();
    });
    return standIn;
  }

  close(): Promise<void> {
    return this.#close();
  }

  get connections(): number {
    return this.events.connections;
  }

  cut(): void {
    this.events.cut();
  }

  /** Answers a method with an error until `accept` is called. */
  refuse(method: string, error: string): void {
    this.#refusals.set(method, error);
  }

  accept(method: string): void {
    this.#refusals.delete(method);
  }

  /** Refuses the next calls of a method, one for each number of seconds to wait. */
  limitRate(method: string, ...seconds: number[]): void {
    this.#rateLimits.set(method, seconds);
  }

  /** Breaks the connection after the next call of a method, which takes effect. */
  loseAnswer(method: string): void {
    this.#lostAnswer = method;
  }

  /** Returns the bot's messages in a channel or, by default, everywhere. */
  shown(channel?: string): ShownMessage[] {
    const id = channel && (channelIds[channel] ?? channel);
    return this.#messages.all.filter((message) => !id || message.channel === id);
  }

  /** Writes a message and returns its timestamp, which is its id. */
  async say(user: string, text: string, options: MessageOptions = {}): Promise<string> {
    const channel = await this.#resolveChannel(user, options.channel);
    const full = options.mention ? `<@${app.botUserId}> ${text}` : text;
    const token = `xoxp-${user}`;
    const files = await Promise.all(
      (options.files ?? []).map((file) => this.#uploadAs(token, file)),
    );
    const body = { channel, text: full || ' ', thread_ts: options.thread };
    const { ts } = await this.#call('chat.postMessage', token, body);
    this.events.deliver('events_api', {
      type: 'event_callback',
      event_id: `Ev${randomUUID()}`,
      event_time: Math.floor(Date.now() / 1000),
      event: {
        type: 'message',
        ...(files.length && { subtype: 'file_share', files }),
        channel,
        channel_type: options.channel ? 'channel' : 'im',
        user: await this.userId(user),
        text: full,
        ts,
        event_ts: ts,
        ...(options.thread && { thread_ts: options.thread }),
      },
    });
    return ts as string;
  }

  async command(user: string, command: string, text: string, channel?: string): Promise<void> {
    this.events.deliver('slash_commands', {
      command,
      text,
      channel_id: await this.#resolveChannel(user, channel),
      channel_name: channel ?? 'directmessage',
      user_id: await this.userId(user),
      user_name: user,
      trigger_id: randomUUID(),
    });
  }

  /** Presses a button of the newest message that has one with this text. */
  async press(user: string, button: string): Promise<void> {
    const message = this.#messages.all.findLast(({ buttons }) => buttons.includes(button));
    if (!message) throw new Error(`No message has the button "${button}"`);
    const action = readButtons(message.blocks).find(({ text }) => text === button)!;
    this.events.deliver('interactive', {
      type: 'block_actions',
      user: { id: await this.userId(user), username: user, team_id: app.teamId },
      container: { type: 'message', message_ts: message.ts, channel_id: message.channel },
      channel: { id: message.channel },
      message: {
        ts: message.ts,
        text: message.text,
        blocks: message.blocks,
        ...(message.thread && { thread_ts: message.thread }),
      },
      actions: [{ ...action.element, type: 'button', block_id: action.blockId }],
    });
  }

  async openHome(user: string): Promise<void> {
    this.events.deliver('events_api', {
      type: 'event_callback',
      event_id: `Ev${randomUUID()}`,
      event: { type: 'app_home_opened', user: await this.userId(user), channel: 'D1', tab: 'home' },
    });
  }

  async userId(name: string): Promise<string> {
    const { user_id: id } = await this.#call('auth.test', `xoxp-${name}`, {});
    return id as string;
  }

  /** Returns the names of the reactions that a message has now. */
  async reactions(channel: string, timestamp: string): Promise<string[]> {
    const { message } = await this.#call('reactions.get', this.botToken, { channel, timestamp });
    const reactions = isRecord(message) ? message.reactions : [];
    return Array.isArray(reactions) ? reactions.map(({ name }) => String(name)) : [];
  }

  async #resolveChannel(user: string, channel: string | undefined): Promise<string> {
    if (channel) return channelIds[channel] ?? channel;
    const users = app.botUserId;
    const { channel: opened } = await this.#call('conversations.open', `xoxp-${user}`, { users });
    return (opened as { id: string }).id;
  }

  async #uploadAs(token: string, { name, content }: { name: string; content: string }) {
    const length = Buffer.byteLength(content);
    const started = await this.#call('files.getUploadURLExternal', token, {
      filename: name,
      length,
    });
    await fetch(started.upload_url as string, { method: 'POST', body: content });
    const files = [{ id: started.file_id, title: name }];
    const completed = await this.#call('files.completeUploadExternal', token, {
      files,
      channel_id: 'C000000001',
    });
    return (completed.files as Record<string, unknown>[])[0]!;
  }

  /** Calls the emulator directly, so that it does not count as a call of the application. */
  async #call(method: string, token: string, body: object): Promise<Record<string, unknown>> {
    const response = await fetch(`${this.#emulator.url}/api/${method}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    });
    const answer = this.#parse(await response.text());
    if (!answer.ok) throw new Error(`${method}: ${String(answer.error)}`);
    return answer;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const content = await buffer(incoming);
    const path = incoming.url ?? '';
    const method = /^\/api\/([\w.]+)/.exec(path)?.[1];
    const body = method ? readBody(incoming, content) : {};
    const answer = method && this.#answer(method, incoming, body);
    if (answer) {
      outgoing.writeHead(answer.status, { 'content-type': 'application/json', ...answer.headers });
      outgoing.end(JSON.stringify(answer.body));
      return;
    }
    const response = await fetch(`${this.#emulator.url}${path}`, {
      method: incoming.method,
      headers: {
        authorization: incoming.headers.authorization ?? '',
        'content-type': incoming.headers['content-type'] ?? 'application/json',
      },
      body: incoming.method === 'GET' ? undefined : new Uint8Array(content),
    });
    const bytes = Buffer.from(await response.arrayBuffer());
    const result = method && this.#parse(bytes.toString());
    const show = (): void => {
      if (result && result.ok) this.#messages.record(method, body, result);
    };
    if (method && method === this.#lostAnswer) {
      this.#lostAnswer = undefined;
      outgoing.destroy();
      show();
      return;
    }
    outgoing.writeHead(response.status, {
      'content-type': response.headers.get('content-type') ?? 'application/json',
      ...(this.scopes !== undefined && { 'x-oauth-scopes': this.scopes }),
    });
    // Nobody can press a button before the application knows the message that has it.
    outgoing.end(result ? JSON.stringify(result) : bytes, show);
  }

  /** The emulator's answers name its own address. */
  #parse(text: string): Record<string, unknown> {
    return JSON.parse(text.replaceAll(this.#emulator.url, this.origin));
  }

  /** Returns undefined for a call that the emulator answers. */
  #answer(
    method: string,
    incoming: IncomingMessage,
    body: Record<string, unknown>,
  ): Answer | undefined {
    this.calls.push({ method, body });
    const token = incoming.headers.authorization?.replace('Bearer ', '') || body.token;
    const error = (code: string) => ({ status: 200, body: { ok: false, error: code } });
    const wait = this.#rateLimits.get(method)?.shift();
    if (wait !== undefined) {
      return { ...error('ratelimited'), status: 429, headers: { 'retry-after': String(wait) } };
    }
    if (this.#refusals.has(method)) return error(this.#refusals.get(method)!);
    if (method === 'apps.connections.open') {
      if (token === this.botToken) return error('not_allowed_token_type');
      if (token !== this.appToken) return error('invalid_auth');
      return { status: 200, body: { ok: true, url: this.events.createAddress(this.origin) } };
    }
    if (token === this.appToken) return error('not_allowed_token_type');
    if (token !== this.botToken) return error('invalid_auth');
    if (method !== 'bots.info') return undefined;
    // The emulator does not say which app a bot belongs to.
    return { status: 200, body: { ok: true, bot: { id: app.botId, app_id: app.appId } } };
  }
}

function readBody(incoming: IncomingMessage, content: Buffer): Record<string, unknown> {
  const text = content.toString();
  const isJson = incoming.headers['content-type']?.includes('json');
  const body = isJson ? parseJson(text) : Object.fromEntries(new URLSearchParams(text));
  return isRecord(body) ? body : {};
}
