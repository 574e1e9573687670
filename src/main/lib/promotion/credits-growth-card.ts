import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { createServiceClient, type ServiceClient } from '#main/auth/api/service-client.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { expectedScopeSchema } from '#shared/desktop-api/window-requests.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  CREDITS_GROWTH_CARD_KEY,
  creditsCardPaths,
  type CreditsGrowthCard,
  type CreditsGrowthCardRuntime,
  creditsGrowthCardValueSchema,
  type DailyCheckIn,
  dailyCheckInStatuses,
  type InviteLink,
} from '#shared/promotion/credits-card.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord } from '#shared/json.ts';
import { defineContentEntry } from '#main/lib/home/content-entry.ts';

const requestTimeoutMs = 10_000;
const log = createCategoryLogger('CreditsGrowthCard');

const quantities = ['rewardCredits', 'totalRewardCredits'] as const;
const wholeNumbers = [
  'nextClaimAt',
  'currentStreakDays',
  'totalClaimDays',
  'lastClaimedAt',
  'rewardExpiresAt',
] as const;

export const creditsGrowthCard = defineContentEntry<CreditsGrowthCard>({
  key: CREDITS_GROWTH_CARD_KEY,
  schema: creditsGrowthCardValueSchema,
  messages: {
    cleared: 'Credits growth card cleared',
    invalid: 'Invalid credits growth card value, dropping',
    updated: 'Credits growth card updated',
  },
  describe: ({ id, campaignId }) => ({ id, campaignId }),
});

const isAmount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;

/** Some answers are wrapped in `data`. */
const unwrapData = (response: unknown): Record<string, unknown> => {
  const body = isRecord(response) ? response : {};
  return isRecord(body.data) ? body.data : body;
};

export function parseInvitationRewardsResponse(response: unknown): { credits?: number } {
  const payload = unwrapData(response);
  const { total, base, milestone } = isRecord(payload.rewards) ? payload.rewards : {};
  if (isAmount(total)) return { credits: total };
  const parts = [base, milestone].filter(isAmount);
  if (parts.length > 0) return { credits: parts.reduce((sum, part) => sum + part, 0) };
  return isAmount(payload.credits) ? { credits: payload.credits } : {};
}

export function parseDailyCheckInStatusResponse(response: unknown): {
  dailyCheckIn?: DailyCheckIn;
} {
  const payload = unwrapData(response);
  const status = dailyCheckInStatuses.find((known) => known === payload.status);
  if (!status) return {};
  const dailyCheckIn: DailyCheckIn = { status };
  for (const name of quantities) {
    const value = payload[name];
    if (isAmount(value)) dailyCheckIn[name] = value;
  }
  for (const name of wholeNumbers) {
    const value = payload[name];
    if (isAmount(value) && Number.isSafeInteger(value)) dailyCheckIn[name] = value;
  }
  return { dailyCheckIn };
}

export function parseInvitationCodeResponse(
  response: unknown,
  card: Pick<CreditsGrowthCard, 'inviteUrlTemplate' | 'fallbackInviteUrl'>,
): InviteLink {
  const { code, invitationCode, invitation_code: olderName } = unwrapData(response);
  const found = [code, invitationCode, olderName].find(
    (text): text is string => typeof text === 'string' && text !== '',
  );
  if (!found) return {};
  const inviteUrl =
    buildInvitationUrl(card.inviteUrlTemplate, found) ??
    buildInvitationUrl(card.fallbackInviteUrl, found);
  return { invitationCode: found, ...(inviteUrl && { inviteUrl }) };
}

function buildInvitationUrl(template: string, code: string): string | undefined {
  const url = template.trim().replaceAll('{code}', encodeURIComponent(code));
  return URL.canParse(url) && new URL(url).protocol === 'https:' ? url : undefined;
}

/** Reads the numbers of the card. A request that fails counts as no answer. */
export class CreditsCardService {
  readonly #client: ServiceClient;

  constructor(
    client: ServiceClient = createServiceClient({
      baseUrl: getOpenApiBaseUrl,
      timeoutMs: requestTimeoutMs,
    }),
  ) {
    this.#client = client;
  }

  async fetchCreditsGrowthCardRuntime(
    card: CreditsGrowthCard | null,
  ): Promise<CreditsGrowthCardRuntime> {
    const { credits } = parseInvitationRewardsResponse(
      await this.#fetchJson(creditsCardPaths.rewards),
    );
    const rewards = credits === undefined ? {} : { credits, invitationRewardsCredits: credits };
    if (!card?.checkinEnabled) return rewards;
    return { ...rewards, ...this.#readCheckIn(await this.#fetchJson(creditsCardPaths.checkIn)) };
  }

  async fetchCreditsGrowthCardInviteLink(card: CreditsGrowthCard | null): Promise<InviteLink> {
    if (!card) return {};
    return parseInvitationCodeResponse(await this.#fetchJson(creditsCardPaths.code), card);
  }

  /** Throws if `clickedBy` is no longer active, because the check-in would count for the identity that now is. */
  async claimCreditsGrowthCardDailyCheckIn(
    card: CreditsGrowthCard | null,
    clickedBy?: LocalIdentityScope,
  ): Promise<{ dailyCheckIn?: DailyCheckIn }> {
    if (clickedBy) assertLocalIdentityScope(clickedBy);
    if (!card?.checkinEnabled) return {};
    return this.#readCheckIn(await this.#fetchJson(creditsCardPaths.checkIn, 'POST'));
  }

  #readCheckIn(response: unknown): { dailyCheckIn?: DailyCheckIn } {
    return response === undefined
      ? { dailyCheckIn: { status: 'DISABLED' } }
      : parseDailyCheckInStatusResponse(response);
  }

  async #fetchJson(path: string, method: 'GET' | 'POST' = 'GET'): Promise<unknown> {
    try {
      return (await this.#client.send({ method, path })).data;
    } catch (error) {
      if (error instanceof ApiHttpError) {
        const { status } = error;
        log.warn('Credits growth card runtime request failed', { method, path, status });
      } else {
        const details = { method, path, error: errorMessage(error) };
        log.warn('Credits growth card runtime request errored', details);
      }
      return undefined;
    }
  }
}

let isRegistered = false;

/** Follows the card's configuration and serves the card to pages. Further calls change nothing. */
export function registerCreditsGrowthCardFeature(): void {
  if (isRegistered) return;
  isRegistered = true;
  creditsGrowthCard.register();
  let service: CreditsCardService | undefined;
  const getService = (): CreditsCardService => (service ??= new CreditsCardService());
  const none = z.tuple([]);
  desktopApiIpc.handle('operation:credits-card:get', none, () => creditsGrowthCard.get());
  desktopApiIpc.handle('operation:credits-card:get-runtime', none, () =>
    getService().fetchCreditsGrowthCardRuntime(creditsGrowthCard.get()),
  );
  desktopApiIpc.handle('operation:credits-card:get-invite-link', none, () =>
    getService().fetchCreditsGrowthCardInviteLink(creditsGrowthCard.get()),
  );
  desktopApiIpc.handle(
    'operation:credits-card:claim-check-in',
    z.tuple([expectedScopeSchema]),
    (_from, clickedBy) =>
      getService().claimCreditsGrowthCardDailyCheckIn(creditsGrowthCard.get(), clickedBy),
  );
}
