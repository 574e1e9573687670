import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import { errorName, hasErrorCode } from '#shared/errors.ts';
import type {
  CloudShop,
  PlatformVerification,
  RewardProgress,
  VerificationResult,
} from '#shared/shops/gateway-api.ts';
import {
  type MerchantNotice,
  otherPlatform,
  type PickedEvidence,
  SHOP_LIMIT,
} from '#shared/shops/records.ts';
import type { ShopUpdate } from '#shared/shops/update-schema.ts';
import { MerchantError } from './errors.ts';
import type { EvidenceCache, EvidenceFile } from './evidence.ts';
import type { MerchantGateway } from './gateway-client.ts';
import type { MerchantRepository, MerchantState, Shop } from './merchant-repository.ts';

const log = createCategoryLogger('MerchantShops');

/** How long the platform may take to prepare its page. */
export const MERCHANT_AUTHORIZATION_TIMEOUT_MS = 30_000;
/** How long the user may take on that page. */
export const MERCHANT_VERIFICATION_TIMEOUT_MS = 10 * 60_000;

/** What reaches beyond this computer. It belongs to one identity and works only while that is active. */
export interface MerchantLiveRuntime {
  gateway: MerchantGateway;
  evidenceCache: EvidenceCache;
  /** Returns null if the user has picked nothing. */
  pickEvidence: () => Promise<EvidenceFile | null>;
}

/** The identity for which an operation runs. */
export interface MerchantContext {
  /** Its key in the accounts file. */
  key: string;
  repository: MerchantRepository;
  isPersonal: boolean;
  /** Ends with the identity. */
  lease: Lease;
  live: () => Promise<MerchantLiveRuntime>;
}

type Command<Type> = Extract<ShopUpdate, { type: Type }>;
type AuthorizationCommand = Pick<Command<'authorize'>, 'attemptId' | 'platform'>;

interface Attempt {
  command: AuthorizationCommand;
  controller: AbortController;
  timer: NodeJS.Timeout;
  /** Set once the platform has prepared its page. */
  verification?: PlatformVerification;
  /** The one that has prepared the page. Another one must not learn the page's id. */
  gateway?: MerchantGateway;
}

type Reward = RewardProgress & { shopId?: string; entry?: string };
type RewardSource = Pick<RewardProgress, 'orderId'> &
  Pick<MerchantNotice, 'shopId' | 'entry' | 'utmSource'>;

/** Registers the shops of one identity, has them verified and follows the reward for that. */
export class MerchantService {
  #attempt: Attempt | undefined;
  /** Undefined until the service was asked, and null if the user has not asked for a reward. */
  #reward: Reward | null | undefined;
  #rewardSource: RewardSource | undefined;
  #notice: MerchantNotice | undefined;
  /** Counts the changes that the service has confirmed, which tells whether an answer may be older than one. */
  #changes = 0;

  get reward(): Reward | null | undefined {
    return this.#reward;
  }

