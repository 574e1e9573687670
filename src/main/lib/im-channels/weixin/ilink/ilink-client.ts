import type * as z from 'zod';
import { errorName } from '#shared/errors.ts';
import {
  answerSchema,
  configSchema,
  MessageSource,
  type OutboundItem,
  qrCodeSchema,
  type QrStatus,
  qrStatusSchema,
  type UpdatesResponse,
  updatesSchema,
  type UploadUrlRequest,
  type UploadUrlResponse,
  uploadUrlSchema,
} from './ilink-records.ts';
import {
  type IlinkDeps,
  IlinkTransport,
  parseAnswer,
  quoteMessageIds,
  readText,
  resolveEndpoint,
} from './ilink-transport.ts';

export interface IlinkAccount {
  baseUrl: string;
  /** A secret. It is sent in the "Authorization" header only. */
  botToken: string;
}

interface LifecycleRequest {
  baseUrl: string;
  token: string;
  timeoutMs?: number;
}

/** Longer than the service holds a request while there is no news. */
export const DEFAULT_LONG_POLL_TIMEOUT_MS = 40_000;
const DEFAULT_CONFIG_TIMEOUT_MS = 10_000;
const DEFAULT_API_TIMEOUT_MS = 15_000;
const QR_LONG_POLL_TIMEOUT_MS = 35_000;
const textMessageFinished = 2;
const botType = 3;
const timeoutNames = new Set(['AbortError', 'TimeoutError']);

/** Calls WeChat's service for bots. It keeps no state. */
export class IlinkClient {
  readonly #deps: IlinkDeps;
  readonly #transport: IlinkTransport;

  constructor(deps: IlinkDeps) {
    this.#deps = deps;
    this.#transport = new IlinkTransport(deps);
  }

