import path from 'node:path';
import * as z from 'zod';
import { marketingPaths } from '#shared/rewards/service-api.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

/** The last day on which each user got credits, as a number since the epoch in UTC. */
const daysSchema = z.record(z.string(), z.int());

/** Serves the rewards for using the app on the phone and for each day. Nobody has used it on a phone yet. */
export function createRewardRoutes(
  { mobileDownload, dailyCredits }: Pick<Marketing, 'mobileDownload' | 'dailyCredits'>,
  { accounts, folder }: MarketingOptions,
): Route[] {
  const days = new StateFile<z.infer<typeof daysSchema>>({
    file: path.join(folder, 'daily-credits.json'),
    schema: daysSchema,
    initial: () => ({}),
  });
  const phone = mobileDownload && [
    accounts.route('GET', marketingPaths.availability, () =>
      json({ code: 'ok', data: { campaign_id: mobileDownload.campaignId } }),
    ),
    accounts.route('GET', marketingPaths.claimStatus, (_access, { url }) => {
      const isKnown = url.searchParams.get('campaign_id') === mobileDownload.campaignId;
      return isKnown
        ? json({ code: 'ok', data: { claim_status: 'unclaimed' } })
        : json({ code: 'not_found' }, 404);
    }),
  ];
  const daily =
    dailyCredits &&
    accounts.route('POST', marketingPaths.dailyCredits, ({ identity: { userId } }) => {
      const today = Math.floor(Date.now() / (24 * 60 * 60_000));
      if (days.read()[userId] === today) {
        return json({ code: 'ok', data: { status: 'already_granted' } });
      }
      days.update((all) => ({ ...all, [userId]: today }));
      return json({ code: 'ok', data: { status: 'granted', credits: dailyCredits } });
    });
  return [...(phone ?? []), ...(daily ? [daily] : [])];
}

const authorizationSchema = z.object({ uid: z.string().min(1) });

/** Serves the cloud account to which rewards go. It belongs to the user's personal identity. */
export function createCloudAccountRoutes({ accounts, settings }: MarketingOptions): Route[] {
  const uidOf = (identityId: string): string | undefined =>
    settings.get(identityId).hasCloudAccount ? `cloud-${identityId}` : undefined;
  return [
    accounts.route('GET', marketingPaths.cloudProfile, ({ identity }) => {
      const uid = uidOf(identity.id);
      return json(uid ? { uid } : { error_code: 'NOT_LINKED' });
    }),
    accounts.route('POST', marketingPaths.cloudAuthorization, ({ identity }, { body }) => {
      const { data } = authorizationSchema.safeParse(parseJson(body.toString()));
      if (!data || data.uid !== uidOf(identity.id)) return json({ code: 'uid_unknown' });
      settings.update(identity.id, { isCloudAccountAuthorized: true });
      return json({ code: 'ok', data: { success: true } });
    }),
  ];
}
