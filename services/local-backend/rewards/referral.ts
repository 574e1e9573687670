import { createHash } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { marketingPaths } from '#shared/rewards/service-api.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { json, languageOf, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Identity } from '../sign-in/identities.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

type Configuration = NonNullable<Marketing['referral']>;

const pagePath = '/referral';
const requestSchema = z.object({
  shop_result: z.boolean().optional(),
  resume_request_id: z.string().optional(),
  receipt_only: z.boolean().optional(),
});

/** How far each guest has come, by user. */
const guestsSchema = z.record(
  z.string(),
  z.object({ shop: z.enum(['none', 'started', 'linked']), isGranted: z.boolean() }),
);

/** Serves the referral programme. Every personal user is the guest of another one here, and can invite others. */
export class ReferralProgramme {
  readonly #configuration: Configuration;
  readonly #options: MarketingOptions;
  readonly #guests: StateFile<z.infer<typeof guestsSchema>>;

  constructor(configuration: Configuration, options: MarketingOptions) {
    this.#configuration = configuration;
    this.#options = options;
    this.#guests = new StateFile({
      file: path.join(options.folder, 'referral-guests.json'),
      schema: guestsSchema,
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const { accounts } = this.#options;
    const answer = (data: object): Reply => json({ code: 'ok', data });
    const newcomer = (action: 'ensure' | 'claim'): Route =>
      accounts.route('POST', marketingPaths.newcomer(action), ({ identity }, { body }) => {
        const { data } = requestSchema.safeParse(parseJson(body.toString()));
        if (!data) return json({ code: 'invalid_request' }, 400);
        if (data.shop_result) this.#finishShop(identity);
        if (action === 'claim' && !data.receipt_only) this.#grant(identity);
        return answer(this.#describeGift(identity));
      });
    return [
      accounts.route('GET', marketingPaths.referralManifest, () =>
        answer({
          desktop_entry_url: `${featureOrigins.activities}${pagePath}`,
          reward_credits: this.#configuration.rewardCredits,
        }),
      ),
      accounts.route('GET', marketingPaths.personalBinding, ({ identity }) =>
        answer({ is_bound: this.#isAuthorized(identity) }),
      ),
      newcomer('ensure'),
      newcomer('claim'),
      accounts.route('POST', marketingPaths.shopBinding, ({ identity }) => {
        this.#change(identity, { shop: 'started' });
        return answer({});
      }),
    ];
  }

  /** The page that the application shows. It asks the application for the user's token. */
  get siteRoutes(): Route[] {
    const { accounts } = this.#options;
    const origins = [featureOrigins.activities];
    return [
      { method: 'GET', path: pagePath, origins, handle: (call) => renderPage(languageOf(call)) },
      {
        method: 'GET',
        path: `${pagePath}/page.js`,
        origins,
        handle: () => ({ headers: { 'content-type': 'text/javascript' }, body: pageScript }),
      },
      {
        ...accounts.route('GET', `${pagePath}/invitation`, ({ identity: { userId } }) => {
          const code = createHash('sha256').update(userId).digest('hex').slice(0, 8);
          return json({ link: `${featureOrigins.activities}/join/${code}` });
        }),
        origins,
      },
    ];
  }

  #describeGift(identity: Identity): object {
    const { newcomerCredits: credits, needsShop } = this.#configuration;
    const { shop, isGranted } = this.#guestOf(identity);
    if (identity.organization || !credits) return { status: 'none' };
    if (isGranted) return { status: 'granted', credits };
    if (!this.#isAuthorized(identity)) return { status: 'cloud_account_required', credits };
    return needsShop && shop !== 'linked'
      ? { status: 'shop_required', credits, request_id: `shop-${identity.userId}` }
      : { status: 'available', credits };
  }

  #grant(identity: Identity): void {
    const gift = this.#describeGift(identity);
    if ('status' in gift && gift.status === 'available')
      this.#change(identity, { isGranted: true });
  }

  #finishShop(identity: Identity): void {
    if (this.#guestOf(identity).shop === 'started') this.#change(identity, { shop: 'linked' });
  }

  #isAuthorized({ id }: Identity): boolean {
    return this.#options.settings.get(id).isCloudAccountAuthorized;
  }

  #guestOf({ userId }: Identity) {
    return this.#guests.read()[userId] ?? { shop: 'none' as const, isGranted: false };
  }

  #change(identity: Identity, change: Partial<z.infer<typeof guestsSchema>[string]>): void {
    const guest = { ...this.#guestOf(identity), ...change };
    this.#guests.update((all) => ({ ...all, [identity.userId]: guest }));
  }
}

const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'unsafe-inline'",
  "connect-src 'self'",
  "frame-ancestors 'none'",
].join('; ');

function renderPage(language: string): Reply {
  const label = escapeHtml(translate(language, 'referralPage.link'));
  const body = `<!doctype html>
<html lang="${escapeHtml(language.slice(0, 2))}"><meta charset="utf-8"><title>${label}</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.6 system-ui }
  body { margin: 0; padding: 24px }
  input { box-sizing: border-box; width: 100%; padding: 8px 10px; font: inherit }
</style>
<label>${label}<input id="link" readonly></label><p id="status" role="status"></p>
<script type="module" src="${pagePath}/page.js"></script>`;
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': policy,
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  };
  return { headers, body };
}

const pageScript = `
try {
  const { token } = await nuvikworkActivity.request('token');
  const answer = await fetch('${pagePath}/invitation', { headers: { authorization: 'Bearer ' + token } });
  document.getElementById('link').value = (await answer.json()).link;
} catch (error) {
  document.getElementById('status').textContent = error.message;
}
`;