  /** The running attempt. Its page can be opened once it has an address. */
  get authorization(): (AuthorizationCommand & { url?: string }) | null {
    return this.#attempt
      ? { ...this.#attempt.command, url: this.#attempt.verification?.url }
      : null;
  }

  /** Returns the notice that was raised since the last call. */
  takeNotice(): MerchantNotice | null {
    const notice = this.#notice ?? null;
    this.#notice = undefined;
    return notice;
  }

  read({ key, repository, lease }: MerchantContext): Promise<MerchantState> {
    return repository.read(key, lease);
  }

  execute(update: ShopUpdate, context: MerchantContext): Promise<MerchantState> {
    switch (update.type) {
      case 'refresh':
        return this.#refresh(context);
      case 'authorize':
        return this.authorize(update, context);
      case 'checkAuthorization':
        return this.#checkAuthorization(update.attemptId, context);
      case 'cancelAuthorization':
        if (this.#attempt?.command.attemptId === update.attemptId) this.cancelAuthorization();
        return this.read(context);
      case 'saveShop':
        return this.#saveShop(update, context);
      case 'claimReward':
        return this.#claimReward(update, context);
    }
  }

  /** Has the user pick a picture, and uploads it. Returns null if they have picked nothing. */
  async pickEvidence(context: MerchantContext): Promise<PickedEvidence | null> {
    if (!context.isPersonal) throw new MerchantError('invalid');
    const { gateway, evidenceCache, pickEvidence } = await context.live();
    const file = await pickEvidence();
    if (!file) return null;
    const { id } = await gateway.uploadEvidence(file);
    const preview = await evidenceCache
      .add(id, file.bytes, context.lease)
      .catch((error: unknown) => {
        // The service has the picture, which is all that the user needs.
        log.warn('Failed to keep the small version of a picture', { errorName: errorName(error) });
        return null;
      });
    return { id, name: file.name, preview };
  }

  /**
   * Has a platform prepare the page on which the user proves that a shop is theirs. Cancels an earlier attempt, but
   * throws "busy" if it is the same one.
   */
  async authorize(
    { attemptId, platform }: AuthorizationCommand,
    context: MerchantContext,
  ): Promise<MerchantState> {
    if (this.#attempt?.command.attemptId === attemptId) throw new MerchantError('busy');
    this.cancelAuthorization();
    const attempt: Attempt = {
      command: { attemptId, platform },
      controller: new AbortController(),
      timer: setTimeout(() => this.#cancel(attempt), MERCHANT_AUTHORIZATION_TIMEOUT_MS),
    };
    this.#attempt = attempt;
    const lease = context.lease.with(attempt.controller);
    try {
      const { shops } = await this.read(context);
      if (shops.length >= SHOP_LIMIT) throw new MerchantError('limit');
      const { gateway } = await lease.wait(context.live());
      const verification = await gateway.prepareKibuyVerification(platform, lease.signal);
      const begin = (state: MerchantState): MerchantState => ({
        ...state,
        kibuyAttempt: { status: 'pending' },
      });
      const writing = context.repository.write(context.key, begin, lease);
      // An attempt that was cancelled while its state was written gets no page.
      const state = await lease.wait(writing);
      attempt.verification = verification;
      attempt.gateway = gateway;
      clearTimeout(attempt.timer);
      const expire = (): void => this.#expire(attempt, context);
      attempt.timer = setTimeout(expire, MERCHANT_VERIFICATION_TIMEOUT_MS);
      return state;
    } catch (error) {
      this.#cancel(attempt);
      throw error;
    }
  }

  cancelAuthorization(): void {
    if (this.#attempt) this.#cancel(this.#attempt);
  }

  /** Throws unless the user may change the shop. */
  async ensureEditable(
    { platform, verification }: Pick<Shop, 'platform' | 'verification'>,
    context: MerchantContext,
  ): Promise<void> {
    if (!context.isPersonal || platform !== otherPlatform) throw new MerchantError('invalid');
    if (['reviewing', 'unknown', 'passed'].includes(verification)) throw new MerchantError('busy');
    if (this.#reward === undefined) {
      try {
        const progress = await (await context.live()).gateway.progress();
        this.applyProgress(progress);
      } catch (error) {
        context.lease.assertCurrent();
        throw new MerchantError('unavailable', { cause: error });
      }
    }
    if (this.#reward?.status === 'succeeded') throw new MerchantError('invalid');
  }

  /** Remembers how far the reward is, and raises a notice when the user has just got it. */
  applyProgress(progress: RewardProgress | null): void {
    this.#reward = progress;
    const source = this.#rewardSource;
    if (!progress || !source) return;
    if (source.orderId !== progress.orderId) {
      this.#rewardSource = undefined;
      return;
    }
    const { shopId, entry, utmSource } = source;
    this.#reward = { ...progress, shopId, entry };
    if (progress.status !== 'succeeded') return;
    this.#notice = { id: randomUUID(), kind: 'received_now', shopId, entry, utmSource };
    this.#rewardSource = undefined;
  }

  /** Returns the state with the outcome of an attempt. A confirmed shop is added, or updated if it is known. */
  applyAuthorization(state: MerchantState, result: VerificationResult): MerchantState {
    const { verification, failureReason, shop } = result;
    const next: MerchantState = { ...state };
    if (state.kibuyAttempt) next.kibuyAttempt = { status: verification, failureReason };
    if (verification !== 'passed') return next;
    if (!shop) throw new MerchantError('invalid');
    const known = state.shops.find(({ cloudId }) => cloudId === shop.cloudId);
    const confirmed: Shop = known
      ? { ...known, ...shop }
      : createShop({ ...shop, platformName: '', verification: 'unverified' });
    const applied = this.applyResult(confirmed, result);
    next.shops = known
      ? state.shops.map((each) => (each === known ? applied : each))
      : [applied, ...state.shops];
    next.resumeShopId = applied.id;
    return next;
  }

  applyResult(
    shop: Shop,
    { verification, failureReason }: Pick<VerificationResult, 'verification' | 'failureReason'>,
  ): Shop {
    return { ...shop, verification, failureReason };
  }

  #cancel(attempt: Attempt): void {
    clearTimeout(attempt.timer);
    attempt.controller.abort(new MerchantError('unavailable'));
    if (this.#attempt === attempt) this.#attempt = undefined;
  }

  /** Ends an attempt that the user has left unfinished, and records that. */
  #expire(attempt: Attempt, { key, repository, lease }: MerchantContext): void {
    this.#cancel(attempt);
    const fail = (state: MerchantState): MerchantState => ({
      ...state,
      kibuyAttempt: { status: 'failed', failureCode: 'timeout' },
    });
    repository.write(key, fail, lease).catch((error: unknown) => {
      log.warn('Failed to record an expired verification', { errorName: errorName(error) });
    });
  }

  async #checkAuthorization(attemptId: string, context: MerchantContext): Promise<MerchantState> {
    const attempt = this.#attempt;
    if (attempt?.command.attemptId !== attemptId || !attempt.verification || !attempt.gateway) {
      return this.read(context);
    }
    const { gateway, verification, controller } = attempt;
    const result = await gateway
      .readVerification(verification.id, controller.signal)
      .catch((error: unknown): VerificationResult => {
        // The service no longer knows the attempt, or the application now talks to another one.
        if (hasErrorCode(error, 'invalid', 'MERCHANT_ENVIRONMENT_CHANGED')) {
          return { verification: 'failed' };
        }
        throw error;
      });
    if (result.verification === 'pending' || this.#attempt !== attempt) return this.read(context);
    clearTimeout(attempt.timer);
    this.#changes += 1;
    const apply = (state: MerchantState): MerchantState => this.applyAuthorization(state, result);
    try {
      return await context.repository.write(context.key, apply, context.lease);
    } finally {
      this.#cancel(attempt);
    }
  }

  async #refresh(context: MerchantContext): Promise<MerchantState> {
    const { gateway } = await context.live();
    const changes = this.#changes;
    const [shops, progress] = await Promise.all([gateway.listShops(), gateway.progress()]);
    if (changes !== this.#changes) return this.#refresh(context);
    this.applyProgress(progress);
    return this.#merge(shops, context, { isComplete: true });
  }

  async #saveShop(command: Command<'saveShop'>, context: MerchantContext): Promise<MerchantState> {
    const { shopId, platformName, name, evidenceId } = command;
    const { shops } = await this.read(context);
    const shop = shops.find(({ id }) => id === shopId);
    if (shop) await this.ensureEditable(shop, context);
    else if (shopId !== undefined || !context.isPersonal) throw new MerchantError('invalid');
    else if (shops.length >= SHOP_LIMIT) throw new MerchantError('limit');
    const { gateway, evidenceCache } = await context.live();
    const submission = { cloudId: shop?.cloudId, platformName, name, evidenceId };
    const submitted = await gateway.submitShop(submission);
    this.#changes += 1;
    const state = await this.#merge([submitted], context);
    const evidence = state.shops.flatMap((each) => each.evidence?.id ?? []);
    await evidenceCache.keepOnly(evidence, context.lease).catch((error: unknown) => {
      log.warn('Failed to remove unused pictures', { errorName: errorName(error) });
    });
    return state;
  }

  async #claimReward(
    { shopId, entry, utmSource }: Command<'claimReward'>,
    context: MerchantContext,
  ): Promise<MerchantState> {
    const state = await this.read(context);
    const shop = state.shops.find(({ id }) => id === shopId);
    if (shop?.verification !== 'passed') throw new MerchantError('invalid');
    const { gateway } = await context.live();
    const order = await gateway.claimReward({ cloudId: shop.cloudId, entry, utmSource });
    this.#changes += 1;
    this.#rewardSource = { orderId: order.orderId, shopId, entry, utmSource };
    this.applyProgress(order);
    return state;
  }

  /** Takes over what the service says about shops. The others stay as they are, unless the list is complete. */
  #merge(
    cloudShops: readonly CloudShop[],
    context: MerchantContext,
    { isComplete = false } = {},
  ): Promise<MerchantState> {
    const merge = (state: MerchantState): MerchantState => {
      const byCloudId = new Map(cloudShops.map((shop) => [shop.cloudId, shop]));
      const known = state.shops.flatMap((shop) => {
        const news = byCloudId.get(shop.cloudId);
        byCloudId.delete(shop.cloudId);
        if (news) return { ...shop, failureReason: undefined, ...news };
        return isComplete ? [] : shop;
      });
      const added = Array.from(byCloudId.values(), createShop);
      const isVerified = (id: string): boolean =>
        state.shops.some((shop) => shop.id === id && shop.verification === 'passed');
      const verified = known.find(
        ({ id, verification }) => verification === 'passed' && !isVerified(id),
      );
      const resumeShopId = verified?.id ?? state.resumeShopId;
      return { ...state, shops: [...added, ...known], resumeShopId };
    };
    return context.repository.write(context.key, merge, context.lease);
  }
}

function createShop(shop: CloudShop): Shop {
  return { ...shop, id: randomUUID(), createdAt: new Date().toISOString() };
}