  /** Waits for messages. If there are none, returns an empty batch with the caller's cursor. */
  async getUpdates(request: {
    baseUrl: string;
    token: string;
    get_updates_buf?: string;
    timeoutMs?: number;
    abortSignal?: AbortSignal;
  }): Promise<UpdatesResponse> {
    const { baseUrl, token, get_updates_buf: cursor, abortSignal } = request;
    const { timeoutMs = DEFAULT_LONG_POLL_TIMEOUT_MS } = request;
    const { log } = this.#deps;
    const baseInfo = this.#transport.buildBaseInfo();
    log.debug('Polling for updates', { timeoutMs, baseInfo });
    let text: string;
    try {
      text = await this.#transport.apiFetch({
        baseUrl,
        token,
        endpoint: 'ilink/bot/getupdates',
        body: { get_updates_buf: cursor ?? '', base_info: baseInfo },
        timeoutMs,
        label: 'getUpdates',
        abortSignal,
      });
    } catch (error) {
      if (!timeoutNames.has(errorName(error))) throw error;
      log.debug('The client-side time-out of the poll has passed');
      return { ret: 0, msgs: [], ...(cursor !== undefined && { get_updates_buf: cursor }) };
    }
    return updatesSchema.parse(JSON.parse(quoteMessageIds(text)));
  }

  /** Tells the service that the bot starts or stops listening. Throws if it refuses. */
  async notifyLifecycle(
    kind: 'start' | 'stop',
    { baseUrl, token, timeoutMs = DEFAULT_CONFIG_TIMEOUT_MS }: LifecycleRequest,
  ): Promise<void> {
    const label = kind === 'start' ? 'notifyStart' : 'notifyStop';
    const baseInfo = this.#transport.buildBaseInfo();
    const endpoint = `ilink/bot/msg/notify${kind}`;
    const body = { base_info: baseInfo };
    const text = await this.#transport.apiFetch({
      baseUrl,
      token,
      endpoint,
      body,
      timeoutMs,
      label,
    });
    const { ret, errmsg } = parseAnswer(answerSchema, text);
    if (ret) throw new Error(`${label} ret=${ret} errmsg=${errmsg ?? ''}`);
    this.#deps.log.info(`${label} succeeded`, { baseUrl, ...(kind === 'start' && { baseInfo }) });
  }

  async getUploadUrl(
    { baseUrl, botToken }: IlinkAccount,
    request: UploadUrlRequest,
    { timeoutMs = DEFAULT_API_TIMEOUT_MS }: { timeoutMs?: number } = {},
  ): Promise<UploadUrlResponse> {
    const text = await this.#transport.apiFetch({
      baseUrl,
      token: botToken,
      endpoint: 'ilink/bot/getuploadurl',
      body: { ...request, base_info: this.#transport.buildBaseInfo() },
      timeoutMs,
      label: 'getUploadUrl',
    });
    return parseAnswer(uploadUrlSchema, text);
  }

  /** Returns the conversation's settings, such as the ticket with which the bot can show that it is typing. */
  async getConfig(request: {
    baseUrl: string;
    token: string;
    ilinkUserId: string;
    contextToken?: string;
  }): Promise<z.infer<typeof configSchema>> {
    const { baseUrl, token, ilinkUserId, contextToken } = request;
    const text = await this.#transport.apiFetch({
      baseUrl,
      token,
      endpoint: 'ilink/bot/getconfig',
      body: {
        ilink_user_id: ilinkUserId,
        context_token: contextToken,
        base_info: this.#transport.buildBaseInfo(),
      },
      timeoutMs: DEFAULT_CONFIG_TIMEOUT_MS,
      label: 'getConfig',
    });
    return parseAnswer(configSchema, text);
  }

  async sendTyping(
    { baseUrl, botToken }: IlinkAccount,
    body: { ilink_user_id: string; typing_ticket: string; status: number },
  ): Promise<void> {
    const text = await this.#transport.apiFetch({
      baseUrl,
      token: botToken,
      endpoint: 'ilink/bot/sendtyping',
      body: { ...body, base_info: this.#transport.buildBaseInfo() },
      timeoutMs: DEFAULT_CONFIG_TIMEOUT_MS,
      label: 'sendTyping',
    });
    const { ret, errmsg } = parseAnswer(answerSchema, text);
    if (ret) throw new Error(`sendTyping ret=${ret} errmsg=${errmsg ?? ''}`);
  }

  /** Sends one part of a message. The service ignores a repetition with the same `clientId`. */
  async sendMessage(
    { baseUrl, botToken }: IlinkAccount,
    message: { toUserId: string; clientId: string; contextToken?: string; item: OutboundItem },
  ): Promise<z.infer<typeof answerSchema>> {
    const { toUserId, clientId, contextToken, item } = message;
    const text = await this.#transport.apiFetch({
      baseUrl,
      token: botToken,
      endpoint: 'ilink/bot/sendmessage',
      body: {
        msg: {
          from_user_id: '',
          to_user_id: toUserId,
          client_id: clientId,
          message_type: MessageSource.BOT,
          message_state: textMessageFinished,
          context_token: contextToken,
          item_list: [item],
        },
        base_info: this.#transport.buildBaseInfo(),
      },
      timeoutMs: DEFAULT_API_TIMEOUT_MS,
      label: 'sendMessage',
    });
    return parseAnswer(answerSchema, text);
  }

  /** Starts a login. The tokens tell the service which accounts this installation already has. */
  async fetchQRCode(request: {
    apiBaseUrl: string;
    localTokenList: readonly string[];
  }): Promise<z.infer<typeof qrCodeSchema>> {
    const text = await this.#transport.apiFetch({
      baseUrl: request.apiBaseUrl,
      token: '',
      endpoint: `ilink/bot/get_bot_qrcode?bot_type=${botType}`,
      body: { local_token_list: request.localTokenList },
      timeoutMs: DEFAULT_API_TIMEOUT_MS,
      label: 'fetchQRCode',
    });
    return parseAnswer(qrCodeSchema, text);
  }

  /** Waits for news of a login. Returns the status "wait" if there are none. */
  async pollQRStatus(baseUrl: string, qrcode: string, verifyCode?: string): Promise<QrStatus> {
    const url = resolveEndpoint(baseUrl, 'ilink/bot/get_qrcode_status');
    url.searchParams.set('qrcode', qrcode);
    if (verifyCode) url.searchParams.set('verify_code', verifyCode);
    const waiting = new AbortController();
    const timer = setTimeout(() => waiting.abort(), QR_LONG_POLL_TIMEOUT_MS);
    let response: Response;
    try {
      const { signal } = waiting;
      response = await this.#deps.fetch(url, {
        headers: this.#transport.buildCommonHeaders(),
        signal,
      });
    } catch (error) {
      if (waiting.signal.aborted) return { status: 'wait' };
      throw error;
    } finally {
      clearTimeout(timer);
    }
    if (!response.ok) {
      throw new Error(`Failed to poll QR status: ${response.status} ${response.statusText}`);
    }
    return qrStatusSchema.parse(JSON.parse(await readText(response)));
  }
}
