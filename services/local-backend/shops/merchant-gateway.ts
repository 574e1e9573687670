import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { ecommerceApiPath } from '#shared/reference-kits/market.ts';
import {
  type CloudShop,
  cloudShopSchema,
  type Evidence,
  MERCHANT_SHOPS_KEY,
  merchantPaths,
  type PlatformVerification,
  rewardProgressSchema,
  rewardRequestSchema,
  shopSubmissionSchema,
  type VerificationResult,
} from '#shared/shops/gateway-api.ts';
import {
  MAX_EVIDENCE_BYTES,
  type MerchantOffer,
  otherPlatform,
  SHOP_LIMIT,
} from '#shared/shops/records.ts';
import { parseJson } from '#shared/json.ts';
import { translate } from '#shared/locale/translate.ts';
import type { ConfiguredValues } from '../configuration/configuration-store.ts';
import { type Call, formOf, json, languageOf, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { ExpiringMap } from '../sign-in/expiring-map.ts';
import type { Identity } from '../sign-in/identities.ts';
import { escapeHtml, page, returnToApplicationPage } from '../sign-in/sign-in-page.ts';
import type { Merchants } from './merchants-file.ts';

interface Options {
  accounts: Pick<Accounts, 'route'>;
  /** The state folder. */
  folder: string;
}

interface Verification {
  identity: Identity;
  platform: Merchants['platforms'][number];
  result: VerificationResult;
}

const pagePath = '/merchant-verification/:id';
const verificationLifetimeMs = 10 * 60_000;

const merchantSchema = z.object({
  /** The newest comes first. */
  shops: z.array(cloudShopSchema),
  /** The ids of the uploaded pictures. */
  evidence: z.array(z.string()),
  reward: rewardProgressSchema.optional(),
});
type Merchant = z.infer<typeof merchantSchema>;

/** Adds what the application learns of the merchant gateway to other values. Without a configuration, nothing. */
export function describeMerchants(
  merchants: Merchants | undefined,
  values: ConfiguredValues = {},
): ConfiguredValues {
  if (!merchants) return values;
  const { platforms, reward } = merchants;
  const offer: MerchantOffer = {
    platforms: platforms.map(({ id, name }) => ({ id, name })),
    reward,
  };
  return { ...values, operation: { ...values.operation, [MERCHANT_SHOPS_KEY]: offer } };
}

/**
 * Registers the shops of merchants. `merchant-shops.json` holds them by identity: the operator looks at the pictures in
 * `merchant-evidence`, and sets a shop's `verification` to "passed" or "rejected" and a reward's `status` to "succeeded".
 */
export class MerchantGateway {
  readonly #merchants: Merchants;
  readonly #options: Options;
  readonly #byIdentity: StateFile<Record<string, Merchant>>;
  readonly #verifications = new ExpiringMap<Verification>(verificationLifetimeMs);

  constructor(merchants: Merchants, options: Options) {
    this.#merchants = merchants;
    this.#options = options;
    this.#byIdentity = new StateFile({
      file: path.join(options.folder, 'merchant-shops.json'),
      schema: z.record(z.string(), merchantSchema),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const route = (
      method: 'GET' | 'POST',
      suffix: string,
      handle: (identity: Identity, call: Call) => Reply | Promise<Reply>,
    ): Route =>
      this.#options.accounts.route(method, ecommerceApiPath + suffix, ({ identity }, call) =>
        handle(identity, call),
      );
    const { shops, evidence, verifications, verificationResult, reward } = merchantPaths;
    return [
      route('GET', shops, (identity) => json(this.#read(identity).shops)),
      route('POST', shops, (identity, call) => this.#submit(identity, call)),
      route('POST', evidence, (identity, call) => this.#receiveEvidence(identity, call)),
      route('POST', verifications, (identity, call) => this.#prepare(identity, call)),
      route('POST', verificationResult, (identity, { body }) => {
        const { data } = idSchema.safeParse(parseJson(body.toString()));
        const verification = this.#verifications.get(data?.id ?? '');
        const isOwn = verification?.identity.id === identity.id;
        return isOwn ? json(verification.result) : json({ code: 'not_found' }, 404);
      }),
      route('GET', reward, (identity) => json(this.#read(identity).reward ?? null)),
      route('POST', reward, (identity, call) => this.#orderReward(identity, call)),
      { method: 'GET', path: pagePath, isPage: true, handle: (call) => this.#showPage(call) },
      { method: 'POST', path: pagePath, isPage: true, handle: (call) => this.#decide(call) },
    ];
  }

  #read({ id }: Identity): Merchant {
    return this.#byIdentity.read()[id] ?? { shops: [], evidence: [] };
  }

  #update(identity: Identity, change: Partial<Merchant>): void {
    const merchant = { ...this.#read(identity), ...change };
    this.#byIdentity.update((all) => ({ ...all, [identity.id]: merchant }));
  }

  /** Takes a shop in for review. The application may repeat a request whose answer was lost. */
  #submit(identity: Identity, { body }: Call): Reply {
    const { data } = shopSubmissionSchema.safeParse(parseJson(body.toString()));
    const { shops, evidence } = this.#read(identity);
    if (!data || identity.organization || !evidence.includes(data.evidenceId)) return refusal;
    const { cloudId, platformName, name, evidenceId } = data;
    const known = shops.find((shop) =>
      cloudId ? shop.cloudId === cloudId : shop.evidence?.id === evidenceId,
    );
    if (cloudId && known?.platform !== otherPlatform) return refusal;
    const isRepeated =
      known?.verification === 'reviewing' &&
      known.name === name &&
      known.platformName === platformName &&
      known.evidence?.id === evidenceId;
    if (isRepeated) return json(known);
    // Nobody may exchange what is being reviewed.
    if (known && ['reviewing', 'unknown', 'passed'].includes(known.verification)) {
      return json({ code: 'busy' }, 409);
    }
    if (!known && shops.length >= SHOP_LIMIT) return json({ code: 'limit' }, 409);
    const shop: CloudShop = {
      cloudId: known?.cloudId ?? randomUUID(),
      platform: otherPlatform,
      platformName,
      name,
      verification: 'reviewing',
      evidence: { id: evidenceId, previewUrl: '' },
    };
    this.#update(identity, { shops: [shop, ...shops.filter((each) => each !== known)] });
    return json(shop);
  }

  async #receiveEvidence(identity: Identity, { body, headers }: Call): Promise<Reply> {
    const form = await new Response(new Uint8Array(body), {
      headers: { 'content-type': headers['content-type'] ?? '' },
    })
      .formData()
      .catch(() => undefined);
    const file = form?.get('file');
    const isPicture = file instanceof Blob && file.type.startsWith('image/');
    if (!isPicture || file.size === 0 || file.size > MAX_EVIDENCE_BYTES) return refusal;
    const content = new Uint8Array(await file.arrayBuffer());
    const folder = path.join(this.#options.folder, 'merchant-evidence');
    const id = randomUUID();
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(path.join(folder, id), content, { mode: 0o600 });
    this.#update(identity, { evidence: [...this.#read(identity).evidence, id] });
    return json({ id, previewUrl: '' } satisfies Evidence);
  }

  #prepare(identity: Identity, { body, url }: Call): Reply {
    const { data } = platformSchema.safeParse(parseJson(body.toString()));
    const platform = this.#merchants.platforms.find(({ id }) => id === data?.platform);
    if (!platform) return refusal;
    if (this.#read(identity).shops.length >= SHOP_LIMIT) return json({ code: 'limit' }, 409);
    const id = randomUUID();
    this.#verifications.set(id, { identity, platform, result: { verification: 'pending' } });
    const address = url.origin + pagePath.replace(':id', id);
    return json({ id, url: address } satisfies PlatformVerification);
  }

  #showPage(call: Call): Reply {
    const language = languageOf(call);
    const verification = this.#verifications.get(call.params.id ?? '');
    if (verification?.result.verification !== 'pending') return closedPage(language);
    const { platform, identity } = verification;
    const title = escapeHtml(translate(language, 'shopPage.title', { platform: platform.name }));
    const shops = platform.shops.filter(({ owner }) => owner === identity.userId);
    const explanation = shops.length > 0 ? 'shopPage.choose' : 'shopPage.none';
    const choices = shops.map(
      ({ id, name }) =>
        `<button class="other" name="shop" value="${escapeHtml(id)}">${escapeHtml(name)}</button>`,
    );
    const content = `
      <h1>${title}</h1>
      <p>${escapeHtml(translate(language, explanation))}</p>
      <form method="post">
        ${choices.join('')}
        <button class="quiet" name="shop" value="">${escapeHtml(translate(language, 'common.cancel'))}</button>
      </form>`;
    return page(language, title, content);
  }

  #decide(call: Call): Reply {
    const verification = this.#verifications.get(call.params.id ?? '');
    if (verification?.result.verification !== 'pending') return closedPage(languageOf(call));
    const { identity, platform } = verification;
    const chosen = platform.shops.find(
      ({ id, owner }) => owner === identity.userId && id === formOf(call).get('shop'),
    );
    if (chosen) {
      const cloudId = `${platform.id}:${chosen.id}`;
      const shop = { cloudId, platform: platform.id, name: chosen.name };
      const others = this.#read(identity).shops.filter((each) => each.cloudId !== cloudId);
      this.#update(identity, {
        shops: [{ ...shop, platformName: '', verification: 'passed' }, ...others],
      });
      verification.result = { verification: 'passed', shop };
    } else verification.result = { verification: 'failed' };
    return returnToApplicationPage(languageOf(call));
  }

  /** Each merchant gets one reward, however often they ask. */
  #orderReward(identity: Identity, { body }: Call): Reply {
    const { data } = rewardRequestSchema.safeParse(parseJson(body.toString()));
    const { shops, reward } = this.#read(identity);
    const shop = shops.find(({ cloudId }) => cloudId === data?.cloudId);
    if (!this.#merchants.reward || shop?.verification !== 'passed') return refusal;
    const order = reward ?? { orderId: randomUUID(), status: 'processing' };
    this.#update(identity, { reward: order });
    return json(order);
  }
}

/** Answers for a shop that was confirmed already, or not in time. */
function closedPage(language: string): Reply {
  const title = escapeHtml(translate(language, 'shopPage.closed'));
  const advice = escapeHtml(translate(language, 'shopPage.closed.text'));
  return { ...page(language, title, `<h1>${title}</h1><p>${advice}</p>`), status: 400 };
}

const idSchema = z.object({ id: z.string() });
const platformSchema = z.object({ platform: z.string() });
const refusal = json({ code: 'invalid_request' }, 400);
