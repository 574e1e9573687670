import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRecord } from '#shared/json.ts';
import { defaultTambloEndpoints, type TambloEndpoints } from '../../tamblo/api/endpoints.ts';
import type { TambloRequest } from '../../tamblo/api/requests.ts';
import {
  sendBySession,
  sendProactiveDM,
  type TransportResult,
} from '../../tamblo/runtime/markdown-transports.ts';
import { type TambloReplyContext, usableWebhook } from '../../tamblo/runtime/reply-context.ts';

export interface PermissionDenial {
  requiredScopes: readonly string[];
  /** Where an administrator can grant them. */
  applyUrl?: string;
}

interface Deps {
  getAccessToken: () => Promise<string>;
  getRobotCode: () => string | undefined;
  request: TambloRequest;
  endpoints?: TambloEndpoints;
  log: CategoryLogger;
}

/** Tells users once that the shared robot may not write growing answers. */
export class PermissionNotice {
  readonly #deps: Deps;
  #isSent = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async notifyCardStreamingPermissionDenied(
    { requiredScopes, applyUrl }: PermissionDenial,
    replyContext: TambloReplyContext,
  ): Promise<void> {
    if (this.#isSent) return;
    this.#isSent = true;
    const scopes = requiredScopes.join(', ') || 'Card.Streaming.Write';
    const applyHint = applyUrl
      ? t('tamblo.cardPermission.apply', { url: applyUrl })
      : t('channels.dorpa.cardPermissionPlatform', { url: defaultTambloEndpoints.openPlatformUrl });
    const text = t('tamblo.cardPermission.message', { scopes, applyHint });
    try {
      const result = await this.#send(text, replyContext);
      if (result?.ok === false) throw new Error(result.error);
    } catch (error) {
      this.#deps.log.warn('Failed to send card permission error notification', error);
    }
  }

  async #send(
    text: string,
    replyContext: TambloReplyContext,
  ): Promise<TransportResult | undefined> {
    const { getAccessToken, getRobotCode, request, endpoints, log } = this.#deps;
    const webhook = usableWebhook(replyContext, endpoints);
    if (webhook) return sendBySession(webhook, text, replyContext, log, request);
    const robotCode = getRobotCode();
    if (!robotCode) return undefined;
    const token = await getAccessToken();
    return sendProactiveDM(text, replyContext, robotCode, token, log, request);
  }
}

/** Returns what the platform says is missing, if it refused a request for want of a permission. */
export async function readPermissionDenial(
  response: Response,
): Promise<PermissionDenial | undefined> {
  if (response.status !== 403) return undefined;
  const answer: unknown = await response
    .clone()
    .json()
    .catch(() => undefined);
  const details = isRecord(answer) && answer.accessdenieddetail;
  if (!isRecord(answer) || !isRecord(details)) return undefined;
  const { requiredScopes } = details;
  const [applyUrl] = /https:\/\/\S+/.exec(String(answer.message)) ?? [];
  return {
    requiredScopes: Array.isArray(requiredScopes) ? requiredScopes.map(String) : [],
    applyUrl,
  };
}
