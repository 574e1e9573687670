import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import {
  type PromotionBenefit,
  type PromotionCatalogue,
  promotionClaimSchema,
  type PromotionEligibility,
  promotionPaths,
  promotionProbeReportSchema,
  promotionRewardKinds,
} from '#shared/promotion/service-api.ts';
import { parseJson } from '#shared/json.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route, zipArchive } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

type Configuration = NonNullable<Marketing['promotion']>;

const redirectLifetimeMs = 10 * 60_000;
const packagesPath = '/marketing/packages';

/** How far each user has come, by campaign and user. */
const progressSchema = z.record(
  z.string(),
  z.object({ isQualified: z.boolean(), reward: z.enum(promotionRewardKinds).optional() }),
);

/** Serves the campaign to personal users: examples, the check that they were used, and the reward. */
export class Promotion {
  readonly #configuration: Configuration;
  readonly #options: MarketingOptions;
  readonly #progress: StateFile<z.infer<typeof progressSchema>>;

  constructor(configuration: Configuration, options: MarketingOptions) {
    this.#configuration = configuration;
    this.#options = options;
    this.#progress = new StateFile({
      file: path.join(options.folder, 'promotion-progress.json'),
      schema: progressSchema,
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { campaign } = this.#configuration;
    if (!campaign.enabled) return [];
    const { accounts } = this.#options;
    const { campaignId } = campaign;
    return [
      accounts.route('GET', promotionPaths.eligibility(campaignId), ({ identity }) =>
        json(describeEligibility(identity)),
      ),
      accounts.route('GET', promotionPaths.catalogue(campaignId), () =>
        json(this.#describeCatalogue()),
      ),
      accounts.route('GET', promotionPaths.benefit(campaignId), ({ identity }) =>
        json(this.#describeBenefit(campaignId, identity)),
      ),
      accounts.route('POST', promotionPaths.benefit(campaignId), ({ identity }, call) =>
        this.#claim(campaignId, identity, call),
      ),
      accounts.route('POST', promotionPaths.probe(campaignId), ({ identity }, call) =>
        this.#acceptProbe(campaignId, identity, call),
      ),
      {
        method: 'GET',
        path: `${packagesPath}/:name`,
        origins: [featureOrigins.contentNetwork],
        handle: ({ params }) => {
          const content = this.#readPackage(params.name);
          return content ? zipArchive(content) : json({ error: 'not_found' }, 404);
        },
      },
    ];
  }

  #describeCatalogue(): PromotionCatalogue {
    const { roles, cases } = this.#configuration;
    return {
      roles,
      cases: cases.map(({ package: name, ...one }) => {
        const content = this.#readPackage(name);
        if (!content) return { ...one, available: false };
        const caseUrl = `${featureOrigins.contentNetwork}${packagesPath}/${name}`;
        const sha256 = createHash('sha256').update(content).digest('hex');
        return { ...one, available: true, material: { caseUrl, size: content.length, sha256 } };
      }),
    };
  }

  /** Returns only packages that the configuration names. */
  #readPackage(name: string | undefined): Buffer | undefined {
    const offered = this.#configuration.cases.find((one) => one.package === name);
    if (!offered) return undefined;
    const file = path.join(this.#options.folder, 'marketing', offered.package);
    return existsSync(file) ? readFileSync(file) : undefined;
  }

  #describeBenefit(campaignId: string, { userId }: Identity): PromotionBenefit {
    const reward = this.#progress.read()[`${campaignId}:${userId}`]?.reward;
    return {
      campaign_id: campaignId,
      claim_status: reward ? 'granted' : 'unclaimed',
      ...(reward && { benefit: this.#configuration.benefits[reward] }),
    };
  }

  /** A reward that the user has already is returned again, so that a repeated claim does no harm. */
  #claim(campaignId: string, identity: Identity, call: Call): Reply {
    const { data } = promotionClaimSchema.safeParse(parseJson(call.body.toString()));
    if (!data) return json({ code: 'invalid_request' }, 400);
    const key = `${campaignId}:${identity.userId}`;
    const known = this.#progress.read()[key];
    if (identity.organization || !known?.isQualified) return json({ code: 'not_qualified' }, 403);
    if (!this.#options.settings.get(identity.id).hasCloudAccount) {
      return json({ code: 'cloud_account_required' }, 403);
    }
    const reward = known.reward ?? data.reward_kind;
    this.#progress.update((all) => ({ ...all, [key]: { isQualified: true, reward } }));
    return json(this.#describeBenefit(campaignId, identity));
  }

  #acceptProbe(campaignId: string, { userId }: Identity, call: Call): Reply {
    const { data } = promotionProbeReportSchema.safeParse(parseJson(call.body.toString()));
    if (!data) return json({ code: 'invalid_request' }, 400);
    const key = `${campaignId}:${userId}`;
    this.#progress.update((all) => {
      const isQualified = all[key]?.isQualified === true || data.status === 'completed';
      return { ...all, [key]: { ...all[key], isQualified } };
    });
    return json({});
  }
}

/** Members of an organisation take part with their personal identity. */
function describeEligibility({ organization }: Identity): PromotionEligibility {
  return organization
    ? { eligible: false, personal_identity: { expires_at: Date.now() + redirectLifetimeMs } }
    : { eligible: true };
}
