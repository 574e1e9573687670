import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import {
  createServiceClient,
  type ServiceClientOptions,
  type ServiceRequest,
} from '#main/auth/api/service-client.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { getTovuApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { redactSecrets } from '#main/lib/logging/log-redaction.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** A conversation as the service knows it. */
export interface DesktopSession {
  /** The id that the engine has given it. */
  sessionId: string;
  sessionName: string;
  createdAt: Date;
  updatedAt: Date;
  appModeId?: string;
  /** Set for background work, which is no conversation. */
  sessionType?: string;
  sessionStatus?: string;
}

/** Throws if the conversation is not one of the chat, or if its engine has not named it yet. */
export function readDesktopSession({
  chatId,
  subChatId,
}: {
  chatId: string;
  subChatId: string;
}): DesktopSession {
  assertSubChatIdentityAccess(subChatId, undefined, chatId);
  const subChat = getSubChatById(subChatId);
  if (!subChat || subChat.chat.deletedAt) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  if (!subChat.sessionId) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
  const { sessionId, chat, name, createdAt } = subChat;
  const mode = AppProfile.resolveModeByNamespace(chat.sessionNamespace);
  return {
    sessionId,
    sessionName: chat.name ?? name ?? '',
    createdAt: createdAt ?? new Date(),
    updatedAt: new Date(),
    ...(mode && { appModeId: mode.id }),
  };
}

const maxPreviewLength = 200;

const turnReportSchema = z.object({
  sessionId: z.string().min(1),
  turnId: z.string().min(1),
  appModeId: z.string().optional(),
  prompt: z.string(),
  status: z.enum(['completed', 'failed', 'cancelled']),
  startedAt: z.date(),
  endedAt: z.date(),
  stopReason: z.string().optional(),
  errorMessage: z.string().optional(),
  /** Further facts for the services that read the reports. */
  customContext: z.record(z.string(), z.string()).optional(),
});
export type TurnReport = z.input<typeof turnReportSchema>;

/** The end of a turn with which a campaign's task was carried out, once the service knows of it. */
export interface FinalTurnReport {
  sessionId: string;
  status: TurnReport['status'];
  /** The account that the conversation belongs to, as `captureSharedChatIdentityOwner` returns it. */
  owner: string;
  marketingTaskId: string;
  correlation: { subChatId: string; identityScope: LocalIdentityScope | undefined };
}

export const finalTurnReports = new Emitter<FinalTurnReport>();

interface Deps {
  isEnabled: () => boolean;
  /** Replaces the signed-in account's session. */
  createSession?: ServiceClientOptions['createSession'];
  retryDelayMs?: number;
  log: CategoryLogger;
}

interface Report extends Pick<ServiceRequest, 'method' | 'json'> {
  kind: 'session' | 'session-name' | 'turn';
  sessionId: string;
  turnId?: string;
  appModeId?: string | undefined;
}

/** Tells the session management service about conversations and their turns. No method throws. */
export class DesktopSessionReporter {
  readonly #deps: Deps;
  readonly #service;
  /** The names under which the service knows the sessions. */
  readonly #reported = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#service = createServiceClient({
      baseUrl: () => getTovuApiBaseUrl(),
      ...(deps.createSession && { createSession: deps.createSession }),
    });
  }

  /** Returns whether the service knows the session, under its current name. */
  async reportSession({
    sessionId,
    sessionName,
    createdAt,
    updatedAt,
    appModeId,
    sessionType,
    sessionStatus,
  }: DesktopSession): Promise<boolean> {
    const known = this.#reported.get(sessionId);
    if (known === sessionName) return true;
    const json =
      known === undefined
        ? {
            session_name: sessionName,
            created_at: createdAt,
            updated_at: updatedAt,
            ...(sessionType && { session_type: sessionType }),
            ...(sessionStatus && { session_status: sessionStatus }),
          }
        : { session_name: sessionName };
    const isSent = await this.#send({
      kind: known === undefined ? 'session' : 'session-name',
      method: known === undefined ? 'PUT' : 'PATCH',
      sessionId,
      appModeId,
      json,
    });
    if (isSent) this.#reported.set(sessionId, sessionName);
    return isSent;
  }

  async reportTurn(input: TurnReport): Promise<boolean> {
    if (!this.#deps.isEnabled()) return false;
    const { data } = turnReportSchema.safeParse(input);
    if (!data) {
      const { sessionId, turnId } = input;
      this.#deps.log.warn('Skip invalid desktop turn report', { sessionId, turnId });
      return false;
    }
    const { sessionId, turnId, appModeId } = data;
    const json = {
      session_id: sessionId,
      turn_id: turnId,
      prompt_preview: toPreview(data.prompt),
      status: data.status,
      started_at: data.startedAt,
      ended_at: data.endedAt,
      ...(data.customContext && { custom_context: data.customContext }),
      ...(data.stopReason !== undefined && { stop_reason: data.stopReason }),
      ...(data.errorMessage !== undefined && { error_message: toPreview(data.errorMessage) }),
    };
    return this.#send({ kind: 'turn', method: 'PUT', sessionId, turnId, appModeId, json });
  }

  async #send({ kind, sessionId, turnId, appModeId, ...request }: Report): Promise<boolean> {
    const { isEnabled, retryDelayMs = 2000, log } = this.#deps;
    if (!isEnabled()) return false;
    const turn = turnId === undefined ? '' : `/turns/${encodeURIComponent(turnId)}`;
    const path = `/api/v1/desktop-sessions/${encodeURIComponent(sessionId)}${turn}`;
    const headers = appModeId === undefined ? {} : getNuvikWorkClientHeaders({ appModeId });
    for (let isRepeated = false; ; isRepeated = true) {
      try {
        await this.#service.send({ ...request, path, headers });
        return true;
      } catch (error) {
        if (isRepeated || error instanceof LocalIdentityError) {
          const answer = error instanceof ApiHttpError && {
            status: error.status,
            requestId: error.requestId,
            responseBody: toPreview(error.text),
          };
          const message = 'Failed to report desktop session data';
          const details = { kind, sessionId, turnId, ...answer, error: errorMessage(error) };
          log.warn(message, details);
          return false;
        }
        await delay(retryDelayMs);
      }
    }
  }
}

function toPreview(text: string): string {
  return redactSecrets(text).slice(0, maxPreviewLength);
}
