import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { termOfIdentity } from '#main/auth/identity/scope.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { MerchantNotice, MerchantOffer, PickedEvidence } from '#shared/shops/records.ts';
import type { MerchantUpdate, ShopUpdate } from '#shared/shops/update-schema.ts';
import { MerchantError } from './errors.ts';
import { EvidenceCache } from './evidence.ts';
import { MerchantRepository, type MerchantState } from './merchant-repository.ts';
import { type MerchantContext, MerchantService } from './merchant-service.ts';
import { getMerchantOffer } from './offer.ts';

/** The identity that asks, as the caller has found it. */
export interface MerchantCaller {
  scope: LocalIdentityScope;
  /** Whether it is not that of a member of an organisation. */
  personal: boolean;
  /** Ends with the identity. */
  lease: Lease;
}

interface MerchantOwner {
  context: MerchantCaller;
  /** Its key in the accounts file. */
  key: string;
  repository: MerchantRepository;
  evidenceDirectory: string;
}

export interface ShopsView extends Omit<MerchantState, 'resumeShopId'> {
  offer: MerchantOffer;
  /** Whether the user may enter shops themselves. */
  canEnterShops: boolean;
  authorization: MerchantService['authorization'];
  /** Undefined until the service was asked. */
  reward?: MerchantService['reward'];
  resumeShopId: string | null;
  /** Comes once, with the result of an update. */
  notice: MerchantNotice | null;
}

let repository: MerchantRepository | undefined;
/** The service of the identity that has asked last. Its attempts and rewards end when the user signs out. */
let current: { scope: LocalIdentityScope; service: MerchantService } | undefined;

export function describeCaller(scope: LocalIdentityScope): MerchantCaller {
  return {
    scope,
    personal: !getAuthManagerV2().getUser()?.isBiz,
    lease: new Lease(termOfIdentity(scope)),
  };
}

export function captureOwner(context: MerchantCaller | undefined): MerchantOwner {
  if (!context) throw new MerchantError('unavailable');
  const folder = 'merchant-acquisition';
  repository ??= new MerchantRepository(getDevizovevPath(folder, 'accounts.v1.json'));
  return {
    context,
    key: JSON.stringify(['live', context.scope.identityKey]),
    repository,
    evidenceDirectory: getDevizovevPath(folder, 'evidence'),
  };
}

export async function readShops(caller: MerchantCaller): Promise<ShopsView> {
  const { service, context } = open(captureOwner(caller));
  return describe(service, context, await service.read(context), null);
}

type PreviewRequest = Extract<MerchantUpdate, { type: 'readEvidencePreview' }>;

/** Runs an operation that a page has asked for. */
export async function update(input: PreviewRequest, caller: MerchantCaller): Promise<string | null>;
export async function update(
  input: { type: 'pickEvidence' },
  caller: MerchantCaller,
): Promise<PickedEvidence | null>;
export async function update(input: ShopUpdate, caller: MerchantCaller): Promise<ShopsView>;
export async function update(
  input: MerchantUpdate,
  caller: MerchantCaller,
): Promise<ShopsView | PickedEvidence | string | null> {
  const owner = captureOwner(caller);
  if (input.type === 'readEvidencePreview') return readEvidencePreview(input, owner);
  const { service, context } = open(owner);
  if (input.type === 'pickEvidence') return service.pickEvidence(context);
  const state = await service.execute(input, context);
  return describe(service, context, state, service.takeNotice());
}

async function readEvidencePreview(
  { shopId, evidenceId }: PreviewRequest,
  { context: { lease }, key, repository: shops, evidenceDirectory }: MerchantOwner,
): Promise<string | null> {
  const state = await shops.read(key, lease);
  const evidence = state.shops.find(({ id }) => id === shopId)?.evidence;
  if (evidence?.id !== evidenceId) return null;
  const preview = await new EvidenceCache(evidenceDirectory, key).read(evidenceId);
  return preview ?? (evidence.previewUrl || null);
}

function open({ context: caller, key, repository: shops, evidenceDirectory }: MerchantOwner): {
  service: MerchantService;
  context: MerchantContext;
} {
  const { scope, personal, lease } = caller;
  if (!current || !isSameIdentityScope(current.scope, scope)) {
    current?.service.cancelAuthorization();
    current = { scope, service: new MerchantService() };
  }
  const context: MerchantContext = {
    key,
    repository: shops,
    isPersonal: personal,
    lease,
    async live() {
      const { createMerchantLiveRuntime } = await import('./live-runtime.ts');
      return createMerchantLiveRuntime(context, key, evidenceDirectory);
    },
  };
  return { service: current.service, context };
}

function describe(
  service: MerchantService,
  { isPersonal }: MerchantContext,
  state: MerchantState,
  notice: MerchantNotice | null,
): ShopsView {
  const offer = getMerchantOffer();
  if (!offer) throw new MerchantError('unavailable');
  const { authorization, reward } = service;
  return {
    ...state,
    resumeShopId: state.resumeShopId ?? null,
    offer,
    canEnterShops: isPersonal,
    authorization,
    reward,
    notice,
  };
}
